// Smoothly joined faces that move by different distances: a step opens between them.
//
// Before the move the edge is doubled, so that both faces have a free border there, and each vertex on it is parted.
// After the move a side closes each gap, as it does on the borders of a thickened skin.
#include <Geom_Line.hxx>
#include <algorithm>
#include <cmath>

#include "Offset/Model/OffsetModel.h"

namespace offsets {

namespace {

constexpr double kSame = 1e-7;      // between distances
constexpr double kTouching = 1e-6;  // as the tolerances of the edges there allow
constexpr double kSteep = 0.1;      // sine of the angle from which on faces at different distances still meet nearby

}  // namespace

void Model::OpenSteps() {
  std::set<int> ends;
  for (int i = 0, n = edges.size(); i < n; i++) {
    if (edges[i].pole || edges[i].faces[1] < 0 || AreGuides(edges[i].faces)) continue;
    const double first = faces[edges[i].faces[0]].on.distance, second = faces[edges[i].faces[1]].on.distance;
    const bool isStep = std::abs(first - second) >= kSame && SineBetween(edges[i]) <= kSteep;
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
  if (isBesideGuide) return;
  _steps.push_back({iEdge, added});
  _hasSteps = true;
}

// Faces round a vertex that still hang together share its new place. On a smooth skin, so do those that move as far,
// unless lower faces part them on both sides: two high plates that touch in a corner only stand apart there. Below a
// layer those hang down that are low.
void Model::PartVertex(int iVertex) {
  std::vector<Wedge> wedges = WedgesAt(iVertex);
  const bool isSmooth = std::ranges::all_of(wedges, [&](const Wedge& wedge) {
    return !faces[wedge.face].guide && edges[UseAt(wedge, -1).edge].smooth && edges[UseAt(wedge, 0).edge].smooth;
  });
  std::vector<std::vector<Wedge>> chains;
  while (!wedges.empty()) {
    auto start = std::ranges::find_if(wedges, [&](const Wedge& wedge) {
      const Edge& comesIn = edges[UseAt(wedge, -1).edge];
      return !comesIn.pole && comesIn.faces[1] < 0;
    });
    if (start == wedges.end()) return;  // a round without step
    std::vector<Wedge>& chain = chains.emplace_back(1, *start);
    wedges.erase(start);
    auto findNext = [&] {
      return std::ranges::find_if(
          wedges, [&](const Wedge& next) { return UseAt(next, -1).edge == UseAt(chain.back(), 0).edge; });
    };
    for (auto next = findNext(); next != wedges.end(); next = findNext()) {
      chain.push_back(*next);
      wedges.erase(next);
    }
  }
  if (chains.size() == 1 && chains[0].size() > 2) return OpenRiser(iVertex, chains[0]);

  const int count = chains.size();
  auto heightOf = [&](int chain) {
    const double distance = faces[chains[chain][0].face].on.distance;
    return _isLower ? -distance : distance;
  };
  auto beyondStep = [&](int chain, bool after) {
    const int border = after ? UseAt(chains[chain].back(), 0).edge : UseAt(chains[chain][0], -1).edge;
    for (auto [first, second] : _steps) {
      if (first != border && second != border) continue;
      const int other = first == border ? second : first;
      for (int i = 0; i < count; i++)
        if (other == (after ? UseAt(chains[i][0], -1) : UseAt(chains[i].back(), 0)).edge) return i;
    }
    return -1;
  };
  std::vector<int> places(count, -1), below(count, -1);
  for (int i = 0; i < count; i++) {
    int shared = i;
    for (const bool after : {false, true}) {
      int next = beyondStep(i, after);
      for (; next >= 0 && next != i && heightOf(next) > heightOf(i) - kSame; next = beyondStep(next, after))
        if (heightOf(next) < heightOf(i) + kSame) shared = std::min(shared, next);
      if (next >= 0 && next != i && (below[i] < 0 || heightOf(next) > heightOf(below[i]))) below[i] = next;
    }
    places[i] = i == 0 ? iVertex : isSmooth && shared < i ? places[shared] : TwinOf(iVertex);
    if (i > 0) MoveEnds(chains[i], 0, chains[i].size(), places[i]);
  }
  for (int i = 0; i < count; i++)
    if (below[i] >= 0) vertices[places[i]].below = places[below[i]];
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
  _risers = risers;
}

// Whether faces round a parted vertex touch in the line of its places, where low and high ones meet crosswise: the
// sides there stand corner to corner.
bool Model::TouchAtSteps(const std::set<int>& iFaces, const gp_Pnt& iPlace) const {
  auto isPlace = [&](int i) { return vertices[i].below >= 0 && !vertices[i].made.IsNull(); };
  for (int i = 0; i < int(vertices.size()); i++) {
    if (!isPlace(i)) continue;
    const gp_Pnt high = vertices[i].to, low = vertices[Root(vertices[i].below)].to;
    if (high.Distance(iPlace) + iPlace.Distance(low) > high.Distance(low) + kTouching) continue;
    auto isBeside = [&](int face) {
      return std::ranges::any_of(faces[face].loops, [&](const Loop& loop) {
        return std::ranges::any_of(loop,
                                   [&](const Use& use) { return vertices[Start(use)].old.IsSame(vertices[i].old); });
      });
    };
    if (std::ranges::all_of(iFaces, isBeside)) return true;
  }
  return false;
}

}  // namespace offsets
