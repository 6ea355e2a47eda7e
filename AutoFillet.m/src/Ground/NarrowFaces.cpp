#include "Ground/NarrowFaces.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <unordered_map>
#include <utility>

#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Maths/Boxes.h"
#include "Operators/Intersect.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

namespace {

constexpr std::array kPlaces{.1, .3, .5, .7, .9};  // along an edge, without its corners
constexpr double kAcross = 0.3;                    // of the way over the face: how far it may lean along the edge
constexpr double kDeepest = 1;                     // in radii: how far behind the narrow face a fillet may lie

/// From a place on an edge straight across to another edge; endless where that does not lie across.
QORFaceRoom RoomTo(QOREdge* iOther, const QORMathPoint& iPoint, const QORMathVector& iAlong) {
  const QORMathVector way = NearestOn(iOther, iPoint) - iPoint;
  const double aside = way * iAlong;
  const bool isAcross = way.Norm() > iOther->GetFactory()->GetResolution() && std::abs(aside) < kAcross * way.Norm();
  return isAcross ? QORFaceRoom{(way - iAlong * aside).Norm(), aside} : QORFaceRoom{QORMathInfinite};
}

/// Step by step to the foot of a point.
void MoveTo(const QORMathPoint& iPoint, QORSurface* iSurface, QORSurParam& ioPlace) {
  QORMathPoint foot;
  QORMathVector u, v;
  for (int step = 0; step < 20; step++) {
    iSurface->EvalPoint(ioPlace, foot);
    iSurface->EvalFirstDeriv(ioPlace, u, v);
    const QORMathVector off = iPoint - foot;
    const double uu = u * u, uv = u * v, vv = v * v, size = uu * vv - uv * uv;
    if (!(size > 1e-12)) break;
    const double du = ((off * u) * vv - (off * v) * uv) / size, dv = ((off * v) * uu - (off * u) * uv) / size;
    ioPlace.Set(ioPlace.GetU() + du, ioPlace.GetV() + dv);
    if (std::abs(du) + std::abs(dv) < 1e-10) break;
  }
}

/// A face that a ball comes near to, followed from a point on it.
class Ground {
 public:
  Ground(QORBody* iBody, QORFace* iFace, bool iIsConvex, const QORMathPoint& iStart)
      : _face(iFace), _surface(iFace->GetSurface()) {
    _surface->GetParamOf(iStart, _place);
    _surface->EvalNormal(_place, _normal);
    const QORMathVector inwards = QORkyvOrientationUtil::ComputeNormalVsShell(iFace, iBody, _place);
    _side = (_normal * inwards > 0) == iIsConvex ? 1 : -1;
  }

  /// The foot of a point moves there.
  void Follow(const QORMathPoint& iPoint) {
    MoveTo(iPoint, _surface, _place);
    _surface->EvalPoint(_place, _foot);
    _surface->EvalNormal(_place, _normal);
  }

  const QORMathPoint& GetFoot() const { return _foot; }
  QORMathVector GetUp() const { return _normal * _side; }  // to the ball
  bool IsBelow() const {                                   // the foot lies within the borders
    return QORTopologicalOperator(_face->GetFactory(), QORTopData()).CalculatePosition(_face, _place) !=
           QORLocationOuter;
  }

 private:
  QORFace* _face;
  QORSurface* _surface;
  QORSurParam _place;
  QORMathPoint _foot;
  QORMathVector _normal;
  double _side;
};

/// The radius of the ball that lies against the faces on both sides of a narrow one, in the plane across an edge at a
/// point on it. `iAcross` lies on the other side of the narrow face. Newton, for the place of the centre and the
/// radius.
std::optional<double> FindSpanningBall(QORBody* iBody, const std::array<QORFace*, 2>& iSides, QORFace* iNarrow,
                                       bool iTouches, const SharpEdge& iEdge, const QORMathPoint& iPoint,
                                       const QORMathVector& iAlong, const QORMathPoint& iAcross) {
  std::array grounds{Ground(iBody, iSides[0], iEdge.isConvex, iPoint),
                     Ground(iBody, iSides[1], iEdge.isConvex, iAcross), Ground(iBody, iNarrow, iEdge.isConvex, iPoint)};
  const QORMathVector way = iAcross - iPoint;
  grounds[2].Follow(iPoint + way * .5);
  struct {
    QORMathPoint centre;
    double radius;
  } ball{iPoint + way * .5 + grounds[2].GetUp() * (way.Norm() / 2), iTouches ? way.Norm() / 2 : iEdge.radius};
  QORMathVector u = way - iAlong * (way * iAlong);
  u.Normalize();
  const QORMathVector v = iAlong ^ u;
  const double resolution = iBody->GetFactory()->GetResolution();
  for (int step = 0; step < 50; step++) {
    std::array<QORMathVector, 3> rows;
    std::array<double, 3> gaps;
    for (size_t i = 0; i < 3; i++) {
      grounds[i].Follow(ball.centre);
      rows[i] = QORMathVector(grounds[i].GetUp() * u, grounds[i].GetUp() * v, -1);
      gaps[i] = ball.radius - (ball.centre - grounds[i].GetFoot()) * grounds[i].GetUp();
    }
    const double depth = -gaps[2];  // of the ball behind the narrow face
    if (!iTouches) rows[2] = QORMathVector(0, 0, 1), gaps[2] = iEdge.radius - ball.radius;
    const double off = (iPoint - ball.centre) * iAlong;
    if (std::max({std::abs(gaps[0]), std::abs(gaps[1]), std::abs(gaps[2]), std::abs(off)}) < 1e-5 * resolution) {
      const bool isRight =
          iTouches ? ball.radius <= iEdge.radius + resolution : depth > resolution && depth < kDeepest * iEdge.radius;
      if (!isRight || !grounds[0].IsBelow() || !grounds[1].IsBelow()) return {};
      return ball.radius;
    }
    const double size = rows[0] * (rows[1] ^ rows[2]);
    if (std::abs(size) < 1e-9) return {};
    const QORMathVector move =
        ((rows[1] ^ rows[2]) * gaps[0] + (rows[2] ^ rows[0]) * gaps[1] + (rows[0] ^ rows[1]) * gaps[2]) / size;
    const double share = std::min(1., 2 * iEdge.radius / std::max(move.Norm(), 1e-300));
    ball.centre = ball.centre + (u * move[0] + v * move[1]) * share + iAlong * off;
    ball.radius += move[2] * share;
    if (!(ball.radius > 0)) return {};
  }
  return {};
}

class Finder {
 public:
  Finder(QORBody* iBody, const std::vector<SharpEdge>& iEdges) : _body(iBody), _edges(iEdges) {
    for (size_t i = 0; i < iEdges.size(); i++) {
      _reaches.push_back(ReachOf(iEdges[i]));
      for (QORFace* side : iEdges[i].sides) _onFace[side].push_back(int(i));
    }
  }

  std::vector<NarrowFace> Find() const {
    std::vector<NarrowFace> found(_edges.size());
    for (size_t i = 0; i < _edges.size(); i++) {
      std::array<NarrowFace, 2> sides;
      for (const size_t side : {size_t(0), size_t(1)}) sides[side] = Across(int(i), side);
      if (sides[0].face && sides[1].face) continue;  // a post: no ball lies between two sides only
      found[i] = sides[0].face ? sides[0] : sides[1];
    }
    // Both edges must see it in the same way.
    std::vector<bool> agrees(found.size());
    for (size_t i = 0; i < found.size(); i++)
      agrees[i] = found[i].face && std::ranges::all_of(found[i].across, [&](int other) {
                    const NarrowFace& back = found[size_t(other)];
                    return back.face == found[i].face && back.touches == found[i].touches;
                  });
    for (size_t i = 0; i < found.size(); i++)
      if (!agrees[i]) found[i] = {};
    return found;
  }

 private:
  NarrowFace Across(int iEdge, size_t iSide) const {
    const SharpEdge& own = _edges[size_t(iEdge)];
    NarrowFace narrow{own.sides[iSide], {}};
    const std::vector<int>& beside = _onFace.at(narrow.face);
    std::optional<double> middle;
    for (const double share : kPlaces) {
      QORMathVector along;
      const QORMathPoint point = PointAt(own.edge, share, &along);
      const auto other = std::ranges::find_if(beside, [&](int one) { return Overlap(iEdge, one, point, along); });
      if (other == beside.end()) return {};
      if (!std::ranges::count(narrow.across, *other)) narrow.across.push_back(*other);
      if (share != .5) continue;
      const SharpEdge& twin = _edges[size_t(*other)];
      const std::array<QORFace*, 2> sides{own.sides[1 - iSide], BehindOf(twin, narrow.face)};
      const QORMathPoint across = NearestOn(twin.edge, point);
      for (const bool touches : {false, true}) {
        narrow.touches = touches;
        middle = FindSpanningBall(_body, sides, narrow.face, touches, own, point, along, across);
        if (middle) break;
      }
      if (!middle) return {};
      narrow.radius = *middle;
    }
    return narrow;
  }

  static QORFace* BehindOf(const SharpEdge& iEdge, QORFace* iFace) { return iEdge.sides[iEdge.sides[0] == iFace]; }

  /// Whether their fillets would meet on the way over the face from this point.
  bool Overlap(int iEdge, int iOther, const QORMathPoint& iPoint, const QORMathVector& iAlong) const {
    const SharpEdge &own = _edges[size_t(iEdge)], &other = _edges[size_t(iOther)];
    if (iEdge == iOther || own.isConvex != other.isConvex || std::abs(own.radius - other.radius) > 1e-9) return false;
    return RoomTo(other.edge, iPoint, iAlong).GetLack(_reaches[size_t(iEdge)], _reaches[size_t(iOther)]) >
           -_body->GetFactory()->GetResolution();
  }

  QORBody* _body;
  const std::vector<SharpEdge>& _edges;
  std::vector<double> _reaches;
  std::unordered_map<QORFace*, std::vector<int>> _onFace;
};

/// However sharp they are, fillets of edges that lie farther apart do not meet.
double FarthestFor(double iRadius, double iOther) { return QORFaceRoom::ReachOf(iRadius + iOther, QORPI); }

/// Where the face between two edges is narrowest; none where they don't lie across from each other.
std::optional<QORFaceRoom> RoomBetween(const SharpEdge& iOne, const SharpEdge& iOther) {
  const auto isBeside = [&](QORFace* side) { return side == iOne.sides[0] || side == iOne.sides[1]; };
  const auto meets = [&](QORVertex* end) {
    return iOther.edge->GetStartVertex() == end || iOther.edge->GetEndVertex() == end;
  };
  if (std::ranges::none_of(iOther.sides, isBeside)) return {};
  if (meets(iOne.edge->GetStartVertex()) || meets(iOne.edge->GetEndVertex())) return {};
  QORMathBox box, around;
  iOne.edge->GetBox(box), iOther.edge->GetBox(around);
  const double most = FarthestFor(iOne.radius, iOther.radius);
  if (box.SquareDistanceTo(around) > most * most) return {};
  QORFaceRoom least{QORMathInfinite};
  for (const double share : {0., .1, .3, .5, .7, .9, 1.}) {
    QORMathVector along;
    const QORMathPoint point = PointAt(iOne.edge, share, &along);
    const QORFaceRoom room = RoomTo(iOther.edge, point, along);
    if (room.GetWidth() < least.GetWidth()) least = room;
  }
  return least;
}

double ShareBeside(const SharpEdge& iEdge, const SharpEdge& iOther) {
  if (iEdge.radius != iOther.radius || iEdge.isConvex != iOther.isConvex) return QORMathInfinite;
  const std::optional<QORFaceRoom> room = RoomBetween(iEdge, iOther);
  if (!room) return QORMathInfinite;
  const double share = room->GetShare(ReachOf(iOther)) / ReachOf(iEdge);
  return std::abs(share - 1) * iEdge.radius < iEdge.edge->GetFactory()->GetResolution() ? 1 : share;
}

}  // namespace

bool IsCrowded(const SharpEdge& iEdge, const std::vector<SharpEdge>& iOthers) {
  const double resolution = iEdge.edge->GetFactory()->GetResolution(), reach = ReachOf(iEdge);
  return std::ranges::any_of(iOthers, [&](const SharpEdge& other) {
    const std::optional<QORFaceRoom> room = RoomBetween(iEdge, other);
    return room && room->GetLack(reach, ReachOf(other)) > resolution;
  });
}

std::vector<SharedFace> FindSharedFaces(const std::vector<SharpEdge>& iEdges, const std::vector<size_t>& iAmong) {
  std::unordered_map<QORFace*, std::vector<std::pair<QORMathBox, size_t>>> beside;
  for (const size_t i : iAmong) {
    QORMathBox box;
    iEdges[i].edge->GetBox(box);
    for (QORFace* side : iEdges[i].sides) beside[side].emplace_back(box, i);
  }
  std::vector<SharedFace> shared;
  const auto look = [&](size_t edge, size_t across) {
    const double share = ShareBeside(iEdges[edge], iEdges[across]);
    if (share < QORMathInfinite) shared.push_back({edge, across, share});
  };
  // A face may have hundreds of edges: each is compared with those that begin before its own fillet has ended.
  for (auto& [face, edges] : beside) {
    std::ranges::sort(edges, {}, [](const auto& one) { return one.first.GetLow()[0]; });
    for (auto one = edges.begin(); one != edges.end(); ++one) {
      const double radius = iEdges[one->second].radius;
      const double end = one->first.GetHigh()[0] + FarthestFor(radius, radius);
      for (auto other = one + 1; other != edges.end() && other->first.GetLow()[0] <= end; ++other)
        look(one->second, other->second), look(other->second, one->second);
    }
  }
  return shared;
}

QORMathPoint PointAt(QOREdge* iEdge, double iShare, QORMathVector* oAlong) {
  QORCrvLimits limits;
  QORCrvParam param;
  QORMathPoint point;
  iEdge->GetLimits(limits);
  param.SetParam(iShare, limits.GetLow(), limits.GetHigh());
  iEdge->GetCurve()->EvalPoint(param, point);
  if (oAlong) iEdge->GetCurve()->EvalTangent(param, *oAlong);
  return point;
}

double ReachOf(const SharpEdge& iEdge) {
  QORCrvLimits limits;
  QORCrvParam middle;
  iEdge.edge->GetLimits(limits);
  middle.SetParam(.5, limits.GetLow(), limits.GetHigh());
  return QORFaceRoom::ReachOf(iEdge.radius, iEdge.edge->GetAngle(middle, QORTopData(), iEdge.sides[0], iEdge.sides[1]));
}

QORMathPoint NearestOn(QOREdge* iEdge, const QORMathPoint& iPoint) {
  constexpr int kSteps = 8;
  QORCrvLimits limits;
  iEdge->GetLimits(limits);
  QORCurve* const curve = iEdge->GetCurve();
  const auto pointAt = [&](double share, QORMathVector* along = nullptr) {
    QORCrvParam param;
    QORMathPoint point;
    param.SetParam(share, limits.GetLow(), limits.GetHigh());
    curve->EvalPoint(param, point);
    if (along) curve->EvalFirstDeriv(param, *along);
    return point;
  };
  double best = 0, least = QORMathInfinite;
  for (int i = 0; i <= kSteps; i++)
    if (const double way = pointAt(double(i) / kSteps).DistanceTo(iPoint); way < least)
      least = way, best = double(i) / kSteps;
  for (int step = 0; step < 20; step++) {
    QORMathVector along;
    const QORMathVector off = iPoint - pointAt(best, &along);
    const double next = std::clamp(best + (off * along) / (along * along) / limits.GetLength(), 0., 1.);
    if (std::abs(std::exchange(best, next) - next) < 1e-12) break;
  }
  return pointAt(best);
}

QORSurParam NearestOn(QORFace* iFace, const QORMathPoint& iPoint) {
  QORSurLimits limits;
  QORSurParam place;
  // A plane needs no place to begin at, and may have hundreds of edges to look at for it.
  if (!dynamic_cast<QORPlane*>(iFace->GetSurface())) {
    iFace->GetLimits(limits);
    place.SetParam(.5, .5, limits);
  }
  MoveTo(iPoint, iFace->GetSurface(), place);
  return place;
}

QORSurParam NearestOn(QORSurface* iSurface, const QORMathPoint& iPoint, QORSurParam iFrom) {
  MoveTo(iPoint, iSurface, iFrom);
  return iFrom;
}

std::vector<NarrowFace> FindNarrowFaces(QORBody* iBody, const std::vector<SharpEdge>& iEdges) {
  return Finder(iBody, iEdges).Find();
}
