#include "Run/KernelRounding.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <unordered_map>
#include <unordered_set>

#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Ground/FairRadii.h"
#include "Ground/NearestPlaces.h"
#include "Maths/Boxes.h"
#include "Operators/FilletResolution.h"
#include "Operators/Measure.h"
#include "Run/RoundingReview.h"
#include "Topology/JournalTools.h"
#include "Topology/Objects.h"
#include "Zones/FaceFaceFillet.h"

namespace {

QORMathBox BoxOf(QORCell* iCell) {
  QORMathBox box;
  iCell->GetBox(box);
  return box;
}

/// Of the strip that is nearest to a place on an edge.
double FindRadiusAt(double iShare, const SharpEdge& iEdge, const std::vector<QORFace*>& iStrips) {
  const QORMathPoint point = PointAt(iEdge.edge, iShare);
  std::vector<std::pair<double, QORFace*>> near;  // how far off they are at least
  for (QORFace* face : iStrips) near.emplace_back(std::sqrt(BoxOf(face).SquareDistanceTo(point)), face);
  std::ranges::stable_sort(near, {}, &std::pair<double, QORFace*>::first);
  double nearest = QORMathInfinite, radius = 0;
  for (const auto& [least, face] : near) {
    if (least >= nearest) break;
    const auto* const surface = static_cast<const QORFilletSurface*>(face->GetSurface());
    QORSurParam place;
    const std::optional<QORMathPoint> foot =
        FindFoot(face, GetDepth(iEdge, surface->GetRadius()), point, nearest, place);
    if (!foot || foot->DistanceTo(point) >= nearest) continue;
    nearest = foot->DistanceTo(point);
    radius = surface->IsConstant() ? surface->GetRadius() : surface->GetRadius(place);
  }
  return radius;
}

struct StripRadii {
  double inMiddle, ofMost;  // of the edge
};

/// Most edges have but one strip. Others get narrower in places, as above a window in the wall below the edge.
StripRadii FindRadiiOf(const SharpEdge& iEdge, const std::vector<QORFace*>& iStrips) {
  const auto surfaceOf = [](QORFace* face) { return static_cast<const QORFilletSurface*>(face->GetSurface()); };
  const double radius = surfaceOf(iStrips[0])->GetRadius();
  if (std::ranges::all_of(iStrips, [&](QORFace* face) {
        return surfaceOf(face)->IsConstant() && surfaceOf(face)->GetRadius() == radius;
      }))
    return {radius, radius};
  constexpr double kSame = 0.98;  // where a strip begins to get narrower
  const double inMiddle = FindRadiusAt(.5, iEdge, iStrips);
  if (inMiddle > kSame * iEdge.radius) return {inMiddle, inMiddle};
  std::array<double, 9> radii;
  for (size_t i = 0; i < radii.size(); i++)
    radii[i] = FindRadiusAt((double(i) + .5) / double(radii.size()), iEdge, iStrips);
  std::ranges::sort(radii);
  const double ofMost = radii[radii.size() / 2];
  return {inMiddle, ofMost > kSame * iEdge.radius ? iEdge.radius : ofMost};
}

/// By the two faces that each lies between, as the journal tells them.
using StripsBetween = std::map<std::pair<QORGeometry*, QORGeometry*>, std::vector<QORFace*>>;

StripsBetween FindStripsBetween(const Rounding& iRounding) {
  StripsBetween strips;
  QORListPtrQORCell faces;
  iRounding.body->GetCells(2, faces);
  for (QORCell* face : faces) {
    const auto* surface = dynamic_cast<QORFilletSurface*>(face->CastToFace()->GetSurface());
    QORListPtrQORGeometry supports;
    iRounding.journal.FindFirsts(face, supports);
    if (!surface || !surface->HasRadius() || supports.Size() != 2) continue;
    strips[std::minmax(supports[1], supports[2])].push_back(face->CastToFace());
  }
  return strips;
}

void NoteReduced(const std::vector<SharpEdge>& iEdges, Rounding& ioRounding) {
  // Two faces may have several edges in common: the nearest one is meant.
  const StripsBetween strips = FindStripsBetween(ioRounding);
  const double resolution = QORFilletResolution();
  QORTopJournalSpy spy(nullptr);
  spy.SetFollowOnlyUsingModifyOrders(1);
  spy.SetDimension(2);
  for (const SharpEdge& one : iEdges) {
    const auto found = strips.find(std::minmax<QORGeometry*>(one.sides[0], one.sides[1]));
    if (found == strips.end()) continue;
    const auto [inMiddle, ofMost] = FindRadiiOf(one, found->second);
    if (inMiddle >= one.radius - resolution) continue;
    if (ofMost >= one.radius - resolution) {
      ioRounding.dented.push_back(one.edge);
      continue;
    }
    const auto isGone = [&](QORFace* side) {
      QORListPtrQORCell images;
      spy.SpyCell(side, &ioRounding.journal, images, ioRounding.body);
      return images.Size() == 0;
    };
    ioRounding.reduced.push_back({.edge = one.edge,
                                  .radius = std::max(inMiddle, ofMost),
                                  .isFullRound = std::ranges::any_of(one.sides, isGone)});
  }
}

}  // namespace

std::unique_ptr<Rounding> RoundByKernel(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                        QORSoftwareConfiguration* iConfiguration, const QORListPtrQORCell* iKeep,
                                        const std::vector<QORDynFilletCorner>& iCorners) {
  auto made = std::make_unique<Rounding>(iConfiguration);
  QORAutoFilletFaceFaceFillet fillet(iBody, iConfiguration, *made);
  fillet.SetInputs(iEdges);
  if (iKeep) fillet.SetRemovesSeams(*iKeep);
  fillet.SetCorners(iCorners);
  std::unordered_map<QOREdge*, double> shares;  // found out when the first one is asked for
  fillet.SetShares([&](QOREdge* edge) {
    if (shares.empty()) {
      const FairRadii fair(iBody, iEdges);
      const std::vector<double> radii = fair.Get();
      for (size_t i = 0; i < iEdges.size(); i++) shares[iEdges[i].edge] = radii[i];
    }
    return shares.at(edge);
  });
  if (fillet.Run()) NoteReduced(iEdges, *made);
  return made;
}

std::unordered_set<QOREdge*> FindMostlyWhole(const std::vector<SharpEdge>& iEdges, const Rounding& iRounding) {
  const StripsBetween strips = FindStripsBetween(iRounding);
  const double resolution = QORFilletResolution();
  std::unordered_set<QOREdge*> whole;
  for (const SharpEdge& one : iEdges) {
    const auto found = strips.find(std::minmax<QORGeometry*>(one.sides[0], one.sides[1]));
    if (found != strips.end() && FindRadiiOf(one, found->second).ofMost >= one.radius - resolution)
      whole.insert(one.edge);
  }
  return whole;
}
