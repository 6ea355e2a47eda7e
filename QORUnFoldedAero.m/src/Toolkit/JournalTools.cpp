/*
 * Rewrites the journal that tells which cells of a result body come from which cells of an input
 * body. The FormatJournal methods share one helper, which reads the origins of the result cells
 * from the old items, clears those items and reports fresh ones. The projection methods keep the
 * items instead, turn creations into modifications, forget the cells of the support and add items
 * for the ends of open wires. Other methods filter items in place or drop their associated info.
 */
#include "UnFoldedAero/JournalTools.h"

#include "Base/Error.h"
#include "Base/Trace.h"

namespace {

QORListPtrQORGeometry One(QORGeometry* iObject) {
  QORListPtrQORGeometry objects;
  objects.Append(iObject);
  return objects;
}

// The values are bits that Format tests one by one. SameDimension also lets origins of lower
// dimension through: for an edge, an origin that is a vertex or an edge is kept and a face is
// dropped.
enum { SameDimension = 1, WithoutOrigins = 2, WithoutInner = 4 };  // which cells of a result are told

// A vertex or an edge is inner when it bounds more than one cell of the input, as an edge shared
// by two faces does. For a face, or an object that is no cell, the list stays empty and the answer
// is false.
bool IsInner(QORGeometry* iOrigin, QORBody* iInput) {
  auto* const cell = dynamic_cast<QORCell*>(iOrigin);
  QORListPtrQORCell bounded;
  if (cell && cell->GetDimension() < 2) cell->GetBoundedCells(iInput, bounded);
  return bounded.Size() > 1;
}

long Format(QORBody* iInput, const QORListPtrQORBody& iResults, QORVUXJournalList* ioJournal, QORVUXJournal::Type iType,
            int iWhich) {
  // Null arguments, and a null body among the results, are refused before the journal is touched,
  // so after E_FAIL it still holds its old items.
  if (!iInput || !ioJournal) return E_FAIL;
  QORListPtrQORCell cells;
  for (QORBody* result : iResults) {
    if (!result) return E_FAIL;
    result->GetCells(-1, cells);
  }
  struct Line {
    QORCell* made;
    QORListPtrQORGeometry origins;
  };
  // Filled completely before the old items are removed, because FindFirsts reads the origins from
  // them.
  std::vector<Line> lines;
  for (QORCell* cell : cells) {
    Line line{cell, {}};
    QORListPtrQORGeometry firsts;
    ioJournal->FindFirsts(cell, firsts);
    for (QORGeometry* first : firsts) {
      auto* const origin = dynamic_cast<QORCell*>(first);
      if (!origin || !iInput->Contains(origin)) continue;
      if (!(iWhich & SameDimension) || origin->GetDimension() <= cell->GetDimension()) line.origins.Append(origin);
    }
    // The list counts from 1. Only a single inner origin leaves the cell out; with two or more
    // origins it is told even if all of them are inner.
    if (iWhich & WithoutInner && line.origins.Size() == 1 && IsInner(line.origins[1], iInput)) continue;
    if (line.origins.Size() || iWhich & WithoutOrigins) lines.push_back(std::move(line));
  }
  for (QORVUXJournalItem* item : ioJournal->GetItems()) item->SetActiveMode(0);
  ioJournal->RemoveInactive();
  for (const Line& line : lines) ioJournal->Report(iType, line.origins, One(line.made));
  return S_OK;
}

void ForgetCells(QORBody* iBody, QORVUXJournalList* ioJournal) {
  QORListPtrQORCell cells;
  iBody->GetCells(-1, cells);
  QORListPtrQORGeometry objects;
  objects.Append(cells);
  ioJournal->ForgetObjects(objects);
  ioJournal->Tass();
}

/// The ends of two open wires answer to each other. False when one of the domains is no wire.
bool ReportEnds(QORBody* iFrom, QORBody* iTo, int iDomain, QORVUXJournalList* ioJournal) {
  // iDomain must exist in iFrom, which the loops of the callers ensure. In iTo it may be missing,
  // and then the answer is false.
  QORWire* const from = iFrom->GetDomain(iDomain)->CastToWire();
  QORWire* const to = iDomain <= iTo->GetNbDomains() ? iTo->GetDomain(iDomain)->CastToWire() : nullptr;
  if (!from || !to) return false;
  // A closed wire has no ends to pair, and that counts as success.
  if (from->IsClosed()) return true;
  QORVertex *ends[2], *images[2];
  // Ends are paired in the order in which GetExtremities gives them, first with first and second
  // with second.
  from->GetExtremities(ends[0], ends[1]), to->GetExtremities(images[0], images[1]);
  for (int end = 0; end < 2; end++) ioJournal->Report(QORVUXJournal::Modification, One(ends[end]), One(images[end]));
  return true;
}

}  // namespace

// The result goes to Format as a list of one, so a null iResult ends in E_FAIL. Cells without an
// origin in the input are left out.
long QORUnFoldedAeroJournalTools::FormatJournal(QORBody* iInput, QORBody* iResult, QORVUXJournalList* ioJournal,
                                                QORVUXJournal::Type iType) {
  return Format(iInput, {&iResult, 1}, ioJournal, iType, WithoutInner);
}
// Each cell of the results gets an item, even with an empty list of origins.
long QORUnFoldedAeroJournalTools::FormatJournal(QORBody* iInput, const QORListPtrQORBody& iResults,
                                                QORVUXJournalList* ioJournal) {
  return Format(iInput, iResults, ioJournal, QORVUXJournal::Modification, WithoutOrigins);
}
long QORUnFoldedAeroJournalTools::FormatJournalByHomogenization(QORBody* iInput, QORBody* iResult,
                                                                QORVUXJournalList* ioJournal,
                                                                QORVUXJournal::Type iType) {
  return Format(iInput, {&iResult, 1}, ioJournal, iType, SameDimension);
}

long QORUnFoldedAeroJournalTools::FormatProjectJournal(QORBody* iFrom, QORBody* iTo, QORBody* iSupport,
                                                       QORVUXJournalList* ioJournal) {
  if (!iFrom || !iTo || !ioJournal) return E_FAIL;
  for (QORVUXJournalItem* item : ioJournal->GetItems())
    if (item->GetType() == QORVUXJournal::Creation && item->GetConstructedObject())
      item->ChangeType(QORVUXJournal::Modification);
  if (iSupport) ForgetCells(iSupport, ioJournal);
  // The walk stops at the first domain of dimension 0, so later domains are not looked at. On
  // E_FAIL the changes made so far stay in the journal.
  for (int i = 1; i <= iFrom->GetNbDomains() && iFrom->GetDomain(i)->GetDimension() > 0; i++)
    if (!ReportEnds(iFrom, iTo, i, ioJournal)) return E_FAIL;
  return S_OK;
}

// The support comes before the target here, the other way round than in FormatProjectJournal. All
// three are bodies, so the compiler does not notice a swap.
void QORUnFoldedAeroJournalTools::FormatProjectJournalCx2(QORBody* iFrom, QORBody* iSupport, QORBody* iTo,
                                                          QORVUXJournalList* ioJournal) {
  if (!iFrom || !iSupport || !iTo || !ioJournal) return;
  DumpVUXJournal("", ioJournal);
  ForgetCells(iSupport, ioJournal);
  DumpVUXJournal("", ioJournal);
  QORListPtrQORGeometry gone;
  for (QORVUXJournalItem* item : ioJournal->GetItems()) {
    // Items with associated info are switched off before their deleted objects are read, so those
    // objects are not added to the ones to forget.
    if (item->GetAssociatedInfo()) {
      item->SetActiveMode(0);
      continue;
    }
    if (item->GetType() == QORVUXJournal::Creation) item->ChangeType(QORVUXJournal::Modification);
    if (item->GetDeletedObjects()) gone.Append(*item->GetDeletedObjects());
  }
  // Done after the loop, so that the journal is not changed while its items are walked.
  ioJournal->ForgetObjects(gone);
  ioJournal->Tass();
  // The answer of ReportEnds is not used: a domain that is no wire is passed over and the next
  // ones still get their ends.
  for (int i = 1; i <= iFrom->GetNbDomains() && iFrom->GetDomain(i)->GetDimension() > 0; i++)
    ReportEnds(iFrom, iTo, i, ioJournal);
  ioJournal->Tass();
}

long QORUnFoldedAeroJournalTools::RemoveNoPertinentItems(QORBody* iInput, QORVUXJournalList* ioJournal) {
  if (!iInput || !ioJournal) return E_FAIL;
  for (QORVUXJournalItem* item : ioJournal->GetItems()) {
    // An item stays only if it has at least one first object and all of them are cells of the
    // input. One foreign object among three is enough to switch it off, and so is an empty list.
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
    // With -1 the info goes from each item that has a constructed object. Otherwise the result of
    // the type test must equal iVertices, so 1 and 0 choose opposite groups.
    if (made && (iVertices == -1 || made->IsATypeOf(0x8010005) == iVertices)) item->SetAssociatedInfo(nullptr);
  }
  return S_OK;
}

void QORUnFoldedAeroJournalTools::SuppresGeometricTypeFromJournalItem(QORVUXJournalList* ioJournal, unsigned iType) {
  for (QORVUXJournalItem* item : QORVUXCheck(ioJournal)->GetItems()) {
    // Gathered first and forgotten in one call, so that the lists are not changed while they are
    // walked.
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

void QORUnFoldedAeroJournalTools::DumpVUXJournal(const QORUnicodeString&, QORVUXJournalList* iJournal) {
  if (iJournal) iJournal->Dump(QORVUXOutput::GetOut());
}
