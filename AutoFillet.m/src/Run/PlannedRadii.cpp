#include "Run/PlannedRadii.h"

#include <algorithm>

#include "Lines/FilletSketch.h"
#include "Run/FineOutlines.h"

namespace {

/// One arc from side to side closes over a wall that stands by itself. Where it stands on others, no arc ends well at
/// its foot; two smaller ones side by side go round all corners. Outlines of small features share their room as a
/// whole.
std::vector<SharpEdge> PlanRadii(QORBody* iBody, const std::vector<SharpEdge>& iEdges, const FilletSketch& iSketch) {
  const std::vector<SharpEdge> inThinner = iSketch.ChooseRadii(iEdges, false),
                               inAll = iSketch.ChooseRadii(iEdges, true);
  std::vector<SharpEdge> planned = iEdges;
  for (const std::vector<size_t>& group : FindConnected(iEdges)) {
    const auto isConvex = [&](size_t i) { return iEdges[i].isConvex; };
    const auto thin =
        size_t(std::ranges::count_if(group, [&](size_t i) { return inThinner[i].radius < iEdges[i].radius; }));
    if (thin == 0 || 2 * thin > group.size() || IsFeature(iBody, iEdges, group)) continue;
    if (std::ranges::all_of(group, isConvex) || std::ranges::none_of(group, isConvex)) continue;
    for (const size_t i : group) planned[i] = inAll[i];
  }
  return planned;
}

}  // namespace

std::unique_ptr<Rounding> RoundByPlan(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                      QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress) {
  std::vector<SharpEdge> planned = iEdges;
  const auto unknown = QORTry([&] { planned = PlanRadii(iBody, iEdges, FilletSketch(iBody, iEdges, iConfiguration)); });
  std::unique_ptr<Rounding> made = RoundEdges(iBody, planned, iConfiguration, iProgress);
  if (!made->body) return made;
  for (size_t i = 0; i < iEdges.size(); i++) {
    const auto isNamed = [&](const auto& one) { return one.edge == iEdges[i].edge; };
    if (planned[i].radius < iEdges[i].radius && std::ranges::none_of(made->sharp, isNamed) &&
        std::ranges::none_of(made->reduced, isNamed))
      made->reduced.push_back({iEdges[i].edge, planned[i].radius, false, true});
  }
  return made;
}
