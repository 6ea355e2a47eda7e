#include "Zones/HardZoneConstructor.h"

#include <algorithm>

#include "AutoBase/ExtractTrack.h"
#include "Geometry/Curves.h"
#include "Geometry/Surfaces.h"
#include "Maths/Tolerance.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

QORVUXImplementMetaClass(QORAutoDraftHardZoneConstructor, QORAutoBaseConstructor);

using SupportEdge = QORAutoDraftPolyLineSupportEdge;
using Constructor = QORAutoDraftHardZoneConstructor;
using Piece = QORAutoDraftHardZoneSubSubSector;
using Place = Piece::Place;

namespace {

/// Geometry that stays while its functions are used.
struct Locked {
  explicit Locked(const QORGeometry* iGeometry) : geometry(iGeometry) { geometry->Lock(); }
  Locked(const Locked&) = delete;
  ~Locked() { geometry->Unlock(); }
  const QORGeometry* const geometry;
};

bool AreApart(const QORMathPoint& iOne, const QORMathPoint& iOther) { return iOne.DistanceTo(iOther) > QORResolution; }

}  // namespace

// ------------------------------------------------------------------ pieces

/// The track goes on into the zone beside it, up to where that has its own surface.
QORAutoBasePolyPoint* Constructor::ComputeSubSectorOriginData(QORAutoBasePolyPoint* iEnd, int iSide) const {
  for (const QORAutoDraftLinearZoneInit* init : _zone->GetEnds())
    if (init->GetLimitingPoint() && init->GetInward() == iSide &&
        (init->GetNeutralEnd() == iEnd || init->GetNeutralEnd() == iEnd->GetNeighbour(iSide)))
      return init->GetLimitingPoint();
  return iEnd;
}

std::vector<Piece> Constructor::SegmentExtractTrack(const QORAutoBasePolyLineExtractTrack& iTrack) const {
  QORListPtrQORAutoBasePolyPoint own;
  iTrack.GetPolyPoints(own);
  if (!own.Size()) return {};
  std::vector<QORAutoBasePolyPoint*> points(own.begin(), own.end());
  if (points.size() > 1 && points[0]->GetNeighbour(1) != points[1]) std::ranges::reverse(points);
  for (const int side : {-1, 1}) {
    QORAutoBasePolyPoint* point = side < 0 ? points.front() : points.back();
    for (const QORAutoBasePolyPoint* const origin = ComputeSubSectorOriginData(point, side); point != origin;)
      points.insert(side < 0 ? points.begin() : points.end(), point = point->GetNeighbour(side));
  }
  std::vector<std::vector<const SupportEdge*>> segments;
  const SupportEdge* last = nullptr;
  bool isBehindCorner = false;  // where a line closes in itself, the same stretch may come again
  for (const QORAutoBasePolyPoint* point : points) {
    const SupportEdge* const stretch = QORAutoDraftPolyPointData::PlaceOf(point).GetStretch();
    isBehindCorner |= !stretch;
    if (!stretch || (stretch == last && !isBehindCorner)) continue;
    if (!last || !last->GoesOnIn(*stretch)) segments.emplace_back();
    segments.back().push_back(last = stretch);
    isBehindCorner = false;
  }
  std::vector<Piece> pieces;
  for (std::vector<const SupportEdge*>& segment : segments) pieces.emplace_back(_slope, std::move(segment));
  return pieces;
}

Place Constructor::ComputeSubSubSectorEnds(const Piece& iPiece, int iSide) const {
  const SupportEdge& last = iPiece.GetStretch(iSide);
  const double share = iSide > 0;
  const QORMathVector tangent = last.ComputeTangentAtPoint(share);
  if (iPiece.GetKind() == SupportEdge::AlongDraft)
    return {last.PointAt(share), last.NormalAt(last.ground, share), tangent};
  return {last.PointAt(share), _slope.ComputeDraftNormal(tangent).value_or(QORMathVector()), tangent,
          last.CurvatureAt(share, _slope.pulling)};
}

// ------------------------------------------------------------------ how two of them meet

std::optional<Place> Constructor::ComputeCriticalPoint(QOREdge* iEdge, QORFace* iFace, QORShell* iShell, double iAngle,
                                                       const QORMathPoint& iNear) const {
  QORSurface* const surface = iFace->GetSurface();
  QORSurParam place;
  QORMathVector normal, inward;
  QORCrvParam start, end;
  QORPCurve* const along = iEdge->GetPCurve(iFace, 0, nullptr, &start, &end);
  if (!along || !surface->GetParamOf(iNear, place) || !surface->EvalNormal(place, normal) ||
      QORTopTools::EvalNormalOnShell(iFace, inward, &place, iShell) < 0)
    return {};
  const double outward = normal * inward < 0 ? 1 : -1;

  const Locked ground(surface), line(along);
  QORMathFunctionXY *x, *y, *z;
  QORMathFunctionX *u, *v;
  surface->GetFunctions(x, y, z), along->GetFunctions(u, v);
  QORMathNormal normals(GetOracle()->Tolerance(), GetOracle()->GetSoftwareConfiguration());
  normals.SetFunctions(x, y, z);
  const QORAutoDraftNormalToSurfaceEquation steepness(GetOracle()->GetSoftwareConfiguration(), &normals,
                                                      _slope.pulling * outward);
  const QORMathComposedX onEdge(&steepness, u, v);
  const QORMathFunctionX* const terms[] = {&onEdge};
  const double coefficients[] = {1};
  const QORMathLinearCombinationX spare(1, terms, coefficients, -std::sin(iAngle));
  QORRawColldouble roots;
  SolveFunctionX(&spare, std::min(start.GetParam(), end.GetParam()), std::max(start.GetParam(), end.GetParam()),
                 nullptr, GetOracle()->GetSoftwareConfiguration(), roots);
  std::optional<Place> nearest;
  for (const double root : roots) {
    const QORCrvParam at(root);
    Place found;
    if (!along->EvalPoint(at, found.point) || !along->EvalTangent(at, found.tangent) || !along->EvalUV(at, place) ||
        !surface->EvalNormal(place, found.normal))
      continue;
    found.normal *= outward;
    if (!nearest || found.point.DistanceTo(iNear) < nearest->point.DistanceTo(iNear)) nearest = found;
  }
  return nearest;
}

/// A neutral line that runs down a round is given up where the round leans by the stopping angle.
bool Constructor::MoveToCriticalPoint(Piece& ioNeutral, int iSide) const {
  std::vector<const SupportEdge*> stretches = ioNeutral.GetStretches();
  if (iSide > 0) std::ranges::reverse(stretches);
  Place& end = *ioNeutral.GetEnd(iSide).place;
  for (const SupportEdge* stretch : stretches) {
    std::optional<Place> critical =
        ComputeCriticalPoint(stretch->edge, stretch->ground, stretch->shell, _slope.GetStoppingAngle(), end.point);
    if (!critical) continue;
    if (critical->tangent * end.tangent < 0) critical->tangent *= -1;
    const std::optional<QORMathVector> normal = _slope.ComputeDraftNormal(critical->tangent);
    if (normal) end = {critical->point, *normal, critical->tangent};
    return normal.has_value();
  }
  return false;
}

/// Whether something can hang from the edge between the ends of two reflect lines.
bool Constructor::CheckTangentDeviation(const Place& iOne, const Place& iOther) const {
  return !_slope.IsTooSteep(iOne.tangent) || !_slope.IsTooSteep(iOther.tangent);
}

/// Positive where the surfaces part on their way down.
double Constructor::ComputeTurn(const Place& iBefore, const Place& iAfter) const {
  const QORMathDirection before = _slope.Along(iBefore.normal), after = _slope.Along(iAfter.normal);
  return std::atan2((after ^ before) * _slope.pulling, before * after);
}

Piece::Junction Constructor::FindJunction(Piece& ioBefore, Piece& ioAfter) const {
  Piece::End &end = ioBefore.GetEnd(1), &start = ioAfter.GetEnd(-1);
  if (!end.place || !start.place) return Piece::Unknown;
  const Place &before = *end.place, &after = *start.place;
  const bool isMixed = ioBefore.IsReflect() != ioAfter.IsReflect(), areApart = AreApart(before.point, after.point);
  if (Piece& neutral = ioBefore.IsReflect() ? ioAfter : ioBefore;
      isMixed && !areApart && neutral.GetKind() == SupportEdge::Neutral) {
    const int side = ioBefore.IsReflect() ? -1 : 1;
    if (_slope.IsTooSteep(neutral.GetEnd(side).place->tangent))
      return MoveToCriticalPoint(neutral, side) ? Piece::ReflectNeutral : Piece::Unknown;
  }
  if (!(before.normal.Norm() > 0 && after.normal.Norm() > 0)) return Piece::Unknown;
  const double turn = ComputeTurn(before, after);
  if (areApart)
    return !isMixed && ioBefore.IsReflect() && turn > 0 && !CheckTangentDeviation(before, after) ? Piece::ReflectReflect
                                                                                                 : Piece::Unknown;
  if (std::abs(turn) < QORSmoothAngle && std::abs(turn) * end.length * std::sin(_slope.angle) < QORResolution)
    return Piece::Flat;
  return turn < 0 ? Piece::Concave : isMixed ? Piece::Tip : Piece::Convex;
}

void Constructor::ComputeTransition(Piece& ioBefore, Piece& ioAfter) const {
  Piece::End &end = ioBefore.GetEnd(1), &start = ioAfter.GetEnd(-1);
  for (const auto& [piece, side] : {std::pair{&ioBefore, 1}, {&ioAfter, -1}})
    piece->GetEnd(side).place = piece->IsReflect()
                                    ? QORAutoDraftReflectRibbon::GetBorderVertexAndTangent(*piece, side, _slope, *this)
                                    : ComputeSubSubSectorEnds(*piece, side);
  end.length = start.length = _zone->ComputeEndDraftLength(ioBefore.GetStretch(1).PointAt(1));
  end.kind = start.kind = FindJunction(ioBefore, ioAfter);
}

// ------------------------------------------------------------------ the corner

void Constructor::CreateSubSectors(const QORAutoBasePolyLineExtractTrack& iTrack,
                                   std::vector<QORAutoDraftHardZoneSubSector>& ioSubSectors) const {
  std::vector<Piece> pieces = SegmentExtractTrack(iTrack);
  // Walls from below turn with the others or wait for their half of the mold. A round gets a surface with its wall.
  const auto hangs = [](const Piece& piece) {
    return piece.GetKind() != SupportEdge::Landing && !piece.GetStretch(1).isFromBelow &&
           (!piece.IsReflect() || std::ranges::any_of(piece.GetStretches(), &SupportEdge::isSmooth));
  };
  const auto isSteep = [&](const Piece& piece) {
    return piece.GetKind() == SupportEdge::Neutral &&
           !CheckTangentDeviation(ComputeSubSubSectorEnds(piece, -1), ComputeSubSubSectorEnds(piece, 1));
  };
  for (size_t i = 1; i + 1 < pieces.size(); i++)
    if (pieces[i - 1].IsReflect() && pieces[i + 1].IsReflect() && isSteep(pieces[i]))
      pieces.erase(pieces.begin() + long(i));
  for (size_t i = 1; i < pieces.size(); i++)
    if (hangs(pieces[i - 1]) && hangs(pieces[i])) ComputeTransition(pieces[i - 1], pieces[i]);

  // A face that has the angle needs no surface: it leaves a gap beside its neighbours.
  for (size_t i = 0; i < pieces.size(); i++)
    for (const int side : {-1, 1}) {
      const Piece::End& own = pieces[i].GetEnd(side);
      if (pieces[i].GetKind() != SupportEdge::AlongDraft || own.kind == Piece::Open) continue;
      Piece::End& beside = pieces[i + size_t(side)].GetEnd(-side);
      beside.kind = own.kind == Piece::Convex || own.kind == Piece::Tip ? Piece::Gap : Piece::Open;
      beside.gap = own.place;
    }
  std::vector<Piece> run;
  for (size_t i = 0; i <= pieces.size(); i++)
    if (i < pieces.size() && hangs(pieces[i]) && pieces[i].GetKind() != SupportEdge::AlongDraft)
      run.push_back(pieces[i]);
    else if (!run.empty())
      ioSubSectors.emplace_back(std::exchange(run, {}));
}

void Constructor::DeclareExpectations() {
  for (QORAutoDraftLinearZoneInit* init : _zone->GetEnds()) SetExpecting(init);
}

void Constructor::ConstructBuildableObject(QORAutoBaseConstructionContext*, QORPersistentCellsJournal*) {
  std::vector<QORAutoDraftHardZoneSubSector> subSectors;
  for (QORAutoBaseTrack* track : _zone->GetTracks())
    if (const QORAutoBasePolyLineExtractTrack* const along = track->GetAsPolyLineExtractTrack())
      CreateSubSectors(*along, subSectors);
  for (QORAutoDraftHardZoneSubSector& subSector : subSectors) {
    subSector.ComputeConeEnvelopBody();
    subSector.ComputeSupportAndConeEnvelopBody();
  }
  _zone->SetSubSectors(std::move(subSectors));
  SetBuilt();
}
