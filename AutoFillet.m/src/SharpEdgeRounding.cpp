#include "SharpEdgeRounding.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <map>
#include <unordered_map>
#include <unordered_set>

#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Operators/FilletResolution.h"
#include "Operators/Rules/FaceRoom.h"
#include "SideFaces.h"
#include "Topology/Objects.h"

bool IsSharp(QORBody* iBody, SharpEdge& ioEdge) {
  if (!FindSideFaces(iBody, ioEdge.edge, ioEdge.sides)) return false;
  QORTopSharpness sharpness;
  // Both faces may stand in another body, too, where they enclose what has been cut off here.
  ioEdge.edge->GetSharpness(QORTopData(), ioEdge.sides[0], ioEdge.sides[1], sharpness,
                            QORTopTools::GetShell(iBody, ioEdge.edge));
  ioEdge.isConvex = sharpness.convexity >= 0;
  return sharpness.kind == 1;
}

bool IsWavering(const SharpEdge& iEdge) {
  QORCrvLimits limits;
  iEdge.edge->GetLimits(limits);
  return std::ranges::any_of(std::array{0.4, 0.5, 0.6}, [&](double share) {
    QORCrvParam place;
    place.SetParam(share, limits.GetLow(), limits.GetHigh());
    return iEdge.edge->GetAngle(place, QORTopData(), iEdge.sides[0], iEdge.sides[1]) == 0;
  });
}

double GetSmallestRadius(double iRadius, double iResolution) {
  constexpr double kShare = 0.1;              // what is smaller still looks sharp
  constexpr double kLeast = 3, kEnough = 10;  // resolutions: a strip has to be wider than what counts as one place
  return std::min(iRadius, iResolution * std::clamp(kShare * iRadius / iResolution, kLeast, kEnough));
}

EdgeMiddle FindMiddle(const SharpEdge& iEdge) {
  // A ball that has passed a narrow face beside the edge lies against the one beyond, and the more these two fold back,
  // the farther off it is: for nearly parallel ones, five times its radius.
  QORCrvLimits limits;
  QORCrvParam place;
  EdgeMiddle middle;
  iEdge.edge->GetLimits(limits);
  place.SetParam(.5, limits.GetLow(), limits.GetHigh());
  iEdge.edge->GetCurve()->EvalPoint(place, middle.point);
  middle.reach = iEdge.radius * (1 / std::cos(QORFaceRoom::kMostTurn / 2) - 1);
  return middle;
}

/// The halves of a closed face have one surface, or two in the same place, as those of a fillet along a rim.
static bool AreOnOneSurface(QORFace* iFace, QORFace* iBeside) {
  QORSurface* const surface = iFace->GetSurface();
  if (surface == iBeside->GetSurface()) return true;
  if (dynamic_cast<QORPlane*>(surface)) return false;
  QORSurParam inside;
  iBeside->GetInnerParam(inside);
  std::vector<QORMathPoint> places(1);
  iBeside->GetSurface()->EvalPoint(inside, places[0]);
  QORListPtrQORCell edges;
  iBeside->GetCells(1, edges);
  for (QORCell* edge : edges) QORTopTools::EvalMiddle(edge->CastToEdge(), places.emplace_back());
  return std::ranges::all_of(places, [&](const QORMathPoint& place) {
    QORSurParam nearest;
    QORMathPoint foot;
    surface->GetParamOf(place, nearest);
    surface->EvalPoint(nearest, foot);
    return foot.DistanceTo(place) < QORFilletResolution();
  });
}

MeantFaces::MeantFaces(QORBody* iBody, const AutoFilletOptions& iOptions) {
  const auto addWithHalves = [&](const QORListPtrQORFace& faces, std::unordered_set<QORFace*>& ioSet) {
    std::vector<QORFace*> open(faces.begin(), faces.end());
    while (!open.empty()) {
      QORFace* const face = open.back();
      open.pop_back();
      if (!ioSet.insert(face).second) continue;
      QORListPtrQORCell edges;
      face->GetCells(1, edges);
      for (QORCell* edge : edges)
        if (QORFace* const beside = face->GetNeighbour(edge->CastToEdge(), iBody);
            beside && AreOnOneSurface(face, beside))
          open.push_back(beside);
    }
  };
  addWithHalves(iOptions.keepFaces, _keep);
  addWithHalves(iOptions.onlyFaces, _only);
}

constexpr double kSmooth = 0.05;  // rad, between edges that go on in each other

/// Takes out what goes on smoothly from edges that stay.
static std::vector<QOREdge*> TakeContinuations(std::vector<SharpEdge>& ioEdges, std::vector<QOREdge*> iStaying) {
  std::unordered_map<QORVertex*, std::vector<QOREdge*>> ends;
  const auto verticesOf = [](QOREdge* edge) { return std::array{edge->GetStartVertex(), edge->GetEndVertex()}; };
  if (!iStaying.empty())
    for (const SharpEdge& one : ioEdges)
      for (QORVertex* vertex : verticesOf(one.edge)) ends[vertex].push_back(one.edge);
  std::unordered_set<QOREdge*> out;
  while (!iStaying.empty()) {
    QOREdge* const staying = iStaying.back();
    iStaying.pop_back();
    for (QORVertex* vertex : verticesOf(staying))
      for (QOREdge* next : ends[vertex]) {
        short code = 0;
        if (next != staying) vertex->GetContinuity(staying, next, code, kSmooth);
        if (code == 2 && out.insert(next).second) iStaying.push_back(next);
      }
  }
  std::vector<QOREdge*> taken;
  for (const SharpEdge& one : ioEdges)
    if (out.count(one.edge)) taken.push_back(one.edge);
  std::erase_if(ioEdges, [&](const SharpEdge& one) { return out.count(one.edge) > 0; });
  return taken;
}

static std::pair<QORVertex*, QORVertex*> EndsOf(const SharpEdge& iOne) {
  return std::minmax({iOne.edge->GetStartVertex(), iOne.edge->GetEndVertex()});
}

/// Closed edges have been cut in two, with the faces that closed on themselves. Of two that have their ends in common:
/// those of pipes that cross run between the same points, too, but not on into each other.
static bool AreHalves(const SharpEdge& iOne, const SharpEdge& iOther) {
  const auto isBeside = [&](QORFace* face) {
    return std::ranges::any_of(iOther.sides, [&](QORFace* side) { return side->GetSurface() == face->GetSurface(); });
  };
  const auto goesOn = [&](QORVertex* vertex) {
    short code = 0;
    vertex->GetContinuity(iOne.edge, iOther.edge, code, kSmooth);
    return code == 2;
  };
  const auto [start, end] = EndsOf(iOne);
  return std::ranges::all_of(iOne.sides, isBeside) && goesOn(start) && goesOn(end);
}

std::string InMm(double iLength) {
  char text[32];
  std::snprintf(text, sizeof text, "%.4g mm", iLength);
  return text;
}

std::vector<SharpEdge> FindSharpEdges(QORBody* iBody, const AutoFilletOptions& iOptions,
                                      std::vector<QOREdge*>* oContinuations) {
  std::unordered_map<unsigned, double> ownRadii;
  for (const QORAutoFilletRadiusData& own : iOptions.radii) ownRadii[own.GetEdgeTag()] = own.GetRadius();
  const MeantFaces faces(iBody, iOptions);

  std::vector<SharpEdge> found;
  std::vector<QOREdge*> staying;
  QORListPtrQORCell edges;
  iBody->GetCells(1, edges);
  for (QORCell* cell : edges) {
    SharpEdge one{cell->CastToEdge(), 0, 0, true, {}};
    if (!IsSharp(iBody, one)) continue;
    if (faces.IsKept(one.sides[0]) || faces.IsKept(one.sides[1])) staying.push_back(one.edge);
    if (!faces.Has(one.sides[0]) || !faces.Has(one.sides[1])) continue;
    const auto own = ownRadii.find(one.edge->GetPersistentTag());
    one.radius = own != ownRadii.end() ? own->second : one.isConvex ? iOptions.convexRadius : iOptions.concaveRadius;
    one.smallest = one.radius;
    found.push_back(one);
  }
  const auto hasOwnRadius = [&](const SharpEdge& one) { return ownRadii.count(one.edge->GetPersistentTag()) > 0; };
  std::map<std::pair<QORVertex*, QORVertex*>, std::vector<const SharpEdge*>> named;
  for (const SharpEdge& one : found)
    if (hasOwnRadius(one)) named[EndsOf(one)].push_back(&one);
  for (SharpEdge& other : found)  // who names one half means both
    if (const auto those = named.find(EndsOf(other)); those != named.end() && !hasOwnRadius(other))
      for (const SharpEdge* one : those->second)
        if (AreHalves(*one, other)) other.radius = other.smallest = one->radius;
  const std::vector<QOREdge*> continuations = TakeContinuations(found, std::move(staying));
  if (oContinuations) *oContinuations = continuations;
  for (const auto& parting : iOptions.partings) {
    std::vector<QOREdge*> those;
    for (const SharpEdge& one : found) those.push_back(one.edge);
    const std::vector<QOREdge*> between = parting->FindBetween(those);
    std::erase_if(found, [&](const SharpEdge& one) { return std::ranges::count(between, one.edge) > 0; });
  }
  return found;
}
