#include "Operators/GeneralFuse.h"

#include <algorithm>
#include <map>

#include "ComputedOperator.h"
#include "Cut/ShapeMerge.h"
#include "Cut/ShapeSplit.h"
#include "Geometry/Factory.h"
#include "Ground/ShapeGroups.h"
#include "Join/ShapeSimplify.h"
#include "Persistence/PersistentBody.h"
#include "Topology/Attributes.h"

QORVUXImplementMetaClass(QORTopCompatible, QORTopMultiResult);
QORVUXImplementMetaClass(QORGMMultiBodyMergerOpe, QORTopOperator);
QORVUXImplementMetaClass(QORHybDisconnect, QORTopOperator);

namespace {

// Volumes that share a face stand in one lump.
void JoinLumps(QORBody* ioBody) {
  std::map<QORCell*, QORDomain*, QORCellLess> lumpOf;  // face → the lump that it bounds
  for (int rank = 1; rank <= ioBody->GetNbDomains(); rank++) {
    QORDomain* lump = ioBody->GetDomain(rank)->CastToLump();
    if (!lump) continue;
    QORListPtrQORCell faces;
    for (int i = 1; i <= lump->GetNbCells(); i++) lump->GetCell(i)->GetCells(2, faces);
    QORDomain* home = lump;
    for (QORCell* face : faces)
      if (auto found = lumpOf.find(face); found != lumpOf.end()) home = found->second;
    for (QORCell* face : faces) lumpOf[face] = home;
    if (home == lump) continue;
    // It may also join lumps that stood apart until now.
    for (auto& [face, other] : lumpOf) {
      if (other == home || !faces.Locate(face)) continue;
      other = home;
    }
    for (int i = 1; i <= lump->GetNbCells(); i++) home->AddCell(lump->GetCell(i));
    ioBody->RemoveDomain(lump, 1);
    rank--;
  }
}

QORShapeOutcome Compatible(QORShapeRun& ioRun, const QORListPtrQORBody& iBodies, cutting::ClosedShells iClosed) {
  return cutting::Merge(ioRun.GetShapes(iBodies), iClosed, ioRun.GetProgress());
}

QORListPtrQORBody WithoutNulls(QORListPtrQORBody iBodies) {
  iBodies.RemoveNulls();
  return iBodies;
}

}  // namespace

QORTopCompatible::QORTopCompatible(QORGeoFactory* iFactory, const QORTopData& iData, const QORListPtrQORBody& iBodies)
    : QORTopMultiResult(1, iFactory, iData, QORBodyFreezeOn, new QORTopCompatibleVUX(iFactory, iData)),
      _bodies(iBodies) {
  for (QORBody* body : _bodies) AddInputBody(body, QORTopMainInput);
}

int QORTopCompatible::RunOperator() {
  QORShapeRun run(*this, QORShapeRun::Bare);
  auto* journal = new QORVUXJournalList(GetSoftwareConfiguration());
  QORBody* result = nullptr;
  QORError* error = VUXTkCompatCtx::Run([&] {
    result =
        run.Deliver(run.Compute([&] { return Compatible(run, _bodies, cutting::ClosedShells::StayShells); }), journal);
    if (result) JoinLumps(result);
    if (GetJournal()) journal->Duplicate(GetJournal());
  });
  if (error) {
    delete journal;
    QORError::Throw(error);
  }
  Results().AddResults(&result, &journal, 1);
  return 0;
}

QORTopCompatible* QORCreateCompatibleForVUX(QORGeoFactory* iFactory, const QORTopData& iData,
                                            const QORListPtrQORBody& iBodies) {
  QORListPtrQORBody bodies = WithoutNulls(iBodies);
  return iFactory && bodies.Size() ? new QORTopCompatible(iFactory, iData, bodies) : nullptr;
}

QORTopCompatible* QORCreateCompatibleForVUX(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody1,
                                            QORBody* iBody2) {
  QORListPtrQORBody bodies;
  bodies.Append(iBody1);
  bodies.Append(iBody2);
  return iBody1 && iBody2 ? QORCreateCompatibleForVUX(iFactory, iData, bodies) : nullptr;
}

QORTopOperator* QORCreateCompatibleForHJU(QORGeoFactory* iFactory, const QORTopData& iData,
                                          const QORListPtrQORBody& iBodies) {
  QORGMMultiBodyMergerOpe* merger = QORCreateGMMultiBodyMergerOpe(iFactory, iData, iBodies);
  if (merger) merger->SetDontCreateVolumesForClosedShells(1);
  return merger;
}

// ---------------------------------------------------------------- merger

QORGMMultiBodyMergerOpe::QORGMMultiBodyMergerOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                 const QORListPtrQORBody& iBodies)
    : QORTopOperator(iFactory, iData), _bodies(iBodies) {
  for (QORBody* body : _bodies) AddInputBody(body, QORTopMainInput);
}

int QORGMMultiBodyMergerOpe::RunOperator() {
  auto closed = _shellsStay ? cutting::ClosedShells::StayShells : cutting::ClosedShells::BecomeSolids;
  return QORRunAlgorithm(
      *this, [&](QORShapeRun& run) { return Compatible(run, _bodies, closed); }, QORShapeRun::Bare,
      [this](QORShapeRun&, QORBody* result) {
        JoinLumps(result);
        QORMidSurfaceAttr::CarryToImages(GetJournal(), result);
      });
}

QORGMMultiBodyMergerOpe* QORCreateGMMultiBodyMergerOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                       const QORListPtrQORBody& iBodies) {
  QORListPtrQORBody bodies = WithoutNulls(iBodies);
  return iFactory && bodies.Size() ? new QORGMMultiBodyMergerOpe(iFactory, iData, bodies) : nullptr;
}

QORGMMultiBodyMergerOpe* QORCreateGMMultiBodyMergerOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                       const QORListPtrQORPersistentBody& iBodies,
                                                       QORPersistentCellInfra*) {
  QORListPtrQORBody bodies;
  for (QORPersistentBody* body : iBodies)
    if (body) bodies.Append(body->GetBody());
  return QORCreateGMMultiBodyMergerOpe(iFactory, iData, bodies);
}

// ---------------------------------------------------------------- imprint

QORHybDisconnect::QORHybDisconnect(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, QORBody* iCutter)
    : QORTopOperator(iFactory, iData), _body(iBody), _cutter(iCutter) {
  AddInputBody(iBody, QORTopMainInput);
  AddInputBody(iCutter, QORTopOtherInput);
}

int QORHybDisconnect::RunOperator() {
  return QORRunAlgorithm(
      *this,
      [this](QORShapeRun& run) {
        TopoDS_Shape body = run.GetShape(_body);
        QORShapeOutcome outcome =
            cutting::Imprint(body, run.GetShape(_cutter), GetFactory()->GetResolution(), run.GetProgress());
        return _sliver > 0 && !outcome.shape.IsNull() ? cutting::WithoutSlivers(outcome, body, _sliver) : outcome;
      },
      QORShapeRun::Bare);
}

QORHybDisconnect* QORCreateTopDisconnect(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                         QORBody* iCutter) {
  return iFactory && iBody && iCutter ? new QORHybDisconnect(iFactory, iData, iBody, iCutter) : nullptr;
}

QORBody* QORTopBooleanOperator::Compatible(QORBody* iWire, QORBody* iPointsAndWires) {
  QORVUXCheck(iWire);
  if (!iPointsAndWires || iPointsAndWires->GetNbDomains() == 0) return iWire;
  return QORRunOnce(QORCreateTopDisconnect(_factory, _data, iWire, iPointsAndWires));
}
