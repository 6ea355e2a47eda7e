#include "Run/SeamlessRounding.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Operators/Simplify.h"
#include "SideFaces.h"

namespace {

constexpr size_t kFew = 100;  // edges: of so small a part, a seam may hinder others far from it

/// Edges within a plane, with their ends, as far as they hang together with one that has not got its radius.
QORListPtrQORCell FindSeams(QORBody* iBody, const std::vector<SharpEdge>& iEdges, const Rounding& iRounding) {
  std::unordered_set<QORVertex*> reached;
  const auto reach = [&](QOREdge* edge) { reached.insert({edge->GetStartVertex(), edge->GetEndVertex()}); };
  for (const Rounding::Failure& one : iRounding.sharp) reach(one.edge);
  for (const Rounding::Reduced& one : iRounding.reduced) reach(one.edge);
  if (reached.empty()) return {};
  if (iEdges.size() <= kFew)
    for (const SharpEdge& one : iEdges) reach(one.edge);
  std::vector<QOREdge*> seams;
  for (QOREdge* edge : iBody->GetEdges()) {
    SharpEdge one{edge, 0, 0, true, {}};
    if (IsSharp(iBody, one) || !one.sides[0] || !one.sides[1] || one.sides[0] == one.sides[1]) continue;
    const auto isFlat = [](QORFace* side) { return dynamic_cast<QORPlane*>(side->GetSurface()) != nullptr; };
    if (std::ranges::all_of(one.sides, isFlat)) seams.push_back(edge);
  }
  QORListPtrQORCell found;
  const auto isReached = [&](QOREdge* seam) {
    return reached.count(seam->GetStartVertex()) || reached.count(seam->GetEndVertex());
  };
  for (auto next = std::ranges::find_if(seams, isReached); next != seams.end();
       next = std::ranges::find_if(seams, isReached)) {
    found.Append(*next);
    for (QORVertex* end : {(*next)->GetStartVertex(), (*next)->GetEndVertex()}) {
      reached.insert(end);
      found.AppendUnique(end);
    }
    seams.erase(next);
  }
  return found;
}

/// The edges of a part without its seams, each with those that it was made of. None: they differ in what they are to
/// get.
struct SeamlessEdges {
  std::vector<SharpEdge> edges;
  std::unordered_map<QOREdge*, std::vector<QOREdge*>> origins;
};
SeamlessEdges FollowEdges(const std::vector<SharpEdge>& iEdges, const QORVUXJournalList& iJournal, QORBody* iSeamless) {
  SeamlessEdges found;
  for (const SharpEdge& one : iEdges) {
    QORListPtrQORGeometry images;
    if (!one.edge->IsIn(iSeamless)) iJournal.FindLasts(one.edge, images);
    SharpEdge image = one;
    for (QORGeometry* last : images)
      if (auto* const edge = dynamic_cast<QOREdge*>(last); edge && edge->IsIn(iSeamless)) image.edge = edge;
    if (!image.edge->IsIn(iSeamless) || !IsSharp(iSeamless, image)) return {};
    std::vector<QOREdge*>& origins = found.origins[image.edge];
    if (origins.empty())
      found.edges.push_back(image);
    else if (std::ranges::find(found.edges, image.edge, &SharpEdge::edge)->radius != one.radius)
      return {};
    origins.push_back(one.edge);
  }
  return found;
}

}  // namespace

std::unique_ptr<Rounding> RoundPastSeams(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                         const QORListPtrQORCell& iKeep, QORSoftwareConfiguration* iConfiguration,
                                         const RoundingRun& iRound) {
  std::unique_ptr<Rounding> plain = iRound(iBody, iEdges);
  const size_t left = plain->sharp.size() + plain->reduced.size();
  const QORListPtrQORCell seams = FindSeams(iBody, iEdges, *plain);
  if (!seams.Size()) return plain;

  QORGeoFactory* const factory = iBody->GetFactory();
  auto whole = std::make_unique<Rounding>(iConfiguration);
  const std::unique_ptr<QORTopSimplify> simplify(
      QORCreateTopSimplify(factory, QORTopData(iConfiguration, &whole->journal), iBody));
  simplify->SetCellsToSimplify(seams);
  simplify->SetCellsToProtect(iKeep);
  if (QORTry([&] { simplify->Run(); })) return plain;
  QORBody* const seamless = simplify->GetResult();
  const SeamlessEdges now = FollowEdges(iEdges, whole->journal, seamless);
  if (now.edges.empty() || seamless->GetFaces().Size() == iBody->GetFaces().Size()) {
    factory->Remove(seamless, 1);
    return plain;
  }
  const std::unique_ptr<Rounding> made = iRound(seamless, now.edges);
  for (const Rounding::Failure& one : made->sharp)
    for (QOREdge* origin : now.origins.at(one.edge)) whole->sharp.push_back({origin, one.reason});
  for (const Rounding::Reduced& one : made->reduced)
    for (QOREdge* origin : now.origins.at(one.edge)) whole->reduced.push_back({origin, one.radius});
  const bool isBetter = made->body && whole->sharp.size() + whole->reduced.size() < left;
  for (QORBody* body : {isBetter ? plain->body : made->body, seamless})
    if (body) factory->Remove(body, 1);
  if (!isBetter) return plain;
  whole->body = made->body;
  made->journal.Duplicate(&whole->journal);
  whole->journal.Tass();
  return whole;
}
