#include "Zones/HardZones.h"

#include <algorithm>
#include <sstream>

#include "Geometry/Curves.h"
#include "Geometry/Surfaces.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

QORVUXImplementMetaClass(QORAutoDraftHardZone, QORAutoBaseHardZone);
QORVUXImplementMetaClass(QORAutoDraftHardZoneConstructor, QORAutoBaseConstructor);

using End = QORAutoDraftHardZoneSubSubSector;

void QORAutoDraftHardZone::CreateConstructor() { SetConstructor(new QORAutoDraftHardZoneConstructor(this)); }

// ------------------------------------------------------------------ how two walls meet

/// Of the edges between two walls the nearest to a place. Null: there is none.
static QOREdge* FindEdgeBetween(QORFace* iOne, QORFace* iOther, const QORMathPoint& iNear) {
  QORListPtrQOREdge own, others;
  QORTopTools::GetAllEdges(iOne, own), QORTopTools::GetAllEdges(iOther, others);
  QOREdge* nearest = nullptr;
  double least = QORMathInfinite;
  for (QOREdge* edge : own)
    for (QORVertex* const end : {edge->GetStartVertex(), edge->GetEndVertex()}) {
      QORMathPoint point;
      if (!others.Locate(edge) || end->GetMathPoint(point) < 0) continue;
      if (const double distance = (point - iNear).SquareNorm(); distance < least) least = distance, nearest = edge;
    }
  return nearest;
}

static End::Junction JunctionOf(const WallPlace& iBefore, const WallPlace& iAfter) {
  QOREdge* const edge = FindEdgeBetween(iBefore.wall, iAfter.wall, iBefore.point);
  if (!edge) return End::Apart;
  QORTopSharpness sharpness;
  if (edge->GetSharpness(QORTopData(), iBefore.wall, iAfter.wall, sharpness)) return End::Unknown;
  if (sharpness.kind == 2) return End::Flat;
  return sharpness.convexity < 0 ? End::Concave : sharpness.convexity > 0 ? End::Convex : End::Unknown;
}

namespace {

/// Geometry that stays while its functions are used.
struct Locked {
  explicit Locked(const QORGeometry* iGeometry) : geometry(iGeometry) { geometry->Lock(); }
  Locked(const Locked&) = delete;
  ~Locked() { geometry->Unlock(); }
  const QORGeometry* const geometry;
};

}  // namespace

/// The normal of the round is square to the pulling direction at the wall and turns towards it along the edge.
std::optional<QORMathPoint> QORAutoDraftHardZoneConstructor::ComputeCriticalPoint(const WallPlace& iNeutral) const {
  QORSurface* const surface = iNeutral.ground->GetSurface();
  QORSurParam place;
  QORMathVector normal;
  QORCrvParam start, end;
  QORPCurve* const along = iNeutral.edge->GetPCurve(iNeutral.ground, 0, nullptr, &start, &end);
  if (!along || !surface->GetParamOf(iNeutral.point, place) || !surface->EvalNormal(place, normal)) return {};
  const QORMathVector towards = _zone->GetPullingDirection() * (normal * _zone->GetPullingDirection() < 0 ? -1 : 1);

  const Locked ground(surface), line(along);
  QORMathFunctionXY *x, *y, *z;
  QORMathFunctionX *u, *v;
  surface->GetFunctions(x, y, z), along->GetFunctions(u, v);
  QORMathNormal normals(GetOracle()->Tolerance(), GetOracle()->GetSoftwareConfiguration());
  normals.SetFunctions(x, y, z);
  const QORAutoDraftNormalToSurfaceEquation steepness(GetOracle()->GetSoftwareConfiguration(), &normals, towards);
  const QORMathComposedX onEdge(&steepness, u, v);
  const QORMathFunctionX* const terms[] = {&onEdge};
  const double coefficients[] = {1};
  const QORMathLinearCombinationX spare(1, terms, coefficients, -_zone->GetSine());
  QORRawColldouble roots;
  SolveFunctionX(&spare, std::min(start.GetParam(), end.GetParam()), std::max(start.GetParam(), end.GetParam()),
                 nullptr, GetOracle()->GetSoftwareConfiguration(), roots);
  std::optional<QORMathPoint> nearest;
  for (const double root : roots) {
    QORMathPoint point;
    if (along->EvalPoint(QORCrvParam(root), point) &&
        (!nearest || (point - iNeutral.point).SquareNorm() < (*nearest - iNeutral.point).SquareNorm()))
      nearest = point;
  }
  return nearest;
}

void QORAutoDraftHardZoneConstructor::ComputeTransition(End& ioBefore, const End& iAfter) const {
  const WallPlace *const before = ioBefore.end->GetPlace(), *const after = iAfter.end->GetPlace();
  if (!before || !after) return;
  ioBefore.junction = JunctionOf(*before, *after);
  if ((before->kind == WallPlace::Reflect) != (after->kind == WallPlace::Reflect))
    ioBefore.criticalPoint = ComputeCriticalPoint(before->kind == WallPlace::Neutral ? *before : *after);
}

// ------------------------------------------------------------------ corners

void QORAutoDraftHardZoneConstructor::DeclareExpectations() {
  for (const QORAutoBaseHardZoneInit::Pair& pair : QORVUXCheck(_zone->GetHardZoneInit())->GetInitPairs())
    SetExpecting(pair.first), SetExpecting(pair.second);
}

/// Neighbours have a gap between them, on one ground.
std::vector<QORAutoDraftHardZoneSubSector> QORAutoDraftHardZoneConstructor::CreateSubSectors() const {
  std::vector<QORAutoDraftHardZoneSubSector> subSectors;
  for (const QORAutoBaseHardZoneInit::Pair& pair : QORVUXCheck(_zone->GetHardZoneInit())->GetInitPairs()) {
    End before{QORVUXCheck(pair.first->GetAsDraftLinearZoneInit())};
    const End after{QORVUXCheck(pair.second->GetAsDraftLinearZoneInit())};
    ComputeTransition(before, after);
    subSectors.push_back({{before, after}});
  }
  return subSectors;
}

void QORAutoDraftHardZoneConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext*,
                                                               QORPersistentCellsJournal*) {
  _zone->SetSubSectors(CreateSubSectors());
  SetBuilt();
}

// ------------------------------------------------------------------ what a zone meets

QORAutoDraftHardZoneSubSectorUtilities::QORAutoDraftHardZoneSubSectorUtilities(QORAutoBaseZone* iZone)
    : _own(QORVUXCheck(iZone->GetAsLinearZone()->GetAsDraftLinearZone())->GetRibbon()) {
  QORListPtrQORAutoBaseZone corners;
  iZone->GetNeighbourZones(corners, false, false, false);
  corners.RemoveDuplicates();
  for (QORAutoBaseZone* corner : corners) {
    const QORAutoDraftHardZone* const hard =
        corner->GetAsHardZone() ? corner->GetAsHardZone()->GetAsDraftHardZone() : nullptr;
    if (!hard) continue;
    for (const QORAutoDraftHardZoneSubSector& sector : hard->GetSubSectors())
      for (size_t i = 0; i + 1 < sector.ends.size(); i++)
        for (const size_t own : {i, i + 1}) {
          const End& other = sector.ends[2 * i + 1 - own];
          if (sector.ends[own].GetZone() != iZone) continue;
          _meetings.push_back(
              {other.GetZone()->GetRibbon(), sector.ends[own].end->GetPlace(), other.end->GetPlace(), sector.ends[i]});
        }
  }
}

bool QORAutoDraftHardZoneSubSectorUtilities::MeetsAny(
    const std::function<bool(const QORAutoDraftRibbon&)>& iIsSo) const {
  return std::ranges::any_of(_meetings, [&](const Meeting& one) { return iIsSo(one.other); });
}

std::string QORAutoDraftHardZoneSubSectorUtilities::Describe() const {
  std::string text;
  for (const Meeting& one : _meetings) {
    if (!one.own || !one.beyond || one.own->wall == one.beyond->wall) continue;
    std::ostringstream meets;
    meets << "; meets wall " << one.beyond->wall->GetPersistentTag();
    if (one.own->isFromBelow != one.beyond->isFromBelow) meets << ", which leans the other way,";
    switch (one.how.junction) {
      case End::Concave:
        meets << " at an inner corner";
        break;
      case End::Convex:
        meets << " at an outer corner";
        break;
      case End::Apart:
        meets << " without an edge between them";
        break;
      default:
        break;
    }
    const int rounds = _own.IsReflect() + one.other.IsReflect();
    meets << (rounds == 0 ? ", sharply" : rounds == 1 ? ", where a round runs out" : ", round with round");
    if (const auto& point = one.how.criticalPoint)
      meets << " at (" << point->GetX() << ", " << point->GetY() << ", " << point->GetZ() << ")";
    if (text.find(meets.str()) == std::string::npos) text += meets.str();
  }
  return text;
}
