#include "Zones/LinearZones.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "AutoBase/AtomicOperation.h"
#include "AutoBase/Extract.h"
#include "AutoBase/LinkTrack.h"
#include "AutoBase/PolyLine.h"
#include "AutoBase/PolyPoint.h"
#include "Geometry/Curves.h"
#include "Geometry/Factory.h"
#include "Ground/NarrowFaces.h"
#include "Lines/PolyPointData.h"
#include "Persistence/PersistentBody.h"
#include "Zones/CornerZones.h"

QORVUXImplementMetaClass(QORAutoFilletBitangentPolyLineExtractCouple, QORAutoBasePolyLineExtractCouple);
QORVUXImplementMetaClass(QORAutoFilletStepPolyLineExtractCouple, QORAutoBasePolyLineExtractCouple);
QORVUXImplementMetaClass(QORAutoFilletWallPolyLineExtractCouple, QORAutoBasePolyLineExtractCouple);
QORVUXImplementMetaClass(QORAutoFilletRibbon, QORAutoBaseRibbon);
QORVUXImplementMetaClass(QORAutoFilletLinearZone, QORAutoBaseLinearZone);
QORVUXImplementMetaClass(QORAutoFilletBitangentLinearZone, QORAutoFilletLinearZone);
QORVUXImplementMetaClass(QORAutoFilletStepLinearZone, QORAutoFilletLinearZone);
QORVUXImplementMetaClass(QORAutoFilletWallLinearZone, QORAutoFilletLinearZone);
QORVUXImplementMetaClass(QORAutoFilletBitangentLinearZoneInit, QORAutoBaseLinearZoneInit);
QORVUXImplementMetaClass(QORAutoFilletRibbonLinearZoneConstructor, QORAutoBaseConstructor);
QORVUXImplementMetaClass(QORAutoFilletBitangentLinearZoneInitConstructor, QORAutoBaseLinearZoneInitConstructor);
QORVUXImplementMetaClass(QORAutoFilletLinearZoneInitFrom3XConstructor, QORAutoFilletBitangentLinearZoneInitConstructor);

using BitangentCouple = QORAutoFilletBitangentPolyLineExtractCouple;
using StepCouple = QORAutoFilletStepPolyLineExtractCouple;
using WallCouple = QORAutoFilletWallPolyLineExtractCouple;
using BitangentZone = QORAutoFilletBitangentLinearZone;
using Init = QORAutoFilletBitangentLinearZoneInit;

static constexpr double kPoint = 0.05;  // in radii: frontiers nearer than that have met

// ------------------------------------------------------------------ couples

template <class Zone>
static QORAutoBaseLinearZone* CreateZoneOf(QORAutoBasePolyLineExtractCouple* iCouple) {
  auto* const zone = new Zone(iCouple->GetOracle());
  zone->SetPolyLineExtractCouple(iCouple);
  return zone;
}
QORAutoBaseLinearZone* BitangentCouple::CreateLinearZone() { return CreateZoneOf<BitangentZone>(this); }
QORAutoBaseLinearZone* StepCouple::CreateLinearZone() { return CreateZoneOf<QORAutoFilletStepLinearZone>(this); }
QORAutoBaseLinearZone* WallCouple::CreateLinearZone() { return CreateZoneOf<QORAutoFilletWallLinearZone>(this); }

bool StepCouple::GetExtremityObject(int iSide, double& oRadius) {
  const QORAutoBasePolyPoint* const end = GetExtremity(iSide, 1);
  const int kind = end && end->HasData() ? QORAutoFilletPolyPointData::Of(end).GetKind() : 0;
  oRadius = kind ? GetRadius(kind > 0) : 0;
  return kind != 0;
}

void WallCouple::GetSupports(QORListPtrQORAutoBasePolyLineSupport& ioSupports) {
  if (!_supports) {
    _supports = std::make_unique<QORListPtrQORAutoBasePolyLineSupport>();
    for (const int side : {-1, 1}) {
      QORListPtrQORAutoBasePolyPoint points;
      GetExtract(side)->GetPolyPoints(points);
      for (const QORAutoBasePolyPoint* point : points)
        _supports->AppendUnique(QORAutoFilletPolyPointData::Of(point).GetCollidedSupport());
    }
  }
  ioSupports.Append(*_supports);
}

// ------------------------------------------------------------------ zones

QORAutoFilletLinearZone::QORAutoFilletLinearZone(QORTopOracle* iOracle)
    : QORAutoBaseLinearZone(iOracle), _ribbon(iOracle, this) {
  SetSewWithoutShell(true);
}

void QORAutoFilletLinearZone::CreateConstructor() {
  auto* const constructor = new QORAutoFilletRibbonLinearZoneConstructor(GetOracle());
  constructor->SetZone(this);
  SetConstructor(constructor);
}
double BitangentZone::GetRadius() const {
  return static_cast<BitangentCouple*>(GetPolyLineExtractCouple())->GetRadius();
}
QORAutoBaseLinearZoneInit* BitangentZone::CreateInit(int iSide) { return SetInit(iSide, new Init(this, iSide)); }

/// Wherever the ball rests at that end, the faces beside the edge go on smoothly: nothing is left of its strip.
bool BitangentZone::IsPointedEnd(int iEnd) {
  QORAutoBasePolyLineExtractCouple* const couple = GetPolyLineExtractCouple();
  double distance = 0;
  return !couple->IsClosed() && couple->GetExtremityDistance(iEnd, distance) && distance < kPoint * GetRadius();
}

/// Balls of two radii lie against a step: the smaller one leaves the other's side less far.
double QORAutoFilletStepLinearZone::GetSetbackFactor(int iSide) {
  double own = 0, other = 0;
  if (!GetPolyLineExtractCouple()->GetExtremityObject(iSide, own) ||
      !GetPolyLineExtractCouple()->GetExtremityObject(-iSide, other))
    return std::sqrt(2.);
  return 2 * std::sqrt(2.) / (std::pow(other / own, 0.75) + 1);
}

// ------------------------------------------------------------------ which edges

QORAutoBaseLinearZone* QORAutoFilletRibbon::GetLinearZone() { return _zone; }

bool QORAutoFilletRibbon::IsValid(QORAutoBaseThreadContext*, QORPersistentCellsJournal*) {
  const QORAutoBasePolyLineExtractCouple& couple = *_zone->GetPolyLineExtractCouple();
  std::unordered_set<QOREdge*> known;
  for (const int side : {1, -1}) {
    QORListPtrQORAutoBasePolyPoint points;
    couple.GetExtract(side)->GetPolyPoints(points);
    for (const QORAutoBasePolyPoint* point : points) {
      const FilletContact& contact = QORAutoFilletPolyPointData::Of(point).GetContact();
      if (!contact.edge || contact.radius == 0 || !contact.convexity || !known.insert(contact.edge).second) continue;
      QORPersistentEdge* const name =
          QORPersistentEdge::GetUniquePersistentEdgeFromQOREdge(GetOracle()->GetPersistentCellFactory(), contact.edge);
      _edges.push_back({name, contact.radius, contact.convexity > 0});
    }
  }
  return !_edges.empty();
}

void QORAutoFilletRibbonLinearZoneConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                                                        QORPersistentCellsJournal* ioJournal) {
  QORAutoFilletRibbon& ribbon = QORVUXCheck(_zone)->GetRibbon();
  if (!ribbon.CheckValidity(iContext->GetThreadContext(), ioJournal)) {
    _zone->GetRequest().reason = "no sharp edge runs there";
    return SetFailure();
  }
  _zone->GetRequest().edges = ribbon.GetEdges();
  SetBuilt();
}

// ------------------------------------------------------------------ where they end

void Init::CreateConstructor() {
  auto* const constructor = new QORAutoFilletBitangentLinearZoneInitConstructor(GetOracle());
  constructor->SetLinearZoneInit(this);
  SetConstructor(constructor);
}
void Init::CreateConstructorFrom3X(QORAutoFilletTritangentZoneInit* iCorner) {
  auto* const constructor = new QORAutoFilletLinearZoneInitFrom3XConstructor(GetOracle(), iCorner);
  constructor->SetLinearZoneInit(this);
  SetConstructor(constructor);
}
void Init::GetRadiusAndOrientation(double& oRadius, int& oOrientation) const {
  oRadius = _zone->GetRadius(), oOrientation = _zone->GetPolyLineExtractCouple()->GetOrientation();
}

void Init::StopAt(QORAutoBaseThreadContext* iContext, const QORMathPoint& iBall) {
  QORAutoFilletRibbon& ribbon = _zone->GetRibbon();
  if (!ribbon.CheckValidity(iContext, nullptr)) return;
  double least = QORMathInfinite;
  for (const FilletRequest::Edge& one : ribbon.GetEdges()) {
    QOREdge* const edge = one.name->GetEdgeRepresentation(iContext, one.name->GetDefaultContainer());
    if (!edge) continue;
    const QORMathPoint place = NearestOn(edge, iBall);
    if (place.DistanceTo(iBall) >= least) continue;
    least = place.DistanceTo(iBall);
    _stop.place = place, _stop.ribbon = _zone;
    _hasStop = true;
  }
  // The frontier leaves the corner along the edge.
  const QORAutoBasePolyLineExtract& along = *_zone->GetPolyLineExtractCouple()->GetExtract(1);
  const int last = along.GetNumberOfPoints();
  const auto pointAt = [&](int rank) { return along.GetPolyPoint(rank)->GetMathPoint(); };
  _stop.inwards =
      GetSide() > 0 ? pointAt(std::max(last - 1, 1)) - pointAt(last) : pointAt(std::min(2, last)) - pointAt(1);
  _hasStop = _hasStop && _stop.inwards.SquareNorm() > 0;
}

void QORAutoFilletBitangentLinearZoneInitConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                                                               QORPersistentCellsJournal*) {
  Init& init = *GetBitangentInit();
  QORAutoBasePolyPoint *first, *second;
  const bool isFree = init.GetBitangentZone()->GetPolyLineExtractCouple()->IsClosed() || !init.GetHardZoneInit();
  if (!isFree && !init.HasStop() && init.GetExtremityPolyPoints(first, second) == S_OK)
    init.StopAt(iContext->GetThreadContext(),
                first->GetMathPoint() + (second->GetMathPoint() - first->GetMathPoint()) * .5);
  SetBuilt();
}

void QORAutoFilletLinearZoneInitFrom3XConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                                                            QORPersistentCellsJournal*) {
  if (!_corner->IsComputed()) return SetFailure();
  GetBitangentInit()->StopAt(iContext->GetThreadContext(), _corner->GetBall().centre);
  SetBuilt();
}
QORAutoBaseConstructor* QORAutoFilletLinearZoneInitFrom3XConstructor::CreateUnleashedConstructor(
    QORListPtrQORAutoBaseConstructor&) {
  Trace("[!!] Degrade spherical track in standard track", nullptr, 1);
  auto* const plain = new QORAutoFilletBitangentLinearZoneInitConstructor(GetOracle());
  plain->SetLinearZoneInit(GetInit());
  return plain;
}
