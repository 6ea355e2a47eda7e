#include "Ground/NarrowFaces.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <numeric>
#include <optional>
#include <unordered_map>
#include <utility>

#include "Geometry/Factory.h"
#include "Ground/NearestPlaces.h"
#include "Maths/Boxes.h"
#include "Maths/Exactness.h"
#include "Operators/FilletResolution.h"
#include "Topology/Objects.h"

namespace {

constexpr std::array kPlaces{.1, .3, .5, .7, .9};  // along an edge, without its corners
constexpr double kAcross = 0.3;                    // of the way over the face: how far it may lean along the edge

/// From a place on an edge straight across to another edge; endless where that does not lie across.
QORFaceRoom RoomTo(QOREdge* iOther, const QORMathPoint& iPoint, const QORMathVector& iAlong,
                   const std::array<double, 2>& iTurns = {}) {
  const QORMathVector way = NearestOn(iOther, iPoint) - iPoint;
  const double aside = way * iAlong;
  const bool isAcross = way.Norm() > QORFilletResolution() && std::abs(aside) < kAcross * way.Norm();
  return {isAcross ? (way - iAlong * aside).Norm() : QORMathInfinite, isAcross ? aside : 0, iTurns};
}

class Finder {
 public:
  Finder(QORBody* iBody, const std::vector<SharpEdge>& iEdges) : _body(iBody), _edges(iEdges) {
    for (size_t i = 0; i < iEdges.size(); i++) {
      _turns.push_back(TurnOf(iEdges[i]));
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
                    return back.face == found[i].face && back.fate == found[i].fate;
                  });
    for (size_t i = 0; i < found.size(); i++)
      if (!agrees[i]) found[i] = {};
    return found;
  }

 private:
  NarrowFace Across(int iEdge, size_t iSide) const {
    NarrowFace narrow{_edges[size_t(iEdge)].sides[iSide]};
    const std::vector<int>& beside = _onFace.at(narrow.face);
    for (const double share : kPlaces) {
      const auto other =
          std::ranges::find_if(beside, [&](int one) { return FateBeside(iEdge, one, share) != QORFaceRoom::Stays; });
      if (other == beside.end()) return {};
      if (!std::ranges::count(narrow.across, *other)) narrow.across.push_back(*other);
      if (share != .5) continue;
      narrow.fate = FateBeside(iEdge, *other, share);
      narrow.fullRound = RoomBeside(iEdge, *other, share).GetTouching();
    }
    return narrow;
  }

  QORFaceRoom RoomBeside(int iEdge, int iOther, double iShare) const {
    QORMathVector along;
    const QORMathPoint point = PointAt(_edges[size_t(iEdge)].edge, iShare, &along);
    return RoomTo(_edges[size_t(iOther)].edge, point, along, {_turns[size_t(iEdge)], _turns[size_t(iOther)]});
  }

  /// Of the face between two edges, at a place of the first one. Those of another kind or radius do not count.
  QORFaceRoom::Fate FateBeside(int iEdge, int iOther, double iShare) const {
    const SharpEdge &own = _edges[size_t(iEdge)], &other = _edges[size_t(iOther)];
    if (iEdge == iOther || own.isConvex != other.isConvex || std::abs(own.radius - other.radius) > QORNoLength)
      return QORFaceRoom::Stays;
    return RoomBeside(iEdge, iOther, iShare).GetFate({own.radius, own.radius}, QORFilletResolution());
  }

  QORBody* _body;
  const std::vector<SharpEdge>& _edges;
  std::vector<double> _turns;
  std::unordered_map<QORFace*, std::vector<int>> _onFace;
};

/// However sharp they are, fillets of edges that lie farther apart do not meet.
double FarthestFor(double iRadius, double iOther) { return QORFaceRoom::ReachOf(iRadius + iOther, QORPI); }

/// Whether two edges lie beside one face, apart from each other, but not so far: then their fillets may meet on it.
bool AreAcross(const SharpEdge& iOne, const SharpEdge& iOther, double iFarthest) {
  const auto isBeside = [&](QORFace* side) { return side == iOne.sides[0] || side == iOne.sides[1]; };
  const auto meets = [&](QORVertex* end) {
    return iOther.edge->GetStartVertex() == end || iOther.edge->GetEndVertex() == end;
  };
  if (std::ranges::none_of(iOther.sides, isBeside)) return false;
  if (meets(iOne.edge->GetStartVertex()) || meets(iOne.edge->GetEndVertex())) return false;
  QORMathBox box, around;
  iOne.edge->GetBox(box), iOther.edge->GetBox(around);
  return box.SquareDistanceTo(around) <= iFarthest * iFarthest;
}

/// By how much the face between two edges is too narrow for fillets that reach so far; below 0 where it is not.
double LackBetween(const SharpEdge& iOne, const SharpEdge& iOther, double iReach, double iBeyond) {
  if (!AreAcross(iOne, iOther, iReach + iBeyond)) return -QORMathInfinite;
  QORFaceRoom least{QORMathInfinite};
  for (const double share : {0., .1, .3, .5, .7, .9, 1.}) {
    QORMathVector along;
    const QORMathPoint point = PointAt(iOne.edge, share, &along);
    const QORFaceRoom room = RoomTo(iOther.edge, point, along);
    if (room.GetWidth() < least.GetWidth()) least = room;
  }
  return least.GetLack(iReach, iBeyond);
}

/// How wide the face between two edges is at its narrowest place.
double WidthBetween(const SharpEdge& iOne, const SharpEdge& iOther) {
  QORMathPoint here = PointAt(iOne.edge, .5), there = NearestOn(iOther.edge, here);
  const auto goOn = [&] { here = NearestOn(iOne.edge, there), there = NearestOn(iOther.edge, here); };
  constexpr int kMostSteps = 50;
  double width = QORMathInfinite;
  for (int i = 0; i < kMostSteps && here.DistanceTo(there) < width; i++) width = here.DistanceTo(there), goOn();
  return width;
}

}  // namespace

bool IsCrowded(const SharpEdge& iEdge, const std::vector<SharpEdge>& iOthers) {
  const double resolution = QORFilletResolution(), reach = ReachOf(iEdge);
  return std::ranges::any_of(
      iOthers, [&](const SharpEdge& other) { return LackBetween(iEdge, other, reach, ReachOf(other)) > resolution; });
}

namespace {

/// Of the edges that lie near others: each is looked at once.
class Reaches {
 public:
  explicit Reaches(const std::vector<SharpEdge>& iEdges) : _edges(iEdges), _known(iEdges.size()) {}
  double Of(size_t iEdge) {
    if (!_known[iEdge]) _known[iEdge] = ReachOf(_edges[iEdge]);
    return *_known[iEdge];
  }

 private:
  const std::vector<SharpEdge>& _edges;
  std::vector<std::optional<double>> _known;
};

}  // namespace

/// Calls a job for each two edges beside one face, unless they are too far apart for their fillets to meet.
template <class Job>
static void ForPairsBeside(const std::vector<SharpEdge>& iEdges, const std::vector<size_t>& iAmong, const Job& iJob) {
  std::unordered_map<QORFace*, std::vector<std::pair<QORMathBox, size_t>>> beside;
  for (const size_t i : iAmong) {
    QORMathBox box;
    iEdges[i].edge->GetBox(box);
    for (QORFace* side : iEdges[i].sides) beside[side].emplace_back(box, i);
  }
  // A face may have hundreds of edges: each is compared with those that begin before its own fillet has ended.
  for (auto& [face, edges] : beside) {
    std::ranges::sort(edges, {}, [](const auto& one) { return one.first.GetLow()[0]; });
    for (auto one = edges.begin(); one != edges.end(); ++one) {
      const double radius = iEdges[one->second].radius;
      const double end = one->first.GetHigh()[0] + FarthestFor(radius, radius);
      for (auto other = one + 1; other != edges.end() && other->first.GetLow()[0] <= end; ++other) {
        const double far = FarthestFor(radius, iEdges[other->second].radius);
        if (one->first.SquareDistanceTo(other->first) <= far * far) iJob(one->second, other->second);
      }
    }
  }
}

std::vector<bool> FindCrowded(const std::vector<SharpEdge>& iEdges) {
  std::vector<size_t> all(iEdges.size());
  std::iota(all.begin(), all.end(), 0);
  Reaches reaches(iEdges);
  std::vector<bool> crowded(iEdges.size());
  ForPairsBeside(iEdges, all, [&](size_t one, size_t other) {
    if (crowded[one] && crowded[other]) return;
    if (LackBetween(iEdges[one], iEdges[other], reaches.Of(one), reaches.Of(other)) > QORFilletResolution())
      crowded[one] = crowded[other] = true;
  });
  return crowded;
}

std::vector<SharedFace> FindTooNear(const std::vector<SharpEdge>& iEdges, const std::set<size_t>& iRims) {
  std::vector<size_t> all(iEdges.size());
  std::iota(all.begin(), all.end(), 0);
  std::vector<SharedFace> found;
  Reaches reaches(iEdges);
  ForPairsBeside(iEdges, all, [&](size_t one, size_t other) {
    const SharpEdge &own = iEdges[one], &next = iEdges[other];
    if ((!iRims.count(one) && !iRims.count(other)) || own.isConvex != next.isConvex || own.radius != next.radius)
      return;
    const double reach = std::max(reaches.Of(one), reaches.Of(other)), hair = QORFilletResolution() / 2;
    if (!AreAcross(own, next, reach + hair)) return;
    const double width = std::min(WidthBetween(own, next), WidthBetween(next, own));  // begun from both, as it may halt
    const double lack = reach - width;
    if (lack < -hair) return;
    const double share = lack < hair ? 1 : width / reach;
    found.push_back({one, other, share}), found.push_back({other, one, share});
  });
  return found;
}

std::vector<double> FindMeetingRadii(const std::vector<SharpEdge>& iEdges) {
  std::vector<size_t> all(iEdges.size());
  std::iota(all.begin(), all.end(), 0);
  std::vector<double> radii(iEdges.size(), QORMathInfinite);
  Reaches reaches(iEdges);
  ForPairsBeside(iEdges, all, [&](size_t one, size_t other) {
    const SharpEdge &own = iEdges[one], &next = iEdges[other];
    const double both = reaches.Of(one) + reaches.Of(other);
    const double hair = QORFilletResolution();
    if (own.isConvex != next.isConvex || !AreAcross(own, next, both + hair)) return;
    const double width = std::min(WidthBetween(own, next), WidthBetween(next, own));
    const bool isEven = std::ranges::all_of(kPlaces, [&](double place) {
      const QORMathPoint here = PointAt(own.edge, place);
      return std::abs(NearestOn(next.edge, here).DistanceTo(here) - width) < hair;
    });
    if (!isEven) return;  // a full round that grows with the face has no radius of its own
    for (const size_t i : {one, other}) radii[i] = std::min(radii[i], width / both * iEdges[i].radius);
  });
  return radii;
}

double TurnOf(const SharpEdge& iEdge) {
  QORCrvLimits limits;
  QORCrvParam middle;
  iEdge.edge->GetLimits(limits);
  middle.SetParam(.5, limits.GetLow(), limits.GetHigh());
  const double turn = iEdge.edge->GetAngle(middle, QORTopData(), iEdge.sides[0], iEdge.sides[1]);
  return iEdge.isConvex ? std::abs(turn) : -std::abs(turn);
}

double ReachOf(const SharpEdge& iEdge) { return QORFaceRoom::ReachOf(iEdge.radius, TurnOf(iEdge)); }

std::vector<NarrowFace> FindNarrowFaces(QORBody* iBody, const std::vector<SharpEdge>& iEdges) {
  return Finder(iBody, iEdges).Find();
}

std::vector<std::pair<size_t, size_t>> FindMissingGaps(const std::vector<SharpEdge>& iEdges) {
  std::vector<size_t> all(iEdges.size());
  std::iota(all.begin(), all.end(), 0);
  std::vector<std::pair<size_t, size_t>> found;
  Reaches reaches(iEdges);
  ForPairsBeside(iEdges, all, [&](size_t one, size_t other) {
    const SharpEdge &own = iEdges[one], &next = iEdges[other];
    if (own.isConvex == next.isConvex) return;
    const double hair = QORFaceRoom::GetHair(std::max(own.radius, next.radius), QORFilletResolution()) / 2;
    if (!AreAcross(own, next, std::max(reaches.Of(one), reaches.Of(other)) + hair)) return;
    const double width = std::min(WidthBetween(own, next), WidthBetween(next, own));  // begun from both, as it may halt
    const auto isJust = [&](double reach) { return std::abs(reach - width) < hair; };
    if (isJust(reaches.Of(one)) || isJust(reaches.Of(other))) found.emplace_back(one, other);
  });
  return found;
}
