/*
 * Rounds another form of a part and carries the outcome back to the part's own edges. Edges are
 * followed through the journal into that form and handed to a rounding function; failures and
 * lesser radii then go back through the table of origins. The form is removed at the end, whether
 * or not anything was rounded.
 */
#include "Run/OtherForm.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

#include "Geometry/Factory.h"

namespace {

/// The edges in the other form, each with those that it was made of. None: they differ in what they are to get.
struct FollowedEdges {
  std::vector<SharpEdge> edges;
  std::unordered_map<QOREdge*, std::vector<QOREdge*>> origins;
};
FollowedEdges FollowEdges(const std::vector<SharpEdge>& iEdges, const Rounding& iForm) {
  FollowedEdges found;
  for (const SharpEdge& one : iEdges) {
    // Halves of a closed edge may have become others.
    QORListPtrQORGeometry images;
    if (one.edge->IsIn(iForm.body))
      images.Append(one.edge);
    else
      iForm.journal.FindLasts(one.edge, images);
    bool isFound = false;
    for (QORGeometry* last : images) {
      SharpEdge image = one;
      image.edge = dynamic_cast<QOREdge*>(last);
      if (!image.edge || !image.edge->IsIn(iForm.body) || !IsSharp(iForm.body, image)) continue;
      isFound = true;
      std::vector<QOREdge*>& origins = found.origins[image.edge];
      // Edges merged into one image share a single entry, but only with equal radii: one that asks
      // for 3 and one for 5 end the whole attempt.
      if (origins.empty())
        found.edges.push_back(image);
      else if (std::ranges::find(found.edges, image.edge, &SharpEdge::edge)->radius != one.radius)
        return {};
      origins.push_back(one.edge);
    }
    if (!isFound) return {};
  }
  return found;
}

}  // namespace

void RoundOtherForm(const std::vector<SharpEdge>& iEdges, const RoundingRun& iRound, Rounding& ioForm) {
  // Reads ioForm.body, so it must come before the exchange, which leaves no body behind if the
  // edges cannot be followed.
  const FollowedEdges now = FollowEdges(iEdges, ioForm);
  QORBody* const form = std::exchange(ioForm.body, nullptr);
  if (!now.edges.empty()) {
    const std::unique_ptr<Rounding> made = iRound(form, now.edges);
    for (const Rounding::Failure& one : made->sharp)
      for (QOREdge* origin : now.origins.at(one.edge)) ioForm.sharp.push_back({origin, one.reason});
    // An edge with two images is told of once, with what came first; what ioForm knew before stays
    // as well.
    for (const Rounding::Reduced& one : made->reduced)
      for (QOREdge* origin : now.origins.at(one.edge))
        if (std::ranges::none_of(ioForm.reduced, [&](const auto& known) { return known.edge == origin; }))
          ioForm.reduced.push_back({origin, one.radius, one.isFine, one.isFullRound});
    ioForm.body = made->body;
    made->journal.Duplicate(&ioForm.journal);
  }
  // Comes last, since the edges handed to iRound belong to the form.
  form->GetFactory()->Remove(form, 1);
}
