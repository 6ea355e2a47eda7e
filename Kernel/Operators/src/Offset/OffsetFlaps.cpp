// Walls thinner than the way that both their sides move in, and gaps that close: the two faces pass each other and meet
// nowhere. Both go, and what stood on either side of them meets where they were.
#include <algorithm>

#include "Offset/OffsetModel.h"

namespace offsets {

namespace {

constexpr double kOpposite = -0.9;  // cosine between the normals of both sides

}  // namespace

// Whether two faces that look away from each other, or at each other, are left with an edge that neither reaches.
bool Model::IsPassed(int iEdge) const {
  const Edge& edge = edges[iEdge];
  if (!edge.alive || edge.pole || edge.opens || edge.faces[1] < 0 || edge.faces[0] == edge.faces[1]) return false;
  if (std::min(vertices[End(iEdge, false)].gap, vertices[End(iEdge, true)].gap) < kTight * _most) return false;
  const gp_Pnt middle = edge.guide->Value(0.5 * (edge.first + edge.last));
  return faces[edge.faces[0]].on.NormalNear(middle) * faces[edge.faces[1]].on.NormalNear(middle) < kOpposite;
}

bool Model::DropFlap() {
  if (!_steps.empty()) return false;
  const size_t missing = GetMissing().size();
  std::set<std::array<int, 2>> tried;
  for (size_t i = 0; i < edges.size() && missing; i++) {
    if (!IsPassed(i)) continue;
    const auto [first, second] = std::minmax(edges[i].faces[0], edges[i].faces[1]);
    if (!tried.insert({first, second}).second) continue;
    Model dropped = *this;
    if (!dropped.CloseFlap(first, second)) continue;
    dropped.PlaceVertices();
    if (dropped.GetMissing().size() >= missing) continue;
    *this = std::move(dropped);
    return true;
  }
  return false;
}

// What is left of the border of a face between the edges that it shares with another one, and its loops that share
// none.
void Model::PartBorder(int iFace, int iOther, std::vector<Loop>& oParts, std::vector<Loop>& oRings) const {
  const auto isShared = [&](const Use& use) { return Across(use.edge, iFace) == iOther; };
  for (Loop loop : faces[iFace].loops) {
    const auto shared = std::ranges::find_if(loop, isShared);
    if (shared == loop.end()) {
      oRings.push_back(loop);
      continue;
    }
    std::rotate(loop.begin(), shared, loop.end());
    bool goesOn = false;
    for (const Use& use : loop) {
      const bool stays = !isShared(use);
      if (stays && !goesOn) oParts.emplace_back();
      if (stays) oParts.back().push_back(use);
      goesOn = stays;
    }
  }
}

// A face that only closed holes of the other one goes with them.
bool Model::CloseHollow(int iKept, int iGone, const std::vector<Loop>& iRings, size_t iLeft) {
  if (iLeft || iRings.empty() || Across(faces[iKept].loops[0][0].edge, iKept) == iGone) return false;
  for (const Loop& loop : faces[iGone].loops)
    for (const Use& use : loop) edges[use.edge].alive = false;
  faces[iKept].loops = iRings;
  faces[iGone].alive = false;
  return true;
}

// Both faces go. Each part of their borders has one of the other face opposite, from end to end, and both become one.
bool Model::CloseFlap(int iFirst, int iSecond) {
  std::vector<Loop> parts[2], rings[2];
  PartBorder(iFirst, iSecond, parts[0], rings[0]);
  PartBorder(iSecond, iFirst, parts[1], rings[1]);
  if (CloseHollow(iFirst, iSecond, rings[0], parts[1].size() + rings[1].size())) return true;
  if (CloseHollow(iSecond, iFirst, rings[1], parts[0].size() + rings[0].size())) return true;
  if (parts[0].size() != parts[1].size() || rings[0].size() != rings[1].size()) return false;
  const auto canJoin = [&](const Use& use) {
    const Edge& edge = edges[use.edge];
    return !edge.pole && !edge.opens && edge.faces[1] >= 0 && edge.faces[0] != edge.faces[1];
  };
  for (const auto* borders : {&parts[0], &parts[1], &rings[0], &rings[1]})
    for (const Loop& border : *borders)
      if (!std::ranges::all_of(border, canJoin)) return false;
  std::vector<std::array<Loop, 2>> strips;
  const auto endOf = [&](const Loop& part) { return End(part.back().edge, part.back().forward); };
  for (const Loop& part : parts[0]) {
    const auto opposite = std::ranges::find_if(
        parts[1], [&](const Loop& other) { return Start(other[0]) == endOf(part) && endOf(other) == Start(part[0]); });
    if (opposite == parts[1].end()) return false;
    strips.push_back({part, *opposite});
    parts[1].erase(opposite);
  }
  for (const Loop& ring : rings[0]) {  // something passes through the wall
    const gp_Pnt place = vertices[Start(ring[0])].from;
    const auto opposite = std::ranges::min_element(rings[1], {}, [&](const Loop& other) {
      const auto [edge, parameter] = NearestOn(other, place);
      return place.Distance(edges[edge].guide->Value(parameter));
    });
    strips.push_back({ring, *opposite});
    rings[1].erase(opposite);
  }
  for (Edge& edge : edges)
    if (edge.alive && std::minmax(edge.faces[0], edge.faces[1]) == std::minmax(iFirst, iSecond)) edge.alive = false;
  faces[iFirst].alive = faces[iSecond].alive = false;
  for (const auto& strip : strips) {
    const int rank = faces.size();
    Face between = faces[iFirst];
    between.alive = true;
    between.loops = {strip[0], strip[1]};
    faces.push_back(between);
    for (const int side : {0, 1})
      for (const Use& use : strip[side]) std::ranges::replace(edges[use.edge].faces, side ? iSecond : iFirst, rank);
    std::map<int, int> pairs;
    const int start = Start(strip[0][0]), end = endOf(strip[0]);
    if (start != end) pairs = {{start, start}, {end, end}};
    if (!ZipRing(rank, pairs)) return false;
  }
  CloseGaps();
  return true;
}

}  // namespace offsets
