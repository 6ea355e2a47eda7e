#include "AutoBase/Utilities.h"

#include <memory>
#include <unordered_set>

#include "AutoBase/Levels.h"
#include "Base/AtEnd.h"
#include "Base/TopData.h"
#include "Geometry/Factory.h"
#include "Geometry/Points.h"
#include "Operators/Domains.h"
#include "Operators/Primitives.h"
#include "Topology/BodyBuilding.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

QORVUXImplementMetaClass(QORAutoBaseUtilities, QOROracleObject);

/// Inner loops that bound other faces, too, stay.
static constexpr short QORVUXVersionLevel_Fillet_SmoothRibWithHybShell = 4001;

QORBody* QORAutoBaseUtilities::CreateBodyFromCellPack(const QORListPtrQORCell& iCells,
                                                      const QORRawCollint* iOrientations,
                                                      QORListPtrQORDomain* ioDomains) {
  if (!iCells.Size()) return nullptr;
  QORGeoFactory* const factory = QORVUXCheck(_context)->GetFactory();
  QORBody* const body = QORTopTools::CreateBodyWithTheSameTypeOf(iCells[1], factory);
  if (!body) return nullptr;
  QORListPtrQORDomain domains;
  const QORAtEnd clean([&] {
    if (!domains.Size()) factory->Remove(body);
  });
  const auto error = QORTry([&] {
    std::unique_ptr<QORTopCreateDomains> create(
        QORCreateTopCreateDomains(body, iCells, iOrientations ? *iOrientations : QORRawCollint(), domains,
                                  QORTopData(GetOracle()->GetSoftwareConfiguration())));
    create->Run();
  });
  if (error) domains.RemoveAll();
  if (!domains.Size()) return nullptr;
  if (ioDomains) ioDomains->Append(domains);
  return body;
}

// ------------------------------------------------------------------ copies

/// Clones the body alone, and tells the journal.
static QORBody* Clone(QORCloneManager& ioClones, QORBody* iBody, QORVUXJournalList* ioJournal) {
  ioClones.Add(QORVUXCheck(iBody));
  ioClones.Run();
  QORListPtrQORCell cells;
  iBody->GetCells(-1, cells);
  if (ioJournal)
    for (QORCell* cell : cells)
      if (cell->GetDimension() < 3) ioClones.Report(cell, ioJournal);
  return static_cast<QORBody*>(QORVUXCheck(ioClones.GetClone(iBody)));
}

/// The clones of the edges lie on the cells of the support, or on the clones of these, that the edges lie on.
static void CopySupports(const QORCloneManager& iClones, QORBody* iBody, QORBody* iSupport,
                         const QORCloneManager* iSupportClones) {
  QORListPtrQORCell edges;
  iBody->GetCells(1, edges);
  for (QORCell* edge : edges) {
    QORCell* const clone = static_cast<QORCell*>(QORVUXCheck(iClones.GetClone(edge)));
    const auto liesOn = [&](QORCell* iCell, short iOrientation) {
      if (iSupportClones) iCell = static_cast<QORCell*>(QORVUXCheck(iSupportClones->GetClone(iCell)));
      clone->AddSupport(iCell, iOrientation);
    };
    QORListPtrQORCell supports;
    edge->GetSupports(iSupport, supports);
    for (QORCell* support : supports) {
      short orientation = 1;
      edge->GetGeometryOn(support, &orientation);
      liesOn(support, orientation);
    }
    if (supports.Size() || !iSupport->Contains(edge)) continue;
    QORRawCollint sides;
    edge->GetBoundedCells(iSupport, supports, &sides);
    if (supports.Size()) liesOn(supports[1], short(sides[1]));
  }
}

QORBody* QORAutoBaseUtilities::CloneWithLyingOn(QORBody* iBody, QORVUXJournalList* ioJournal, QORBody* iSupport) {
  QORCloneManager clones(GetFactory(), 1, GetOracle()->GetSoftwareConfiguration());
  QORBody* const clone = Clone(clones, iBody, ioJournal);
  if (iSupport) CopySupports(clones, iBody, iSupport, nullptr);
  return clone;
}

void QORAutoBaseUtilities::DualCloneWithLyingOn(QORBody* iBody, QORBody*& oClone, QORBody* iSupport,
                                                QORBody*& oSupportClone, QORVUXJournalList* ioJournal) {
  QORSoftwareConfiguration* const configuration = GetOracle()->GetSoftwareConfiguration();
  QORCloneManager clones(GetFactory(), 1, configuration), supportClones(GetFactory(), 1, configuration);
  oClone = Clone(clones, iBody, ioJournal);
  oSupportClone = nullptr;
  if (!iSupport) return;
  oSupportClone = Clone(supportClones, iSupport, nullptr);
  CopySupports(clones, iBody, iSupport, &supportClones);
}

// ------------------------------------------------------------------ new and changed bodies

QORBody* QORAutoBaseUtilities::CreateBodyFromCurve(QORCurve* iCurve, const QORCrvLimits& iLimits, short iOrientation,
                                                   QORVUXJournalList* ioJournal) {
  QORBody* wire = nullptr;
  const auto error = QORTry([&] {
    const std::unique_ptr<QORTopWire> create(
        QORCreateTopWire(GetFactory(), QORTopData(GetOracle()->GetSoftwareConfiguration(), ioJournal), 1, &iCurve,
                         &iLimits, &iOrientation));
    create->Run();
    wire = create->GetResult();
  });
  return error ? nullptr : wire;
}

QORVertex* QORAutoBaseUtilities::CreateVertexInBody(QORBody* ioBody, const QORMathPoint& iPoint) {
  QORListPtrQORPoint points;
  points.Append(GetFactory()->CreatePoint(iPoint));
  QORVertex* const vertex = QORVUXCheck(QORVUXCheck(ioBody)->CreateVertex(GetFactory()->CreateMacroPoint(points)));
  QORDomain* const domain = QORVUXCheck(ioBody->CreateDomain(0));
  domain->AddCell(vertex);
  ioBody->AddDomain(domain);
  return vertex;
}

QORBody* QORAutoBaseUtilities::RemoveInternalLoops(QORBody* iBody, QORVUXJournalList* ioJournal,
                                                   const QORListPtrQOREdge& iEdges) {
  const std::unordered_set<const QORCell*> edges(iEdges.begin(), iEdges.end());
  const bool onlyFree = QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_Fillet_SmoothRibWithHybShell);
  const auto mayGo = [&](QORDomain* iLoop) {
    if (iLoop->GetLocation() != -1) return false;
    bool holdsOne = false;
    for (int i = 1; i <= iLoop->GetNbCells(); i++) {
      QORCell* const edge = iLoop->GetCell(i);
      if (onlyFree && edge->GetNbBoundedCells(iBody) != 1) return false;
      holdsOne = holdsOne || edges.count(edge);
    }
    return holdsOne;
  };

  const QORTopData data(GetOracle()->GetSoftwareConfiguration(), ioJournal);
  QORBody* const result = QORVUXCheck(GetFactory()->CreateBody());
  const std::unique_ptr<QORSmartBodyDuplicator> copy(result->CreateDuplicator(QORVUXCheck(iBody), data));
  copy->SetFullDuplication(1);
  copy->Run();
  QORListPtrQORCell faces;
  QORListPtrQORGeometry gone;
  iBody->GetCells(2, faces);
  for (QORCell* face : faces)
    for (int i = 1; i <= face->GetNbDomains(); i++) {
      QORDomain* const loop = face->GetDomain(i);
      if (!mayGo(loop)) continue;
      QORCell* const image = QORVUXCheck(copy->GetImage(face));
      QORListPtrQORCell cells;
      image->GetDomain(i)->GetCells(0, cells);
      image->GetDomain(i)->GetCells(1, cells);
      for (QORCell* cell : cells) gone.Append(cell);
      image->RemoveDomain(image->GetDomain(i));
      break;
    }
  result->Complete(1, "", data);
  QORListPtrQORGeometry deleted;
  for (QORGeometry* cell : gone)
    if (!result->Contains(static_cast<QORCell*>(cell))) deleted.AppendUnique(cell);
  if (ioJournal && deleted.Size()) ioJournal->ReportDeletion(deleted);
  return result;
}

void QORAutoBaseUtilities::ReleaseAttribute(const QORListPtrQORCell& iCells, QORVUXAttrId* iKind) {
  for (QORCell* cell : iCells)
    if (!cell->IsDead() && cell->GetAttribute(iKind)) cell->RemoveAttribute(iKind);
}

// ------------------------------------------------------------------ through journals

bool QORAutoBaseUtilities::GetEdgesFromFaceThroughCreateAndModify(QORFace* iFace, QORVUXJournalList* iJournal,
                                                                  QORListPtrQOREdge& ioEdges, bool iOnFaceOnly) {
  QORTopJournalSpy spy(GetOracle()->GetSoftwareConfiguration());
  if (iOnFaceOnly) spy.SetChildEdgeShouldHaveAPLineOnParentFace(1);
  QORListPtrQORCell cells;
  spy.SpyCell(QORVUXCheck(iFace), QORVUXCheck(iJournal), cells);
  for (QORCell* cell : cells)
    if (QOREdge* const edge = cell->CastToEdge()) ioEdges.Append(edge);
  return cells.Size() > 0;
}

QOREdge* QORAutoBaseUtilities::FollowCurveWithJournal(QORCurve* iCurve, QORVUXJournalList* iJournal) {
  QORListPtrQORGeometry images;
  QORVUXCheck(iJournal)->FindLasts(QORVUXCheck(iCurve), images, QORVUXJournalEnds);
  for (QORGeometry* image : images)
    if (auto* const edge = dynamic_cast<QOREdge*>(image)) return edge;
  return nullptr;
}
