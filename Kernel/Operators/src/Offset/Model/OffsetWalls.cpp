// Rounds that rise from a floor like a wall, and that the move turns inside out: low lettering, ribs as high as their
// rounding. When such a round just goes, its top and the floor lie over each other and meet nowhere.
//
// The wall goes on straight instead, up to the sharp corner that was rounded.
#include <algorithm>
#include <cmath>

#include "Offset/Model/OffsetRuled.h"

namespace offsets {

namespace {

constexpr double kReach = 3;  // how far a wall goes on, as a share of the distance

gp_Pnt At(const Edge& iEdge, double iShare) { return iEdge.guide->Value(std::lerp(iEdge.first, iEdge.last, iShare)); }

}  // namespace

// Whether matter or a hollow grows round an edge at which a face ends that turns inside out as it leaves it.
bool Model::RisesAt(int iFace, const Use& iUse) const {
  constexpr double kStep = 0.01;  // as a share of the distance
  const Edge& edge = edges[iUse.edge];
  const Carrier& round = faces[iFace].on;
  if (edge.pole || edge.opens || edge.smooth || edge.faces[1] < 0 || edge.faces[0] == edge.faces[1]) return false;
  const Carrier& floor = faces[Across(iUse.edge, iFace)].on;
  gp_Pnt place;
  gp_Vec along;
  edge.guide->D1(0.5 * (edge.first + edge.last), place, along);
  if (std::abs(floor.distance - round.distance) > 1e-7 || along.Magnitude() < 1e-12) return false;
  const gp_Vec normal = round.NormalNear(place);
  const gp_Vec inward = normal.Crossed(iUse.forward ? along : -along).Normalized();
  const bool isCrevice = std::ranges::count(_cusps, iUse.edge) > 0;  // as beside a rounded cap
  if (!isCrevice && (floor.NormalNear(place) * inward) * round.distance >= 0) return false;
  const gp_Vec old = inward * (kStep * _most);
  const gp_Vec now = old + (round.NormalNear(place.Translated(old)) - normal) * round.distance;
  return now * old < kTurned * (old * old);
}

// As steep as the face is where it ends.
Carrier Model::WallAbove(int iFace, const Edge& iEdge) const {
  const Carrier& round = faces[iFace].on;
  const auto up = [&](const gp_Pnt& place) { return round.NormalNear(place); };
  Carrier wall(RuledAlong(iEdge, {up, 0, kReach * _most, _most}), 1);
  const gp_Pnt middle = At(iEdge, 0.5);
  if (wall.NormalNear(middle) * up(middle) < 0) wall.side = -1;
  wall.distance = round.distance;
  return wall;
}

// The edge where these faces met before the move, between its vertices: up a wall as straight as it goes.
void Model::GuideAnew(int iEdge, bool iUpwards) {
  constexpr int kSamples = 32;
  Edge& edge = edges[iEdge];
  const gp_Pnt start = vertices[End(iEdge, false)].from, end = vertices[End(iEdge, true)].from;
  const gp_Vec first(At(edge, 0), start), last(At(edge, 1), end);
  std::map<int, double> beside;  // on these, not above them
  for (const int face : edge.faces) beside[face] = -faces[face].on.distance;
  std::vector<gp_Pnt> points;
  for (int i = 0; i <= kSamples; i++) {
    const double share = double(i) / kSamples;
    const gp_Pnt bent = At(edge, share).Translated(first * (1 - share) + last * share);
    points.push_back(iUpwards ? gp_Pnt(start.XYZ() * (1 - share) + end.XYZ() * share) : bent);
    if (i % kSamples) MoveOnto(beside, points.back());
  }
  Edge fitted = edge;
  FitCurve(points, fitted);
  edge.guide = fitted.curve, edge.first = fitted.start, edge.last = fitted.end;
}

// Gives such rounds at these vertices their sharp corners back. False when there are none.
bool Model::StraightenRounds(const std::set<int>& iMissed) {
  std::map<int, Carrier> walls;
  std::set<int> feet, moved, changed;  // vertices below and above, and edges
  for (int i = 0; i < int(faces.size()) && _steps.empty(); i++) {
    const Face& face = faces[i];
    if (!face.alive || face.guide || face.on.type == GeomAbs_Plane || face.on.distance == 0) continue;
    auto isMissed = [&](const Use& use) { return iMissed.count(Start(use)) > 0; };
    if (std::ranges::none_of(face.loops, [&](const Loop& loop) { return std::ranges::any_of(loop, isMissed); }))
      continue;
    std::vector<Use> risen;
    for (const Loop& loop : face.loops)
      for (const Use& use : loop)
        if (RisesAt(i, use)) risen.push_back(use);
    if (risen.size() != 1) continue;
    walls.insert({i, WallAbove(i, edges[risen[0].edge])});
    for (const bool last : {false, true}) feet.insert(End(risen[0].edge, last));
  }
  if (walls.empty()) return false;
  for (auto& [face, wall] : walls) {
    faces[face].on = wall;
    for (const Loop& loop : faces[face].loops)
      for (const Use& use : loop) {
        if (edges[use.edge].pole || edges[use.edge].faces[1] < 0) return false;
        if (feet.count(Start(use)) && feet.count(End(use.edge, use.forward))) continue;
        changed.insert(use.edge);
        for (const bool last : {false, true})
          if (const int vertex = End(use.edge, last); !feet.count(vertex)) moved.insert(vertex);
      }
  }
  for (const int vertex : moved) {
    std::map<int, double> around;
    for (const Wedge& wedge : WedgesAt(vertex)) around[wedge.face] = -faces[wedge.face].on.distance;
    gp_Pnt place = vertices[vertex].from;
    if (MoveOnto(around, place) > kTight * _most || place.Distance(vertices[vertex].from) > kReach * _most)
      return false;
    vertices[vertex].from = place;
  }
  for (const int edge : changed) {
    GuideAnew(edge, feet.count(End(edge, false)) || feet.count(End(edge, true)));
    edges[edge].smooth = IsSmooth(edges[edge]);
  }
  return true;
}

}  // namespace offsets
