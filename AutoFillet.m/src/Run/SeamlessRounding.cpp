#include "Run/SeamlessRounding.h"

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Operators/Simplify.h"
#include "SideFaces.h"

namespace {

/// Edges between faces in one plane.
std::vector<QOREdge*> FindSeams(QORBody* iBody) {
  std::vector<QOREdge*> seams;
  for (QOREdge* edge : iBody->GetEdges()) {
    SharpEdge one{edge, 0, 0, true, {}};
    if (IsSharp(iBody, one) || !one.sides[0] || !one.sides[1] || one.sides[0] == one.sides[1]) continue;
    const auto isFlat = [](QORFace* side) { return dynamic_cast<QORPlane*>(side->GetSurface()) != nullptr; };
    if (std::ranges::all_of(one.sides, isFlat)) seams.push_back(edge);
  }
  return seams;
}

/// With their ends, as far as they hang together with an edge that is to be rounded.
QORListPtrQORCell TakeHindrances(std::vector<QOREdge*> iSeams, const std::vector<SharpEdge>& iEdges) {
  std::unordered_set<QORVertex*> reached;
  const auto reach = [&](QOREdge* edge) { reached.insert({edge->GetStartVertex(), edge->GetEndVertex()}); };
  for (const SharpEdge& one : iEdges) reach(one.edge);
  QORListPtrQORCell found;
  const auto isReached = [&](QOREdge* seam) {
    return reached.count(seam->GetStartVertex()) || reached.count(seam->GetEndVertex());
  };
  for (auto next = std::ranges::find_if(iSeams, isReached); next != iSeams.end();
       next = std::ranges::find_if(iSeams, isReached)) {
    found.Append(*next);
    found.AppendUnique((*next)->GetStartVertex());
    found.AppendUnique((*next)->GetEndVertex());
    reach(*next);
    iSeams.erase(next);
  }
  return found;
}

}  // namespace

std::unique_ptr<Rounding> RemoveSeams(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                      const QORListPtrQORCell& iKeep, QORSoftwareConfiguration* iConfiguration) {
  const QORListPtrQORCell seams = TakeHindrances(FindSeams(iBody), iEdges);
  auto whole = std::make_unique<Rounding>(iConfiguration);
  if (!seams.Size()) return whole;
  const std::unique_ptr<QORTopSimplify> simplify(
      QORCreateTopSimplify(iBody->GetFactory(), QORTopData(iConfiguration, &whole->journal), iBody));
  simplify->SetCellsToSimplify(seams);
  simplify->SetCellsToProtect(iKeep);
  if (QORTry([&] { simplify->Run(); })) return whole;
  whole->body = simplify->GetResult();
  if (whole->body->GetFaces().Size() >= iBody->GetFaces().Size())  // there were none after all
    iBody->GetFactory()->Remove(std::exchange(whole->body, nullptr), 1);
  return whole;
}
