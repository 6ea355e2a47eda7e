#pragma once
#include "QORhvoContext.h"
#include "Topology/Journal.h"

/// All areas moved at once, the constant ones with their values: shared borders are found once, and sharp edges end
/// where both sides meet. Where that fails the areas are offset one by one, and joined.
class QORhvoJointOffset {
 public:
  explicit QORhvoJointOffset(QORhvoHybridVariableOffsetContext& iContext)
      : _context(iContext), _journal(new QORVUXJournalList(iContext.GetConfiguration())) {}
  QORBody* Run();  // null when it fails, or when there is no variable area beside others
  QORVUXJournalList* TakeJournal() { return _journal.release(); }

 private:
  QORhvoHybridVariableOffsetContext& _context;
  std::unique_ptr<QORVUXJournalList> _journal;
};
