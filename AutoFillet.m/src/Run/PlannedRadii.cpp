#include "Run/PlannedRadii.h"

#include <algorithm>
#include <unordered_set>

#include "Geometry/Factory.h"
#include "Lines/FilletSketch.h"
#include "Run/FineOutlines.h"
#include "Run/KernelRounding.h"
#include "Run/RoundingReview.h"

namespace {

constexpr size_t kFew = 100;  // edges: of more, some stay sharp nearly always, and the attempt would cost its time only
constexpr double kLong = 4;   // radii: what is shorter, fillets beside it may close over

/// One arc from side to side closes over a wall that stands by itself. Where it stands on others, no arc ends well at
/// its foot; two smaller ones side by side go round all corners. Outlines of small features share their room as a
/// whole.
/// None: there are no such walls.
std::vector<SharpEdge> PlanRadii(QORBody* iBody, const std::vector<SharpEdge>& iEdges, const FilletSketch& iSketch) {
  const std::vector<SharpEdge> inThinner = iSketch.ChooseRadii(iEdges, false),
                               inAll = iSketch.ChooseRadii(iEdges, true);
  std::vector<SharpEdge> planned = iEdges;
  bool hasRibs = false;
  for (const std::vector<size_t>& group : FindConnected(iEdges)) {
    const auto isConvex = [&](size_t i) { return iEdges[i].isConvex; };
    const auto thin =
        size_t(std::ranges::count_if(group, [&](size_t i) { return inThinner[i].radius < iEdges[i].radius; }));
    if (thin == 0 || 2 * thin > group.size() || IsFeature(iBody, iEdges, group)) continue;
    if (std::ranges::all_of(group, isConvex) || std::ranges::none_of(group, isConvex)) continue;
    // The short edges at the ends of ribs go with the long ones.
    std::unordered_set<QORVertex*> ends;
    for (const size_t i : group)
      if (inAll[i].radius < iEdges[i].radius && iEdges[i].edge->GetLength() > kLong * iEdges[i].radius)
        ends.insert({iEdges[i].edge->GetStartVertex(), iEdges[i].edge->GetEndVertex()});
    for (const size_t i : group)
      if (ends.count(iEdges[i].edge->GetStartVertex()) || ends.count(iEdges[i].edge->GetEndVertex()))
        planned[i] = inAll[i];
    hasRibs |= !ends.empty();
  }
  return hasRibs ? planned : std::vector<SharpEdge>();
}

bool HasSharpEdge(QORBody* iBody) {
  return std::ranges::any_of(iBody->GetEdges(), [&](QOREdge* edge) {
    SharpEdge one{edge, 0, 0, true, {}};
    return IsSharp(iBody, one);
  });
}

/// All edges at once; null where anything stays sharp, or gets less than was planned.
std::unique_ptr<Rounding> LayPlanned(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                     QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress) {
  std::unique_ptr<Rounding> made = RoundByKernel(iBody, iEdges, iConfiguration, iProgress, {}, false);
  const auto isWhole = [&] {
    if (!made->body || !made->sharp.empty() || !made->reduced.empty() || HasSharpEdge(made->body)) return false;
    ReviewRounding(iEdges, *made);
    return made->reduced.empty() && made->swallowed.empty() && !IsDamaged(iBody, made->body, iEdges);
  };
  if (isWhole()) return made;
  if (made->body) iBody->GetFactory()->Remove(made->body, 1);
  return nullptr;
}

}  // namespace

std::unique_ptr<Rounding> RoundByPlan(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                      QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress) {
  std::unique_ptr<Rounding> made = RoundEdges(iBody, iEdges, iConfiguration, iProgress);
  if (iEdges.size() > kFew || (made->body && !HasSharpEdge(made->body))) return made;
  std::vector<SharpEdge> planned;
  const auto unknown = QORTry([&] {
    FilletSketch sketch(iBody, iEdges, iConfiguration);
    sketch.DrawLines();
    planned = PlanRadii(iBody, iEdges, sketch);
  });
  if (unknown || planned.empty()) return made;
  std::unique_ptr<Rounding> smooth = LayPlanned(iBody, planned, iConfiguration, iProgress);
  if (!smooth) return made;
  if (made->body) iBody->GetFactory()->Remove(made->body, 1);
  for (size_t i = 0; i < iEdges.size(); i++)
    if (planned[i].radius < iEdges[i].radius)
      smooth->reduced.push_back({iEdges[i].edge, planned[i].radius, false, true});
  return smooth;
}
