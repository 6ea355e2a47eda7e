// Smoothly joined faces that move by different distances: a step opens between them.
//
// Before the move the edge is doubled, so that both faces have a free border there, and each vertex on it is parted.
// After the move a side closes each gap, as it does on the borders of a thickened skin.
#include <Geom_Line.hxx>
#include <algorithm>
#include <cmath>

#include "Offset/OffsetModel.h"

namespace offsets {

namespace {

constexpr double kSteep = 0.1;  // sine of the angle from which on faces at different distances still meet nearby

}  // namespace

void Model::OpenSteps() {
  std::set<int> ends;
  for (int i = 0, n = edges.size(); i < n; i++) {
    if (edges[i].pole || edges[i].faces[1] < 0 || AreGuides(edges[i].faces)) continue;
    const double first = faces[edges[i].faces[0]].on.distance, second = faces[edges[i].faces[1]].on.distance;
    const bool isStep = std::abs(first - second) >= 1e-7 && SineBetween(edges[i]) <= kSteep;
    if (!isStep && !PassesGuide(i)) continue;
    OpenStep(i);
    ends.insert(edges[i].vertices.begin(), edges[i].vertices.end());
  }
  for (int vertex : ends) PartVertex(vertex);
}

// Whether one of both faces is a guide that no longer meets the other one. That ends by itself then.
bool Model::PassesGuide(int iEdge) const {
  const Edge& edge = edges[iEdge];
  if (faces[edge.faces[0]].guide == faces[edge.faces[1]].guide) return false;
  for (const double share : {0.02, 0.5, 0.98}) {
    gp_Pnt place = edge.guide->Value(std::lerp(edge.first, edge.last, share));
    if (MovePlace(iEdge, place) > kTight * _most) return true;
  }
  return false;
}

// The second face gets a border of its own.
void Model::OpenStep(int iEdge) {
  Edge twin = edges[iEdge];
  const int added = edges.size();
  for (Loop& loop : faces[twin.faces[1]].loops)
    for (Use& use : loop)
      if (use.edge == iEdge) use.edge = added;
  twin.faces = {twin.faces[1], -1};
  const bool isBesideGuide = faces[edges[iEdge].faces[0]].guide || faces[edges[iEdge].faces[1]].guide;
  edges[iEdge].faces[1] = -1;
  edges[iEdge].smooth = twin.smooth = true;
  edges.push_back(twin);
  if (!isBesideGuide) _steps.push_back({iEdge, added});
}

// Faces round a vertex that still hang together share its new place. On a smooth skin, so do those that move as far.
void Model::PartVertex(int iVertex) {
  std::vector<Wedge> wedges = WedgesAt(iVertex);
  const bool isSmooth = std::ranges::all_of(wedges, [&](const Wedge& wedge) {
    return !faces[wedge.face].guide && edges[UseAt(wedge, -1).edge].smooth && edges[UseAt(wedge, 0).edge].smooth;
  });
  std::vector<std::pair<double, int>> places;  // by distance
  auto findNext = [&](const Wedge& wedge) {
    return std::find_if(wedges.begin(), wedges.end(),
                        [&](const Wedge& next) { return UseAt(next, -1).edge == UseAt(wedge, 0).edge; });
  };
  bool isFirst = true;
  while (!wedges.empty()) {
    // A chain starts where nobody leaves by the edge by which it comes in.
    auto start = std::find_if(wedges.begin(), wedges.end(), [&](const Wedge& wedge) {
      return std::none_of(wedges.begin(), wedges.end(),
                          [&](const Wedge& other) { return UseAt(other, 0).edge == UseAt(wedge, -1).edge; });
    });
    if (start == wedges.end()) return;  // a round without step
    std::vector<Wedge> chain{*start};
    wedges.erase(start);
    for (auto next = findNext(chain[0]); next != wedges.end(); next = findNext(chain.back())) {
      chain.push_back(*next);
      wedges.erase(next);
    }
    if (isFirst && wedges.empty() && chain.size() > 2) return OpenRiser(iVertex, chain);
    const double distance = faces[chain[0].face].on.distance;
    const auto known =
        std::ranges::find_if(places, [&](auto& place) { return std::abs(place.first - distance) < 1e-7; });
    const bool isKnown = isSmooth && known != places.end();
    const int place = isFirst ? iVertex : isKnown ? known->second : TwinOf(iVertex);
    if (!isFirst) MoveEnds(chain, 0, chain.size(), place);
    places.emplace_back(distance, place);
    isFirst = false;
  }
}

int Model::TwinOf(int iVertex) {
  Vertex twin = vertices[iVertex];
  twin.same = vertices.size();
  vertices.push_back(twin);
  return twin.same;
}

// The edges by which these wedges come in, and the one by which the last one leaves, end at another vertex.
void Model::MoveEnds(const std::vector<Wedge>& iChain, size_t iFirst, size_t iLast, int iVertex) {
  auto move = [&](const Use& use, bool end) {
    Edge& edge = edges[use.edge];
    if (edge.pole)
      edge.vertices = {iVertex, iVertex};
    else
      edge.vertices[end == use.forward] = iVertex;
  };
  for (size_t i = iFirst; i < iLast; i++) move(UseAt(iChain[i], -1), true);
  move(UseAt(iChain[iLast - 1], 0), false);
}

// A single step ends at this vertex, on a face beside it. Both places of the vertex lie on that face, joined by an
// edge; where several faces stand there, it is the one below the higher side of the step.
void Model::OpenRiser(int iVertex, const std::vector<Wedge>& iChain) {
  const size_t last = iChain.size() - 1;
  const bool rises = faces[iChain[last].face].on.distance > faces[iChain[0].face].on.distance;
  const size_t beside = rises ? last - 1 : 1;
  const Wedge wedge = iChain[beside];
  const int after = TwinOf(iVertex);
  MoveEnds(iChain, beside + 1, iChain.size(), after);

  Edge riser;
  riser.vertices = rises ? std::array<int, 2>{iVertex, after} : std::array<int, 2>{after, iVertex};
  riser.faces = {wedge.face, -1};
  riser.origins = {vertices[iVertex].old};
  riser.opens = true;
  Loop& loop = faces[wedge.face].loops[wedge.loop];
  loop.insert(loop.begin() + wedge.leaves, {int(edges.size()), rises});
  edges.push_back(riser);
}

void Model::CloseSteps() {
  std::map<std::array<int, 2>, int> risers;
  for (size_t i = 0; i < edges.size(); i++)
    if (edges[i].alive && edges[i].opens) risers[{End(i, false), End(i, true)}] = i;
  for (auto [first, second] : _steps) {
    if (!edges[first].alive || !edges[second].alive) throw Standard_Failure("a step vanishes");
    const bool rises = faces[edges[second].faces[0]].on.distance > faces[edges[first].faces[0]].on.distance;
    AddSide(rises ? second : first, rises ? first : second, risers);
    edges[first].placed = edges[second].placed = true;
  }
  // From here on these sides are faces like any other, should the model be built again. Their edges are where they
  // belong: those between both borders have no old ones to be laid from.
  for (const auto& [ends, riser] : risers) {
    Edge& edge = edges[riser];
    if (!edge.guide.IsNull() || edge.curve.IsNull()) continue;
    edge.guide = edge.curve, edge.first = edge.start, edge.last = edge.end;
    edge.placed = true;
  }
  _steps.clear();
}

}  // namespace offsets
