/*
 * Takes surplus pair arcs out of the graph, one kind of wrong pairing per class. CreatePatterns
 * cuts a flat list of arcs into rows and makes a pattern of each; RemoveParasite works out from
 * that stored cycle which arc has to go. The static questions judge a bare cycle before a pattern
 * exists, and the T, the stool and the stairs ask them again on removal, against the graph as it
 * is then. Lists count from 1, and places in a cycle carry meaning, so the order of the arcs must
 * be kept.
 */
#include "Graph/Parasites.h"

#include <algorithm>
#include <cmath>

#include "AutoMidSurface/Graph.h"
#include "Base/Trace.h"
#include "Ground/Context.h"
#include "Topology/ShapeUtilities.h"
#include "Walls/FacesGroup.h"
#include "Walls/Pairing.h"

using Pattern = QORAutoMidSurfaceParasitePattern;
using Square = QORAutoMidSurfaceParasiteSquarePattern;
using CrossedT = QORAutoMidSurfaceParasiteCrossedTPattern;
using Stool = QORAutoMidSurfaceParasiteCrossedStool;
using Stairs = QORAutoMidSurfaceParasiteCrossedStairs;
using CrossedL = QORAutoMidSurfaceParasiteCrossedL;
using Graph = QORAutoMidSurfaceGraph;
using Arc = QORAutoMidSurfaceArc;
using Node = QORAutoMidSurfaceNode;
using Arcs = QORListPtrQORAutoMidSurfaceArc;
using Nodes = QORListPtrQORAutoMidSurfaceNode;

QORVUXImplementMetaClass(QORAutoMidSurfaceParasitePattern, QORkyvAutoMidSurfaceAlgoElt);
QORVUXImplementMetaClass(QORAutoMidSurfaceParasiteSquarePattern, QORAutoMidSurfaceParasitePattern);
QORVUXImplementMetaClass(QORAutoMidSurfaceParasiteCrossedTPattern, QORAutoMidSurfaceParasitePattern);
QORVUXImplementMetaClass(QORAutoMidSurfaceParasiteCrossedStool, QORAutoMidSurfaceParasitePattern);
QORVUXImplementMetaClass(QORAutoMidSurfaceParasiteCrossedStairs, QORAutoMidSurfaceParasitePattern);
QORVUXImplementMetaClass(QORAutoMidSurfaceParasiteCrossedL, QORAutoMidSurfaceParasitePattern);

namespace {

constexpr long kYes = 0, kNo = 1;

// Asked before anything is read by place: afterwards places 1 to iLength exist in both lists and
// no arc is null. A node still may be.
bool IsCycle(const Nodes& iNodes, const Arcs& iArcs, int iLength) {
  return iNodes.Size() == iLength && iArcs.Size() == iLength && !iArcs.Locate(nullptr);
}

Arcs WithFlag(const Arcs& iArcs, int iFlag) {
  Arcs found;
  for (Arc* arc : iArcs)
    if (arc && arc->GetFlag() == iFlag) found.Append(arc);
  return found;
}

Arcs PairArcsOf(Node* iNode) {
  Arcs arcs;
  iNode->GetNeighborPairArcs(arcs);
  return arcs;
}

/// The nodes at the other ends of its arcs with a flag, each once.
Nodes NeighboursOf(Graph* iGraph, Node* iNode, int iFlag) {
  Nodes nodes;
  Arcs arcs;
  iGraph->GetNeighborNodesAndArcs(iNode, iFlag, nodes, arcs);
  nodes.RemoveDuplicates();
  return nodes;
}

Node* Between(Arc* iOne, Arc* iOther) { return iOne->GetCommonNode(iOther); }

/// Edges that are concave and convex in turn, so many of each; the last one's kind. 0 when they are not.
int TurnsBothWays(const Arcs& iArcs, int iFrom, int iOfEach) {
  // Pair arcs are skipped, so two edges count as neighbours even with a pairing between them.
  // Convex, concave, convex, concave with iOfEach 2 gives Concave; convex, convex fails at the
  // second edge.
  int last = 0, concave = 0, convex = 0;
  for (int i = iFrom; i <= iArcs.Size(); i++) {
    if (iArcs[i]->GetFlag() != Arc::Edge) continue;
    short dimension = 0;
    iArcs[i]->GetCellsDimension(dimension);
    const int turn = iArcs[i]->GetEquivalentConvexity();
    if (dimension != 1 || turn == last) return 0;
    last = turn;
    concave += turn == Arc::Concave, convex += turn == Arc::Convex;
  }
  return concave == iOfEach && convex == iOfEach ? last : 0;
}

}  // namespace

// ------------------------------------------------------------------ what all have

long Pattern::SetListOfArcs(const Arcs& iArcs) {
  // A list that was set has _patternLength arcs and no null among them, which the methods below
  // take for granted. The argument is judged first, so a second call with a wrong list gets
  // E_INVALIDARG, not E_ACCESSDENIED.
  if (!iArcs.Size() || iArcs.Size() != _patternLength || iArcs.Locate(nullptr)) return E_INVALIDARG;
  if (_listOfArcs.Size()) return E_ACCESSDENIED;
  _listOfArcs = iArcs;
  return S_OK;
}

Arcs Pattern::GetListOfArcs(int iFlag) const { return WithFlag(_listOfArcs, iFlag); }

Nodes Pattern::GetListOfNodes() const {
  // Neighbouring arcs both name the skin between them. Entered once, the nodes of a cycle of five
  // arcs number five, which is what IsCycle compares.
  Nodes nodes;
  for (Arc* arc : _listOfArcs) {
    Node *one = nullptr, *other = nullptr;
    arc->GetNodes(one, other);
    for (Node* node : {one, other})
      if (node) nodes.AppendUnique(node);
  }
  return nodes;
}

double Pattern::ComputeAbsoluteWeight() {
  // Below level 4, or without a context, an arc counts as 1, so a T weighs 5 and a strip 6.
  if (!_Context || _Context->GetLevel(QORAutoMidSurfacePilot::SuccessRateComputation) < 4) return _listOfArcs.Size();
  double weight = 0;
  for (Arc* arc : _listOfArcs) weight += arc->ComputeAbsoluteWeight();
  return weight;
}

void Pattern::Dump(QORVUXOutput& ioOut) const {
  ioOut << "  _parasitePatternType : " << QORAutoMidSurfaceDebug::PatternTypeToString(_parasitePatternType);
  ioOut << "\n  _listOfArcs :";
  for (const Arc* arc : _listOfArcs) ioOut << " " << QORkyvObjName(arc);
  ioOut << "\n";
}

QORBody* Pattern::GetDebugBody() const {
  QORListPtrQORFace faces;
  for (const Node* node : GetListOfNodes()) faces.AppendUnique(node->GetSmoothSkin());
  for (const Arc* arc : GetListOfArcs(Arc::Edge)) {
    QORListPtrQORCell between;
    short dimension;
    arc->GetCells(between, dimension);
    if (dimension == 2) QORGMLumoShapeUtilities::GetFaces(between, faces);
  }
  const std::string name = "ParasitePattern#" + std::to_string(GetNumber()) + "_" +
                           QORAutoMidSurfaceDebug::PatternTypeToString(_parasitePatternType);
  return _Context->_Debug.CreateDebugBody(faces, name.c_str());
}

bool Pattern::IsLonger(double iOne, double iOther) const {
  // The margin grows with the larger value. With a factor of 0.01 and a tolerance of 0.1, 10.3
  // against 10 exceeds the margin of 0.203 and is longer, while 10.1 is not. If the answer is no
  // both ways round, the two count as equal.
  const double play = std::max(iOne, iOther) * _Context->GetRelativeFactor() + _Context->GetLengthTolerance();
  return iOne - iOther > play;
}

long Pattern::CreatePatterns(Context* iContext, Graph* iGraph, const Arcs& iArcs, int iLength, int iType,
                             QORListPtrQORAutoMidSurfaceParasitePattern& ioPatterns) {
  // Ten arcs with iLength 5 give rows from 1 and from 6; eleven give E_FAIL before anything is
  // created.
  if (!iContext || !iGraph || iLength < 1 || !iArcs.Size() || iArcs.Size() % iLength) return E_FAIL;
  const int before = ioPatterns.Size();
  for (int first = 1; first <= iArcs.Size(); first += iLength) {
    Arcs row;
    for (int i = 0; i < iLength; i++) row.Append(iArcs[first + i]);
    if (row.Locate(nullptr)) continue;
    // The cast gives the innermost conditional the type Pattern*, to which the branches outside it
    // convert. Without it, pointers to two unrelated classes would meet, which does not compile.
    Pattern* const pattern = iType == Graph::ParasiteSquare          ? new Square(iContext, iGraph)
                             : iType == Graph::ParasiteCrossedT      ? new CrossedT(iContext, iGraph)
                             : iType == Graph::ParasiteCrossedStool  ? new Stool(iContext, iGraph)
                             : iType == Graph::ParasiteCrossedStairs ? new Stairs(iContext, iGraph)
                             : iType == Graph::ParasiteCrossedL ? static_cast<Pattern*>(new CrossedL(iContext, iGraph))
                                                                : nullptr;
    if (!pattern) continue;
    // Refused if iLength is not the length that the constructor set. The pattern is in no list
    // then, so it is deleted here.
    if (pattern->SetListOfArcs(row) == S_OK)
      ioPatterns.Append(pattern);
    else
      delete pattern;
  }
  return ioPatterns.Size() > before ? S_OK : E_FAIL;
}

// ------------------------------------------------------------------ a strip

Square::QORAutoMidSurfaceParasiteSquarePattern(Context* iContext, Graph* iGraph)
    : QORAutoMidSurfaceParasitePattern(iContext, iGraph, Graph::ParasiteSquare, 6) {}

// Weighs the two pairings by the areas of the skins at both their ends and drops the lighter: with
// 40 against 400 the first arc goes. Sums that IsLonger cannot tell apart give E_FAIL, with
// nothing removed.
long Square::RemoveParasite() {
  const Arcs pairs = GetListOfArcs(Arc::Pair);
  if (!_Context || !GetGraph() || pairs.Size() != 2) return E_FAIL;
  double areas[2] = {};
  for (const int i : {0, 1}) {
    if (!GetGraph()->IsArcInGraph(pairs[i + 1])) return S_OK;  // another pattern had it
    Node* nodes[2] = {};
    pairs[i + 1]->GetNodes(nodes[0], nodes[1]);
    for (Node* node : nodes) {
      double area;
      if (!node || FAILED(node->GetSmoothSkinArea(area))) return E_FAIL;
      areas[i] += area;
    }
  }
  if (!IsLonger(areas[0], areas[1]) && !IsLonger(areas[1], areas[0])) return E_FAIL;
  GetGraph()->RemoveArc(pairs[areas[0] < areas[1] ? 1 : 2]);
  return S_OK;
}

// ------------------------------------------------------------------ a T

CrossedT::QORAutoMidSurfaceParasiteCrossedTPattern(Context* iContext, Graph* iGraph)
    : QORAutoMidSurfaceParasitePattern(iContext, iGraph, Graph::ParasiteCrossedT, _patternLengthConst) {}

// The cycle leads from the apex over two pairings and two corners to the sides of the opposite
// pairing. A further pairing of the apex is crossed if the skin at its other end has edges to
// exactly those two sides, as the end of a web has. Without ioCrossed the method just answers.
long CrossedT::FindCrossedPairs(const Nodes& iNodes, const Arcs& iArcs, Graph* iGraph, Arcs* ioCrossed) {
  if (!iGraph || !IsCycle(iNodes, iArcs, _patternLengthConst)) return kNo;
  // Two pairings of the cycle meet at its apex; the third one lies opposite.
  const auto inCycle = [&](Node* iNode) {
    Arcs arcs = PairArcsOf(iNode), common;
    arcs.RemoveDuplicates();
    Arcs::Intersection(arcs, iArcs, common);
    return common;
  };
  const auto apex =
      std::find_if(iNodes.begin(), iNodes.end(), [&](Node* iNode) { return iNode && inCycle(iNode).Size() == 2; });
  if (apex == iNodes.end()) return kNo;
  Arcs opposite = WithFlag(iArcs, Arc::Pair);
  opposite.Remove(inCycle(*apex));
  Node *one = nullptr, *other = nullptr;
  if (opposite.Size()) opposite[1]->GetNodes(one, other);
  if (!one || !other) return kNo;
  long result = kNo;
  for (Arc* arc : PairArcsOf(*apex)) {
    Node* const far = iArcs.Locate(arc) ? nullptr : arc->GetOtherNode(*apex);
    if (!far) continue;
    const Nodes around = NeighboursOf(iGraph, far, Arc::Edge);
    if (around.Size() != 2 || !around.Locate(one) || !around.Locate(other)) continue;
    result = kYes;
    if (ioCrossed) ioCrossed->Append(arc);
  }
  return result;
}

// A crossed pairing goes if its least distance exceeds that of the thickest wall by more than the
// resolution. With walls of 3, 3 and 4, one at 50 is removed and one at 4 stays. A wall thinner
// than the tolerance ends the attempt.
long CrossedT::RemoveParasite() {
  const Arcs pairs = GetListOfArcs(Arc::Pair);
  if (!_Context || !GetGraph() || pairs.Size() != 3) return E_FAIL;
  double thickest = 0;
  for (Arc* pair : pairs) {
    if (pair->GetMinDistance() < _Context->GetLengthTolerance()) return E_FAIL;
    thickest = std::max(thickest, pair->GetMinDistance());
  }
  Arcs crossed;
  FindCrossedPairs(GetListOfNodes(), GetListOfArcs(), GetGraph(), &crossed);
  long result = E_FAIL;
  for (Arc* arc : crossed) {
    if (!IsLonger(arc->GetMinDistance(), thickest)) continue;
    const long removed = GetGraph()->RemoveArc(arc);
    // Once a removal has succeeded, later failures do not change the result: S_OK means that at
    // least one arc is out.
    if (result != S_OK) result = removed;
  }
  return result;
}

long CrossedT::CreatePatterns(Context* iContext, Graph* iGraph, const Arcs& iArcs,
                              QORListPtrQORAutoMidSurfaceParasiteCrossedTPattern& ioPatterns) {
  // CreateAs casts the results back without a check, so the type given here must be the one that
  // CreatePatterns maps to this class.
  return CreateAs<CrossedT>(iContext, iGraph, iArcs, Graph::ParasiteCrossedT, ioPatterns);
}

// ------------------------------------------------------------------ a stool

Stool::QORAutoMidSurfaceParasiteCrossedStool(Context* iContext, Graph* iGraph)
    : QORAutoMidSurfaceParasitePattern(iContext, iGraph, Graph::ParasiteCrossedStool, _patternLengthConst) {}

// Both edges of the cycle meet at the seat, whose own walls must lead out of the cycle. ioCrossed
// gets those walls, not the parasite. The level makes the test stricter: from 6 on, partners of
// the seat may not be paired with the rest of the cycle; from 7 on, both edges must be concave.
long Stool::FindCrossedPairs(Context* iContext, const Nodes& iNodes, const Arcs& iArcs, Graph* iGraph,
                             Arcs* ioCrossed) {
  if (!iContext || !iGraph || !IsCycle(iNodes, iArcs, _patternLengthConst)) return kNo;
  const short level = iContext->GetLevel(QORAutoMidSurfacePilot::ParasitePair);
  const Arcs edges = WithFlag(iArcs, Arc::Edge);
  if (edges.Size() != 2) return kNo;
  for (Arc* edge : edges)
    if (level >= 7 && edge->GetEquivalentConvexity() != Arc::Concave) return kNo;
  Node* const seat = Between(edges[1], edges[2]);
  Node *const one = edges[1]->GetOtherNode(seat), *const other = edges[2]->GetOtherNode(seat);
  if (!seat || !one || !other || one == other || one->IsConnectedTo(other, Arc::Edge, iGraph)) return kNo;
  const Arcs crossed = PairArcsOf(seat);
  if (!crossed.Size()) return kNo;
  for (Node* partner : NeighboursOf(iGraph, seat, Arc::Pair)) {
    if (iNodes.Locate(partner)) return kNo;
    for (Node* node : iNodes)
      if (level >= 6 && node != seat && partner->IsConnectedTo(node, Arc::Pair, iGraph)) return kNo;
  }
  if (ioCrossed) ioCrossed->Append(crossed);
  return kYes;
}

long Stool::RemoveParasite() {
  Arcs crossed;
  const Arcs pairs = GetListOfArcs(Arc::Pair), edges = GetListOfArcs(Arc::Edge);
  if (!_Context || !GetGraph() || pairs.Size() != 3 || edges.Size() != 2 ||
      FindCrossedPairs(_Context, GetListOfNodes(), GetListOfArcs(), GetGraph(), &crossed) != kYes)
    return E_FAIL;
  // The three pairings follow each other; the outer two touch an edge, the middle one touches
  // neither and joins leg to leg.
  const auto middle = std::find_if(pairs.begin(), pairs.end(),
                                   [&](Arc* iPair) { return !Between(iPair, edges[1]) && !Between(iPair, edges[2]); });
  if (middle == pairs.end()) return E_FAIL;
  const bool withLegs = _Context->GetLevel(QORAutoMidSurfacePilot::ParasitePair) >= 10;
  // From level 10 on the legs count towards the thickness, and the distance asked for doubles.
  // With a thickness of 5 and a distance of 8 the arc goes below level 10; from there on 10
  // against 8 gives E_FAIL, if the margin is under 2.
  if (withLegs)
    for (Arc* pair : pairs)
      if (pair != *middle) crossed.AppendUnique(pair);
  double thickest = 0;
  for (Arc* arc : crossed) thickest = std::max(thickest, arc->GetMinDistance());
  if (thickest < _Context->GetLengthTolerance()) return E_FAIL;
  // Legs stand farther apart than they are thick.
  if (IsLonger((withLegs ? 2 : 1) * thickest, (*middle)->GetMinDistance())) return E_FAIL;
  return GetGraph()->RemoveArc(*middle);
}

long Stool::CreatePatterns(Context* iContext, Graph* iGraph, const Arcs& iArcs,
                           QORListPtrQORAutoMidSurfaceParasiteCrossedStool& ioPatterns) {
  return CreateAs<Stool>(iContext, iGraph, iArcs, Graph::ParasiteCrossedStool, ioPatterns);
}

// ------------------------------------------------------------------ stairs

Stairs::QORAutoMidSurfaceParasiteCrossedStairs(Context* iContext, Graph* iGraph)
    : QORAutoMidSurfaceParasitePattern(iContext, iGraph, Graph::ParasiteCrossedStairs, _patternLengthConst) {}

long Stairs::CheckPairingsAndConvexity(Context* iContext, const Nodes& iNodes, const Arcs& iArcs, Graph* iGraph,
                                       Arcs* ioParasites) {
  if (!iContext || !iGraph || !IsCycle(iNodes, iArcs, _patternLengthConst)) return kNo;
  const int last = TurnsBothWays(iArcs, 1, 2);
  Node *const one = Between(iArcs[2], iArcs[3]), *const other = Between(iArcs[5], iArcs[6]);
  if (!last || !one || !one->IsConnectedTo(other, Arc::Pair, iGraph)) return kNo;
  // The last turn tells which opposite skins the parasite joins. With pairings at places 1 and 4
  // and a concave corner last, corners 2 and 5 are convex, and the skins between 1 and 2 and
  // between 4 and 5 touch them. With a convex corner last, 3 and 6 are convex, which leads to the
  // skins between 3 and 4 and between 6 and 1.
  Node* const tread = last == Arc::Concave ? Between(iArcs[1], iArcs[2]) : Between(iArcs[3], iArcs[4]);
  Node* const next = last == Arc::Concave ? Between(iArcs[4], iArcs[5]) : Between(iArcs[6], iArcs[1]);
  Arcs between;
  if (!tread || tread->GetArcBetween(next, Arc::Pair, iGraph, between) != S_OK) return kNo;
  Arc* const parasite = between[1];
  // Handed over before its faces are examined, so a caller can get the arc along with kNo.
  // RemoveParasite goes by the list, not by the answer.
  if (ioParasites) ioParasites->Append(parasite);
  QORAutoMidSurfaceFacesGroup* const group = parasite->GetFacesGroup();
  QORListPtrQORAutoMidSurfacePairing pairings;
  if (!group) return kNo;
  group->GetPairings(pairings);
  constexpr int kMany = 10;  // pairings of a real wall
  return pairings.Size() <= kMany && group->AreSidesConnected() && group->HasSmoothAdjacentFaces() ? kYes : kNo;
}

long Stairs::RemoveParasite() {
  Arcs parasites;
  if (!_Context || !GetGraph()) return E_FAIL;
  CheckPairingsAndConvexity(_Context, GetListOfNodes(), GetListOfArcs(), GetGraph(), &parasites);
  return parasites.Size() ? GetGraph()->RemoveArc(parasites[1]) : E_FAIL;
}

long Stairs::CreatePatterns(Context* iContext, Graph* iGraph, const Arcs& iArcs,
                            QORListPtrQORAutoMidSurfaceParasiteCrossedStairs& ioPatterns) {
  return CreateAs<Stairs>(iContext, iGraph, iArcs, Graph::ParasiteCrossedStairs, ioPatterns);
}

// ------------------------------------------------------------------ an L

CrossedL::QORAutoMidSurfaceParasiteCrossedL(Context* iContext, Graph* iGraph)
    : QORAutoMidSurfaceParasitePattern(iContext, iGraph, Graph::ParasiteCrossedL, _patternLengthConst) {}

// The suspect is arc 1 if the last corner is convex, arc 2 if it is concave. The skin between
// these two arcs is corner, and end is the far end of the suspect. An edge between corner and end
// therefore shows that the suspect pairs two skins which are adjacent.
long CrossedL::CheckPairingsAndConvexity(Context* iContext, const Nodes& iNodes, const Arcs& iArcs, Graph* iGraph) {
  if (!iContext || !iGraph || !IsCycle(iNodes, iArcs, _patternLengthConst)) return kNo;
  const int last = TurnsBothWays(iArcs, 2, 1);
  if (!last) return kNo;
  QORAutoMidSurfaceFacesGroup* const group = iArcs[last == Arc::Convex ? 1 : 2]->GetFacesGroup();
  QORListPtrQORAutoMidSurfacePairing pairings;
  if (group) group->GetPairings(pairings);
  if (pairings.Size() != 1 || !pairings[1]->GetAsMirror()) return kNo;
  Node* const corner = Between(iArcs[1], iArcs[2]);
  Node* const beside = last == Arc::Concave ? Between(iArcs[3], iArcs[4]) : Between(iArcs[4], iArcs[5]);
  Node* const end = last == Arc::Concave ? Between(iArcs[2], iArcs[3]) : Between(iArcs[5], iArcs[1]);
  if (!corner || !beside || !end || !beside->IsConnectedTo(corner, Arc::Edge, iGraph) ||
      !corner->IsConnectedTo(end, Arc::Edge, iGraph))
    return kNo;
  Arcs around;
  end->GetNeighborEdgeArcs(around);
  return around.Size() == 4 ? kYes : kNo;
}

// With corners at places 3 and 5 this agrees with CheckPairingsAndConvexity: a convex corner at 3
// means a concave one last, hence arc 2. On E_FAIL oArc is left as it was.
long CrossedL::GetParasitePairArc(Context*, const Arcs& iArcs, Arc*& oArc) {
  if (iArcs.Size() < 3 || !iArcs[1] || !iArcs[2] || !iArcs[3]) return E_FAIL;
  oArc = iArcs[iArcs[3]->GetEquivalentConvexity() == Arc::Convex ? 2 : 1];
  return S_OK;
}

// Goes by the order of the stored cycle; unlike for the T and the stool, no distances are
// compared.
long CrossedL::RemoveParasite() {
  Arc* parasite;
  if (!_Context || !GetGraph() || GetParasitePairArc(_Context, GetListOfArcs(), parasite) != S_OK) return E_FAIL;
  return GetGraph()->RemoveArc(parasite);
}

long CrossedL::CreatePatterns(Context* iContext, Graph* iGraph, const Arcs& iArcs,
                              QORListPtrQORAutoMidSurfaceParasiteCrossedL& ioPatterns) {
  return CreateAs<CrossedL>(iContext, iGraph, iArcs, Graph::ParasiteCrossedL, ioPatterns);
}
