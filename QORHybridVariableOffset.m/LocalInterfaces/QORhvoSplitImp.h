#pragma once
#include <optional>

#include "Operators/Split.h"
#include "QORhvoContext.h"

class QORVUXJournalList;

class QORhvoSplitContext : public QORhvoContext {
 public:
  QORhvoSplitContext(QORBody* iBodyToSplit, QORTopOperator* iOperator) : QORhvoContext(iBodyToSplit, iOperator) {
    AddChain("Anomaly");
  }
  QORhvoChainMaster* GetAnomalyChainMaster() override { return GetChainMaster(0); }
};

/// First the kernel's split. Where that fails, or takes too much away, the cut is made from the line that both skins
/// have in common, led on to the border of what is to go.
class QORhvoSplitImp {
 public:
  QORhvoSplitImp(QORTopOperator* iOwner, QORBody* iBodyToSplit, QORBody* iCuttingBody);
  int Run(QORVUXJournalList* ioJournal);  // 0 done, 1 nothing was cut; raises why it failed
  QORBody* GetResult() const { return _Result; }
  void Dump(QORVUXOutput& ioOut) const;

  QORBody *const bodyToSplit, *const cuttingBody;
  QORListPtrQORCell cellsToRemove;
  std::optional<short> sideSelect;
  bool noExtrapolationCase = false;

 private:
  bool RunSimpleSplit();
  bool RunRobustSplit();
  QORListPtrQORBody CreateIntersectionWires();
  void RemoveDanglingWire(QORListPtrQORBody& ioWires) const;
  QORBody* CreateSplitingWire(QORBody* iWire, QORBody* iToRemove);
  QORBody* CreateWireToBorder(QORVertex* iEnd, const QORMathVector& iOutwards, QORBody* iToRemove);
  bool IsSplitResultValid(QORBody* iBefore, QORBody* iResult, const QORListPtrQORCell& iRemoved,
                          QORVUXJournalList* iJournal) const;

  QORhvoSplitContext _context;
  std::unique_ptr<QORVUXJournalList> _journal;
  std::unique_ptr<QORError> _error;
  QORBody* _Result = nullptr;
};
