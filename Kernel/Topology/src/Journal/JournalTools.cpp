#include "Topology/JournalTools.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Journal/JournalCompleter.h"
#include "Model/Access.h"
#include "Model/BodyIndex.h"
#include "Topology/CellTables.h"

QORVUXImplementMetaClass(QORTopJournalSpy, QORVUXVirtual);
QORVUXImplementMetaClass(QORVUXCellTracker, QORVUXVirtual);
QORVUXImplementMetaClass(QORTopJournalTools, QORVUXVirtual);

namespace {

using Type = QORVUXJournal::Type;

template <class Action>
void ForItems(const QORVUXJournalList* iJournal, Action iAction) {
  if (!iJournal) return;
  for (QORVUXJournalItem* item : iJournal->GetItems()) iAction(item);
}

QORCell* CellOf(QORGeometry* iObject) {
  return iObject && iObject->IsATypeOf(0x8010004) ? static_cast<QORCell*>(iObject) : nullptr;
}

template <class List>
void AppendCells(const QORListPtrQORGeometry& iObjects, List& ioCells) {
  for (QORGeometry* object : iObjects)
    if (QORCell* cell = CellOf(object)) ioCells.AppendUnique(cell);
}

void RemoveItem(QORVUXJournalItem* iItem) { iItem->SetActiveMode(0); }  // the next Tass drops it

// What the journal says so far counts as certain, the rest is found round it.
void CompleteJournal(QORVUXJournalList* ioJournal, const QORListPtrQORBody& iInputs, QORBody* iResult) {
  QORShapeHistory told;
  auto shapesOf = [](const QORListPtrQORGeometry& iObjects) {
    QORShapes shapes;
    for (QORGeometry* object : iObjects)
      if (QORCell* cell = CellOf(object)) shapes.push_back(QORTopoAccess::GetShape(cell));
    return shapes;
  };
  ForItems(ioJournal, [&](QORVUXJournalItem* iItem) {
    if (iItem->GetType() == QORVUXJournal::Keep) return;
    int info = iItem->GetAssociatedInfo() ? iItem->GetAssociatedInfo()->GetValue() : 0;
    told.items.push_back({iItem->GetType(), shapesOf(*iItem->GetFirstObjs()), shapesOf(*iItem->GetLastObjs()), info});
  });
  QORVUXJournalList complete;
  QORJournalCompleter(iInputs, iResult, told, iResult->GetFactory()->GetResolution()).Write(&complete);
  ForItems(ioJournal, RemoveItem);
  complete.Duplicate(ioJournal);
  ioJournal->Tass();
}

}  // namespace

// ------------------------------------------------------------------ the spy

QORTopJournalSpy::QORTopJournalSpy(QORSoftwareConfiguration*, const QORListPtrQORCell* iOnly) {
  if (iOnly) _only = *iOnly;
}
QORTopJournalSpy::~QORTopJournalSpy() = default;

void QORTopJournalSpy::SetInfoFilter(const QORRawCollint& iValues) {
  _infos.clear();
  for (int i = 1; i <= iValues.Size(); i++) _infos.push_back(iValues[i]);
}

namespace {

bool IsInside(QORFace* iInner, QORFace* iOuter) {
  QORSurLimits inner, outer;
  if (iInner->GetSurface() != iOuter->GetSurface() || iInner->GetLimits(inner) || iOuter->GetLimits(outer))
    return false;
  double resolution = iInner->GetFactory()->GetResolution();
  return outer.IsContaining(inner.GetLow(), resolution) && outer.IsContaining(inner.GetHigh(), resolution);
}

bool HasCurveOn(QOREdge* iEdge, QORFace* iFace) {
  short orientation = 1;
  QOREdgeCurve* curve = iEdge->GetCurve();
  return iEdge->GetSide(iFace) || (curve && curve->GetCurveOnSurface(iFace->GetSurface(), orientation));
}

}  // namespace

bool QORTopJournalSpy::Passes(QORVUXJournalItem* iItem, QORGeometry* iParent, QORGeometry* iChild) const {
  if (iItem->GetType() == QORVUXJournal::Keep || (_modifyOnly && iItem->GetType() == QORVUXJournal::Creation))
    return false;
  if (_oneParentOnly && iItem->GetFirstObjs()->Size() > 1) return false;
  if (!_infos.empty()) {
    int info = iItem->GetAssociatedInfo() ? iItem->GetAssociatedInfo()->GetValue() : 0;
    if (std::find(_infos.begin(), _infos.end(), info) == _infos.end()) return false;
  }
  QORCell *parent = CellOf(iParent), *child = CellOf(iChild);
  if (!parent || !child) return false;
  if (_parentInsideChild && parent->CastToFace() && child->CastToFace() &&
      !IsInside(parent->CastToFace(), child->CastToFace()))
    return false;
  return !_childEdgeOnParent || !parent->CastToFace() || !child->CastToEdge() ||
         HasCurveOn(child->CastToEdge(), parent->CastToFace());
}

// With a body every cell on the way that lies in it is an answer, else the ends of the chains.
void QORTopJournalSpy::Walk(QORCell* iCell, QORVUXJournalList* iJournal, QORListPtrQORCell& ioCells, QORBody* iBody,
                            bool iForward) {
  if (!iCell) return;
  std::unordered_set<QORCell*> seen{iCell};
  std::vector<QORCell*> due{iCell};
  for (size_t next = 0; next < due.size(); next++) {
    QORCell* cell = due[next];
    bool leads = false;
    QORListPtrQORVUXJournal reports;
    if (iJournal) iJournal->SearchReportsAbout(cell, reports);
    for (QORVUXJournal* report : reports) {
      QORVUXJournalItem* item = report->CastToReportItem();
      const QORListPtrQORGeometry &here = *(iForward ? item->GetFirstObjs() : item->GetLastObjs()),
                                  &there = *(iForward ? item->GetLastObjs() : item->GetFirstObjs());
      if (!here.Locate(cell) || (!iForward && item->GetType() == QORVUXJournal::Deletion)) continue;
      leads |= item->GetType() != QORVUXJournal::Keep;
      for (QORGeometry* object : there)
        if (iForward ? Passes(item, cell, object) : Passes(item, object, cell))
          if (QORCell* other = CellOf(object); seen.insert(other).second) due.push_back(other);
    }
    const bool isBack = iForward && iJournal && iJournal->GetFate(cell) == QORVUXJournalList::Back;
    bool answers = iBody ? iBody->Contains(cell) : !leads || isBack;
    if (!answers || (_dimension >= 0 && cell->GetDimension() != _dimension)) continue;
    if (!_only.Size() || _only.Locate(cell)) ioCells.AppendUnique(cell);
  }
}

void QORTopJournalSpy::SpyCell(QORCell* iCell, QORVUXJournalList* iJournal, QORListPtrQORCell& ioCells,
                               QORBody* iResult) {
  Walk(iCell, iJournal, ioCells, iResult, true);
}

void QORTopJournalSpy::SpyCellParents(QORCell* iCell, QORVUXJournalList* iJournal, QORListPtrQORCell& ioCells,
                                      QORBody* iOrigin) {
  Walk(iCell, iJournal, ioCells, iOrigin, false);
}

void QORTopJournalSpy::GetCreatedCells(QORVUXJournalList* iJournal, int iDimension, QORListPtrQORCell& ioCells) {
  ForItems(iJournal, [&](QORVUXJournalItem* iItem) {
    if (iItem->GetType() != QORVUXJournal::Creation) return;
    for (QORGeometry* object : *iItem->GetLastObjs())
      if (QORCell* cell = CellOf(object); cell && (iDimension < 0 || cell->GetDimension() == iDimension))
        ioCells.AppendUnique(cell);
  });
}

// ------------------------------------------------------------------ the tracker

QORVUXCellTracker* QORVUXCellTracker::CreateCellTracker(QORSoftwareConfiguration*) { return new QORVUXCellTracker; }

void QORVUXCellTracker::SetBody(QORBody* iBody, QORVUXJournalList* iJournal) { _body = iBody, _journal = iJournal; }

void QORVUXCellTracker::GetImages(const QORListPtrQORCell& iCells, QORListPtrQORCell& ioImages) const {
  QORTopJournalSpy spy(nullptr);
  for (QORCell* cell : iCells) spy.SpyCell(cell, _journal, ioImages, _body);
}

// ------------------------------------------------------------------ the tools

QORTopJournalTools::QORTopJournalTools(QORVUXJournalList* ioJournal, QORBody* iResult, QORSoftwareConfiguration*)
    : _journal(ioJournal), _result(iResult) {}

QORTopJournalTools* QORPGMCreateTopJournalTools(QORVUXJournalList* ioJournal) {
  return new QORTopJournalTools(ioJournal, nullptr, nullptr);
}

void QORTopJournalTools::AddInputCopyBody(QORBody* iBody) {
  if (iBody) _inputs.AppendUnique(iBody);
}

void QORTopJournalTools::CorrectOutputs(int, int, int, int, int, int, int, int, int) {
  if (!_journal) return;
  QORReportLiving(_journal, _result);
  _journal->Tass();
  auto isInput = [&](QORGeometry* iObject) {
    QORCell* cell = CellOf(iObject);
    return std::any_of(_inputs.begin(), _inputs.end(), [&](QORBody* body) { return body->Contains(cell); });
  };
  ForItems(_journal, [&](QORVUXJournalItem* iItem) {
    QORListPtrQORGeometry strangers;
    for (QORGeometry* object : *iItem->GetFirstObjs())
      if (!isInput(object)) strangers.Append(object);
    if (_result)
      for (QORGeometry* object : *iItem->GetLastObjs())
        if (!_result->Contains(CellOf(object))) strangers.Append(object);
    iItem->ForgetObjects(strangers);
    if (!iItem->GetFirstObjs()->Size() ||
        (!iItem->GetLastObjs()->Size() && _result && iItem->GetType() != QORVUXJournal::Deletion))
      RemoveItem(iItem);  // found anew when it is needed
  });
  _journal->Tass();
  if (_result) CompleteJournal(_journal, _inputs, _result);
}

// ------------------------------------------------------------------ questions in one line

void QORkyvJournalUtil::FindAllFirstGeometryFromLast(QORVUXJournalList* iJournal, const QORListPtrQORCell& iLast,
                                                     QORListPtrQORCell& ioFirst, void*) {
  for (QORCell* cell : iLast) QORhvoUtilJournal::GetBeforeCellsFromJournal(cell, iJournal, ioFirst);
}

void QORkyvJournalUtil::ResultFacesFromCreation(QORVUXJournalList* iJournal, QORListPtrQORFace& ioFaces, int, int) {
  QORListPtrQORCell cells;
  QORTopJournalSpy(nullptr).GetCreatedCells(iJournal, 2, cells);
  for (QORCell* cell : cells) ioFaces.AppendUnique(cell->CastToFace());
}

namespace {

// One entry for each pair of a created cell and an origin; a cell without origin has none.
void CreationPairs(QORVUXJournalList* iJournal, QORListPtrQORCell* ioCreated, QORListPtrQORCell* ioOrigins) {
  ForItems(iJournal, [&](QORVUXJournalItem* iItem) {
    if (iItem->GetType() != QORVUXJournal::Creation) return;
    for (QORGeometry* last : *iItem->GetLastObjs())
      for (QORGeometry* first : *iItem->GetFirstObjs()) {
        if (!CellOf(last) || !CellOf(first)) continue;
        if (ioCreated) ioCreated->Append(CellOf(last));
        if (ioOrigins) ioOrigins->Append(CellOf(first));
      }
  });
}

}  // namespace

void QORkyvJournalUtil::ResultCellListFromCreation(QORVUXJournalList* iJournal, QORListPtrQORCell& ioCells, int) {
  CreationPairs(iJournal, &ioCells, nullptr);
}

void QORkyvJournalUtil::OriginalCellListFromCreation(QORVUXJournalList* iJournal, QORListPtrQORCell& ioCells, int) {
  CreationPairs(iJournal, nullptr, &ioCells);
}

void QORkyvJournalUtil::OriginalCellListFromDeletion(QORVUXJournalList* iJournal, QORListPtrQORCell& ioCells) {
  ForItems(iJournal, [&](QORVUXJournalItem* iItem) {
    if (iItem->GetDeletedObjects()) AppendCells(*iItem->GetDeletedObjects(), ioCells);
  });
}

void QORkyvJournalUtil::ResultCellListFromCreationOrModification(QORVUXJournalList* iJournal,
                                                                 QORListPtrQORCell& ioCells, int) {
  ForItems(iJournal, [&](QORVUXJournalItem* iItem) {
    if (iItem->GetType() < QORVUXJournal::Deletion) AppendCells(*iItem->GetLastObjs(), ioCells);
  });
}

void QORkyvJournalUtil::CreateAndAddCreationJournal(QORCell* iOrigin, QORCell* iCreated, QORVUXJournalList* ioJournal,
                                                    QORGeoFactory*, QORSoftwareConfiguration*) {
  QORListPtrQORGeometry origins;
  if (iOrigin) origins.Append(iOrigin);
  if (ioJournal) ioJournal->ReportCreation(origins, iCreated);
}

void QORkyvJournalUtil::CompleteMinimalValidJournal(QORVUXJournalList* ioJournal, const QORListPtrQORBody& iOrigins,
                                                    QORBody* iResult) {
  if (ioJournal && iResult) CompleteJournal(ioJournal, iOrigins, iResult);
}

void QORhvoUtilJournal::GetAfterCellsFromJournal(QORCell* iCell, QORVUXJournalList* iJournal,
                                                 QORListPtrQORCell& ioCells, int, int) {
  QORListPtrQORGeometry images;
  if (iJournal) iJournal->FindLasts(iCell, images, QORVUXJournalEnds | QORVUXJournalCellsOnly);
  AppendCells(images, ioCells);
}

void QORhvoUtilJournal::GetBeforeCellsFromJournal(QORCell* iCell, QORVUXJournalList* iJournal,
                                                  QORListPtrQORCell& ioCells, int, int) {
  QORListPtrQORGeometry origins;
  if (iJournal) iJournal->FindFirsts(iCell, origins, QORVUXJournalEnds | QORVUXJournalCellsOnly);
  AppendCells(origins, ioCells);
}

void QORhvoUtilJournal::GetCreatedEdgeListFromJournal(QORVUXJournalList* iJournal, QORListPtrQOREdge& ioEdges) {
  QORListPtrQORCell cells;
  QORTopJournalSpy(nullptr).GetCreatedCells(iJournal, 1, cells);
  for (QORCell* cell : cells) ioEdges.AppendUnique(cell->CastToEdge());
}

void QORhvoUtilJournal::GetDeletedEdgeListFromJournal(QORVUXJournalList* iJournal, QORListPtrQOREdge& ioEdges) {
  QORListPtrQORCell cells;
  QORkyvJournalUtil::OriginalCellListFromDeletion(iJournal, cells);
  for (QORCell* cell : cells)
    if (cell->CastToEdge()) ioEdges.AppendUnique(cell->CastToEdge());
}

int QORhvoUtilJournal::SearchReportDeletedFromJournal(QORCell* iCell, QORVUXJournalList* iJournal) {
  QORListPtrQORCell deleted;
  QORkyvJournalUtil::OriginalCellListFromDeletion(iJournal, deleted);
  return deleted.Locate(iCell) && iJournal->GetFate(iCell) == QORVUXJournalList::Gone;
}

void QORhvoUtilJournal::ChangeJournalType1ToType2(QORVUXJournalList* ioJournal, Type iFrom, Type iTo) {
  ForItems(ioJournal, [&](QORVUXJournalItem* iItem) {
    if (iItem->GetType() == iFrom) iItem->ChangeType(iTo);
  });
}

namespace {

void SuppressItemsOf(QORVUXJournalList* ioJournal, int iDimension) {
  ForItems(ioJournal, [&](QORVUXJournalItem* iItem) {
    auto& objects = *(iItem->GetLastObjs()->Size() ? iItem->GetLastObjs() : iItem->GetFirstObjs());
    if (objects.Size() && std::all_of(objects.begin(), objects.end(), [&](QORGeometry* iObject) {
          return CellOf(iObject) && CellOf(iObject)->GetDimension() == iDimension;
        }))
      RemoveItem(iItem);
  });
  if (ioJournal) ioJournal->RemoveInactive();
}

}  // namespace

void QORhvoUtilJournal::SuppressVertexJournalItem(QORVUXJournalList* ioJournal, int) { SuppressItemsOf(ioJournal, 0); }
void QORhvoUtilJournal::SuppressEdgeJournalItem(QORVUXJournalList* ioJournal, int) { SuppressItemsOf(ioJournal, 1); }

void QORhvoUtilJournal::SuppressVertexJournalItemFromBeforeObjects(QORVUXJournalList* ioJournal) {
  ForItems(ioJournal, [&](QORVUXJournalItem* iItem) {
    QORListPtrQORGeometry vertices;
    for (QORGeometry* object : *iItem->GetFirstObjs())
      if (CellOf(object) && CellOf(object)->CastToVertex()) vertices.Append(object);
    if (!vertices.Size()) return;
    iItem->GetFirstObjs()->Remove(vertices);
    iItem->ForgetObjects({});  // the journal's index follows
    if (!iItem->GetFirstObjs()->Size() && !iItem->GetLastObjs()->Size()) RemoveItem(iItem);
  });
  if (ioJournal) ioJournal->RemoveInactive();
}

void QORhvoUtilJournal::SuppressJournalItemIfFaceNotInBody(QORVUXJournalList* ioJournal, QORBody* iBody) {
  ForItems(ioJournal, [&](QORVUXJournalItem* iItem) {
    for (QORGeometry* object : *iItem->GetLastObjs())
      if (CellOf(object) && CellOf(object)->CastToFace() && !iBody->Contains(CellOf(object))) return RemoveItem(iItem);
  });
  if (ioJournal) ioJournal->RemoveInactive();
}

void QORhvoUtilJournal::SuppressJournalInfo(QORVUXJournalList* ioJournal) {
  ForItems(ioJournal, [](QORVUXJournalItem* iItem) { iItem->SetAssociatedInfo(nullptr); });
}

void QORhvoUtilJournal::PutInfoOnJournal(QORVUXJournalList* ioJournal, const QORListPtrQORFace& iFaces1,
                                         const QORListPtrQORFace& iFaces2) {
  auto names = [](QORVUXJournalItem* iItem, const QORListPtrQORFace& iFaces) {
    for (auto* objects : {iItem->GetFirstObjs(), iItem->GetLastObjs()})
      for (QORGeometry* object : *objects)
        if (CellOf(object) && iFaces.Locate(CellOf(object)->CastToFace())) return true;
    return false;
  };
  ForItems(ioJournal, [&](QORVUXJournalItem* iItem) {
    int value = names(iItem, iFaces1) ? 1 : names(iItem, iFaces2) ? 2 : 0;
    if (!value) return;
    auto* info = new QORVUXJournalInfo(value);
    iItem->SetAssociatedInfo(info);
    info->Release();
  });
}

void QORhvoUtilJournal::ReplaceFaceListFromJournal(QORListPtrQORFace& ioFaces, QORVUXJournalList* iJournal) {
  QORListPtrQORFace images;
  for (QORFace* face : ioFaces) {
    QORListPtrQORCell cells;
    GetAfterCellsFromJournal(face, iJournal, cells);
    for (QORCell* cell : cells)
      if (cell->CastToFace()) images.AppendUnique(cell->CastToFace());
  }
  ioFaces = images;
}

void QORhvoUtilJournal::FillListFromJournal(QORVUXJournalList* iJournal, QORListPtrQORFace& ioSide1,
                                            QORListPtrQORFace& ioLateral, QORListPtrQORFace& ioSide2) {
  ForItems(iJournal, [&](QORVUXJournalItem* iItem) {
    QORListPtrQORCell origins, made;
    AppendCells(*iItem->GetFirstObjs(), origins);
    AppendCells(*iItem->GetLastObjs(), made);
    bool fromFaces = std::any_of(origins.begin(), origins.end(), [](QORCell* cell) { return cell->CastToFace(); });
    bool second = iItem->GetAssociatedInfo() && iItem->GetAssociatedInfo()->GetValue() == 2;
    for (QORCell* cell : made)
      if (QORFace* face = cell->CastToFace()) (fromFaces ? second ? ioSide2 : ioSide1 : ioLateral).AppendUnique(face);
  });
}

void QORhvoUtilJournal::VisualDebugForJournal(QORVUXJournalList* iJournal) {
  ForItems(iJournal, [](QORVUXJournalItem* iItem) {
    for (QORGeometry* object : *iItem->GetLastObjs()) QORVUXDebug::Show(object);
  });
}

// Cells that other bodies hold as well are older than the result.
void QORCXTools::GetExpectedCellsForReporting(QORBody* iResult, QORListPtrQORCell& ioCells) {
  if (!iResult) return;
  QORListPtrQORCell cells;
  iResult->GetCells(-1, cells);
  for (QORCell* cell : cells)
    if (cell->GetDimension() < 3 && cell->GetPersistentTag() < iResult->GetPersistentTag()) ioCells.Append(cell);
}
