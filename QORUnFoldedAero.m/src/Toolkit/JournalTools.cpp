#include "UnFoldedAero/JournalTools.h"

#include "Base/Error.h"

namespace {

QORListPtrQORGeometry One(QORGeometry* iObject) {
  QORListPtrQORGeometry objects;
  objects.Append(iObject);
  return objects;
}

long Format(QORBody* iInput, QORBody* iResult, QORVUXJournalList* ioJournal, QORVUXJournal::Type iType,
            bool iSameDimension) {
  if (!iInput || !iResult || !ioJournal) return E_FAIL;
  QORListPtrQORCell cells;
  iResult->GetCells(-1, cells);
  struct Line {
    QORCell* made;
    QORListPtrQORGeometry origins;
  };
  std::vector<Line> lines;
  for (QORCell* cell : cells) {
    Line line{cell, {}};
    QORListPtrQORGeometry firsts;
    ioJournal->FindFirsts(cell, firsts);
    for (QORGeometry* first : firsts) {
      auto* const origin = dynamic_cast<QORCell*>(first);
      if (!origin || !iInput->Contains(origin)) continue;
      if (!iSameDimension || origin->GetDimension() <= cell->GetDimension()) line.origins.Append(origin);
    }
    if (line.origins.Size()) lines.push_back(std::move(line));
  }
  for (QORVUXJournalItem* item : ioJournal->GetItems()) item->SetActiveMode(0);
  ioJournal->RemoveInactive();
  for (const Line& line : lines) ioJournal->Report(iType, line.origins, One(line.made));
  return S_OK;
}

}  // namespace

long QORUnFoldedAeroJournalTools::FormatJournal(QORBody* iInput, QORBody* iResult, QORVUXJournalList* ioJournal,
                                                QORVUXJournal::Type iType) {
  return Format(iInput, iResult, ioJournal, iType, false);
}
long QORUnFoldedAeroJournalTools::FormatJournalByHomogenization(QORBody* iInput, QORBody* iResult,
                                                                QORVUXJournalList* ioJournal,
                                                                QORVUXJournal::Type iType) {
  return Format(iInput, iResult, ioJournal, iType, true);
}

long QORUnFoldedAeroJournalTools::FormatProjectJournal(QORBody* iFrom, QORBody* iTo, QORBody* iSupport,
                                                       QORVUXJournalList* ioJournal) {
  if (!iFrom || !iTo || !ioJournal) return E_FAIL;
  for (QORVUXJournalItem* item : ioJournal->GetItems())
    if (item->GetType() == QORVUXJournal::Creation && item->GetConstructedObject())
      item->ChangeType(QORVUXJournal::Modification);
  if (iSupport) {
    QORListPtrQORCell cells;
    iSupport->GetCells(-1, cells);
    QORListPtrQORGeometry objects;
    objects.Append(cells);
    ioJournal->ForgetObjects(objects);
    ioJournal->Tass();
  }
  for (int i = 1; i <= iFrom->GetNbDomains() && iFrom->GetDomain(i)->GetDimension() > 0; i++) {
    QORWire* const from = iFrom->GetDomain(i)->CastToWire();
    QORWire* const to = i <= iTo->GetNbDomains() ? iTo->GetDomain(i)->CastToWire() : nullptr;
    if (!from || !to) return E_FAIL;
    if (from->IsClosed()) continue;
    QORVertex *ends[2], *images[2];
    from->GetExtremities(ends[0], ends[1]), to->GetExtremities(images[0], images[1]);
    for (int end = 0; end < 2; end++) ioJournal->Report(QORVUXJournal::Modification, One(ends[end]), One(images[end]));
  }
  return S_OK;
}

long QORUnFoldedAeroJournalTools::RemoveNoPertinentItems(QORBody* iInput, QORVUXJournalList* ioJournal) {
  if (!iInput || !ioJournal) return E_FAIL;
  for (QORVUXJournalItem* item : ioJournal->GetItems()) {
    bool belongs = item->GetFirstObjs()->Size() > 0;
    for (QORGeometry* first : *item->GetFirstObjs()) {
      auto* const cell = dynamic_cast<QORCell*>(first);
      belongs = belongs && cell && iInput->Contains(cell);
    }
    if (!belongs) item->SetActiveMode(0);
  }
  ioJournal->Tass();
  return S_OK;
}

long QORUnFoldedAeroJournalTools::RemoveInfoJournalAfterCleanCurve(QORVUXJournalList* ioJournal, int iVertices) {
  if (!ioJournal) return E_FAIL;
  for (QORVUXJournalItem* item : ioJournal->GetItems()) {
    QORGeometry* const made = item->GetConstructedObject();
    if (made && (iVertices == -1 || made->IsATypeOf(0x8010005) == iVertices)) item->SetAssociatedInfo(nullptr);
  }
  return S_OK;
}

void QORUnFoldedAeroJournalTools::SuppresGeometricTypeFromJournalItem(QORVUXJournalList* ioJournal, unsigned iType) {
  for (QORVUXJournalItem* item : QORVUXCheck(ioJournal)->GetItems()) {
    QORListPtrQORGeometry gone;
    for (QORListPtrQORGeometry* objects : {item->GetFirstObjs(), item->GetLastObjs()})
      for (QORGeometry* object : *objects)
        if (object && object->IsATypeOf(iType)) gone.Append(object);
    if (gone.Size()) item->ForgetObjects(gone);
  }
  ioJournal->Tass();
}

void QORUnFoldedAeroJournalTools::SuppresItemTypeFromJournal(QORVUXJournalList* ioJournal, QORVUXJournal::Type iType) {
  for (QORVUXJournalItem* item : QORVUXCheck(ioJournal)->GetItems())
    if (item->GetType() == iType) item->SetActiveMode(0);
}
