#pragma once
#include "QORhvoUtil.h"

class QORVUXJournalList;

/// Divides a variable area with holes by planes through these, into pieces that are simpler to offset. No cut may end
/// on a border of the whole input, nor at a smooth place of the constant areas round it.
class QORhvoAreaSplitter {
 public:
  QORhvoAreaSplitter(QORhvoHybridVariableOffsetContext& iContext, QORBody* iArea, QORBody* iCleaned,
                     QORBody* iJoinBoundary, QORBody* iConstantBoundary, QORVUXJournalList* ioJournal)
      : _context(iContext),
        _area(iArea),
        _cleaned(iCleaned),
        _joinBoundary(iJoinBoundary),
        _constantBoundary(iConstantBoundary),
        _journal(ioJournal) {}
  /// The pieces; fewer than two: the area stays as it is. Holes that stay are warned of.
  QORListPtrQORBody Run();

 private:
  QORListPtrQORBody SplitByLoopBoxes(std::vector<QORhvoBox> iBoxes);
  bool SplitByPlaneBothSides(QORBody* iBody, QORBody* iPlane, QORListPtrQORBody& ioPieces);
  bool ComplyWithVariableAreasSplittingRules(const QORListPtrQORBody& iPieces, QORVUXJournalList* iCut);
  bool AreSplitWiresShortEnough(QORBody* iWires);

  QORhvoHybridVariableOffsetContext& _context;
  QORBody *_area, *_cleaned, *_joinBoundary, *_constantBoundary;
  QORVUXJournalList* _journal;
};
