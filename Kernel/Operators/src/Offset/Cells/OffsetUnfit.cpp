// What cannot be built after the move: small patches on which no edge can be placed, and edges that lie within the gaps
// of their neighbours.
#include "Offset/Cells/OffsetUnfit.h"

#include <BRep_Tool.hxx>
#include <algorithm>
#include <cmath>

#include "Base/OcctGuard.h"
#include "Maths/Exactness.h"
#include "Offset/Cells/OffsetBuild.h"
#include "Offset/Model/OffsetTopology.h"
#include "Offset/Settle/OffsetCorners.h"

namespace offsets {

namespace {

constexpr double kReach = 1.5;  // tolerances reach farther than the gaps that they cover

// Edges that miss their faces by more than any result may.
std::set<int> FindMisplaced(const Model& iModel) {
  const double most = std::max(iModel.loosest, kReach * kLoose * iModel.distance);
  std::set<int> misplaced;
  for (size_t i = 0; i < iModel.edges.size(); i++)
    if (iModel.edges[i].alive && !iModel.edges[i].pole &&
        (iModel.edges[i].made.IsNull() || iModel.edges[i].tolerance > most))
      misplaced.insert(i);
  return misplaced;
}

// Edges no longer than the gap of another one at their end, as across slivers of a few micrometres: what ends at one
// side of them counts as crossing what ends at the other.
std::set<int> FindCovered(const Model& iModel) {
  const std::set<int> misplaced = FindMisplaced(iModel);
  std::map<int, std::array<std::pair<double, int>, 2>> widest;  // of each vertex: two gaps, and their edges
  for (size_t i = 0; i < iModel.edges.size(); i++)
    for (const bool last : {false, true}) {
      if (!iModel.edges[i].alive || iModel.edges[i].pole || misplaced.contains(i)) continue;
      auto& [first, second] = widest[iModel.End(i, last)];
      const std::pair<double, int> gap{iModel.edges[i].tolerance, int(i)};
      if (gap > first)
        second = first, first = gap;
      else
        second = std::max(second, gap);
    }
  std::set<int> covered;
  for (size_t i = 0; i < iModel.edges.size(); i++) {
    const Edge& edge = iModel.edges[i];
    const int ends[] = {iModel.End(i, false), iModel.End(i, true)};
    if (!edge.alive || edge.pole || edge.faces[1] < 0 || ends[0] == ends[1] || iModel.AreGuides(edge.faces)) continue;
    double gap = 0;
    for (const int end : ends) {
      const auto& [first, second] = widest[end];
      gap = std::max(gap, first.second == int(i) ? second.first : first.first);
    }
    if (iModel.vertices[ends[0]].to.Distance(iModel.vertices[ends[1]].to) < kReach * gap) covered.insert(i);
  }
  return covered;
}

// Free-form patches at such edges that run out to a pole and are so small that an offset may lose them: no side is
// longer than half a round of the distance.
std::set<int> FindUnfit(const Model& iModel, const std::set<int>& iMisplaced) {
  std::set<int> unfit;
  for (size_t i = 0; i < iModel.faces.size(); i++) {
    const Face& face = iModel.faces[i];
    if (!face.alive || face.on.type <= GeomAbs_Torus || face.loops.size() != 1) continue;
    const Loop& border = face.loops[0];
    const auto isPole = [&](const Use& use) { return iModel.edges[use.edge].pole; };
    const auto isMisplaced = [&](const Use& use) { return iMisplaced.contains(use.edge); };
    if (std::ranges::none_of(border, isPole) || std::ranges::none_of(border, isMisplaced)) continue;
    if (std::ranges::all_of(border, [&](const Use& use) {
          const Edge& edge = iModel.edges[use.edge];
          if (edge.pole) return true;
          if (edge.opens || edge.faces[1] < 0) return false;
          return edge.guide->Value(edge.first).Distance(edge.guide->Value(edge.last)) <= M_PI * iModel.distance;
        }))
      unfit.insert(i);
  }
  return unfit;
}

// Whether the corners there still meet without these edges.
bool MeetsWithout(Model& ioModel, const std::vector<int>& iEdges) {
  std::set<int> around;
  for (const int edge : iEdges) {
    around.insert(ioModel.End(edge, false));
    if (ioModel.edges[edge].alive) Contract(ioModel, edge);
  }
  PlaceVertices(ioModel);
  SplitVertices(ioModel, false, around);
  return std::ranges::none_of(around, [&](const int end) {
    return ioModel.vertices[ioModel.Root(end)].gap > kReach * kLoose * ioModel.distance;
  });
}

// Where the rounds beside it are used up, the patch between them in a corner has nothing to go on with: beyond its pole
// the surface turns over. Its neighbours meet without it, and may leave a gap there that covers slivers beside it.
// `iSettled`: as it was before it was built.
void LeaveOutUnfit(Model& ioModel, Model iSettled) {
  constexpr int kRounds = 3;  // what goes may leave others beside it
  for (int round = 0; round < kRounds; round++) {
    const std::set<int> misplaced = FindMisplaced(ioModel), covered = round ? FindCovered(ioModel) : std::set<int>();
    std::vector<std::vector<int>> groups;  // of edges that may go
    for (const int face : FindUnfit(ioModel, misplaced)) {
      groups.emplace_back();
      for (const Use& use : iSettled.faces[face].loops[0]) groups.back().push_back(use.edge);
    }
    for (const int edge : covered) groups.push_back({edge});
    bool hasDropped = false;
    for (const std::vector<int>& group : groups) {
      Model next = iSettled;
      if (!next.edges[group[0]].alive || !MeetsWithout(next, group)) continue;
      iSettled = std::move(next);
      hasDropped = true;
    }
    if (!hasDropped) return;
    Model without = iSettled;
    try {
      Build(without);
    } catch (const Standard_Failure& failure) {  // it was no help
      QORPassOnMishap(failure);
      return;
    }
    const size_t left = FindMisplaced(without).size() + (round ? FindCovered(without).size() : 0);
    if (left >= misplaced.size() + covered.size()) return;
    ioModel = std::move(without);
  }
}

// Ends that reach into each other, as they are built, are kept apart in name only: what comes to one of them counts as
// crossing what comes to the other.
void JoinEnds(Model& ioModel) {
  Model joined = ioModel;
  bool hasJoined = false;
  for (size_t i = 0; i < joined.edges.size(); i++) {
    const Edge& edge = joined.edges[i];
    const int first = joined.End(i, false), last = joined.End(i, true);
    if (!edge.alive || edge.pole || edge.faces[1] < 0 || first == last || joined.AreGuides(edge.faces)) continue;
    const Vertex &start = joined.vertices[first], &end = joined.vertices[last];
    const double reach = BRep_Tool::Tolerance(start.made) + BRep_Tool::Tolerance(end.made);
    const gp_Pnt middle = edge.curve->Value(0.5 * (edge.start + edge.end));  // far off on a ring that hardly opens
    if (reach > 2 * kReach * kLoose * ioModel.distance) continue;            // the edge beside it has nowhere to go
    if (start.to.Distance(end.to) > reach || start.to.Distance(middle) > reach) continue;
    Model next = joined;
    Contract(next, int(i));
    PlaceVertices(next);
    if (next.vertices[next.Root(first)].gap > kLoose * ioModel.distance) continue;
    joined = std::move(next);
    hasJoined = true;
  }
  if (!hasJoined) return;
  for (Edge& edge : joined.edges) edge.tolerance = QORSamePlace;
  try {
    Build(joined);
  } catch (const Standard_Failure& failure) {  // trimming may still find its way
    QORPassOnMishap(failure);
    return;
  }
  ioModel = std::move(joined);
}

}  // namespace

void BuildWithoutUnfit(Model& ioModel) {
  if (!ioModel.steps.empty()) return Build(ioModel);
  const Model settled = ioModel;
  Build(ioModel);
  LeaveOutUnfit(ioModel, settled);
  JoinEnds(ioModel);
}

}  // namespace offsets
