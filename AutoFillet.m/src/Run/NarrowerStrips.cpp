/*
 * Finds edges that got less than their radius somewhere along a fillet that varies. Strips of the
 * rounded body are traced through the journal to the two faces they rest on, and from there to the
 * nearest edge between these faces. The least radius at the corners of a strip is weighed against
 * what its edge asked for, and against neighbours whose smaller radius it may pass into.
 */
#include "Run/NarrowerStrips.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <unordered_set>

#include "Geometry/Surfaces.h"
#include "Ground/NearestPlaces.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

const SharpEdge* FindEdgeOf(QORFace* iStrip, const QORListPtrQORGeometry& iSupports,
                            const std::vector<SharpEdge>& iEdges) {
  QORSurLimits limits;
  QORSurParam place;
  QORMathPoint middle;
  QORTopTools::Get2DExactBoundingBox(iStrip, limits);
  place.SetParam(.5, .5, limits);
  iStrip->GetSurface()->EvalPoint(place, middle);
  const SharpEdge* nearest = nullptr;
  double gap = 0;
  for (const SharpEdge& one : iEdges) {
    // Both sides must be among the supports. Where no edge has that the answer is null, and of
    // equal distances the first in the list wins.
    if (!iSupports.Locate(one.sides[0]) || !iSupports.Locate(one.sides[1])) continue;
    const double length = NearestOn(one.edge, middle).DistanceTo(middle);
    if (!nearest || length < gap) nearest = &one, gap = length;
  }
  return nearest;
}

/// The end of an edge that is nearest to a place and, past short edges, those of the edges behind them.
static std::unordered_set<QORVertex*> FindEndsNear(const SharpEdge& iEdge, const QORMathPoint& iPlace,
                                                   const std::vector<SharpEdge>& iEdges) {
  const double reach = 2 * iEdge.radius;  // past shorter ones a fillet ends at what lies behind them
  const auto placeOf = [](QORVertex* vertex) {
    QORMathPoint place;
    vertex->GetMathPoint(place);
    return place;
  };
  QORVertex *nearest = iEdge.edge->GetStartVertex(), *const other = iEdge.edge->GetEndVertex();
  if (placeOf(other).DistanceTo(iPlace) < placeOf(nearest).DistanceTo(iPlace)) nearest = other;
  const QORMathPoint end = placeOf(nearest);
  std::unordered_set<QORVertex*> ends{nearest};
  // Grows until a pass adds nothing, as an edge early in the list may be reached only through a
  // later one. Distance counts from the first end, not from step to step: with radius 2, a vertex
  // 3 away is added, but one 5 away is not, even if it lies just 2 behind the other.
  for (size_t before = 0; before < ends.size();) {
    before = ends.size();
    for (const SharpEdge& one : iEdges) {
      QORVertex *const first = one.edge->GetStartVertex(), *const last = one.edge->GetEndVertex();
      if (ends.count(first) == ends.count(last)) continue;
      QORVertex* const next = ends.count(first) ? last : first;
      if (placeOf(next).DistanceTo(end) < reach) ends.insert(next);
    }
  }
  return ends;
}

std::vector<Rounding::Reduced> FindNarrower(const std::vector<SharpEdge>& iEdges, const Rounding& iRounding) {
  constexpr double kSame = 0.99;  // of the radius
  if (!iRounding.body) return {};
  std::unordered_map<const QOREdge*, double> least;
  for (QORFace* face : iRounding.body->GetFaces()) {
    const auto* const strip = dynamic_cast<QORFilletSurface*>(face->GetSurface());
    QORListPtrQORGeometry supports;
    if (strip && !strip->IsConstant()) iRounding.journal.FindFirsts(face, supports);
    // Faces without a varying fillet surface leave the list empty and drop out here, so strip is
    // not null below.
    if (supports.Size() != 2) continue;
    QORListPtrQORCell corners;
    face->GetCells(0, corners);
    double radius = HUGE_VAL;
    QORMathPoint narrowest;
    for (QORCell* cell : corners) {
      QORMathPoint corner;
      QORSurParam place;
      cell->CastToVertex()->GetMathPoint(corner);
      cell->CastToVertex()->GetParamOnFace(face, place);  // no foot is found in the tip of a strip that runs out
      if (const double here = strip->GetRadius(place); here < radius) radius = here, narrowest = corner;
    }
    const SharpEdge* const own = FindEdgeOf(face, supports, iEdges);
    // With 5 asked for, 4.97 still counts as whole, being above 4.95, and 4 as narrower. A strip
    // without corners keeps HUGE_VAL and drops out, too.
    if (!own || radius > kSame * own->radius) continue;
    const std::unordered_set<QORVertex*> ends = FindEndsNear(*own, narrowest, iEdges);
    const auto isMeant = [&](const SharpEdge& one) {
      // Equal within one percent, either way round. The strip's own edge cannot match: the test
      // above has just found its radius too large for that.
      return radius > kSame * one.radius && one.radius > kSame * radius &&
             (ends.count(one.edge->GetStartVertex()) || ends.count(one.edge->GetEndVertex()));
    };
    if (std::ranges::any_of(iEdges, isMeant)) continue;
    const auto [known, isNew] = least.try_emplace(own->edge, radius);
    if (!isNew) known->second = std::min(known->second, radius);
  }
  // These are told of already, and an edge is not to be reported a second time.
  for (const Rounding::Failure& one : iRounding.sharp) least.erase(one.edge);
  for (const Rounding::Reduced& one : iRounding.reduced) least.erase(one.edge);
  // In the order of the given edges, as that of the map is arbitrary.
  std::vector<Rounding::Reduced> narrower;
  for (const SharpEdge& one : iEdges)
    if (const auto found = least.find(one.edge); found != least.end()) narrower.push_back({one.edge, found->second});
  return narrower;
}
