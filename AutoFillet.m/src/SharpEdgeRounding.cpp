#include "SharpEdgeRounding.h"

#include <algorithm>
#include <cmath>
#include <list>
#include <map>
#include <memory>
#include <unordered_map>
#include <unordered_set>

#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Operators/Fillet.h"
#include "SideFaces.h"
#include "Topology/Objects.h"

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
    QOREdge* const edge = cell->CastToEdge();
    QORFace* sides[2];
    if (!FindSideFaces(iBody, edge, sides) || !isMeant(sides[0]) || !isMeant(sides[1])) continue;
    QORTopSharpness sharpness;
    edge->GetSharpness(QORTopData(), sides[0], sides[1], sharpness);
    if (sharpness.kind != 1) continue;
    const bool isConvex = sharpness.convexity >= 0;
    const auto own = ownRadii.find(edge->GetPersistentTag());
    found.push_back({edge,
                     own != ownRadii.end() ? own->second
                     : isConvex            ? iWish.convexRadius
                                           : iWish.concaveRadius,
                     isConvex,
                     {sides[0], sides[1]}});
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

/// The edges that the fillet operator names, each with what it says of them.
void ReadReasons(const QORTopOpInError* iError, std::vector<Rounding::Failure>& ioFailures) {
  QORListPtrQORVUXDiagnosis diagnoses;
  if (iError) iError->GetDiagnosisList(diagnoses);
  for (QORVUXDiagnosis* diagnosis : diagnoses) {
    QORListPtrQORBody places, context;
    diagnosis->GetLocation(places, context);
    for (QORBody* place : places) {
      QORListPtrQORCell edges;
      place->GetCells(1, edges);
      for (QORCell* edge : edges)
        ioFailures.push_back({edge->CastToEdge(), diagnosis->GetMessageText().CastToCharPtr()});
    }
    for (QORBody* place : places) place->GetFactory()->Remove(place, 1);  // nobody else will see them
    diagnosis->Release();
  }
}

}  // namespace

void RoundEdges(QORGeoFactory* iFactory, const std::vector<SharpEdge>& iEdges, double iSmallest,
                QORVUXProgressBar* iProgress, QORBody* iBody, Rounding& oRounding) {
  struct Ribbon {
    explicit Ribbon(double iRadius) : radius(iRadius) {}
    QORDynFilletRadius radius;
    QORListPtrQOREdge edges;
    std::unique_ptr<QORDynEdgeFilletRibbon> laid;
  };
  std::list<Ribbon> ribbons;  // one for each radius; they stand still, since the operator points at them
  for (const SharpEdge& one : iEdges) {
    auto ribbon = std::ranges::find(ribbons, one.radius, [](const Ribbon& r) { return r.radius.GetRadius(); });
    if (ribbon == ribbons.end()) ribbon = ribbons.emplace(ribbon, one.radius);
    ribbon->edges.Append(one.edge);
  }

  QORTopData data(oRounding.configuration, &oRounding.journal);
  const std::unique_ptr<QORDynAdvancedFillet> fillet(QORCreateDynAdvancedFillet(iFactory, data, iBody));
  fillet->SetMultiRibbonSafeMode(true);
  fillet->RequireExtensible()->SetParentProgressBar(iProgress, 0, 0);
  for (Ribbon& ribbon : ribbons) {
    QORListPtrQORDynFilletRadius radii;
    radii.Append(&ribbon.radius);
    ribbon.laid = std::make_unique<QORDynEdgeFilletRibbon>(ribbon.edges, radii, 0, QORListPtrQOREdge());
    ribbon.laid->SetSmallestRadius(iSmallest);
    fillet->Append(ribbon.laid.get());
  }
  const auto error = QORTry([&] { fillet->Run(); });
  if (!error) oRounding.body = fillet->GetResult();
  const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
  ReadReasons(error ? dynamic_cast<const QORTopOpInError*>(error.get()) : warning.get(), oRounding.sharp);
  if (!error) return;
  std::unordered_set<QOREdge*> named;
  for (const Rounding::Failure& failure : oRounding.sharp) named.insert(failure.edge);
  for (const SharpEdge& one : iEdges)
    if (!named.count(one.edge)) oRounding.sharp.push_back({one.edge, error->GetMessageText().CastToCharPtr()});
}

std::vector<SharpEdge> FindSmallerFillets(const std::vector<SharpEdge>& iEdges, const Rounding& iRounding,
                                          double iResolution) {
  // The journal tells between which faces a fillet lies. Two faces may have several edges in common: the nearest one
  // is meant.
  struct Strip {
    QORMathPoint middle;
    double radius;
  };
  std::map<std::pair<QORGeometry*, QORGeometry*>, std::vector<Strip>> strips;
  QORListPtrQORCell faces;
  if (iRounding.body) iRounding.body->GetCells(2, faces);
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
  std::vector<SharpEdge> smaller;
  for (const SharpEdge& one : iEdges) {
    const auto found = strips.find(std::minmax<QORGeometry*>(one.sides[0], one.sides[1]));
    if (found == strips.end()) continue;
    const QORMathPoint middle = MiddleOf(one.edge);
    const Strip& strip = *std::ranges::min_element(found->second, {},
                                                   [&](const Strip& other) { return (other.middle - middle).Norm(); });
    if (strip.radius >= one.radius - iResolution) continue;
    smaller.push_back(one);
    smaller.back().radius = strip.radius;
  }
  return smaller;
}
