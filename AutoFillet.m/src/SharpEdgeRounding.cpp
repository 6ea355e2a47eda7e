#include "SharpEdgeRounding.h"

#include <unordered_map>
#include <unordered_set>

#include "SideFaces.h"
#include "Topology/Objects.h"

bool IsSharp(QORBody* iBody, SharpEdge& ioEdge) {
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
