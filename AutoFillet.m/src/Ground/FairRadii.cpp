#include "Ground/FairRadii.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <numeric>

#include "Geometry/Factory.h"
#include "Ground/NarrowFaces.h"
#include "Ground/NearestPlaces.h"
#include "Operators/Draft.h"
#include "Operators/FilletResolution.h"
#include "Operators/Rules/FaceRoom.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

namespace {

QORMathVector UnitOf(const QORMathVector& iVector) { return iVector * (1 / iVector.Norm()); }

/// Into a face, straight away from a place on its edge.
QORMathVector FindWayInto(QORBody* iBody, const SharpEdge& iEdge, size_t iSide, double iShare) {
  QORCrvLimits limits;
  QORCrvParam place;
  iEdge.edge->GetLimits(limits);
  place.SetParam(iShare, limits.GetLow(), limits.GetHigh());
  const auto matterOf = [&](QORFace* face) {
    QORMathVector normal;
    QORTopMathEvalToolKit(iBody->GetFactory(), QORTopData()).EvalNormalOnEdge(face, iEdge.edge, place, normal);
    return normal * double(QORkyvOrientationUtil::ComputeOrientationFaceVsShell(face, iBody));
  };
  const QORMathVector own = matterOf(iEdge.sides[iSide]), other = matterOf(iEdge.sides[1 - iSide]);
  return UnitOf((other - own * (own * other)) * (iEdge.isConvex ? 1. : -1.));
}

/// Whereabouts on an edge a point of it lies.
double FindShare(QOREdge* iEdge, const QORMathPoint& iPoint) {
  constexpr int kPieces = 16;
  double nearest = QORMathInfinite, share = 0;
  for (int i = 0; i <= kPieces; i++) {
    const double place = double(i) / kPieces, distance = PointAt(iEdge, place).DistanceTo(iPoint);
    if (distance < nearest) nearest = distance, share = place;
  }
  return share;
}

bool IsEnd(QOREdge* iEdge, const QORMathPoint& iPoint) {
  const double hair = QORFilletResolution();
  return PointAt(iEdge, 0).DistanceTo(iPoint) < hair || PointAt(iEdge, 1).DistanceTo(iPoint) < hair;
}

/// How far away an edge crosses a line, in the plane through that and a normal.
double FindCrossing(QOREdge* iEdge, const QORMathPoint& iFrom, const QORMathVector& iWay,
                    const QORMathVector& iNormal) {
  constexpr int kPieces = 8, kHalvings = 40;
  constexpr double kAhead = .99;  // cosine
  const auto asideAt = [&](double share) { return (PointAt(iEdge, share) - iFrom) * iNormal; };
  double nearest = QORMathInfinite;
  for (int i = 0; i < kPieces; i++) {
    double low = double(i) / kPieces, high = double(i + 1) / kPieces;
    const double before = asideAt(low);
    if (before * asideAt(high) > 0) continue;
    for (int k = 0; k < kHalvings; k++) {
      const double middle = (low + high) / 2;
      (before * asideAt(middle) > 0 ? low : high) = middle;
    }
    const QORMathVector way = PointAt(iEdge, high) - iFrom;
    if (way * iWay > kAhead * way.Norm()) nearest = std::min(nearest, way.Norm());
  }
  return nearest;
}

std::array<QORVertex*, 2> EndsOf(const SharpEdge& iEdge) {
  return {iEdge.edge->GetStartVertex(), iEdge.edge->GetEndVertex()};
}

bool Meet(QOREdge* iOne, QOREdge* iOther) {
  return std::ranges::any_of(std::array{iOne->GetStartVertex(), iOne->GetEndVertex()}, [&](QORVertex* end) {
    return end == iOther->GetStartVertex() || end == iOther->GetEndVertex();
  });
}

bool IsBeside(const SharpEdge& iEdge, QORFace* iFace) { return iEdge.sides[0] == iFace || iEdge.sides[1] == iFace; }

}  // namespace

FairRadii::FairRadii(QORBody* iBody, const std::vector<SharpEdge>& iEdges) : _body(iBody) {
  for (const SharpEdge& one : iEdges) {
    const size_t i = _edges.size();
    const double turn = TurnOf(one);
    _edges.push_back({one, one.edge->GetLength(), turn, QORFaceRoom::ReachOf(1, turn), {}});
    one.edge->GetBox(_edges[i].box);
    for (QORFace* side : one.sides) _onFace[side].push_back(i);
    for (QORVertex* end : EndsOf(one)) {
      const auto [corner, isNew] = _cornerOf.emplace(end, _corners.size());
      if (isNew) _corners.emplace_back();
      _corners[corner->second].push_back(i);
    }
  }
}

/// Long edges first: letters may have hundreds that are too fine. Where faces leave most of them their radius, corners
/// do not take it from all.
bool FairRadii::AreExceeded() const {
  std::vector<size_t> order(_edges.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, std::greater(), [&](size_t i) { return _edges[i].length; });
  double left = 0;
  for (const Edge& one : _edges) left += one.length / 2;
  for (const size_t i : order) {
    const Edge& one = _edges[i];
    if (GetRoomOf(one, one.edge.radius) >= one.edge.radius) left -= one.length;
    if (left < 0) return false;
  }
  const std::vector<double> radii = Get();
  const double hair = QORFilletResolution();
  return std::ranges::none_of(order, [&](size_t i) { return _edges[i].edge.radius < radii[i] - hair; });
}

/// Of a face between two ridges or two notches each gets half. A ridge and a notch may touch each other where it was.
/// Edges that meet are in no other's way. Where a wall gets thicker all along, the full round grows with it.
void FairRadii::LookBeside(const Edge& iEdge, const Edge& iOther, size_t iSide, Room& ioRoom) const {
  const SharpEdge &own = iEdge.edge, &other = iOther.edge;
  const double both = iEdge.reach + (own.isConvex == other.isConvex ? iOther.reach : 0);
  // Whether the face would give way hangs on the angles alone.
  const QORFaceRoom room{both, 0, {iEdge.turn, iOther.turn}};
  const bool givesWay = room.GetFate({2, 2}, 0) == QORFaceRoom::GivesWay;
  double& most = givesWay ? ioRoom.yielding : ioRoom.firm;
  const double farthest = most * both;
  if (Meet(own.edge, other.edge) || iEdge.box.SquareDistanceTo(iOther.box) >= farthest * farthest) return;
  const size_t beyond = other.sides[0] == own.sides[iSide] ? 0 : 1;
  const auto measure = [&](const QORMathPoint& here, const QORMathPoint& there) {  // endless where it is not across
    constexpr double kFacing = .95;                                                // cosine
    const double width = here.DistanceTo(there);
    if (width < QORFilletResolution()) return QORMathInfinite;
    const QORMathVector way = UnitOf(there - here);
    const bool isAcross = FindWayInto(_body, own, iSide, FindShare(own.edge, here)) * way > kFacing &&
                          FindWayInto(_body, other, beyond, FindShare(other.edge, there)) * way < -kFacing;
    return isAcross ? width : QORMathInfinite;
  };
  double width = 0;
  for (const double place : {.5, 0., .25, .75, 1.})
    if (const QORMathPoint here = PointAt(own.edge, place); width < QORMathInfinite)
      width = std::max(width, measure(here, NearestOn(other.edge, here)));
  const bool isWall = width < QORMathInfinite;
  constexpr int kMostSteps = 50;
  for (const double begin : {.5, 0., 1.}) {  // the way to the narrowest place may halt
    if (isWall) break;
    QORMathPoint here = PointAt(own.edge, begin), there = NearestOn(other.edge, here);
    double least = QORMathInfinite;
    for (int i = 0; i < kMostSteps && here.DistanceTo(there) < least; i++) {
      least = here.DistanceTo(there);
      here = NearestOn(own.edge, there), there = NearestOn(other.edge, here);
    }
    // Where both end, their neighbours face them there, and tell whether the wall goes on thicker.
    if (!IsEnd(own.edge, here) || !IsEnd(other.edge, there)) width = std::min(width, measure(here, there));
  }
  if (width >= farthest) return;
  most = width / both;
  if (givesWay) ioRoom.turn = iOther.turn;
}

/// Of the circle that touches the sides of a triangle, or of a disc; endless for all other faces.
double FairRadii::GetWidthWithin(const Edge& iEdge, QORFace* iFace) const {
  const std::vector<size_t>& around = _onFace.at(iFace);
  if (around.size() > 3) return QORMathInfinite;
  double length = 0;
  for (const size_t i : around) {
    const auto isNext = [&](size_t other) {
      return _edges[other].edge.isConvex == iEdge.edge.isConvex && Meet(_edges[i].edge.edge, _edges[other].edge.edge);
    };
    if (!std::ranges::all_of(around, isNext)) return QORMathInfinite;
    length += _edges[i].length;
  }
  QORListPtrQORCell border;
  iFace->GetCells(1, border);
  QORListPtrQORFace faces;
  faces.Append(iFace);
  return border.Size() > int(around.size()) ? QORMathInfinite : 4 * QORMeasureArea(faces) / length;
}

/// One of the faces beside it must stay.
double FairRadii::GetRoomOf(const Edge& iEdge, double iMost) const {
  std::array<Room, 2> rooms;
  for (const size_t side : {size_t(0), size_t(1)}) {
    QORFace* const face = iEdge.edge.sides[side];
    rooms[side] = {std::min(iMost, GetWidthWithin(iEdge, face) / (2 * iEdge.reach)), iMost};
    // The nearest first: beside them, most of the others need no look.
    std::vector<std::pair<double, size_t>> others;
    for (const size_t other : _onFace.at(face))
      if (&_edges[other] != &iEdge) others.emplace_back(iEdge.box.SquareDistanceTo(_edges[other].box), other);
    std::ranges::sort(others);
    for (const auto& [distance, other] : others) LookBeside(iEdge, _edges[other], side, rooms[side]);
  }
  double most = std::max(rooms[0].yielding, rooms[1].yielding);
  for (const size_t side : {size_t(0), size_t(1)}) {
    const auto& [firm, yielding, turn] = rooms[1 - side];
    const double beyond = iEdge.reach / QORFaceRoom::ReachOf(1, iEdge.turn + turn) * rooms[side].firm;
    most = std::min({most, rooms[side].firm, std::max(yielding, beyond)});
  }
  return most;
}

/// A fillet cuts a corner off the face at its end. What lies over there must stay, with room for its own fillet and for
/// those that run round the corner.
double FairRadii::GetRoomAtEnd(size_t iEdge, QORVertex* iEnd, const std::vector<double>& iRadii) const {
  const SharpEdge& own = _edges[iEdge].edge;
  const double place = iEnd == own.edge->GetEndVertex() ? 1 : 0;
  const QORMathPoint from = PointAt(own.edge, place);
  const QORMathVector one = FindWayInto(_body, own, 0, place), other = FindWayInto(_body, own, 1, place);
  const double depth = 1 / std::sin(std::acos(std::clamp(one * other, -1., 1.)) / 2) - 1;
  const std::vector<size_t>& around = _corners[_cornerOf.at(iEnd)];
  double most = iRadii[iEdge], widest = 0;  // of the others
  for (const size_t i : around)
    if (i != iEdge) widest = std::max(widest, iRadii[i]);
  if (depth < 1e-6 || widest >= most) return most;
  const QORMathVector way = UnitOf(one + other), normal = UnitOf(one - other);
  const auto reachOf = [&](size_t i) { return iRadii[i] * _edges[i].reach; };
  for (const size_t rim : around)
    for (QORFace* face : _edges[rim].edge.sides) {
      if (rim == iEdge || IsBeside(own, face)) continue;
      for (const size_t beyond : _onFace.at(face)) {
        if (std::ranges::count(around, beyond)) continue;
        const double distance = FindCrossing(_edges[beyond].edge.edge, from, way, normal);
        if (distance == QORMathInfinite) continue;
        const double gain = GetGain(_edges[beyond], face, from + way * distance, iRadii);
        most = std::min(most, std::max((distance + gain - reachOf(rim) - reachOf(beyond)) / depth, widest));
      }
    }
  return most;
}

/// By how much the border of a hole gives way at a point, where fillets fill its corners.
double FairRadii::GetGain(const Edge& iEdge, QORFace* iFace, const QORMathPoint& iPoint,
                          const std::vector<double>& iRadii) const {
  double gain = 0;
  for (QORVertex* end : EndsOf(iEdge.edge))
    for (const size_t i : _corners[_cornerOf.at(end)]) {
      const Edge& upright = _edges[i];
      if (upright.edge.isConvex || IsBeside(upright.edge, iFace)) continue;
      const double reach = iRadii[i] * upright.reach, depth = iRadii[i] * (1 / std::cos(upright.turn / 2) - 1);
      const double off = PointAt(upright.edge.edge, end == upright.edge.edge->GetEndVertex()).DistanceTo(iPoint);
      if (off < reach) gain = std::max(gain, depth * std::pow(1 - off / reach, 2));
    }
  return gain;
}

/// In a corner one strip may be wider than the others: these go round it as one. All corners look at the same radii:
/// one by one, it would hang on their order which strip of two counts as the wider one.
void FairRadii::MakeEven(std::vector<double>& ioRadii) const {
  constexpr double kClearly = 1 + 1e-6;
  for (bool isChanged = true; isChanged;) {
    isChanged = false;
    const std::vector<double> before = ioRadii;
    for (const std::vector<size_t>& corner : _corners) {
      std::vector<double> radii;
      for (const size_t i : corner) radii.push_back(before[i]);
      std::ranges::sort(radii);
      const double least = radii.front(), second = radii.size() > 2 ? radii[radii.size() - 2] : QORMathInfinite;
      for (const size_t i : corner)
        if (ioRadii[i] > least && before[i] < kClearly * second) ioRadii[i] = least, isChanged = true;
    }
  }
}

/// As a caller would write it: room that was measured is a trifle off, and where two fillets just touch, a trifle more
/// leads to something else.
double FairRadii::WithoutTrifle(double iRadius) const {
  constexpr double kTrifle = 1e-3;  // of the resolution
  const double step = QORFilletResolution(), written = std::round(iRadius / step) * step;
  return std::abs(written - iRadius) < kTrifle * step ? written : iRadius;
}

std::vector<double> FairRadii::GetRoom() const {
  QORMathBox box;
  _body->GetBox(box);
  std::vector<double> radii;
  double widest = 0;
  for (const Edge& one : _edges) {
    const double all = box.GetDiagonal() / one.reach;
    radii.push_back(WithoutTrifle(GetRoomOf(one, all)));
    if (radii.back() < all) widest = std::max(widest, radii.back());
  }
  if (widest > 0)  // what has nothing in its way gets no more than others
    for (double& radius : radii) radius = std::min(radius, widest);
  return radii;
}

std::vector<double> FairRadii::GetRoomWithin() const {
  std::vector<double> radii;
  for (const Edge& one : _edges)
    radii.push_back(std::min(one.edge.radius, WithoutTrifle(GetRoomOf(one, one.edge.radius))));
  return radii;
}

std::vector<double> FairRadii::FitCorners(std::vector<double> iRoom) const {
  MakeEven(iRoom);
  const std::vector<double> before = iRoom;
  for (size_t i = 0; i < iRoom.size(); i++)
    for (QORVertex* end : EndsOf(_edges[i].edge))
      iRoom[i] = std::min(iRoom[i], WithoutTrifle(GetRoomAtEnd(i, end, before)));
  MakeEven(iRoom);
  return iRoom;
}
