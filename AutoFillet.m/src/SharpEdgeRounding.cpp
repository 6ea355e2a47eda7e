#include "SharpEdgeRounding.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <unordered_map>
#include <unordered_set>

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

EdgeMiddle FindMiddle(const SharpEdge& iEdge) {
  // A ball that has passed a narrow face beside the edge lies against the one beyond, and the more these two fold back,
  // the farther off it is: for nearly parallel ones, five times its radius.
  constexpr double kMostTurn = 2.8;  // rad
  QORCrvLimits limits;
  QORCrvParam place;
  EdgeMiddle middle;
  iEdge.edge->GetLimits(limits);
  place.SetParam(.5, limits.GetLow(), limits.GetHigh());
  iEdge.edge->GetCurve()->EvalPoint(place, middle.point);
  middle.reach = iEdge.radius * (1 / std::cos(kMostTurn / 2) - 1);
  return middle;
}

MeantFaces::MeantFaces(QORBody* iBody, const AutoFilletWish& iWish) {
  const auto addWith = [&](const QORListPtrQORFace& faces, const auto& goesOn, std::unordered_set<QORFace*>& ioSet) {
    std::vector<QORFace*> open(faces.begin(), faces.end());
    while (!open.empty()) {
      QORFace* const face = open.back();
      open.pop_back();
      if (!ioSet.insert(face).second) continue;
      QORListPtrQORCell edges;
      face->GetCells(1, edges);
      for (QORCell* edge : edges)
        if (QORFace* const beside = face->GetNeighbour(edge->CastToEdge(), iBody);
            beside && goesOn(face, edge->CastToEdge(), beside))
          open.push_back(beside);
    }
  };
  const auto isHalf = [](QORFace* face, QOREdge*, QORFace* beside) {
    return beside->GetSurface() == face->GetSurface();
  };
  const auto isSmooth = [&](QORFace*, QOREdge* edge, QORFace*) {
    SharpEdge between{edge, 0, 0, true, {}};
    return !IsSharp(iBody, between);
  };
  addWith(iWish.keepFaces, isSmooth, _keep);
  addWith(iWish.onlyFaces, isHalf, _only);
}

std::vector<SharpEdge> FindSharpEdges(QORBody* iBody, const AutoFilletWish& iWish) {
  std::unordered_map<unsigned, double> ownRadii;
  for (const QORAutoFilletRadiusData& own : iWish.radii) ownRadii[own.GetEdgeTag()] = own.GetRadius();
  const MeantFaces faces(iBody, iWish);

  std::vector<SharpEdge> found;
  QORListPtrQORCell edges;
  iBody->GetCells(1, edges);
  for (QORCell* cell : edges) {
    SharpEdge one{cell->CastToEdge(), 0, 0, true, {}};
    if (!IsSharp(iBody, one) || !faces.Has(one.sides[0]) || !faces.Has(one.sides[1])) continue;
    const auto own = ownRadii.find(one.edge->GetPersistentTag());
    one.radius = own != ownRadii.end() ? own->second : one.isConvex ? iWish.convexRadius : iWish.concaveRadius;
    one.smallest = one.radius;
    found.push_back(one);
  }
  for (const auto& parting : iWish.partings) {
    std::vector<QOREdge*> those;
    for (const SharpEdge& one : found) those.push_back(one.edge);
    for (QOREdge* between : parting->FindBetween(those))
      std::erase_if(found, [&](const SharpEdge& one) { return one.edge == between; });
  }
  return found;
}
