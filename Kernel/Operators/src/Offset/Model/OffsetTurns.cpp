// Faces that the move turns inside out in parts: tight bends between flatter ends, as outlines of letters have them.
//
// The flat ends stay where the bend vanishes, so the face is cut along the surface's own lines where it turns round. So
// is a round edge over an inner corner, once it is wider than that one: up to its axis it stays, beyond that the edges
// on both sides cross.
#include <algorithm>

#include "Offset/Model/OffsetModel.h"

namespace offsets {

namespace {

constexpr int kSamples = 16;

}  // namespace

// Whether the sides of a slot, or of a web, in a round face move towards each other by more than it is wide. Such a
// face goes round more than once then, and has two places for its own ends.
bool Model::ClosesRound(int iFace) const {
  const Face& face = faces[iFace];
  const std::optional<double> gap = face.on.GapAround();
  if (!gap || *gap > 2 * _most) return false;
  double way = 0;  // into the gap
  for (const Use& use : face.loops[0]) {
    const Edge& edge = edges[use.edge];
    if (edge.pole || edge.faces[1] < 0) continue;
    const Carrier& beside = faces[Across(use.edge, iFace)].on;
    gp_Pnt place;
    gp_Vec along;
    edge.guide->D1(0.5 * (edge.first + edge.last), place, along);
    if (std::abs(along.Normalized() * face.on.AxisNear(place)) < 0.5) continue;  // it runs round
    const gp_Vec outward = (use.forward ? along : -along).Crossed(face.on.NormalNear(place)).Normalized();
    way += beside.distance * (beside.NormalNear(place) * outward);
  }
  return way > *gap;
}

void Model::CutWhereTurned() {
  for (int i = 0, n = faces.size(); i < n; i++) {
    if (faces[i].loops.size() != 1 || faces[i].on.distance == 0) continue;
    if (ClosesRound(i)) CutFace(i, true, faces[i].on.Middle().X());
    if (FindPole(i) >= 0) continue;  // it is spanned anew between its sides where it does not hold
    for (const bool inU : {true, false}) {
      const std::vector<double> turns = faces[i].on.FindTurns(inU);
      for (const double turn : turns) CutFace(i, inU, turn);
      if (!turns.empty()) break;
    }
  }
}

/// The rest of an edge that ends earlier now. It stands beside the first part in all loops.
int Model::AddBehind(int iEdge, const Edge& iRest) {
  const int rest = edges.size();
  edges.push_back(iRest);
  for (const int face : iRest.faces) {
    if (face < 0) continue;
    for (Loop& loop : faces[face].loops)
      for (size_t k = 0; k < loop.size(); k++)
        if (loop[k].edge == iEdge) {
          const bool forward = loop[k].forward;
          loop.insert(loop.begin() + k + forward, {rest, forward});
          k++;
        }
  }
  return rest;
}

/// Cuts the edge; the part after the place is returned.
int Model::CutEdge(int iEdge, double iPlace) {
  const int middle = vertices.size();
  Edge second = edges[iEdge];
  edges[iEdge].last = second.first = iPlace;
  const gp_Pnt point = second.guide->Value(iPlace);
  vertices.push_back({point, point, middle, 0, second.origins[0], {}, false});
  edges[iEdge].vertices[1] = second.vertices[0] = middle;
  return AddBehind(iEdge, second);
}

// Where a line of the face's surface crosses its border, if it does so once on each of two edges.
std::vector<std::pair<int, double>> Model::CrossingsWith(int iFace, bool iInU, double iLine) const {
  const Face& face = faces[iFace];
  std::vector<std::pair<int, double>> crossings;
  for (const Use& use : face.loops[0]) {
    const Edge& edge = edges[use.edge];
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
  const bool inner = apart && edges[crossings[0].first].faces[1] >= 0 && edges[crossings[1].first].faces[1] >= 0;
  return inner ? crossings : std::vector<std::pair<int, double>>();
}

// The part below the line becomes a face of its own.
void Model::CutFace(int iFace, bool iInU, double iLine) {
  const auto crossings = CrossingsWith(iFace, iInU, iLine);
  if (crossings.empty()) return;
  // What turns beside a tip may be smaller than the gaps that edges have: the surface ends before it.
  const bool isCrumb = std::ranges::all_of(crossings, [&](const auto& crossing) {
    const Edge& edge = edges[crossing.first];
    const gp_Pnt place = edge.guide->Value(crossing.second);
    return std::min(place.Distance(edge.guide->Value(edge.first)), place.Distance(edge.guide->Value(edge.last))) <
           0.5 * _loosest;
  });
  if (isCrumb) return faces[iFace].on.EndBefore(iInU, iLine);
  std::array<int, 2> ends;
  for (int k : {0, 1}) {
    CutEdge(crossings[k].first, crossings[k].second);
    ends[k] = vertices.size() - 1;
  }

  Loop& whole = faces[iFace].loops[0];
  auto startAt = [&](int vertex) {
    return std::find_if(whole.begin(), whole.end(), [&](const Use& use) { return Start(use) == vertex; });
  };
  std::rotate(whole.begin(), startAt(ends[0]), whole.end());
  const auto second = startAt(ends[1]);
  Loop parts[2];
  parts[0].assign(whole.begin(), second), parts[1].assign(second, whole.end());

  const Carrier& on = faces[iFace].on;
  auto along = [&](int vertex) {
    const gp_Pnt2d place = on.Locate(vertices[vertex].from);
    return iInU ? place.Y() : place.X();
  };
  const double places[2] = {along(ends[0]), along(ends[1])};
  const bool rises = places[0] < places[1];
  Edge cut;
  cut.vertices = {ends[!rises], ends[rises]};
  cut.guide = iInU ? on.surface->UIso(iLine) : on.surface->VIso(iLine);
  cut.first = places[!rises], cut.last = places[rises];
  cut.origins = {faces[iFace].old};
  cut.smooth = on.type < GeomAbs_Torus;  // no part of these turns round
  const int added = edges.size(), below = faces.size();
  parts[0].push_back({added, !rises}), parts[1].push_back({added, rises});

  const Edge& probe = edges[parts[0][0].edge];
  const gp_Pnt2d inFirst = on.Locate(probe.guide->Value(0.5 * (probe.first + probe.last)));
  const bool firstIsBelow = (iInU ? inFirst.X() : inFirst.Y()) < iLine;
  Face lower = faces[iFace];
  lower.loops[0] = parts[!firstIsBelow];
  lower.on.CutOff(iInU, iLine, true);
  faces[iFace].loops[0] = parts[firstIsBelow];
  faces[iFace].on.CutOff(iInU, iLine, false);
  for (const Use& use : lower.loops[0])
    if (use.edge != added) std::replace(edges[use.edge].faces.begin(), edges[use.edge].faces.end(), iFace, below);
  cut.faces = {iFace, below};
  edges.push_back(cut);
  faces.push_back(lower);
}

}  // namespace offsets
