#include "Run/OtherForm.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

#include "Geometry/Factory.h"
#include "Run/RoundingReview.h"

namespace {

size_t CountLeft(const Rounding& iRounding) {
  return iRounding.sharp.size() + iRounding.reduced.size() + iRounding.stopped.size() + iRounding.swallowed.size();
}

/// The edges in the other form, each with those that it was made of. None: they differ in what they are to get.
struct FollowedEdges {
  std::vector<SharpEdge> edges;
  std::unordered_map<QOREdge*, std::vector<QOREdge*>> origins;
};
FollowedEdges FollowEdges(const std::vector<SharpEdge>& iEdges, const Rounding& iForm) {
  FollowedEdges found;
  for (const SharpEdge& one : iEdges) {
    QORListPtrQORGeometry images;
    if (!one.edge->IsIn(iForm.body)) iForm.journal.FindLasts(one.edge, images);
    SharpEdge image = one;
    for (QORGeometry* last : images)
      if (auto* const edge = dynamic_cast<QOREdge*>(last); edge && edge->IsIn(iForm.body)) image.edge = edge;
    if (!image.edge->IsIn(iForm.body) || !IsSharp(iForm.body, image)) return {};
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

void RoundOtherForm(const std::vector<SharpEdge>& iEdges, const RoundingRun& iRound, Rounding& ioForm) {
  const FollowedEdges now = FollowEdges(iEdges, ioForm);
  QORBody* const form = std::exchange(ioForm.body, nullptr);
  if (!now.edges.empty()) {
    const std::unique_ptr<Rounding> made = iRound(form, now.edges);
    for (const Rounding::Failure& one : made->sharp)
      for (QOREdge* origin : now.origins.at(one.edge)) ioForm.sharp.push_back({origin, one.reason});
    for (const Rounding::Reduced& one : made->reduced)
      for (QOREdge* origin : now.origins.at(one.edge)) ioForm.reduced.push_back({origin, one.radius});
    ioForm.body = made->body;
    made->journal.Duplicate(&ioForm.journal);
  }
  form->GetFactory()->Remove(form, 1);
}

bool IsComplete(const std::vector<SharpEdge>& iEdges, Rounding& ioRounding) {
  ReviewRounding(iEdges, ioRounding);
  return ioRounding.body && CountLeft(ioRounding) == 0;
}

std::unique_ptr<Rounding> TakeBetter(const std::vector<SharpEdge>& iEdges, std::unique_ptr<Rounding> iFirst,
                                     std::unique_ptr<Rounding> iSecond) {
  if (!iSecond->body) return iFirst;
  iSecond->journal.Tass();
  ReviewRounding(iEdges, *iSecond);
  if (!iFirst->body || CountLeft(*iSecond) < CountLeft(*iFirst)) std::swap(iFirst, iSecond);
  if (iSecond->body) iSecond->body->GetFactory()->Remove(iSecond->body, 1);
  return iFirst;
}
