// Earlier results, for runs on unchanged input.
#include "Persistence/PersistentOperator.h"

QORVUXImplementMetaClass(QORFastRunAttributeForInternalOperator, QORVUXAttribute);

static std::unique_ptr<QORVUXJournalList> CopyOf(const QORVUXJournalList* iJournal) {
  auto copy = iJournal ? std::make_unique<QORVUXJournalList>() : nullptr;
  if (copy) iJournal->Duplicate(copy.get());
  return copy;
}
static QORTopOpInError* CopyOf(const QORTopOpInError* iWarning) {
  return iWarning ? QORPGMErrorStreamTools::CopyTopOpInError(iWarning) : nullptr;
}

struct QORContextForFastRun::Old {
  QORBody_var body;
  std::unique_ptr<QORVUXJournalList> journal;
  QORTopOpInError* warning;
  ~Old() {
    if (warning) warning->Flush();
  }
};

QORContextForFastRun::QORContextForFastRun(QORContextForFastRunExt* iExtension) : _extension(iExtension) {
  if (_extension) _extension->SetInterface(this);
}
QORContextForFastRun::~QORContextForFastRun() = default;

// A result that was removed in the meantime cannot be handed out again.
int QORContextForFastRun::GetStatus() const {
  for (auto& old : _results)
    if (!old->body || !old->body->GetFactory()) return 0;
  return !_results.empty();
}

QORBody* QORContextForFastRun::GetOldResult(int iRank) const {
  return iRank >= 1 && iRank <= int(_results.size()) ? _results[iRank - 1]->body : nullptr;
}
QORVUXJournalList* QORContextForFastRun::GetOldJournal(int iRank) const {
  return iRank >= 1 && iRank <= int(_results.size()) ? _results[iRank - 1]->journal.get() : nullptr;
}
QORTopOpInError* QORContextForFastRun::GetOldWarning() const {
  for (auto& old : _results)
    if (old->warning) return old->warning;
  return nullptr;
}

void QORContextForFastRun::AddOldResult(QORBody* iBody, QORVUXJournalList* iJournal, QORTopOpInError* iWarning) {
  _results.emplace_back(new Old{iBody, CopyOf(iJournal), CopyOf(iWarning)});
}

// A copy keeps the order of the cells.
void QORContextForFastRun::ReplaceOldInput(QORBody* iOld, QORBody* iNow) {
  if (!iOld || !iNow) return;
  std::unordered_map<const QORGeometry*, QORGeometry*> now;
  for (int dimension = 0; dimension < 3; dimension++) {
    QORListPtrQORCell cells, others;
    iOld->GetCells(dimension, cells);
    iNow->GetCells(dimension, others);
    if (cells.Size() != others.Size()) return;
    for (int i = 1; i <= cells.Size(); i++) now.emplace(cells[i], others[i]);
  }
  for (auto& old : _results) {
    if (!old->journal) continue;
    auto journal = std::make_unique<QORVUXJournalList>();
    auto exchanged = [&](QORListPtrQORGeometry iObjects) {
      for (int i = 1; i <= iObjects.Size(); i++)
        if (auto found = now.find(iObjects[i]); found != now.end()) iObjects[i] = found->second;
      return iObjects;
    };
    for (QORVUXJournalItem* item : old->journal->GetItems())
      journal->Report(item->GetType(), exchanged(*item->GetFirstObjs()), exchanged(*item->GetLastObjs()),
                      item->GetAssociatedInfo());
    old->journal = std::move(journal);
  }
}

void QORContextForFastRunExt::TransferFastRunAttribute(QORBody* iBody) {
  if (!iBody || !_interface) return;
  auto* attribute = dynamic_cast<QORFastRunAttributeForInternalOperator*>(
      iBody->GetAttribute(&QORFastRunAttributeForInternalOperator::_UAID));
  if (attribute) _interface->AddOldResult(iBody, attribute->GetJournal(), attribute->GetWarning());
}

// ------------------------------------------------------------------ on a result body

QORImplementAttribute(QORFastRunAttributeForInternalOperator, QORVUXAttribute);

QORFastRunAttributeForInternalOperator::QORFastRunAttributeForInternalOperator(QORBody* iOldInput,
                                                                               QORVUXJournalList* iJournal,
                                                                               int iResultId, QORTopOpInError* iWarning)
    : _oldInput(iOldInput), _journal(CopyOf(iJournal)), _id(iResultId), _warning(CopyOf(iWarning)) {}
QORFastRunAttributeForInternalOperator::~QORFastRunAttributeForInternalOperator() {
  if (_warning) _warning->Flush();
}

QORBody* QORFastRunAttributeForInternalOperator::GetOldInput() const {
  QORBody* body = _oldInput;
  return body && body->GetFactory() ? body : nullptr;
}
