#include "Hull.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "AutoMidSurface/Context.h"
#include "Base/Trace.h"

using Arc = QORAutoMidSurfaceArc;
using Arcs = QORListPtrQORAutoMidSurfaceArc;
using Graph = QORAutoMidSurfaceGraph;
using Micros = QORListPtrQORAutoMidSurfaceMicroJunction;
using Node = QORAutoMidSurfaceNode;
using Nodes = QORListPtrQORAutoMidSurfaceNode;

namespace {

bool IsConvex(const Node* iNode) {
  return std::ranges::all_of(iNode->GetNeighborEdgeArcs(),
                             [](const Arc* iArc) { return iArc->GetEquivalentConvexity() == Arc::Convex; });
}

/// The corners round each skin, and round those across its walls.
using Scores = std::map<const Node*, int>;
Scores ComputeHullNodeScores(const Graph& iGraph) {
  Scores scores;
  for (const Node* node : iGraph.ListNodes()) {
    int& score = scores[node] = node->GetNbNeighborEdgeArcs();
    for (const Arc* wall : node->GetNeighborPairArcs()) score += wall->GetOtherNode(node)->GetNbNeighborEdgeArcs();
  }
  return scores;
}

/// Skins that may be outside: with more round them than any that cannot. Those of a flat shape need no more corners
/// across their walls than round themselves.
Nodes FilterCandidatesByScore(const Scores& iScores, const Nodes& iNodes, bool iIsFlat) {
  Nodes candidates, kept;
  int most = 0;
  for (const Node* node : iNodes)
    if (!IsConvex(node)) most = std::max(most, iScores.at(node));
  for (Node* node : iNodes)
    if (IsConvex(node) && (!node->GetNbNeighborEdgeArcs() || iScores.at(node) > most)) candidates.Append(node);
  // Of the two sides of a wall neither is the outer one when both could be.
  for (Node* node : candidates) {
    const bool isEither = std::ranges::any_of(node->GetNeighborPairArcs(), [&](const Arc* iWall) {
      return candidates.Locate(iWall->GetOtherNode(node)) > 0;
    });
    const int least = node->GetNbNeighborArcs() + !iIsFlat;
    if (!isEither && iScores.at(node) >= std::max(least, 1)) kept.Append(node);
  }
  return kept;
}

/// Skins that meet one of them at the corner of two walls belong to it. S_FALSE when they are not one group then.
long GroupHullCandidates(const Graph& iGraph, Nodes& ioNodes) {
  Micros junctions;
  Arcs corners;
  for (const auto type : {Graph::LJunction, Graph::SimpleFreeFormJunction, Graph::DoubleFreeFormJunction})
    iGraph.GetResults(type, junctions);
  for (const QORAutoMidSurfaceMicroJunction* junction : junctions) corners.Append(junction->GetListOfArcs(Arc::Edge));
  for (int i = 1; i <= ioNodes.Size(); i++)
    for (const Arc* corner : corners)
      if (Node* const next = corner->GetOtherNode(ioNodes[i])) ioNodes.AppendUnique(next);
  Nodes reached;
  if (ioNodes.Size()) reached.Append(ioNodes[1]);
  for (int i = 1; i <= reached.Size(); i++)
    for (const Arc* corner : reached[i]->GetNeighborEdgeArcs())
      if (Node* const next = corner->GetOtherNode(reached[i]); ioNodes.Locate(next)) reached.AppendUnique(next);
  return ioNodes.Size() && reached.Size() == ioNodes.Size() ? S_OK : S_FALSE;
}

/// The corners between skins of a group.
Arcs GetInnerEdgeArcs(const Nodes& iGroup) {
  Arcs arcs;
  for (const Node* node : iGroup)
    for (Arc* corner : node->GetNeighborEdgeArcs())
      if (iGroup.Locate(corner->GetOtherNode(node))) arcs.AppendUnique(corner);
  return arcs;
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

/// None unless it has one thickness all over, but for flat shapes, and never both sides of a wall, and something stands
/// on it.
void CreateHullJunctions(QORkyvAutoMidSurfaceContext* iContext, const Graph& iGraph, const Nodes& iOutside,
                         Micros& ioHulls) {
  Arcs arcs = GetInnerEdgeArcs(iOutside), walls;
  for (const Node* node : iOutside) walls.AppendUnique(node->GetNeighborPairArcs());
  const double resolution = iContext->GetLengthTolerance();
  const auto isOneSkin = [&](const Arc* iWall) {
    Node *one, *other;
    iWall->GetNodes(one, other);
    return !iOutside.Locate(one) || !iOutside.Locate(other);
  };
  const auto isAsThick = [&](const Arc* iWall) {
    return std::abs(iWall->GetOffsetDistance() - walls[1]->GetOffsetDistance()) <= resolution;
  };
  if (!walls.Size() || !std::ranges::all_of(walls, isOneSkin) || CountStanding(iGraph, walls) < 2) return;
  if (!std::ranges::all_of(walls, isAsThick)) {
    if (!iContext->IsForFlatShape()) return;
    QORVUXOutput::GetOut() << "MultiThickness = TRUE\n";
  }
  for (const Arc* wall : walls) {
    Node *one, *other;
    wall->GetNodes(one, other);
    const bool isFirst = iOutside.Locate(one);
    one->SetHullFlag(isFirst ? Node::OuterHull : Node::InnerHull);
    other->SetHullFlag(isFirst ? Node::InnerHull : Node::OuterHull);
  }
  arcs.Append(walls);
  auto* const hull = new QORAutoMidSurfaceHullJunction(iContext);
  hull->SetListOfArcs(arcs);
  ioHulls.Append(hull);
}

}  // namespace

void SearchHullPattern(QORkyvAutoMidSurfaceContext* iContext, const Graph& iGraph, Micros& ioHulls) {
  Nodes outside =
      FilterCandidatesByScore(ComputeHullNodeScores(iGraph), iGraph.ListNodes(), iContext->IsForFlatShape());
  if (GroupHullCandidates(iGraph, outside) == S_OK) CreateHullJunctions(iContext, iGraph, outside, ioHulls);
}
