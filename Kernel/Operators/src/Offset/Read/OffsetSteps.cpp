#include "Offset/Read/OffsetSteps.h"

#include <algorithm>
#include <cmath>

#include "Offset/Model/OffsetBefore.h"
#include "Offset/Model/OffsetMeeting.h"
#include "Offset/Model/OffsetTopology.h"

namespace offsets {

namespace {

constexpr double kSame = 1e-7;  // between distances
constexpr double kSteep = 0.1;  // sine of the angle from which on faces at different distances still meet nearby

// Whether one of both faces is a guide that no longer meets the other one. That ends by itself then.
bool PassesGuide(const Model& iModel, int iEdge) {
  const Edge& edge = iModel.edges[iEdge];
  if (iModel.faces[edge.faces[0]].guide == iModel.faces[edge.faces[1]].guide) return false;
  for (const double share : {0.02, 0.5, 0.98}) {
    gp_Pnt place = edge.guide->Value(std::lerp(edge.first, edge.last, share));
    if (MovePlace(iModel, iEdge, place) > kTight * iModel.distance) return true;
  }
  return false;
}

// The edges by which these wedges come in, and the one by which the last one leaves, end at another vertex.
void MoveEnds(Model& ioModel, const std::vector<Wedge>& iChain, size_t iFirst, size_t iLast, int iVertex) {
  auto move = [&](const Use& use, bool end) {
    Edge& edge = ioModel.edges[use.edge];
    if (edge.pole)
      edge.vertices = {iVertex, iVertex};
    else
      edge.vertices[end == use.forward] = iVertex;
  };
  for (size_t i = iFirst; i < iLast; i++) move(ioModel.UseAt(iChain[i], -1), true);
  move(ioModel.UseAt(iChain[iLast - 1], 0), false);
}

// A single step ends at this vertex, on a face beside it. Both places of the vertex lie on that face, joined by an
// edge; where several faces stand there, it is the one below the higher side of the step.
void OpenRiser(Model& ioModel, int iVertex, const std::vector<Wedge>& iChain) {
  const size_t last = iChain.size() - 1;
  const bool rises = ioModel.faces[iChain[last].face].on.distance > ioModel.faces[iChain[0].face].on.distance;
  const size_t beside = rises ? last - 1 : 1;
  const Wedge wedge = iChain[beside];
  const int after = TwinOf(ioModel, iVertex);
  MoveEnds(ioModel, iChain, beside + 1, iChain.size(), after);

  Edge riser;
  riser.vertices = rises ? std::array<int, 2>{iVertex, after} : std::array<int, 2>{after, iVertex};
  riser.faces = {wedge.face, -1};
  riser.origins = {ioModel.vertices[iVertex].old};
  riser.opens = true;
  Loop& loop = ioModel.faces[wedge.face].loops[wedge.loop];
  loop.insert(loop.begin() + wedge.leaves, {int(ioModel.edges.size()), rises});
  ioModel.edges.push_back(riser);
}

}  // namespace

void OpenSteps(Model& ioModel) {
  std::set<int> ends;
  for (int i = 0, n = ioModel.edges.size(); i < n; i++) {
    if (ioModel.edges[i].pole || ioModel.edges[i].faces[1] < 0 || ioModel.AreGuides(ioModel.edges[i].faces)) continue;
    const double first = ioModel.faces[ioModel.edges[i].faces[0]].on.distance,
                 second = ioModel.faces[ioModel.edges[i].faces[1]].on.distance;
    const bool isStep = std::abs(first - second) >= kSame && SineBetween(ioModel, ioModel.edges[i]) <= kSteep;
    if (!isStep && !PassesGuide(ioModel, i)) continue;
    OpenStep(ioModel, i);
    ends.insert(ioModel.edges[i].vertices.begin(), ioModel.edges[i].vertices.end());
  }
  for (int vertex : ends) SplitAtSteps(ioModel, vertex);
}

void OpenStep(Model& ioModel, int iEdge) {
  Edge twin = ioModel.edges[iEdge];
  const int added = ioModel.edges.size();
  for (Loop& loop : ioModel.faces[twin.faces[1]].loops)
    for (Use& use : loop)
      if (use.edge == iEdge) use.edge = added;
  twin.faces = {twin.faces[1], -1};
  const bool isBesideGuide =
      ioModel.faces[ioModel.edges[iEdge].faces[0]].guide || ioModel.faces[ioModel.edges[iEdge].faces[1]].guide;
  ioModel.edges[iEdge].faces[1] = -1;
  ioModel.edges[iEdge].smooth = twin.smooth = true;
  ioModel.edges.push_back(twin);
  if (isBesideGuide) return;
  ioModel.steps.push_back({iEdge, added});
  ioModel.hasSteps = true;
}

// Faces round a vertex that still hang together share its new place. On a smooth skin, so do those that move as far,
// unless lower faces part them on both sides: two high plates that touch in a corner only stand apart there. Below a
// layer those hang down that are low.
void SplitAtSteps(Model& ioModel, int iVertex) {
  std::vector<Wedge> wedges = ioModel.WedgesAt(iVertex);
  const bool isSmooth = std::ranges::all_of(wedges, [&](const Wedge& wedge) {
    return !ioModel.faces[wedge.face].guide && ioModel.edges[ioModel.UseAt(wedge, -1).edge].smooth &&
           ioModel.edges[ioModel.UseAt(wedge, 0).edge].smooth;
  });
  std::vector<std::vector<Wedge>> chains;
  while (!wedges.empty()) {
    auto start = std::ranges::find_if(wedges, [&](const Wedge& wedge) {
      const Edge& comesIn = ioModel.edges[ioModel.UseAt(wedge, -1).edge];
      return !comesIn.pole && comesIn.faces[1] < 0;
    });
    if (start == wedges.end()) return;  // a round without step
    std::vector<Wedge>& chain = chains.emplace_back(1, *start);
    wedges.erase(start);
    auto findNext = [&] {
      return std::ranges::find_if(wedges, [&](const Wedge& next) {
        return ioModel.UseAt(next, -1).edge == ioModel.UseAt(chain.back(), 0).edge;
      });
    };
    for (auto next = findNext(); next != wedges.end(); next = findNext()) {
      chain.push_back(*next);
      wedges.erase(next);
    }
  }
  if (chains.size() == 1 && chains[0].size() > 2) return OpenRiser(ioModel, iVertex, chains[0]);

  const int count = chains.size();
  auto heightOf = [&](int chain) {
    const double distance = ioModel.faces[chains[chain][0].face].on.distance;
    return ioModel.isLower ? -distance : distance;
  };
  auto beyondStep = [&](int chain, bool after) {
    const int border = after ? ioModel.UseAt(chains[chain].back(), 0).edge : ioModel.UseAt(chains[chain][0], -1).edge;
    for (auto [first, second] : ioModel.steps) {
      if (first != border && second != border) continue;
      const int other = first == border ? second : first;
      for (int i = 0; i < count; i++)
        if (other == (after ? ioModel.UseAt(chains[i][0], -1) : ioModel.UseAt(chains[i].back(), 0)).edge) return i;
    }
    return -1;
  };
  std::vector<int> places(count, -1), below(count, -1);
  for (int i = 0; i < count; i++) {
    int shared = i;
    for (const bool after : {false, true}) {
      int next = beyondStep(i, after);
      int left = count;  // where steps lead back to one that was passed, they need not lead back to the first
      for (; next >= 0 && next != i && left-- > 0 && heightOf(next) > heightOf(i) - kSame;
           next = beyondStep(next, after))
        if (heightOf(next) < heightOf(i) + kSame) shared = std::min(shared, next);
      if (next >= 0 && next != i && (below[i] < 0 || heightOf(next) > heightOf(below[i]))) below[i] = next;
    }
    places[i] = i == 0 ? iVertex : isSmooth && shared < i ? places[shared] : TwinOf(ioModel, iVertex);
    if (i > 0) MoveEnds(ioModel, chains[i], 0, chains[i].size(), places[i]);
  }
  for (int i = 0; i < count; i++)
    if (below[i] >= 0) ioModel.vertices[places[i]].below = places[below[i]];
}

}  // namespace offsets
