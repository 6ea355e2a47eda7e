// Faces that the move turns inside out in parts: tight bends between flatter ends, as outlines of letters have them.
//
// The flat ends stay where the bend vanishes, so the face is cut along the surface's own lines where it turns round. So
// is a round edge over an inner corner, once it is wider than that one: up to its axis it stays, beyond that the edges
// on both sides cross.
#include "Offset/Read/OffsetTurns.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "Offset/Model/OffsetBefore.h"
#include "Offset/Model/OffsetFit.h"
#include "Offset/Model/OffsetTopology.h"

namespace offsets {

namespace {

constexpr int kSamples = 16;

// Whether the sides of a slot, or of a web, in a round face move towards each other by more than it is wide. Such a
// face goes round more than once then, and has two places for its own ends.
bool ClosesRound(const Model& iModel, int iFace) {
  const Face& face = iModel.faces[iFace];
  const std::optional<double> gap = face.on.GapAround();
  if (!gap || *gap > 2 * iModel.distance) return false;
  double way = 0;  // into the gap
  for (const Use& use : face.loops[0]) {
    const Edge& edge = iModel.edges[use.edge];
    if (edge.pole || edge.faces[1] < 0) continue;
    const Carrier& beside = iModel.faces[iModel.Across(use.edge, iFace)].on;
    gp_Pnt place;
    gp_Vec along;
    edge.guide->D1(0.5 * (edge.first + edge.last), place, along);
    if (std::abs(along.Normalized() * face.on.AxisNear(place)) < 0.5) continue;  // it runs round
    const gp_Vec outward = (use.forward ? along : -along).Crossed(face.on.NormalNear(place)).Normalized();
    way += beside.distance * (beside.NormalNear(place) * outward);
  }
  return way > *gap;
}

// Where a line of the face's surface crosses its border, if it does so once on each of two edges.
std::vector<std::pair<int, double>> CrossingsWith(const Model& iModel, int iFace, bool iInU, double iLine) {
  const Face& face = iModel.faces[iFace];
  std::vector<std::pair<int, double>> crossings;
  for (const Use& use : face.loops[0]) {
    const Edge& edge = iModel.edges[use.edge];
    if (edge.pole) continue;
    auto side = [&](double share) {
      const gp_Pnt2d place = face.on.Locate(edge.guide->Value(std::lerp(edge.first, edge.last, share)));
      return (iInU ? place.X() : place.Y()) > iLine;
    };
    for (int k = 0; k < kSamples; k++) {
      double low = double(k) / kSamples, high = double(k + 1) / kSamples;
      const bool before = side(low);
      if (before == side(high)) continue;
      while (high - low > 1e-9) {
        const double middle = 0.5 * (low + high);
        (side(middle) == before ? low : high) = middle;
      }
      crossings.push_back({use.edge, std::lerp(edge.first, edge.last, low)});
    }
  }
  const bool apart = crossings.size() == 2 && crossings[0].first != crossings[1].first;
  // Borders of a thickened skin have partners on its other side: they stay whole.
  const bool inner =
      apart && iModel.edges[crossings[0].first].faces[1] >= 0 && iModel.edges[crossings[1].first].faces[1] >= 0;
  return inner ? crossings : std::vector<std::pair<int, double>>();
}

// The part below the line becomes a face of its own.
void CutFace(Model& ioModel, int iFace, bool iInU, double iLine) {
  const auto crossings = CrossingsWith(ioModel, iFace, iInU, iLine);
  if (crossings.empty()) return;
  // What turns beside a tip may be smaller than the gaps that edges have: the surface ends before it.
  const bool isCrumb = std::ranges::all_of(crossings, [&](const auto& crossing) {
    const Edge& edge = ioModel.edges[crossing.first];
    const gp_Pnt place = edge.guide->Value(crossing.second);
    return std::min(place.Distance(edge.guide->Value(edge.first)), place.Distance(edge.guide->Value(edge.last))) <
           0.5 * ioModel.loosest;
  });
  if (isCrumb) return ioModel.faces[iFace].on.EndBefore(iInU, iLine);
  std::array<int, 2> ends;
  for (int k : {0, 1}) {
    CutEdge(ioModel, crossings[k].first, crossings[k].second);
    ends[k] = ioModel.vertices.size() - 1;
  }

  Loop& whole = ioModel.faces[iFace].loops[0];
  auto startAt = [&](int vertex) {
    return std::find_if(whole.begin(), whole.end(), [&](const Use& use) { return ioModel.Start(use) == vertex; });
  };
  std::rotate(whole.begin(), startAt(ends[0]), whole.end());
  const auto second = startAt(ends[1]);
  Loop parts[2];
  parts[0].assign(whole.begin(), second), parts[1].assign(second, whole.end());

  const Carrier& on = ioModel.faces[iFace].on;
  auto along = [&](int vertex) {
    const gp_Pnt2d place = on.Locate(ioModel.vertices[vertex].from);
    return iInU ? place.Y() : place.X();
  };
  const double places[2] = {along(ends[0]), along(ends[1])};
  const bool rises = places[0] < places[1];
  Edge cut;
  cut.vertices = {ends[!rises], ends[rises]};
  cut.guide = iInU ? on.surface->UIso(iLine) : on.surface->VIso(iLine);
  cut.first = places[!rises], cut.last = places[rises];
  cut.origins = {ioModel.faces[iFace].old};
  cut.smooth = on.type < GeomAbs_Torus;  // no part of these turns round
  const int added = ioModel.edges.size(), below = ioModel.faces.size();
  parts[0].push_back({added, !rises}), parts[1].push_back({added, rises});

  const Edge& probe = ioModel.edges[parts[0][0].edge];
  const gp_Pnt2d inFirst = on.Locate(probe.guide->Value(0.5 * (probe.first + probe.last)));
  const bool firstIsBelow = (iInU ? inFirst.X() : inFirst.Y()) < iLine;
  Face lower = ioModel.faces[iFace];
  lower.loops[0] = parts[!firstIsBelow];
  lower.on.CutOff(iInU, iLine, true);
  ioModel.faces[iFace].loops[0] = parts[firstIsBelow];
  ioModel.faces[iFace].on.CutOff(iInU, iLine, false);
  for (const Use& use : lower.loops[0])
    if (use.edge != added)
      std::replace(ioModel.edges[use.edge].faces.begin(), ioModel.edges[use.edge].faces.end(), iFace, below);
  cut.faces = {iFace, below};
  ioModel.edges.push_back(cut);
  ioModel.faces.push_back(lower);
}

}  // namespace

void CutWhereTurned(Model& ioModel) {
  for (int i = 0, n = ioModel.faces.size(); i < n; i++) {
    if (ioModel.faces[i].loops.size() != 1 || ioModel.faces[i].on.distance == 0) continue;
    if (ClosesRound(ioModel, i)) CutFace(ioModel, i, true, ioModel.faces[i].on.Middle().X());
    // One with a pole is spanned anew between its sides where it does not hold, but not where it is used up before
    // them.
    const bool hasPole = FindPole(ioModel, i) >= 0;
    for (const bool inU : {true, false}) {
      const std::vector<double> turns = ioModel.faces[i].on.FindTurns(inU, hasPole);
      for (const double turn : turns) CutFace(ioModel, i, inU, turn);
      if (!turns.empty()) break;
    }
  }
}

}  // namespace offsets
