// What cannot be built after the move: small patches on which no edge can be laid, and edges that lie within the gaps
// of their neighbours.
#include <algorithm>
#include <cmath>

#include "Base/OcctGuard.h"
#include "Offset/Model/OffsetModel.h"

namespace offsets {

namespace {

constexpr double kReach = 1.5;  // tolerances reach farther than the gaps that they cover

}  // namespace

// Edges that miss their faces by more than any result may.
std::set<int> Model::FindUnlaid() const {
  const double most = std::max(_loosest, kReach * kLoose * _most);
  std::set<int> unlaid;
  for (size_t i = 0; i < edges.size(); i++)
    if (edges[i].alive && !edges[i].pole && (edges[i].made.IsNull() || edges[i].tolerance > most)) unlaid.insert(i);
  return unlaid;
}

// Edges no longer than the gap of another one at their end, as across slivers of a few micrometres: what ends at one
// side of them counts as crossing what ends at the other.
std::set<int> Model::FindCovered() const {
  const std::set<int> unlaid = FindUnlaid();
  std::map<int, std::array<std::pair<double, int>, 2>> widest;  // of each vertex: two gaps, and their edges
  for (size_t i = 0; i < edges.size(); i++)
    for (const bool last : {false, true}) {
      if (!edges[i].alive || edges[i].pole || unlaid.contains(i)) continue;
      auto& [first, second] = widest[End(i, last)];
      const std::pair<double, int> gap{edges[i].tolerance, int(i)};
      if (gap > first)
        second = first, first = gap;
      else
        second = std::max(second, gap);
    }
  std::set<int> covered;
  for (size_t i = 0; i < edges.size(); i++) {
    const Edge& edge = edges[i];
    const int ends[] = {End(i, false), End(i, true)};
    if (!edge.alive || edge.pole || edge.faces[1] < 0 || ends[0] == ends[1] || AreGuides(edge.faces)) continue;
    double gap = 0;
    for (const int end : ends) {
      const auto& [first, second] = widest[end];
      gap = std::max(gap, first.second == int(i) ? second.first : first.first);
    }
    if (vertices[ends[0]].to.Distance(vertices[ends[1]].to) < kReach * gap) covered.insert(i);
  }
  return covered;
}

// Free-form patches at such edges that run out to a pole and are so small that an offset may lose them: no side is
// longer than half a round of the distance.
std::set<int> Model::FindUnfit(const std::set<int>& iUnlaid) const {
  std::set<int> unfit;
  for (size_t i = 0; i < faces.size(); i++) {
    const Face& face = faces[i];
    if (!face.alive || face.on.type <= GeomAbs_Torus || face.loops.size() != 1) continue;
    const Loop& border = face.loops[0];
    const auto isPole = [&](const Use& use) { return edges[use.edge].pole; };
    const auto isUnlaid = [&](const Use& use) { return iUnlaid.contains(use.edge); };
    if (std::ranges::none_of(border, isPole) || std::ranges::none_of(border, isUnlaid)) continue;
    if (std::ranges::all_of(border, [&](const Use& use) {
          const Edge& edge = edges[use.edge];
          if (edge.pole) return true;
          if (edge.opens || edge.faces[1] < 0) return false;
          return edge.guide->Value(edge.first).Distance(edge.guide->Value(edge.last)) <= M_PI * _most;
        }))
      unfit.insert(i);
  }
  return unfit;
}

// Whether the corners there still meet without these edges.
bool Model::MeetsWithout(const std::vector<int>& iEdges) {
  std::set<int> around;
  for (const int edge : iEdges) {
    around.insert(End(edge, false));
    if (edges[edge].alive) Contract(edge);
  }
  PlaceVertices();
  SplitVertices(false, around);
  return std::ranges::none_of(around, [&](const int end) { return vertices[Root(end)].gap > kReach * kLoose * _most; });
}

// Where the rounds beside it are used up, the patch between them in a corner has nothing to go on with: beyond its pole
// the surface turns over. Its neighbours meet without it, and may leave a gap there that covers slivers beside it.
// `iSettled`: as it was before it was built.
void Model::BuildWithoutUnfit(Model iSettled) {
  constexpr int kRounds = 3;  // what goes may leave others beside it
  iSettled._isSettled = false;
  for (int round = 0; round < kRounds; round++) {
    const std::set<int> unlaid = FindUnlaid(), covered = round ? FindCovered() : std::set<int>();
    std::vector<std::vector<int>> wishes;
    for (const int face : FindUnfit(unlaid)) {
      wishes.emplace_back();
      for (const Use& use : iSettled.faces[face].loops[0]) wishes.back().push_back(use.edge);
    }
    for (const int edge : covered) wishes.push_back({edge});
    bool hasDropped = false;
    for (const std::vector<int>& wish : wishes) {
      Model next = iSettled;
      if (!next.edges[wish[0]].alive || !next.MeetsWithout(wish)) continue;
      iSettled = std::move(next);
      hasDropped = true;
    }
    if (!hasDropped) return;
    Model without = iSettled;
    try {
      without.BuildAll();
    } catch (const Standard_Failure& failure) {  // it was no help
      QORPassOnMishap(failure);
      return;
    }
    const size_t left = without.FindUnlaid().size() + (round ? without.FindCovered().size() : 0);
    if (left >= unlaid.size() + covered.size()) return;
    *this = std::move(without);
  }
}

}  // namespace offsets
