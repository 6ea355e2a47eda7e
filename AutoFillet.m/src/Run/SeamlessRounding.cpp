#include "Run/SeamlessRounding.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Operators/Simplify.h"
#include "Run/RoundingReview.h"
#include "SideFaces.h"

namespace {

constexpr size_t kFew = 100;  // edges: for larger parts a second run takes too long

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

size_t CountLeft(const Rounding& iRounding) {
  return iRounding.sharp.size() + iRounding.reduced.size() + iRounding.stopped.size() + iRounding.swallowed.size();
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
  const QORListPtrQORCell seams =
      iEdges.size() <= kFew ? TakeHindrances(FindSeams(iBody), iEdges) : QORListPtrQORCell();
  if (!seams.Size()) return plain;
  ReviewRounding(iEdges, *plain);
  if (plain->body && CountLeft(*plain) == 0) return plain;

  QORGeoFactory* const factory = iBody->GetFactory();
  auto whole = std::make_unique<Rounding>(iConfiguration);
  const std::unique_ptr<QORTopSimplify> simplify(
      QORCreateTopSimplify(factory, QORTopData(iConfiguration, &whole->journal), iBody));
  simplify->SetCellsToSimplify(seams);
  simplify->SetCellsToProtect(iKeep);
  if (QORTry([&] { simplify->Run(); })) return plain;
  QORBody* const seamless = simplify->GetResult();
  const SeamlessEdges now = FollowEdges(iEdges, whole->journal, seamless);
  const bool isOther = !now.edges.empty() && seamless->GetFaces().Size() < iBody->GetFaces().Size();
  const std::unique_ptr<Rounding> made =
      isOther ? iRound(seamless, now.edges) : std::make_unique<Rounding>(iConfiguration);
  for (const Rounding::Failure& one : made->sharp)
    for (QOREdge* origin : now.origins.at(one.edge)) whole->sharp.push_back({origin, one.reason});
  for (const Rounding::Reduced& one : made->reduced)
    for (QOREdge* origin : now.origins.at(one.edge)) whole->reduced.push_back({origin, one.radius});
  factory->Remove(seamless, 1);
  if (!made->body) return plain;
  whole->body = made->body;
  made->journal.Duplicate(&whole->journal);
  whole->journal.Tass();
  ReviewRounding(iEdges, *whole);
  if (!plain->body || CountLeft(*whole) < CountLeft(*plain)) std::swap(plain, whole);
  if (whole->body) factory->Remove(whole->body, 1);
  return plain;
}
