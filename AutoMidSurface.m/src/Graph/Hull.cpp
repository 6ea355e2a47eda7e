#include "Graph/Hull.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "Base/Trace.h"
#include "Ground/Context.h"
#include "Topology/ShapeUtilities.h"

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

/// The test level HullPattern_LowPassFilter lets skins of a dense graph be outside whatever the others have round them.
bool IsFiltered(const QORkyvAutoMidSurfaceContext* iContext, const Graph& iGraph) {
  const int nodes = iGraph.GetNumberOfNodes();
  return iContext->GetLevel(QORAutoMidSurfacePilot::HullPattern_LowPassFilter) != 1 ||
         iGraph.GetNumberOfArcs() < nodes * (nodes - 1) / 4;
}

/// Skins that may be outside: with more round them than any that cannot. Those of a flat shape need no more corners
/// across their walls than round themselves.
Nodes FilterCandidatesByScore(const Scores& iScores, const Nodes& iNodes, bool iIsFlat, bool iIsFiltered) {
  Nodes candidates, kept;
  int most = 0;
  for (const Node* node : iNodes)
    if (iIsFiltered && !IsConvex(node)) most = std::max(most, iScores.at(node));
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

/// T junctions and ribs whose bottoms belong to the hull.
int CountStanding(const Micros& iJunctions, const Arcs& iWalls) {
  int standing = 0;
  for (const QORAutoMidSurfaceMicroJunction* junction : iJunctions) {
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

/// Whether enough stands on a hull. One wall alone does not make one, unless it is a rib with its foot in pieces. On a
/// flat shape, and in the first versions, one is enough, and a hull may be bare where nothing stands on anything.
bool HasEnoughOnIt(QORkyvAutoMidSurfaceContext* iContext, const Graph& iGraph, const Arcs& iWalls) {
  Micros junctions;
  for (const auto type : {Graph::TJunction, Graph::RibJunction, Graph::KJunction}) iGraph.GetResults(type, junctions);
  const int standing = CountStanding(junctions, iWalls),
            level = iContext->GetLevel(QORAutoMidSurfacePilot::HullPattern);
  if (level < 5 || iContext->IsForFlatShape()) return standing > 0 || (level >= 4 && !junctions.Size());
  const auto isInPieces = [&](const Arc* iFoot) {
    QORListPtrQORCell cells;
    QORListPtrQOREdge edges;
    QORListPtrListPOfQOREdge chains;
    short dimension = 0;
    iFoot->GetCells(cells, dimension);
    if (dimension != 1) return false;
    QORGMLumoShapeUtilities::GetEdges(cells, edges);
    QORGMLumoShapeUtilities::GetGroupsOfConnexEdges(iContext->GetInputBody(), edges, chains);
    for (QORListPtrQOREdge* chain : chains) delete chain;
    return chains.Size() > 1;
  };
  const bool isLoneRib = level >= 6 && junctions.Size() == 1 && junctions[1]->GetType() == Graph::RibJunction &&
                         std::ranges::any_of(junctions[1]->GetListOfArcs(Arc::Edge), isInPieces);
  return standing >= (isLoneRib ? 1 : 2);
}

/// None unless it has one thickness all over, but for flat shapes, and never both sides of a wall, and enough stands on
/// it.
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
  QORVUXOutput& out = QORVUXOutput::GetOut();
  if (!walls.Size()) return;
  if (!std::ranges::all_of(walls, isOneSkin)) return void(out << " 1 Hull Junction is invalid. \n");
  if (!std::ranges::all_of(walls, isAsThick)) {
    if (!iContext->IsForFlatShape())
      return void(out << " 1 Hull Junction is invalid --> multi-thickness not supported \n");
    out << "MultiThickness = TRUE\n";
  }
  if (!HasEnoughOnIt(iContext, iGraph, walls)) {
    if (iContext->_Debug.IsDebugOn()) out << " Build MacroHullJunction Context : FAILED \n";
    return;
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
  Nodes outside = FilterCandidatesByScore(ComputeHullNodeScores(iGraph), iGraph.ListNodes(), iContext->IsForFlatShape(),
                                          IsFiltered(iContext, iGraph));
  if (GroupHullCandidates(iGraph, outside) == S_OK) CreateHullJunctions(iContext, iGraph, outside, ioHulls);
}
