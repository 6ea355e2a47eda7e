#include "SharpEdgeRounding.h"

#include <algorithm>
#include <cmath>
#include <list>
#include <map>
#include <memory>
#include <unordered_map>
#include <unordered_set>

#include "FilletReasons.h"
#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Operators/Fillet.h"
#include "SideFaces.h"
#include "Topology/Objects.h"

/// Finds the faces beside it too.
static bool IsSharp(QORBody* iBody, SharpEdge& ioEdge) {
  if (!FindSideFaces(iBody, ioEdge.edge, ioEdge.sides)) return false;
  QORTopSharpness sharpness;
  ioEdge.edge->GetSharpness(QORTopData(), ioEdge.sides[0], ioEdge.sides[1], sharpness);
  ioEdge.isConvex = sharpness.convexity >= 0;
  return sharpness.kind == 1;
}

std::vector<SharpEdge> FindSharpEdges(QORBody* iBody, const AutoFilletWish& iWish) {
  std::unordered_map<unsigned, double> ownRadii;
  for (const QORAutoFilletRadiusData& own : iWish.radii) ownRadii[own.GetEdgeTag()] = own.GetRadius();
  const std::unordered_set<QORFace*> keep(iWish.keepFaces.begin(), iWish.keepFaces.end());
  const std::unordered_set<QORFace*> only(iWish.onlyFaces.begin(), iWish.onlyFaces.end());
  const auto isMeant = [&](QORFace* face) { return !keep.count(face) && (only.empty() || only.count(face)); };

  std::vector<SharpEdge> found;
  QORListPtrQORCell edges;
  iBody->GetCells(1, edges);
  for (QORCell* cell : edges) {
    SharpEdge one{cell->CastToEdge(), 0, 0, true, {}};
    if (!IsSharp(iBody, one) || !isMeant(one.sides[0]) || !isMeant(one.sides[1])) continue;
    const auto own = ownRadii.find(one.edge->GetPersistentTag());
    one.radius = own != ownRadii.end() ? own->second : one.isConvex ? iWish.convexRadius : iWish.concaveRadius;
    one.smallest = one.radius;
    found.push_back(one);
  }
  return found;
}

namespace {

QORMathPoint MiddleOf(QOREdge* iEdge) {
  QORCrvLimits limits;
  iEdge->GetLimits(limits);
  QORCrvParam place;
  place.SetParam(.5, limits.GetLow(), limits.GetHigh());
  QORMathPoint middle;
  iEdge->GetCurve()->EvalPoint(place, middle);
  return middle;
}

std::vector<Rounding::Reduced> FindReduced(const std::vector<SharpEdge>& iEdges, const Rounding& iRounding) {
  // The journal tells between which faces a fillet lies. Two faces may have several edges in common: the nearest one
  // is meant.
  struct Strip {
    QORMathPoint middle;
    double radius;
  };
  std::map<std::pair<QORGeometry*, QORGeometry*>, std::vector<Strip>> strips;
  QORListPtrQORCell faces;
  iRounding.body->GetCells(2, faces);
  for (QORCell* face : faces) {
    const auto* surface = dynamic_cast<QORFilletSurface*>(face->CastToFace()->GetSurface());
    QORListPtrQORGeometry supports;
    iRounding.journal.FindFirsts(face, supports);
    if (!surface || !surface->HasRadius() || supports.Size() != 2) continue;
    QORSurParam inside;
    QORMathPoint middle;
    face->CastToFace()->GetInnerParam(inside);
    face->CastToFace()->GetSurface()->EvalPoint(inside, middle);
    strips[std::minmax(supports[1], supports[2])].push_back({middle, surface->GetRadius()});
  }
  const double resolution = iRounding.body->GetFactory()->GetResolution();
  std::vector<Rounding::Reduced> reduced;
  for (const SharpEdge& one : iEdges) {
    const auto found = strips.find(std::minmax<QORGeometry*>(one.sides[0], one.sides[1]));
    if (found == strips.end()) continue;
    const QORMathPoint middle = MiddleOf(one.edge);
    const Strip& strip = *std::ranges::min_element(found->second, {},
                                                   [&](const Strip& other) { return (other.middle - middle).Norm(); });
    if (strip.radius >= one.radius - resolution) continue;
    reduced.push_back({one.edge, strip.radius});
  }
  return reduced;
}

/// One run of the fillet operator.
std::unique_ptr<Rounding> RoundOnce(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                    QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress) {
  auto made = std::make_unique<Rounding>(iConfiguration);
  struct Ribbon {
    explicit Ribbon(const SharpEdge& iEdge) : radius(iEdge.radius), smallest(iEdge.smallest) {}
    QORDynFilletRadius radius;
    double smallest;
    QORListPtrQOREdge edges;
    std::unique_ptr<QORDynEdgeFilletRibbon> laid;
  };
  std::list<Ribbon> ribbons;  // one for each radius; they stand still, since the operator points at them
  for (const SharpEdge& one : iEdges) {
    auto ribbon = std::ranges::find_if(ribbons, [&](const Ribbon& other) {
      return other.radius.GetRadius() == one.radius && other.smallest == one.smallest;
    });
    if (ribbon == ribbons.end()) ribbon = ribbons.emplace(ribbon, one);
    ribbon->edges.Append(one.edge);
  }

  QORTopData data(iConfiguration, &made->journal);
  const std::unique_ptr<QORDynAdvancedFillet> fillet(QORCreateDynAdvancedFillet(iBody->GetFactory(), data, iBody));
  fillet->SetMultiRibbonSafeMode(true);
  fillet->RequireExtensible()->SetParentProgressBar(iProgress, 0, 0);
  for (Ribbon& ribbon : ribbons) {
    QORListPtrQORDynFilletRadius radii;
    radii.Append(&ribbon.radius);
    ribbon.laid = std::make_unique<QORDynEdgeFilletRibbon>(ribbon.edges, radii, 0, QORListPtrQOREdge());
    ribbon.laid->SetSmallestRadius(ribbon.smallest);
    fillet->Append(ribbon.laid.get());
  }
  const auto error = QORTry([&] { fillet->Run(); });
  if (!error) made->body = fillet->GetResult();
  const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
  ReadFilletReasons(error ? dynamic_cast<const QORTopOpInError*>(error.get()) : warning.get(), made->sharp);
  if (!error) {
    made->reduced = FindReduced(iEdges, *made);
    return made;
  }
  std::unordered_set<QOREdge*> named;
  for (const Rounding::Failure& failure : made->sharp) named.insert(failure.edge);
  for (const SharpEdge& one : iEdges)
    if (!named.count(one.edge)) made->sharp.push_back({one.edge, error->GetMessageText().CastToCharPtr()});
  return made;
}

/// What an edge has become in a later body, where it is still sharp.
std::vector<SharpEdge> FollowSharpEdges(const std::vector<SharpEdge>& iEdges, const Rounding& iRounding,
                                        std::unordered_map<QOREdge*, QOREdge*>& oOriginals) {
  std::unordered_set<QOREdge*> left;
  for (const Rounding::Failure& failure : iRounding.sharp) left.insert(failure.edge);
  std::vector<SharpEdge> images;
  for (const SharpEdge& one : iEdges) {
    if (!left.count(one.edge)) continue;
    QORListPtrQORGeometry lasts;
    iRounding.journal.FindLasts(one.edge, lasts);
    for (QORGeometry* last : lasts) {
      SharpEdge image = one;
      image.edge = dynamic_cast<QOREdge*>(last);
      if (!image.edge || !image.edge->IsIn(iRounding.body) || !IsSharp(iRounding.body, image)) continue;
      oOriginals[image.edge] = one.edge;
      images.push_back(image);
    }
  }
  return images;
}

}  // namespace

namespace {

/// The edges, those that stayed sharp with leave to get less.
std::vector<SharpEdge> Relax(std::vector<SharpEdge> iEdges, const Rounding& iRounding, double iSmallest) {
  std::unordered_set<QOREdge*> left;
  for (const Rounding::Failure& failure : iRounding.sharp) left.insert(failure.edge);
  for (SharpEdge& one : iEdges)
    if (left.count(one.edge)) one.smallest = std::min(one.radius, iSmallest);
  return iEdges;
}

/// More edges with their own radius count most, then fewer sharp ones.
bool IsBetter(const Rounding& iOne, const Rounding& iOther) {
  const auto missed = [](const Rounding& rounding) { return rounding.sharp.size() + rounding.reduced.size(); };
  if (!iOne.body || !iOther.body) return iOne.body;
  return std::pair(missed(iOne), iOne.sharp.size()) < std::pair(missed(iOther), iOther.sharp.size());
}

/// Goes on from what a first run has left, and makes one result of both, told in edges of the first body.
void RoundRest(const std::vector<SharpEdge>& iEdges, double iSmallest, QORSoftwareConfiguration* iConfiguration,
               QORVUXProgressBar* iProgress, Rounding& ioFirst) {
  std::unordered_map<QOREdge*, QOREdge*> originals;
  std::vector<SharpEdge> rest = FollowSharpEdges(iEdges, ioFirst, originals);
  if (rest.empty()) return;
  for (SharpEdge& one : rest) one.smallest = std::min(one.radius, iSmallest);
  const std::unique_ptr<Rounding> second = RoundOnce(ioFirst.body, rest, iConfiguration, iProgress);
  if (!second->body) return;
  QORBody* const former = std::exchange(ioFirst.body, second->body);
  former->GetFactory()->Remove(former, 1);
  second->journal.Duplicate(&ioFirst.journal);
  ioFirst.journal.Tass();
  std::unordered_set<QOREdge*> still;
  for (const Rounding::Failure& failure : second->sharp) still.insert(originals[failure.edge]);
  std::erase_if(ioFirst.sharp, [&](const Rounding::Failure& failure) { return !still.count(failure.edge); });
  for (const Rounding::Reduced& one : second->reduced) ioFirst.reduced.push_back({originals[one.edge], one.radius});
}

}  // namespace

std::unique_ptr<Rounding> RoundEdges(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                     QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress) {
  const double smallest = 10 * iBody->GetFactory()->GetResolution();
  std::unique_ptr<Rounding> best = RoundOnce(iBody, iEdges, iConfiguration, iProgress);
  if (best->sharp.empty()) return best;
  // Neighbours that are rounded together meet better than those that come later.
  std::unique_ptr<Rounding> relaxed = RoundOnce(iBody, Relax(iEdges, *best, smallest), iConfiguration, iProgress);
  if (IsBetter(*relaxed, *best)) std::swap(best, relaxed);
  if (relaxed->body) iBody->GetFactory()->Remove(relaxed->body, 1);
  if (best->body && !best->sharp.empty()) RoundRest(iEdges, smallest, iConfiguration, iProgress, *best);
  return best;
}
