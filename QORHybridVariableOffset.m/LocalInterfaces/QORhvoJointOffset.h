#pragma once
#include "QORhvoContext.h"
#include "Topology/Journal.h"

/// All areas moved at once, the constant ones with their values: shared borders are found once, and sharp edges end
/// where both sides meet. Where that fails at constant areas, they may still be offset one by one, and joined.
class QORhvoJointOffset {
 public:
  explicit QORhvoJointOffset(QORhvoHybridVariableOffsetContext& iContext) : _context(iContext) {}
  QORBody* Run();  // null when it fails, or when there is no variable area beside others
  bool FailsAtVariableArea() const { return _failsAtVariable; }  // then the areas know their faces at fault
  QORVUXJournalList* TakeJournal() { return _journal.release(); }

 private:
  void TellAreas(QORError* iError, const QORListPtrQORFace& iFaces, const std::vector<QORhvoSubBodyOffset*>& iAreas);

  QORhvoHybridVariableOffsetContext& _context;
  std::unique_ptr<QORVUXJournalList> _journal;
  bool _failsAtVariable = false;
};
