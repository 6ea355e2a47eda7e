#include "Run/RoundingPlan.h"

#include <algorithm>
#include <unordered_set>

#include "Geometry/Factory.h"
#include "Ground/NarrowFaces.h"
#include "Operators/FilletResolution.h"
#include "Run/FineOutlines.h"
#include "Run/KernelRounding.h"
#include "Run/LostPieces.h"
#include "Run/RoundedPart.h"
#include "Run/RoundingAttempt.h"

namespace {

using Edges = std::vector<SharpEdge>;

/// Chooses a radius for each edge, has the part rounded, and tells what has become of it.
class Plan {
 public:
  Plan(QORBody* iBody, const std::vector<SharpEdge>& iEdges, QORSoftwareConfiguration* iConfiguration,
       const QORListPtrQORCell* iKeep, const std::vector<QORDynFilletCorner>& iCorners)
      : _body(iBody),
        _edges(iEdges),
        _configuration(iConfiguration),
        _keep(iKeep),
        _corners(iCorners),
        _resolution(QORFilletResolution()),
        _outlines(iBody, iEdges) {}

  std::unique_ptr<Rounding> Run();

 private:
  std::unique_ptr<Rounding> Round(Edges iEdges) const;
  /// A gap between fillets makes no other radius.
  bool IsLess(double iRadius, double iOther) const { return iRadius < iOther - 1.01 * GapFor(iOther); }
  double GapFor(double iRadius) const { return QORFaceRoom::GapFor(iRadius, _resolution); }

  QORBody* _body;
  const std::vector<SharpEdge>& _edges;
  QORSoftwareConfiguration* _configuration;
  const QORListPtrQORCell* _keep;
  const std::vector<QORDynFilletCorner>& _corners;
  const double _resolution;
  FineOutlines _outlines;
};

/// Where faces have gone with the fillets, those beside them are to blame: without these few the others are as good as
/// they were. With them in place, most of the few find their way, too. Where nobody knows what is to blame, or other
/// faces go each time, it is found by halves.
std::unique_ptr<Rounding> Plan::Round(Edges iEdges) const {
  constexpr int kMostRuns = 3;  // each takes as long as all fillets together
  const Edges all = iEdges;
  Edges guilty;
  for (int runs = 1;; runs++) {
    std::unique_ptr<Rounding> made = RoundByKernel(_body, iEdges, _configuration, _keep, _corners);
    std::unordered_set<QORFace*> lost;
    if (!made->body || !IsDamaged(_body, *made, all, &lost)) {
      if (guilty.empty()) return made;
      RoundedPart part(_body, _configuration);
      RoundedPart::Origins origins;
      for (const SharpEdge& one : iEdges) origins[one.edge] = one.edge;
      part.Add(*made, origins);
      part.CallFilletOnUnfilletedParts(guilty);
      return part.Release(all);
    }
    _body->GetFactory()->Remove(std::exchange(made->body, nullptr), 1);
    const auto isBeside = [&](const SharpEdge& one) { return lost.count(one.sides[0]) + lost.count(one.sides[1]) > 0; };
    std::ranges::copy_if(iEdges, std::back_inserter(guilty), isBeside);
    if (std::erase_if(iEdges, isBeside) > 0 && !iEdges.empty() && runs < kMostRuns) continue;
    RoundedPart part(_body, _configuration);
    part.RoundByHalves(all);
    return part.Release(all);
  }
}

/// What edges have got less for is told, too.
std::unique_ptr<Rounding> Plan::Run() {
  const Edges edges = ChooseRadii(_outlines, _resolution);
  RoundingAttempt attempt(_body, edges, Round(edges));
  std::vector<SharpEdge> fine;
  for (size_t i = 0; i < edges.size(); i++)
    if (IsLess(edges[i].radius, _edges[i].radius)) fine.push_back(edges[i]);
  RoundingAttempt::Radii radii;
  if (!fine.empty()) radii = attempt.GetRadii();
  std::unique_ptr<Rounding> made = attempt.Take();
  std::erase_if(made->reduced, [&](const Rounding::Reduced& one) {
    const auto asked = std::ranges::find(_edges, one.edge, &SharpEdge::edge);
    return asked != _edges.end() && !IsLess(one.radius, asked->radius);
  });
  if (fine.empty() || !made->body) return made;
  const std::unordered_set<QOREdge*> ofOutlines = _outlines.FindFine();
  std::unordered_set<QOREdge*> told;
  for (Rounding::Reduced& one : made->reduced) {
    one.isFine |= ofOutlines.count(one.edge) > 0;  // even less
    told.insert(one.edge);
  }
  for (const SharpEdge& one : fine) {
    const bool isFine = ofOutlines.count(one.edge) > 0;
    if (radii.count(one.edge) && !told.count(one.edge)) made->reduced.push_back({one.edge, one.radius, isFine});
  }
  return made;
}

}  // namespace

/// Whoever draws in whole millimetres gets holes, walls and steps just one radius apart. Where a fillet just reaches
/// the next edge, no face is left between them, and the kernel finds no border for the other one. With a trifle less it
/// does. All edges that hang together get that: those that go on in each other must have the same radius. On a part of
/// a few millimetres it may be no trifle: with a tenth less, no edge would have the radius that was asked for.
std::vector<SharpEdge> ChooseRadii(const FineOutlines& iOutlines, double iResolution) {
  constexpr double kTrifle = 0.01;  // of the radius: the ball still lies within a hundredth of where it was meant
  std::vector<SharpEdge> edges = iOutlines.GetEdges();
  const std::unordered_set<QOREdge*> yielding = iOutlines.FindYielding();
  for (SharpEdge& one : edges) one.yields = yielding.count(one.edge) > 0;
  std::vector<double> lacks(edges.size());
  for (const auto& [edge, across] : FindMissingGaps(edges))
    for (const size_t i : {edge, across})
      lacks[i] = QORFaceRoom::GapFor(std::max(edges[edge].radius, edges[across].radius), iResolution);
  for (const std::vector<size_t>& group : FindConnected(edges)) {
    double less = 0;
    for (const size_t i : group) less = std::max(less, lacks[i]);
    const auto gapOf = [&](size_t i) { return std::min(less, QORFaceRoom::GapFor(edges[i].radius, iResolution)); };
    if (std::ranges::any_of(group, [&](size_t i) { return gapOf(i) > kTrifle * edges[i].radius; })) continue;
    for (const size_t i : group) {
      edges[i].radius -= gapOf(i);
      edges[i].smallest = std::min(edges[i].smallest, edges[i].radius);
    }
  }
  return edges;
}

std::unique_ptr<Rounding> RoundEdges(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                     QORSoftwareConfiguration* iConfiguration, const QORListPtrQORCell* iKeep,
                                     const std::vector<QORDynFilletCorner>& iCorners) {
  return Plan(iBody, iEdges, iConfiguration, iKeep, iCorners).Run();
}
