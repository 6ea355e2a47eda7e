#include "Zones/DraftZones.h"

#include <algorithm>

#include "AutoBase/Extract.h"
#include "AutoBase/Generator.h"
#include "AutoBase/Skeleton.h"
#include "Maths/Tolerance.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"
#include "Zones/HardZoneConstructor.h"

QORVUXImplementMetaClass(QORAutoDraftPolyLineExtractCouple, QORAutoBasePolyLineExtractCouple);
QORVUXImplementMetaClass(QORAutoDraftRibbon, QORAutoBaseRibbon);
QORVUXImplementMetaClass(QORAutoDraftLinearZone, QORAutoBaseLinearZone);
QORVUXImplementMetaClass(QORAutoDraftLinearZoneConstructor, QORAutoBaseConstructor);
QORVUXImplementMetaClass(QORAutoDraftLinearZoneInit, QORAutoBaseLinearZoneInit);
QORVUXImplementMetaClass(QORAutoDraftLinearZoneInitConstructor, QORAutoBaseLinearZoneInitConstructor);
QORVUXImplementMetaClass(QORAutoDraftLinearZoneCreator, QORAutoBaseLinearZoneCreator);
QORVUXImplementMetaClass(QORAutoDraftHardZoneCreator, QORAutoBaseHardZoneCreator);
QORVUXImplementMetaClass(QORAutoDraftMultiZoneCreator, QORAutoBaseMultiZoneCreator);

// ------------------------------------------------------------------ between two lines

void QORAutoDraftPolyLineExtractCouple::OnExtractsSet() {
  for (const int side : {-1, 1})
    if (QORAutoDraftPolyPointData::PlaceOf(GetExtremity(side, 1)).IsNeutral()) _neutralSide = side;
}

QORListPtrQORFace QORAutoDraftPolyLineExtractCouple::ComputeFaceLists() const {
  QORListPtrQORFace walls;
  for (const int side : {1, -1}) {
    QORListPtrQORAutoBasePolyPoint points;
    GetExtract(side)->GetPolyPoints(points);
    for (const QORAutoBasePolyPoint* point : points)
      if (QORFace* const wall = QORAutoDraftPolyPointData::PlaceOf(point).wall) walls.AppendUnique(wall);
  }
  return walls;
}

template <class Ribbon>
static QORAutoBaseLinearZone* CreateZoneWith(QORAutoDraftPolyLineExtractCouple* iCouple) {
  auto* const zone = new QORAutoDraftLinearZone(iCouple->GetOracle(), iCouple->GetSlope());
  zone->SetPolyLineExtractCouple(iCouple);
  zone->SetRibbon(std::make_unique<Ribbon>(zone));
  return zone;
}
QORAutoBaseLinearZone* QORAutoDraftNeutralPolyLineExtractCouple::CreateLinearZone() {
  return CreateZoneWith<QORAutoDraftNeutralRibbon>(this);
}
QORAutoBaseLinearZone* QORAutoDraftReflectPolyLineExtractCouple::CreateLinearZone() {
  return CreateZoneWith<QORAutoDraftReflectRibbon>(this);
}
QORAutoBaseLinearZone* QORAutoDraftSlaveNeutralPolyLineExtractCouple::CreateLinearZone() {
  return CreateZoneWith<QORAutoDraftSlaveNeutralRibbon>(this);
}

QORAutoDraftRibbon::QORAutoDraftRibbon(QORAutoDraftLinearZone* iZone)
    : QORAutoBaseRibbon(QORVUXCheck(iZone)->GetOracle()), _zone(iZone) {}
QORAutoBaseLinearZone* QORAutoDraftRibbon::GetLinearZone() { return _zone; }
const QORAutoDraftPolyLineExtractCouple& QORAutoDraftRibbon::GetCouple() const {
  return *QORVUXCheck(_zone->GetPolyLineExtractCouple()->GetAsAutoDraftExtractCouple());
}
bool QORAutoDraftRibbon::IsValid(QORAutoBaseThreadContext*, QORPersistentCellsJournal*) {
  _walls = GetCouple().ComputeFaceLists();
  return _walls.Size() > 0;
}
WallLedger::Maker QORAutoDraftRibbon::GetMaker() const {
  const auto isUneven = [&](QORFace* wall) { return GetCouple().IsUneven(wall); };
  return std::ranges::any_of(GetBorderFaces(), isUneven) ? WallLedger::Hanging : WallLedger::Turning;
}

bool QORAutoDraftSlaveNeutralRibbon::HangsFromRound() const {
  const QORAutoDraftPolyLineExtractCouple& couple = GetCouple();
  return QORAutoDraftPolyPointData::PlaceOf(couple.GetExtremity(couple.GetNeutralSide(), 1)).kind == WallPlace::Reflect;
}
bool QORAutoDraftSlaveNeutralRibbon::WaitsBeside(const QORAutoDraftRibbon& iOther) const {
  const QORAutoDraftSlaveNeutralRibbon* const other = iOther.GetAsSlaveNeutralRibbon();
  return other && HangsFromRound() != other->HangsFromRound();
}

std::optional<QORAutoDraftCutRibbon::Place> QORAutoDraftReflectRibbon::GetBorderVertexAndTangent(
    const QORAutoDraftHardZoneSubSubSector& iPiece, int iSide, const WallSlope& iSlope,
    const QORAutoDraftHardZoneConstructor& iCorner) {
  const QORAutoDraftPolyLineSupportEdge& last = iPiece.GetStretch(iSide);
  const double share = iSide > 0;
  const QORMathPoint corner = last.PointAt(share);
  std::optional<QORAutoDraftCutRibbon::Place> end;
  if (const QORMathVector normal = last.NormalAt(last.ground, share); iSlope.Spare(normal) == 0) {
    end = QORAutoDraftCutRibbon::Place{corner, normal, last.ComputeTangentAtPoint(share)};
  } else {
    QORListPtrQOREdge edges;
    QORTopTools::GetAllEdges(last.ground, edges);
    for (QOREdge* edge : edges)
      for (QORVertex* const vertex : {edge->GetStartVertex(), edge->GetEndVertex()})
        if (QORMathPoint point;
            !end && edge != last.edge && vertex->GetMathPoint(point) >= 0 && point.DistanceTo(corner) <= QORResolution)
          end = iCorner.ComputeCriticalPoint(edge, last.ground, last.shell, iSlope.angle, corner);
  }
  // The line runs as the border below it, on which the round leaves its wall.
  for (const QORAutoDraftPolyLineSupportEdge* stretch : iPiece.GetStretches())
    if (end && stretch->isSmooth) {
      end->curvature = stretch->CurvatureAt(share, iSlope.pulling);
      if (iSide < 0) break;
    }
  return end;
}

void QORAutoDraftLinearZone::CreateConstructor() { SetConstructor(new QORAutoDraftLinearZoneConstructor(this)); }
void QORAutoDraftLinearZoneConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                                                 QORPersistentCellsJournal* ioJournal) {
  _zone->GetRibbon().CheckValidity(iContext->GetThreadContext(), ioJournal) ? SetBuilt() : SetFailure();
}

QORAutoBaseLinearZoneInit* QORAutoDraftLinearZone::CreateInit(int iSide) {
  return SetInit(iSide, new QORAutoDraftLinearZoneInit(GetOracle(), this, iSide));
}
void QORAutoDraftLinearZoneInit::CreateConstructor() {
  auto* const constructor = new QORAutoDraftLinearZoneInitConstructor(GetOracle());
  constructor->SetLinearZoneInit(this);
  SetConstructor(constructor);
}
void QORAutoDraftLinearZoneInitConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext*,
                                                                     QORPersistentCellsJournal*) {
  const QORAutoDraftLinearZone* const zone = GetInit()->GetLinearZone()->GetAsDraftLinearZone();
  const QORAutoDraftPolyLineExtractCouple& couple = *zone->GetPolyLineExtractCouple()->GetAsAutoDraftExtractCouple();
  const int side = couple.GetNeutralSide(), inward = -side * GetInit()->GetSide();
  const auto isTooSteepAt = [&](const QORAutoBasePolyPoint* iPoint) {
    const QORMathVector way = iPoint->GetNeighbour(inward)->GetMathPoint() - iPoint->GetMathPoint();
    return zone->GetSlope().IsTooSteep(QORMathDirection(way));
  };
  QORAutoBasePolyPoint* const end = couple.GetExtremity(side, -inward);
  QORAutoBasePolyPoint* limit = end;
  for (int left = couple.GetExtract(side)->GetNumberOfPoints() / 2 - 1; left > 0 && isTooSteepAt(limit); left--)
    limit = limit->GetNeighbour(inward);
  if (limit != end && isTooSteepAt(limit))
    Trace("#t : Warning unable to create a limiting element with angle greater than stopping angle");
  // The border between two points may still be too steep at the first one.
  if (limit != end) limit = limit->GetNeighbour(inward);
  GetInit()->GetAsDraftLinearZoneInit()->SetLimit(end, inward, limit);
  SetBuilt();
}

// ------------------------------------------------------------------ which zones there are

void QORAutoDraftHardZoneCreator::CreateZone(QORAutoBaseSkeletonElement* iElement, QORListPtrQORAutoBaseZone& ioZones,
                                             QORListPtrQORAutoBaseTrack& ioTracks,
                                             QORListPtrQORAutoBaseBuildableObject& ioObjects) {
  QORAutoBaseSkeletonJoint* const joint = QORVUXCheck(iElement->GetAsJoint());
  QORListPtrQORAutoBaseTrack tracks;
  QORRawCollint orientations;
  CreateTracksForCouples(joint, tracks, orientations);
  ioTracks.Append(tracks);
  auto* const zone = new QORAutoDraftHardZone(GetOracle(), _slope);
  ioZones.Append(zone);
  zone->AddTracks(tracks, orientations);
  QORAutoBaseHardZoneInit* const init = QORVUXCheck(GetOwner())->CreateHardZoneInit(zone);
  ioObjects.Append(init);
  FillHardZoneInit(joint, init, nullptr);
  init->CreateConstructor();
  zone->CreateConstructor();
  joint->SetAssociatedObject(zone);
  joint->SetHandled(true);
}

QORAutoDraftMultiZoneCreator::QORAutoDraftMultiZoneCreator(QORTopOracle* iOracle,
                                                           QORAutoBaseBuildableObjectsInstanciator* iOwner,
                                                           const WallSlope& iSlope)
    : QORAutoBaseMultiZoneCreator(iOracle, iOwner) {
  AddCreator(new QORAutoDraftLinearZoneCreator(iOracle, iOwner));
  AddCreator(new QORAutoDraftHardZoneCreator(iOracle, iOwner, iSlope));
}
