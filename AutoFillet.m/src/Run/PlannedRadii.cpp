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

/// Nothing is left to be wished for but the room that was not there.
bool IsWhole(QORBody* iBody, const std::vector<SharpEdge>& iEdges, Rounding& ioMade) {
  if (!ioMade.body || !ioMade.sharp.empty() || !ioMade.reduced.empty()) return false;
  for (QOREdge* edge : ioMade.body->GetEdges()) {
    SharpEdge one{edge, 0, 0, true, {}};
    if (IsSharp(ioMade.body, one)) return false;
  }
  ReviewRounding(iEdges, ioMade);
  return ioMade.reduced.empty() && ioMade.swallowed.empty() && !IsDamaged(iBody, ioMade.body, iEdges);
}

}  // namespace

std::unique_ptr<Rounding> RoundByPlan(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                      QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress) {
  if (iEdges.size() > kFew) return nullptr;
  std::vector<SharpEdge> planned;
  const auto unknown = QORTry([&] {
    FilletSketch sketch(iBody, iEdges, iConfiguration);
    sketch.DrawLines();
    planned = PlanRadii(iBody, iEdges, sketch);
  });
  if (unknown || planned.empty()) return nullptr;
  std::unique_ptr<Rounding> made = RoundByKernel(iBody, planned, iConfiguration, iProgress, {});
  if (!IsWhole(iBody, planned, *made)) {
    if (made->body) iBody->GetFactory()->Remove(made->body, 1);
    return nullptr;
  }
  for (size_t i = 0; i < iEdges.size(); i++)
    if (planned[i].radius < iEdges[i].radius) made->reduced.push_back({iEdges[i].edge, planned[i].radius, false, true});
  return made;
}
