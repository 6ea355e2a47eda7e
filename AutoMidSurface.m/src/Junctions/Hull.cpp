#include "Hull.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "AutoMidSurface/Context.h"

using Arc = QORAutoMidSurfaceArc;
using Arcs = QORListPtrQORAutoMidSurfaceArc;
using Graph = QORAutoMidSurfaceGraph;
using Micros = QORListPtrQORAutoMidSurfaceMicroJunction;
using Node = QORAutoMidSurfaceNode;
using Nodes = QORListPtrQORAutoMidSurfaceNode;

namespace {

int DegreeOf(const Node* iNode) { return iNode->GetNeighborEdgeArcs().Size(); }
/// The corners round a skin and round those across its walls.
int ScoreOf(const Node* iNode) {
  int score = DegreeOf(iNode);
  for (const Arc* wall : iNode->GetNeighborPairArcs()) score += DegreeOf(wall->GetOtherNode(iNode));
  return score;
}
bool IsConvex(const Node* iNode) {
  const Arcs& corners = iNode->GetNeighborEdgeArcs();
  return std::all_of(corners.begin(), corners.end(),
                     [](const Arc* iArc) { return iArc->GetEquivalentConvexity() == Arc::Convex; });
}

Nodes CandidatesOf(const Graph& iGraph) {
  Nodes candidates, kept;
  int most = 0;  // round a skin that cannot be outside
  for (const Node* node : iGraph.ListNodes())
    if (!IsConvex(node)) most = std::max(most, ScoreOf(node));
  for (Node* node : iGraph.ListNodes())
    if (IsConvex(node) && (!DegreeOf(node) || ScoreOf(node) > most)) candidates.Append(node);
  // Of the two sides of a wall neither is the outer one when both could be.
  for (Node* node : candidates) {
    const Arcs& walls = node->GetNeighborPairArcs();
    const bool isEither = std::any_of(walls.begin(), walls.end(),
                                      [&](const Arc* iWall) { return candidates.Locate(iWall->GetOtherNode(node)); });
    if (!isEither && node->GetNbNeighborArcs() < ScoreOf(node)) kept.Append(node);
  }
  return kept;
}

/// Skins that meet one of them at the corner of two walls belong to it.
void Grow(const Graph& iGraph, Nodes& ioNodes) {
  Micros junctions;
  Arcs corners;
  for (const auto type : {Graph::LJunction, Graph::SimpleFreeFormJunction, Graph::DoubleFreeFormJunction})
    iGraph.GetResults(type, junctions);
  for (const QORAutoMidSurfaceMicroJunction* junction : junctions) corners.Append(junction->GetListOfArcs(Arc::Edge));
  for (int i = 1; i <= ioNodes.Size(); i++)
    for (const Arc* corner : corners)
      if (Node* const next = corner->GetOtherNode(ioNodes[i])) ioNodes.AppendUnique(next);
}

/// What is reached from the first one through corners; S_FALSE when that is not all.
bool AreConnected(const Nodes& iNodes) {
  Nodes reached;
  if (iNodes.Size()) reached.Append(iNodes[1]);
  for (int i = 1; i <= reached.Size(); i++)
    for (const Arc* corner : Arcs(reached[i]->GetNeighborEdgeArcs()))
      if (Node* const next = corner->GetOtherNode(reached[i]); iNodes.Locate(next)) reached.AppendUnique(next);
  return iNodes.Size() && reached.Size() == iNodes.Size();
}

/// T junctions and ribs whose bottoms belong to the hull. One alone makes no hull.
int CountStanding(const Graph& iGraph, const Arcs& iWalls) {
  int standing = 0;
  Micros junctions;
  for (const auto type : {Graph::TJunction, Graph::RibJunction, Graph::KJunction}) iGraph.GetResults(type, junctions);
  for (const QORAutoMidSurfaceMicroJunction* junction : junctions) {
    Arcs bottom, up;
    if (junction->GetType() == Graph::TJunction)
      static_cast<const QORAutoMidSurfaceTJunction*>(junction)->GetArcsOfBottomAndUpT(bottom, up);
    else if (junction->GetType() == Graph::RibJunction)
      static_cast<const QORAutoMidSurfaceRibJunction*>(junction)->GetArcsOfBottomAndUpRib(bottom, up);
    else
      static_cast<const QORAutoMidSurfaceKJunction*>(junction)->GetArcsOfBaseAndBranches(bottom, up);
    standing +=
        bottom.Size() && std::all_of(bottom.begin(), bottom.end(), [&](Arc* iArc) { return iWalls.Locate(iArc); });
  }
  return standing;
}

}  // namespace

void SearchHull(QORkyvAutoMidSurfaceContext* iContext, const Graph& iGraph, Micros& ioHulls) {
  Nodes outside = CandidatesOf(iGraph);
  Arcs arcs, walls;
  Grow(iGraph, outside);
  if (!AreConnected(outside)) return;
  for (Node* node : outside) {
    walls.AppendUnique(node->GetNeighborPairArcs());
    for (Arc* corner : node->GetNeighborEdgeArcs())
      if (outside.Locate(corner->GetOtherNode(node))) arcs.AppendUnique(corner);
  }
  // One thickness all over, and never both sides of a wall.
  const double resolution = iContext->GetLengthTolerance();
  const auto isOneSkin = [&](const Arc* iWall) {
    Node *one, *other;
    iWall->GetNodes(one, other);
    return (!outside.Locate(one) || !outside.Locate(other)) &&
           std::abs(iWall->GetOffsetDistance() - walls[1]->GetOffsetDistance()) <= resolution;
  };
  if (!walls.Size() || !std::all_of(walls.begin(), walls.end(), isOneSkin) || CountStanding(iGraph, walls) < 2) return;
  for (const Arc* wall : walls) {
    Node *one, *other;
    wall->GetNodes(one, other);
    const bool isFirst = outside.Locate(one);
    one->SetHullFlag(isFirst ? Node::OuterHull : Node::InnerHull);
    other->SetHullFlag(isFirst ? Node::InnerHull : Node::OuterHull);
  }
  arcs.Append(walls);
  auto* const hull = new QORAutoMidSurfaceHullJunction(iContext);
  hull->SetListOfArcs(arcs);
  ioHulls.Append(hull);
}
