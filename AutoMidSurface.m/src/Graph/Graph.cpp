/*
 * Builds and queries a graph whose nodes are groups of faces and whose arcs join two nodes, either
 * as a pair or where they meet at cells. Nodes and arcs are created in chains of the context and
 * become part of the graph through AddNodes and AddArcs. AddArcs also enters an arc in the
 * neighbour lists of both its nodes, and RemoveArc takes it out again; the neighbour queries read
 * only those lists. Pair arcs get their distances, offset and lateral faces from a faces group set
 * on them. The context uses the finished graph to recognise two simple shapes.
 */
#include "AutoMidSurface/Graph.h"

#include <algorithm>

#include "AutoMidSurface/Junction.h"
#include "Base/Trace.h"
#include "Ground/Context.h"
#include "Topology/ShapeUtilities.h"
#include "Walls/FacesGroup.h"

using Node = QORAutoMidSurfaceNode;
using Arc = QORAutoMidSurfaceArc;
using Graph = QORAutoMidSurfaceGraph;
using Arcs = QORListPtrQORAutoMidSurfaceArc;
using Nodes = QORListPtrQORAutoMidSurfaceNode;

QORVUXImplementMetaClass(QORAutoMidSurfaceNode, QORkyvAutoMidSurfaceAlgoElt);
QORVUXImplementMetaClass(QORAutoMidSurfaceArc, QORkyvAutoMidSurfaceAlgoElt);

namespace {

template <class List>
void Write(QORVUXOutput& ioOut, const char* iTitle, const List& iElements) {
  ioOut << iTitle;
  for (const auto* element : iElements) ioOut << " " << QORAutoMidSurfaceDebug::GetObjectName(element);
  ioOut << "\n";
}

template <class List>
void WriteElements(QORVUXOutput& ioOut, const char* iTitle, const List& iElements) {
  ioOut << iTitle;
  for (const QORkyvAutoMidSurfaceAlgoElt* element : iElements) ioOut << " " << QORkyvObjName(element);
  ioOut << "\n";
}

// Chooses the unit of the weights for nodes and arcs alike, so that sums over both do not mix
// counts with areas. It is true without a context, so code that runs after it returned false may
// use the context unchecked.
bool CountsByNumber(const QORkyvAutoMidSurfaceContext* iContext) {
  return !iContext || iContext->GetLevel(QORAutoMidSurfacePilot::SuccessRateComputation) < 4;
}

}  // namespace

// ------------------------------------------------------------------ nodes

Node* Node::CreateNode(Context* iContext, const QORListPtrQORFace& iSkin) {
  auto* const node = new QORAutoMidSurfaceNode(iContext);
  // The result is not passed on: with an empty list the node still exists, but has no faces.
  node->SetSmoothSkin(iSkin);
  return node;
}

// Searches the context's chain and not a graph, so it also finds nodes that were never added to
// one. If several skins hold the face, the first node in the chain wins.
Node* Node::FindNode(Context* iContext, const QORFace* iFace) {
  if (iContext && iFace)
    for (Node* node : iContext->GetElements<Node>(NodeChain))
      if (node->_smoothSkin.Locate(iFace)) return node;
  return nullptr;
}

// The skin can be set once. An empty list is refused and does not use up that one chance, while a
// second list is denied and leaves the first in place.
long Node::SetSmoothSkin(const QORListPtrQORFace& iFaces) {
  if (!iFaces.Size()) return E_INVALIDARG;
  if (_smoothSkin.Size()) return E_ACCESSDENIED;
  return _smoothSkin = iFaces, S_OK;
}

long Node::GetSmoothSkinBorderEdges(QORListPtrQOREdge& oOuter, QORListPtrQOREdge& oInner) const {
  return QORAutoMidSurfaceTopoUtil::ComputeBorderEdges(_smoothSkin, oOuter, oInner);
}

long Node::AppendPairedFaces(const QORListPtrQORFace& iFaces) {
  return iFaces.Size() ? _pairedFaces.AppendUnique(iFaces), S_OK : E_INVALIDARG;
}

long Node::GetSmoothSkinArea(double& oArea) const {
  return _Context ? _Context->_TopoUtil.ComputeArea(_smoothSkin, oArea) : E_POINTER;
}

// An empty skin gives -1. The tag is cut to int here and in SkinHasTag, so values from one can be
// compared with the other.
int Node::GetSkinFirstFaceTag() const { return _smoothSkin.Size() ? int(_smoothSkin[1]->GetPersistentTag()) : -1; }
bool Node::SkinHasTag(int iTag) const {
  return std::any_of(_smoothSkin.begin(), _smoothSkin.end(),
                     [&](const QORFace* iFace) { return int(iFace->GetPersistentTag()) == iTag; });
}

long Node::GetEdgesConnection(QORListPtrQOREdge& ioEdges) const {
  return _edgesConnection.Size() ? ioEdges.Append(_edgesConnection), S_OK : E_FAIL;
}

// The arc's flag picks the list, here and in RemoveNeighborArc. The flag must therefore not change
// while the arc is entered, or the removal would search the wrong list. An arc that is already
// there gives E_FAIL.
long Node::AddNeighborArc(Arc* iArc) {
  if (!iArc) return E_INVALIDARG;
  Arcs& arcs = iArc->GetFlag() == Arc::Pair ? _neighborPairArcs : _neighborEdgeArcs;
  return arcs.AppendUnique(iArc) ? S_OK : E_FAIL;
}
long Node::RemoveNeighborArc(Arc* iArc) {
  if (!iArc) return E_INVALIDARG;
  Arcs& arcs = iArc->GetFlag() == Arc::Pair ? _neighborPairArcs : _neighborEdgeArcs;
  return arcs.RemoveValue(iArc) ? S_OK : E_FAIL;
}
// Ranks count from 1 and run through the pair arcs first. With two pair arcs and three edge arcs,
// rank 2 is the last pair arc, rank 3 the first edge arc, and rank 6 gives null. Adding or
// removing an arc shifts the ranks behind it, so the lists must not change during a walk by rank.
Arc* Node::GetNeighborArc(int iRank) const {
  if (iRank < 1 || iRank > GetNbNeighborArcs()) return nullptr;
  const int pairs = _neighborPairArcs.Size();
  return iRank <= pairs ? _neighborPairArcs[iRank] : _neighborEdgeArcs[iRank - pairs];
}

bool Node::IsConnectedTo(Node* iOther, int iFlag, Graph* iGraph, int iConvexity) const {
  Nodes nodes;
  Arcs arcs;
  if (!iOther || !iGraph) return false;
  // The cast is needed because the graph takes a node that is not const; the query itself only
  // reads its neighbour arcs.
  iGraph->GetNeighborNodesAndArcs(const_cast<Node*>(this), iFlag, nodes, arcs, iConvexity);
  return nodes.Locate(iOther);
}
// Gives all arcs to the other node, since two nodes may be joined more than once. Finding none
// yields S_FALSE, which still passes a test for success, so callers have to compare with S_OK or
// look at the list.
long Node::GetArcBetween(Node* iOther, int iFlag, Graph* iGraph, Arcs& oArcs) const {
  Nodes nodes;
  Arcs arcs;
  oArcs.RemoveAll();
  if (!iOther || !iGraph) return E_FAIL;
  iGraph->GetNeighborNodesAndArcs(const_cast<Node*>(this), iFlag, nodes, arcs);
  // Entry i of the arcs leads to entry i of the nodes, so a node reached by two arcs stands in the
  // list twice and both arcs are found.
  for (int i = 1; i <= nodes.Size(); i++)
    if (nodes[i] == iOther) oArcs.Append(arcs[i]);
  return oArcs.Size() ? S_OK : S_FALSE;
}

void Node::ResetOrientationNodes(const Nodes& ioNodes) {
  for (Node* node : ioNodes)
    if (node) node->_orientationFlag = NoSide;
}

double Node::ComputeAbsoluteWeight() {
  double area = 0;
  if (CountsByNumber(_Context)) return _smoothSkin.Size();
  // If the area can't be computed the weight stays 0.
  GetSmoothSkinArea(area);
  return area;
}

void Node::Dump(QORVUXOutput& ioOut) const {
  QORListPtrQOREdge outer, inner;
  GetSmoothSkinBorderEdges(outer, inner);
  Write(ioOut, "  _smoothSkin :", _smoothSkin);
  Write(ioOut, "  _smoothSkinOuterBorderEdges :", outer);
  if (_hullFlag) ioOut << "  _hullFlag : " << (_hullFlag == InnerHull ? "INNER_HULL\n" : "OUTER_HULL\n");
  WriteElements(ioOut, "  _neighborPairArcs :", _neighborPairArcs);
  WriteElements(ioOut, "  _neighborEdgeArcs :", _neighborEdgeArcs);
}

void Node::ShortDump(QORVUXOutput& ioOut) const {
  for (const QORFace* face : _smoothSkin) ioOut << QORAutoMidSurfaceDebug::GetObjectName(face) << " ";
}

// ------------------------------------------------------------------ arcs

Arc* Arc::FindArcFromNodes(const Arcs& iArcs, const Node* iOne, const Node* iOther) {
  // The order of the two nodes does not matter. Only the first match is returned, even where
  // several arcs join the same nodes.
  for (Arc* arc : iArcs)
    if (arc && iOne && iOther &&
        ((arc->_pNode1 == iOne && arc->_pNode2 == iOther) || (arc->_pNode1 == iOther && arc->_pNode2 == iOne)))
      return arc;
  return nullptr;
}

Arc* Arc::FindArcFromCells(Context* iContext, const QORListPtrQORCell& iCells, int iDimension, bool iAll) {
  if (!iContext) return nullptr;
  for (Arc* arc : iContext->GetElements<Arc>(ArcChain)) {
    QORListPtrQORCell common;
    if (arc->_cellsDimension != iDimension) continue;
    QORListPtrQORCell::Intersection(iCells, arc->_cells, common);
    // With iAll the arc must hold all the given cells but may hold more: cells a and b match an
    // arc with a, b and c. Without it one common cell is enough, so a and d match that arc too.
    // The search covers the context's chain and does not ask whether the arc is in the graph.
    if (common.Size() && (!iAll || common.Size() == iCells.Size())) return arc;
  }
  return nullptr;
}

void Arc::FindArcsFromEdges(const QORListPtrQOREdge& iEdges, const Arcs& iArcs, Arcs& ioFound) {
  QORListPtrQORCell left;
  left.Append(iEdges);
  for (Arc* arc : iArcs) {
    const int before = left.Size();
    if (!arc || arc->_cellsDimension != 1) continue;
    // Each edge is used up by the first arc that holds it, so the order of the arcs counts. For
    // edges a, b, c and arcs with a and b, with b, and with c, the first and the third are found;
    // the second has nothing left to match.
    left.Remove(arc->_cells);
    if (left.Size() < before) ioFound.Append(arc);
  }
}

Node* Arc::GetOtherNode(const Node* iNode) const {
  // A node that is not an end of this arc gives null, so the result can also be null for an arc
  // whose ends are both set.
  return !iNode ? nullptr : iNode == _pNode1 ? _pNode2 : iNode == _pNode2 ? _pNode1 : nullptr;
}
Node* Arc::GetCommonNode(const Arc* iOther) const {
  if (iOther)
    for (Node* node : {_pNode1, _pNode2})
      if (node && (node == iOther->_pNode1 || node == iOther->_pNode2)) return node;
  return nullptr;
}
bool Arc::IsConnectedTo(const Arcs& iOthers) const {
  return std::any_of(iOthers.begin(), iOthers.end(), [&](const Arc* iOther) { return IsConnectedTo(iOther); });
}

long Arc::SetCells(const QORListPtrQORCell& iCells, short iDimension) {
  if (!iCells.Size()) return E_INVALIDARG;
  // The cells and their dimension are set together and once, so the dimension always fits the
  // cells that are stored.
  if (_cells.Size()) return E_ACCESSDENIED;
  return _cells = iCells, _cellsDimension = iDimension, S_OK;
}
long Arc::GetCells(QORListPtrQORCell& oCells, short& oDimension) const {
  return oCells = _cells, oDimension = _cellsDimension, S_OK;
}
long Arc::SetSupportEdges(const QORListPtrQOREdge& iAtOne, const QORListPtrQOREdge& iAtOther) {
  if (!iAtOne.Size() || !iAtOther.Size()) return E_INVALIDARG;
  // Testing one list is enough: both are set together, and empty ones were refused above.
  if (_supportEdges1.Size()) return E_ACCESSDENIED;
  return _supportEdges1 = iAtOne, _supportEdges2 = iAtOther, S_OK;
}
long Arc::GetSupportEdges(QORListPtrQOREdge& oAtOne, QORListPtrQOREdge& oAtOther) const {
  return oAtOne = _supportEdges1, oAtOther = _supportEdges2, S_OK;
}
long Arc::SetEquivalentConvexity(int iConvexity) {
  // Only an edge arc takes a convexity, and only while it is still 0. Passing 0 therefore leaves
  // it open for a later call.
  return _flag == Edge && !_equivalentConvexity ? _equivalentConvexity = iConvexity, S_OK : E_ACCESSDENIED;
}
// Closed means that the edges have no free ends, as with four edges in a loop. Cells of dimension
// 1 are the edges themselves; otherwise the support edges at the first node stand for the meeting.
// On failure the output is not touched, so the caller must give it a value first.
long Arc::IsClosed(bool& oYes) const {
  if (_flag != Edge || !_cells.Size()) return E_FAIL;
  QORListPtrQOREdge edges;
  QORListPtrQORVertex ends;
  if (_cellsDimension == 1)
    QORGMLumoShapeUtilities::GetEdges(_cells, edges);
  else
    edges = _supportEdges1;
  QORGMLumoShapeUtilities::GetExtremities(edges, ends);
  return oYes = !ends.Size(), S_OK;
}

long Arc::SetFacesGroup(QORAutoMidSurfaceFacesGroup* iGroup) {
  if (!iGroup) return E_FAIL;
  _pGroupFaces = iGroup;
  // The link goes both ways: the arc keeps the group and the group is told of the arc. The result
  // is the group's answer, and the arc holds the group whatever that answer is.
  return iGroup->AddPairArc(this);
}
long Arc::IsParasite() const { return _pGroupFaces && _pGroupFaces->IsParasite(); }
double Arc::GetMinDistance() const {
  double least = 0;
  if (_pGroupFaces) _pGroupFaces->GetMinDistance(least);
  return least;
}
// Without a group this fails and leaves the outputs alone, unlike the single getters around it,
// which fall back to a distance of 0 or a ratio of 0.5. Callers that need to know whether a
// distance exists should ask here.
long Arc::GetPairDistance(double& oLeast, double& oMost, double& oMean) const {
  return _pGroupFaces ? _pGroupFaces->GetDistances(oLeast, oMost, oMean) : E_FAIL;
}
double Arc::GetOffsetDistance() const {
  double distance = 0;
  if (_pGroupFaces) _pGroupFaces->GetOffsetDistance(distance);
  return distance;
}
double Arc::GetOffsetRatio() const {
  double ratio = 0.5;
  if (_pGroupFaces) _pGroupFaces->GetOffsetRatio(ratio);
  return ratio;
}
long Arc::GetLateralFaces(QORListPtrQORFace& oFaces) const {
  return _pGroupFaces ? _pGroupFaces->GetLateralFaces(oFaces) : E_FAIL;
}

long Arc::AddAssociatedJunction(QORAutoMidSurfaceJunction* iJunction) {
  return _ListOfAssociatedJunctions.AppendUnique(iJunction), S_OK;
}

// Where walls meet it is the length of their line, or the area between them; in older versions the number of cells.
double Arc::ComputeAbsoluteWeight() {
  double weight = 0;
  // A pair counts the weights of its two nodes on top of its own cells. By number, nodes with 3
  // and 2 faces and no cells give 5. A missing node adds 0.
  if (_flag == Pair)
    for (Node* node : {_pNode1, _pNode2}) weight += node ? node->ComputeAbsoluteWeight() : 0;
  if (CountsByNumber(_Context)) return weight + _cells.Size();
  // The context is set here, since without one the cells are counted by number above.
  for (QORCell* cell : _cells) {
    weight += _cellsDimension == 1 ? _Context->_TopoUtil.ComputeEdgeLength(cell->CastToEdge())
                                   : _Context->_TopoUtil.ComputeFaceArea(cell->CastToFace());
  }
  return weight;
}

void Arc::Dump(QORVUXOutput& ioOut) const {
  ioOut << "  _flag : ";
  ioOut << (_flag == Pair ? "Pair" : "Edge, ");
  if (_flag == Edge) ioOut << QORAutoMidSurfaceDebug::ConvexityToString(_equivalentConvexity);
  bool isClosed = false;
  // This fails for a pair arc, so the line is only written for edge arcs.
  if (SUCCEEDED(IsClosed(isClosed))) ioOut << "\n  _IsClosed : " << int(isClosed);
  if (GetOtherArcsHaveSameNodes()) ioOut << "\n  _OtherArcsHaveSameNodes : Yes ";
  ioOut << "\n  _pNode1 : " << QORkyvObjName(_pNode1) << "\n  _pNode2 : " << QORkyvObjName(_pNode2) << "\n";
  if (_flag == Edge) {
    Write(ioOut, "  _cells :", _cells);
  } else {
    const QORkyvAutoMidSurfaceAlgoElt* const zone = FindBuiltFor(MinimalZoneChain);
    double least = 0, most = 0, mean = 0;
    QORListPtrQORFace lateral;
    // Without a group both calls leave their outputs as they are, so the distances below are
    // written as 0 and no lateral faces appear.
    GetPairDistance(least, most, mean), GetLateralFaces(lateral);
    if (_pGroupFaces) ioOut << "  _pGroupFaces : " << QORkyvObjName(_pGroupFaces) << "\n";
    if (zone) ioOut << "  MinimalZone : " << QORkyvObjName(zone) << "\n";
    ioOut << "  _OffsetDist : " << GetOffsetDistance() << "\n  _minDistBetweenSmoothSkins : " << least
          << "\n  _maxDistBetweenSmoothSkins : " << most << "\n  _averageDistBetweenSmoothSkins : " << mean
          << "\n  _OffsetRatio : " << GetOffsetRatio() << "\n";
    if (lateral.Size()) Write(ioOut, "  _lateralFaces :", lateral);
  }
  if (_ListOfAssociatedJunctions.Size())
    WriteElements(ioOut, "  _ListOfAssociatedJunctions :", _ListOfAssociatedJunctions);
}

void Arc::ShortDump(QORVUXOutput& ioOut) const {
  ioOut << "  " << QORkyvObjName(this);
  if (_flag == Pair)
    ioOut << " (Pair)";
  else
    ioOut << " (Edge, " << QORAutoMidSurfaceDebug::ConvexityToString(_equivalentConvexity)
          << ")\t Other arcs have same nodes : " << int(GetOtherArcsHaveSameNodes());
  ioOut << "\t" << QORkyvObjName(_pNode1) << " - " << QORkyvObjName(_pNode2) << "\tTags : ";
  for (const QORCell* cell : _cells) ioOut << QORAutoMidSurfaceDebug::GetObjectName(cell) << " ";
  if (_flag == Pair)
    for (const Node* node : {_pNode1, _pNode2}) {
      ioOut << "(";
      if (node) node->ShortDump(ioOut);
      ioOut << ")";
    }
}

// Two walls may meet at several places.
bool Arc::GetOtherArcsHaveSameNodes() const {
  // Reads the first node's neighbour list, so the answer only becomes meaningful once AddArcs has
  // entered the arcs. A pair arc between the same nodes does not count, as only edge arcs are
  // compared.
  if (_flag != Edge || !_pNode1) return false;
  const Arcs& arcs = _pNode1->GetNeighborEdgeArcs();
  return std::any_of(arcs.begin(), arcs.end(),
                     [&](const Arc* iArc) { return iArc != this && iArc->GetOtherNode(_pNode1) == _pNode2; });
}

// ------------------------------------------------------------------ what the context tells of the graph

bool QORkyvAutoMidSurfaceContext::IsSimplePlateGraph() const {
  if (!_Graph) return false;
  const Arcs& arcs = _Graph->ListArcs();
  // Asks for one pair arc per domain of the input body, and at least one: two domains with two
  // pair arcs pass, while an extra edge arc fails both tests. A body without domains counts as
  // one. The number is compared in total, not domain by domain.
  return arcs.Size() && arcs.Size() == std::max(GetInputBody()->GetNbDomains(), 1) &&
         std::all_of(arcs.begin(), arcs.end(), [](const Arc* iArc) { return iArc->GetFlag() == Arc::Pair; });
}

bool QORkyvAutoMidSurfaceContext::IsSimpleLShapeGraph() const {
  if (!_Graph || _Graph->GetNumberOfNodes() != 3 || _Graph->GetNumberOfArcs() != 3) return false;
  const Arc* meeting = nullptr;
  // Among the three arcs exactly one may be an edge arc. A second one ends the test here, and none
  // at all is caught after the loop.
  for (const Arc* arc : _Graph->ListArcs())
    if (arc->GetFlag() == Arc::Edge) {
      if (meeting) return false;
      meeting = arc;
    }
  short dimension = 0;
  if (!meeting) return false;
  meeting->GetCellsDimension(dimension);
  QORkyvChainMaster* const junctions = GetChain(QORkyvAutoMidSurfaceAlgoElt::JunctionChain);
  // At most one junction may exist, and it must have the simple free form pattern and a meeting
  // along edges. Without junctions the loop body does not run, and the counts above decide alone.
  for (QORkyvAutoMidSurfaceAlgoElt* junction : QORMidSurfaceElements<QORkyvAutoMidSurfaceAlgoElt>(junctions))
    if (junctions->GetNumberOfElements() > 1 || junction->GetPatternType() != Graph::SimpleFreeFormJunction ||
        dimension != 1)
      return false;
  return true;
}

// ------------------------------------------------------------------ the graph

long Graph::AddNodes(const Nodes& iNodes) {
  long result = E_ACCESSDENIED;  // there are none
  for (Node* node : iNodes) {
    if (!node) continue;
    if (!_listOfNodes.AppendUnique(node)) return E_ACCESSDENIED;
    result = S_OK;
  }
  return result;
}

long Graph::AddArcs(const Arcs& iArcs) {
  long result = E_ACCESSDENIED;
  for (Arc* arc : iArcs) {
    if (!arc) continue;
    Node *one, *other;
    arc->GetNodes(one, other);
    // Both ends must be set before the arc enters the graph. RemoveArc relies on this when it uses
    // the nodes unchecked. As in AddNodes, a failure leaves the earlier arcs of the list in place.
    if (!one || !other) return E_FAIL;
    if (!_listOfArcs.AppendUnique(arc)) return E_ACCESSDENIED;
    // Without this step the arc would be listed in the graph but invisible to the neighbour
    // queries, which start from the nodes.
    one->AddNeighborArc(arc), other->AddNeighborArc(arc);
    result = S_OK;
  }
  return result;
}

long Graph::RemoveArc(Arc* iArc) {
  if (!IsArcInGraph(iArc)) return E_FAIL;
  Node *one, *other;
  iArc->GetNodes(one, other);
  _listOfArcs.RemoveValue(iArc);
  // The arc is not deleted but kept in a second list, and it still knows its two nodes. Pointers
  // to it stay usable after the removal.
  _listOfRemovedArcs.Append(iArc);
  for (Node* node : {one, other}) node->RemoveNeighborArc(iArc);
  return S_OK;
}

// Fills two lists in step, one entry for each neighbour arc that passes. A flag of 0 takes both
// kinds and a convexity of 0 takes any. The convexity only filters when the flag asks for edge
// arcs; with another flag it is ignored. Both outputs are emptied first, so they must not be lists
// the caller still needs.
long Graph::GetNeighborNodesAndArcs(Node* iNode, int iFlag, Nodes& oNodes, Arcs& oArcs, int iConvexity) const {
  if (!iNode) return E_INVALIDARG;
  oNodes.RemoveAll(), oArcs.RemoveAll();
  for (int i = 1; i <= iNode->GetNbNeighborArcs(); i++) {
    Arc* const arc = iNode->GetNeighborArc(i);
    if (iFlag && arc->GetFlag() != iFlag) continue;
    if (iFlag == Arc::Edge && iConvexity && arc->GetEquivalentConvexity() != iConvexity) continue;
    oArcs.Append(arc), oNodes.Append(arc->GetOtherNode(iNode));
  }
  return S_OK;
}

void Graph::Dump() const {
  QORVUXOutput& out = QORVUXOutput::GetOut();
  const std::string line = " " + std::string(75, '*') + "\n";
  out << "\n" << line << " Start : Dump graph\n" << line;
  for (int i = 1; i <= _listOfNodes.Size(); i++) out << " Node " << i << " : ", _listOfNodes[i]->Dump(out), out << "\n";
  for (int i = 1; i <= _listOfArcs.Size(); i++) out << " Arc " << i << " : ", _listOfArcs[i]->Dump(out), out << "\n";
  out << line << " End : Dump graph\n" << line;
}
