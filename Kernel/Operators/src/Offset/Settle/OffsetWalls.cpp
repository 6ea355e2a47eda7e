#include "Offset/Settle/OffsetWalls.h"

#include <algorithm>
#include <cmath>

#include "Maths/Exactness.h"
#include "Offset/Model/OffsetBefore.h"
#include "Offset/Model/OffsetFit.h"
#include "Offset/Model/OffsetMeeting.h"
#include "Offset/Model/OffsetRuled.h"

namespace offsets {

namespace {

constexpr double kReach = 3;  // how far a wall goes on, as a share of the distance

gp_Pnt At(const Edge& iEdge, double iShare) { return iEdge.guide->Value(std::lerp(iEdge.first, iEdge.last, iShare)); }

// Whether matter or a hollow grows round an edge at which a face ends that turns inside out as it leaves it.
bool RisesAt(const Model& iModel, int iFace, const Use& iUse) {
  constexpr double kStep = 0.01;  // as a share of the distance
  const Edge& edge = iModel.edges[iUse.edge];
  const Carrier& round = iModel.faces[iFace].on;
  if (edge.pole || edge.opens || edge.smooth || edge.faces[1] < 0 || edge.faces[0] == edge.faces[1]) return false;
  const Carrier& floor = iModel.faces[iModel.Across(iUse.edge, iFace)].on;
  gp_Pnt place;
  gp_Vec along;
  edge.guide->D1(0.5 * (edge.first + edge.last), place, along);
  if (std::abs(floor.distance - round.distance) > QORSamePlace || along.Magnitude() < QORNoDirection) return false;
  const gp_Vec normal = round.NormalNear(place);
  const gp_Vec inward = normal.Crossed(iUse.forward ? along : -along).Normalized();
  const bool isCrevice = std::ranges::count(iModel.cusps, iUse.edge) > 0;  // as beside a rounded cap
  if (!isCrevice && (floor.NormalNear(place) * inward) * round.distance >= 0) return false;
  const gp_Vec old = inward * (kStep * iModel.distance);
  const gp_Vec now = old + (round.NormalNear(place.Translated(old)) - normal) * round.distance;
  return now * old < kTurned * (old * old);
}

// The edge where these faces met before the move, between its vertices: up a wall as straight as it goes.
void GuideAnew(Model& ioModel, int iEdge, bool iUpwards) {
  constexpr int kSamples = 32;
  Edge& edge = ioModel.edges[iEdge];
  const gp_Pnt start = ioModel.vertices[ioModel.End(iEdge, false)].from,
               end = ioModel.vertices[ioModel.End(iEdge, true)].from;
  const gp_Vec first(At(edge, 0), start), last(At(edge, 1), end);
  std::map<int, double> beside;  // on these, not above them
  for (const int face : edge.faces) beside[face] = -ioModel.faces[face].on.distance;
  std::vector<gp_Pnt> points;
  for (int i = 0; i <= kSamples; i++) {
    const double share = double(i) / kSamples;
    const gp_Pnt bent = At(edge, share).Translated(first * (1 - share) + last * share);
    points.push_back(iUpwards ? gp_Pnt(start.XYZ() * (1 - share) + end.XYZ() * share) : bent);
    if (i % kSamples) MoveOnto(ioModel, beside, points.back());
  }
  Edge fitted = edge;
  FitCurve(points, fitted);
  edge.guide = fitted.curve, edge.first = fitted.start, edge.last = fitted.end;
}

}  // namespace

bool StraightenRounds(Model& ioModel, const std::set<int>& iMissed) {
  std::map<int, Carrier> walls;
  std::set<int> feet, moved, changed;  // vertices below and above, and edges
  for (int i = 0; i < int(ioModel.faces.size()) && ioModel.steps.empty(); i++) {
    const Face& face = ioModel.faces[i];
    if (!face.alive || face.guide || face.on.type == GeomAbs_Plane || face.on.distance == 0) continue;
    auto isMissed = [&](const Use& use) { return iMissed.count(ioModel.Start(use)) > 0; };
    if (std::ranges::none_of(face.loops, [&](const Loop& loop) { return std::ranges::any_of(loop, isMissed); }))
      continue;
    std::vector<Use> risen;
    for (const Loop& loop : face.loops)
      for (const Use& use : loop)
        if (RisesAt(ioModel, i, use)) risen.push_back(use);
    if (risen.size() != 1) continue;
    walls.insert({i, WallAbove(ioModel, i, ioModel.edges[risen[0].edge])});
    for (const bool last : {false, true}) feet.insert(ioModel.End(risen[0].edge, last));
  }
  if (walls.empty()) return false;
  for (auto& [face, wall] : walls) {
    ioModel.faces[face].on = wall;
    for (const Loop& loop : ioModel.faces[face].loops)
      for (const Use& use : loop) {
        if (ioModel.edges[use.edge].pole || ioModel.edges[use.edge].faces[1] < 0) return false;
        if (feet.count(ioModel.Start(use)) && feet.count(ioModel.End(use.edge, use.forward))) continue;
        changed.insert(use.edge);
        for (const bool last : {false, true})
          if (const int vertex = ioModel.End(use.edge, last); !feet.count(vertex)) moved.insert(vertex);
      }
  }
  for (const int vertex : moved) {
    std::map<int, double> around;
    for (const Wedge& wedge : ioModel.WedgesAt(vertex)) around[wedge.face] = -ioModel.faces[wedge.face].on.distance;
    gp_Pnt place = ioModel.vertices[vertex].from;
    if (MoveOnto(ioModel, around, place) > kTight * ioModel.distance ||
        place.Distance(ioModel.vertices[vertex].from) > kReach * ioModel.distance)
      return false;
    ioModel.vertices[vertex].from = place;
  }
  for (const int edge : changed) {
    GuideAnew(ioModel, edge, feet.count(ioModel.End(edge, false)) || feet.count(ioModel.End(edge, true)));
    ioModel.edges[edge].smooth = IsSmooth(ioModel, ioModel.edges[edge]);
  }
  return true;
}

Carrier WallAbove(const Model& iModel, int iFace, const Edge& iEdge) {
  const Carrier& round = iModel.faces[iFace].on;
  const auto up = [&](const gp_Pnt& place) { return round.NormalNear(place); };
  Carrier wall(RuledAlong(iEdge, {up, 0, kReach * iModel.distance, iModel.distance}), 1);
  const gp_Pnt middle = At(iEdge, 0.5);
  if (wall.NormalNear(middle) * up(middle) < 0) wall.side = -1;
  wall.distance = round.distance;
  return wall;
}

}  // namespace offsets
