/*
 * Keeps the arcs that make up a junction or a hole, and derives from them thickness, reach,
 * weight, signature and whether the result really joins the walls. SetListOfArcs has to succeed
 * before the other methods have anything to work on; it enters the junction in its arcs, and for
 * patterns it first checks their number against the cycle template. Arcs with the flag Pair are
 * walls and those with Edge are corners, and the methods on branches and distances start from that
 * split. Sets of junctions and of holes refer to junctions made elsewhere and count as built when
 * all of these are.
 */
#include "AutoMidSurface/Junction.h"

#include <algorithm>
#include <unordered_set>

#include "Base/Trace.h"
#include "Graph/GraphUtil.h"
#include "Ground/Context.h"
#include "Ground/GeoUtil.h"
#include "Ground/Run.h"
#include "Topology/ShapeUtilities.h"
#include "Walls/FacesGroup.h"

using Arc = QORAutoMidSurfaceArc;
using Arcs = QORListPtrQORAutoMidSurfaceArc;
using Graph = QORAutoMidSurfaceGraph;
using Junction = QORAutoMidSurfaceJunction;
using JunctionSet = QORAutoMidSurfaceJunctionSet;
using Micro = QORAutoMidSurfaceMicroJunction;
using Nodes = QORListPtrQORAutoMidSurfaceNode;

QORVUXImplementMetaClass(QORAutoMidSurfaceJunction, QORkyvAutoMidSurfaceAlgoElt);
QORVUXImplementMetaClass(QORAutoMidSurfaceMicroJunction, QORAutoMidSurfaceJunction);
QORVUXImplementMetaClass(QORAutoMidSurfaceRibJunction, QORAutoMidSurfaceMicroJunction);
QORVUXImplementMetaClass(QORAutoMidSurfaceLJunction, QORAutoMidSurfaceMicroJunction);
QORVUXImplementMetaClass(QORAutoMidSurfaceTJunction, QORAutoMidSurfaceMicroJunction);
QORVUXImplementMetaClass(QORAutoMidSurfaceYJunction, QORAutoMidSurfaceMicroJunction);
QORVUXImplementMetaClass(QORAutoMidSurfaceKJunction, QORAutoMidSurfaceMicroJunction);
QORVUXImplementMetaClass(QORAutoMidSurface5BranchBottomJunction, QORAutoMidSurfaceMicroJunction);
QORVUXImplementMetaClass(QORAutoMidSurfaceXJunction, QORAutoMidSurfaceMicroJunction);
QORVUXImplementMetaClass(QORAutoMidSurface5BranchJunction, QORAutoMidSurfaceMicroJunction);
QORVUXImplementMetaClass(QORAutoMidSurface6BranchJunction, QORAutoMidSurfaceMicroJunction);
QORVUXImplementMetaClass(QORAutoMidSurfaceFreeFormJunction, QORAutoMidSurfaceMicroJunction);
QORVUXImplementMetaClass(QORAutoMidSurfaceSimpleFreeFormJunction, QORAutoMidSurfaceFreeFormJunction);
QORVUXImplementMetaClass(QORAutoMidSurfaceDoubleFreeFormJunction, QORAutoMidSurfaceFreeFormJunction);
QORVUXImplementMetaClass(QORAutoMidSurfaceHullJunction, QORAutoMidSurfaceMicroJunction);
QORVUXImplementMetaClass(QORAutoMidSurfaceHole, QORAutoMidSurfaceMicroJunction);
QORVUXImplementMetaClass(QORAutoMidSurfaceJunctionSet, QORkyvAutoMidSurfaceAlgoElt);
QORVUXImplementMetaClass(QORAutoMidSurfaceHoleSet, QORkyvAutoMidSurfaceAlgoElt);

namespace {

/// Of the thickness: how far a middle goes on, to reach another one for certain.
constexpr double kReach = 1.5;

}  // namespace

// ------------------------------------------------------------------ all junctions

long Junction::SetListOfArcs(const Arcs& iArcs) {
  // The arcs can be set only once, since the entries made in them below are not taken back here.
  if (_listOfArcs.Size()) return E_ACCESSDENIED;
  // Refused before anything is stored, so a failed call leaves the junction and the arcs as they
  // were, and later loops need no test for null.
  if (!iArcs.Size() || iArcs.Locate(nullptr)) return E_INVALIDARG;
  _listOfArcs = iArcs;
  for (Arc* arc : _listOfArcs) arc->AddAssociatedJunction(this);
  return S_OK;
}

Arcs Junction::GetListOfArcs(int iFlag) const {
  Arcs arcs;
  QORAutoMidSurfaceGraphUtil::GetArcsWithFlag(_listOfArcs, iFlag, arcs);
  return arcs;
}
Nodes Junction::GetListOfNodes() const {
  Nodes nodes;
  QORAutoMidSurfaceGraphUtil::GetNodesOfArcs(_listOfArcs, nodes);
  return nodes;
}
// Adds each group once, however many arcs lead to it, and passes over arcs without one. IsBuilt
// and the weight of hulls rely on this, or a wall would count twice.
void Junction::GetFacesGroupsInvolved(QORListPtrQORAutoMidSurfaceFacesGroup& ioGroups) const {
  for (const Arc* arc : _listOfArcs)
    if (arc->GetFacesGroup()) ioGroups.AppendUnique(arc->GetFacesGroup());
}
// A null junction shares nothing. Shared arcs are added to what ioShared holds, and the caller may
// pass null when the answer alone matters.
bool Junction::IsSharingArcsWith(const Junction* iOther, Arcs* ioShared) const {
  Arcs shared;
  if (iOther) Arcs::Intersection(_listOfArcs, iOther->_listOfArcs, shared);
  if (ioShared) ioShared->Append(shared);
  return shared.Size() > 0;
}

// Takes the largest distance found at any wall, not the mean. Walls whose distance cannot be
// computed are left out, and E_FAIL with a thickness of 0 means that none gave a positive one.
long Junction::GetMaxThickness(double& oThickness) const {
  oThickness = 0;
  for (const Arc* arc : _listOfArcs) {
    double least, most, mean;
    if (arc->GetFlag() == Arc::Pair && SUCCEEDED(arc->GetPairDistance(least, most, mean)))
      oThickness = std::max(oThickness, most);
  }
  return oThickness > 0 ? S_OK : E_FAIL;
}

// An edge counts as a strip along it, half as wide as the wall is thick. Hulls and frameworks count as their walls do,
// and what belongs to a framework counts with it.
double Junction::ComputeAbsoluteWeight() {
  double weight = 0, thickness;
  if (!_Context) return 0;
  const short mode = _Context->GetLevel(QORAutoMidSurfacePilot::SuccessRateComputation);
  const bool isHull = _microJunctionType == Graph::HullJunction;
  // Decided before the question whether a framework has absorbed the junction, so frameworks
  // themselves, and hulls from mode 4 on, keep the weight of their walls in any case.
  if (_microJunctionType == Graph::StructureJunction || (isHull && mode >= 4)) {
    QORListPtrQORAutoMidSurfaceFacesGroup walls;
    GetFacesGroupsInvolved(walls);
    for (QORAutoMidSurfaceFacesGroup* wall : walls) weight += wall->ComputeAbsoluteWeight();
    return weight;
  }
  if (_Context->_StructureContext.IsJunctionAbsorbedByMacroStructures(this)) return 0;
  // The status is not needed: on failure the thickness is 0, and from mode 4 on the sharp edges
  // then weigh nothing.
  GetMaxThickness(thickness);
  for (Arc* arc : _listOfArcs) {
    short dimension = 0;
    // Only corners count, but in mode 3 a hull counts its walls as well; from mode 4 on it has
    // returned above.
    if (arc->GetFlag() != Arc::Edge && !(isHull && mode >= 3)) continue;
    arc->GetCellsDimension(dimension);
    // From mode 4 on the factor turns a length into an area that can be added to those of faces.
    // An edge arc of weight 40 at a thickness of 3 gives 40 * 1.5 = 60; below mode 4 it stays 40.
    // Fillets have an area already and keep the factor 1.
    weight += arc->ComputeAbsoluteWeight() * (dimension == 1 && mode >= 4 ? thickness / 2 : 1);
  }
  return weight;
}

// Faces that belong to no wall may lie between them, as at a step.
bool Junction::IsBuilt() {
  QORAutoMidSurfaceRun* const operation = _Context ? _Context->GetOperator() : nullptr;
  QORListPtrQORAutoMidSurfaceFacesGroup groups;
  std::vector<QORListPtrQORFace> left;
  GetFacesGroupsInvolved(groups);
  if (!operation || !operation->GetResult() || !groups.Size()) return false;
  for (QORAutoMidSurfaceFacesGroup* group : groups) left.push_back(operation->GetMiddleOfGroup(group));
  if (std::any_of(left.begin(), left.end(), [](const QORListPtrQORFace& iFaces) { return !iFaces.Size(); }))
    return false;
  QORListPtrQORFace between = operation->GetMiddleOfGroup(nullptr);
  std::unordered_set<const QOREdge*> reached;  // of all faces that hang together with the last wall
  // Has a side effect: faces that touch what is reached add their own edges to it, so a later call
  // may succeed where an earlier one failed. The very first call finds the set empty and is
  // accepted without a test, which is how the last wall becomes the start.
  const auto isReached = [&](const QORAnyCells& iFaces) {
    QORListPtrQOREdge edges;
    QORGMLumoShapeUtilities::GetEdgesFromFaces(iFaces, edges);
    if (!reached.empty() &&
        std::none_of(edges.begin(), edges.end(), [&](const QOREdge* iEdge) { return reached.contains(iEdge); }))
      return false;
    reached.insert(edges.begin(), edges.end());
    return true;
  };
  isReached(left.back());
  left.pop_back();
  // Walls go first, then the faces between them, and another round follows as long as one of
  // either was reached. Say C is the start, A touches only B, and B touches C: the first round
  // takes B after A has failed, the second takes A. Since each success removes something from a
  // finite list, the loop ends.
  for (bool more = true; more && !left.empty();) {
    more = std::erase_if(left, isReached) > 0;
    if (left.empty()) break;
    // Runs over a copy because faces that are reached are taken out of the list itself.
    for (QORFace* face : QORListPtrQORFace(between))
      if (isReached(face)) between.RemoveValue(face), more = true;
  }
  return left.empty();
}

// Searches all sets of the context, as a junction does not know those it is in. The list is
// emptied first, so no set found means an empty list.
void Junction::FindRelatedJunctionSets(Context* iContext, const Junction* iJunction,
                                       QORListPtrQORAutoMidSurfaceJunctionSet& oSets) {
  oSets.RemoveAll();
  for (JunctionSet* set : iContext->GetElements<JunctionSet>(JunctionSetChain))
    if (set->ListJunctions().Locate(iJunction)) oSets.Append(set);
}
void Junction::FindRelatedHoleSets(Context* iContext, const Junction* iHole,
                                   QORListPtrQORAutoMidSurfaceHoleSet& oSets) {
  oSets.RemoveAll();
  for (auto* set : iContext->GetElements<QORAutoMidSurfaceHoleSet>(HoleSetChain))
    if (set->GetListOfHole().Locate(iHole)) oSets.Append(set);
}

void Junction::Dump(QORVUXOutput& ioOut) const {
  if (IsAMicroJunction())
    ioOut << "  _microJunctionType : " << QORAutoMidSurfaceDebug::PatternTypeToString(_microJunctionType) << "\n";
  else
    ioOut << "  _macroJunctionType : " << QORAutoMidSurfaceDebug::MacroPatternTypeToString(_macroJunctionType) << "\n";
  for (const int flag : {Arc::Pair, Arc::Edge})
    for (const Arc* arc : GetListOfArcs(flag)) arc->ShortDump(ioOut), ioOut << "\n";
  // Sets are looked up through the context, so without one the text ends here, before the
  // signature.
  if (!_Context) return;
  const auto list = [&](const char* iTitle, const auto& iSets) {
    if (iSets.Size()) ioOut << iTitle;
    for (const auto* set : iSets) ioOut << " " << QORkyvObjName(set);
    if (iSets.Size()) ioOut << "\n";
  };
  QORListPtrQORAutoMidSurfaceJunctionSet sets;
  QORListPtrQORAutoMidSurfaceHoleSet holes;
  FindRelatedJunctionSets(_Context, this, sets), FindRelatedHoleSets(_Context, this, holes);
  list("  JunctionSet :", sets), list("  HoleSet :", holes);
  ioOut << "  Signature : " << ComputeSignature() << "\n";
}

// The same from run to run, whatever the numbers of the elements.
unsigned Junction::ComputeSignature() const {
  constexpr unsigned high = 65536;
  unsigned signature = (unsigned(_macroJunctionType) + unsigned(_microJunctionType)) * high;
  for (const Arc* arc : _listOfArcs) {
    QORAutoMidSurfaceNode *one, *other;
    arc->GetNodes(one, other);
    signature += unsigned(arc->GetFlag()) * high;
    for (const QORAutoMidSurfaceNode* node : {one, other})
      for (const QORFace* face : node->GetSmoothSkin()) signature += QORAutoMidSurfaceDebug::GetTag(face);
    if (arc->GetFlag() != Arc::Edge) continue;
    QORListPtrQORCell cells;
    short dimension = 0;
    arc->GetCells(cells, dimension);
    signature += unsigned(arc->GetEquivalentConvexity() + dimension) * high;
    for (const QORCell* cell : cells) signature += QORAutoMidSurfaceDebug::GetTag(cell);
  }
  return signature;
}

// ------------------------------------------------------------------ patterns

// Those on one bottom also have the walls below.
long Micro::SetListOfArcs(const Arcs& iArcs) {
  // A length of 0 means that the type has no cycle, as for hulls, and any number of arcs will do.
  // An L needs exactly 4. A rib needs at least the 3 of its cycle and may have more for the walls
  // below its foot.
  const int length = QORAutoMidSurfaceGraphUtil::GetPatternCycleLength(GetType());
  const bool hasBottom = GetType() == Graph::RibJunction || GetType() == Graph::YCyclicJunction;
  const bool isOther = hasBottom ? iArcs.Size() < length : length && iArcs.Size() != length;
  return isOther ? E_INVALIDARG : Junction::SetListOfArcs(iArcs);
}

// Walls give the whole skins on both sides, corners only the faces of their fillets; a sharp edge
// adds nothing.
void Junction::GetAllFaces(QORListPtrQORFace& oFaces) const {
  oFaces.RemoveAll();
  for (const Arc* arc : GetListOfArcs()) {
    if (arc->GetFlag() == Arc::Pair) {
      QORAutoMidSurfaceNode *one, *other;
      arc->GetNodes(one, other);
      oFaces.AppendUnique(one->GetSmoothSkin()), oFaces.AppendUnique(other->GetSmoothSkin());
    } else {
      QORListPtrQORCell cells;
      short dimension;
      arc->GetCells(cells, dimension);
      if (dimension == 2) QORGMLumoShapeUtilities::GetFaces(cells, oFaces);
    }
  }
}

// Needs a context, which makes the body. The number in the name keeps junctions of the same type
// apart.
QORBody* Junction::GetDebugBody() const {
  QORListPtrQORFace faces;
  GetAllFaces(faces);
  const std::string name = "Junction#" + std::to_string(GetNumber()) + "_" +
                           (IsAMicroJunction() ? QORAutoMidSurfaceDebug::PatternTypeToString(_microJunctionType)
                                               : QORAutoMidSurfaceDebug::MacroPatternTypeToString(_macroJunctionType));
  return _Context->_Debug.CreateDebugBody(faces, name.c_str());
}

long Micro::GetConnectionEdgesToFollow(QORListPtrQOREdge& oEdges) const {
  oEdges.RemoveAll();
  QORAutoMidSurfaceGraphUtil::GetEdgesOfArcs(GetListOfArcs(), oEdges);
  return oEdges.Size() ? S_OK : E_FAIL;
}

// How far apart the two sides of a fillet are. A sharp edge gives 0, and so does a distance that
// cannot be computed, so callers may take 0 as no width to allow for.
double Micro::GetWidth(const Arc* iCorner) const {
  QORListPtrQOREdge one, other;
  double width = 0;
  short dimension = 0;
  iCorner->GetCellsDimension(dimension);
  if (dimension != 2) return 0;
  iCorner->GetSupportEdges(one, other);
  return SUCCEEDED(QORAutoMidSurfaceGeoUtil::ComputeDistanceBetweenFaces(_Context, one, other, width)) ? width : 0;
}

long Micro::GetExtrapolationDistance(double& oDistance) const {
  const Arcs corners = GetListOfArcs(Arc::Edge);
  double thickness, width = 0, atAcuteAngle = 0;
  oDistance = 0;
  if (!_Context) return E_INVALIDARG;
  if (!corners.Size() || FAILED(GetMaxThickness(thickness))) return E_FAIL;
  for (const Arc* corner : corners) width = std::max(width, GetWidth(corner));
  // Walls at an acute angle meet farther away.
  if (width > 0 ||
      QORAutoMidSurfaceGeoUtil::ComputeMinEdgeAngleOfArcs(_Context, corners, thickness, atAcuteAngle) != S_OK)
    atAcuteAngle = thickness;
  // With a thickness of 2 and a value of 5 from the acute angle the distance is 1.5 * 5 = 7.5.
  // With a fillet 4 wide it is the larger of 2 * 4 = 8 and 1.5 * 2 = 3, so 8.
  oDistance = std::max(2 * width, kReach * std::max(thickness, atAcuteAngle));
  return S_OK;
}

long QORAutoMidSurfaceLJunction::GetExtrapolationDistance(double& oDistance) const {
  double thickness, inside = 0, outside = 0;
  oDistance = 0;
  if (!_Context) return E_INVALIDARG;
  if (GetListOfArcs(Arc::Edge).Size() != 2 || FAILED(GetMaxThickness(thickness))) return E_FAIL;
  // Sorts the widths by side: the concave corner is the inner one, the other the outer one. Either
  // stays 0 where the edge is sharp.
  for (const Arc* corner : GetListOfArcs(Arc::Edge))
    (corner->GetEquivalentConvexity() == Arc::Concave ? inside : outside) = GetWidth(corner);
  // With fillets on both sides the wider one decides: widths 3 and 5 give 10. With one or none the
  // thickness counts too: a thickness of 2 and a single fillet 3 wide give 3 + 6 = 9, and two
  // sharp edges give 3.
  oDistance = inside > 0 && outside > 0 ? 2 * std::max(inside, outside) : kReach * thickness + 2 * (inside + outside);
  return S_OK;
}

// The first two walls in the order of the list that are connected go through, and all others are
// branches. Of three walls where only 1 and 3 are connected, 1 and 3 go to ioThrough and 2 to
// ioOthers. When no two are connected nothing is added and the result is E_FAIL.
long Micro::SplitBranches(Arcs& ioThrough, Arcs& ioOthers) const {
  const Arcs branches = GetListOfArcs(Arc::Pair);
  for (int i = 1; i <= branches.Size(); i++)
    for (int j = i + 1; j <= branches.Size(); j++) {
      if (!branches[i]->IsConnectedTo(branches[j])) continue;
      for (int k = 1; k <= branches.Size(); k++) (k == i || k == j ? ioThrough : ioOthers).Append(branches[k]);
      return S_OK;
    }
  return E_FAIL;
}

// Both corners at the foot of a rib lie on the skin it stands on, so that skin is the node they
// have in common. Without exactly two corners, or without such a node, oNode is null and the
// result E_FAIL.
long QORAutoMidSurfaceRibJunction::GetNodeOfBottom(QORAutoMidSurfaceNode*& oNode) const {
  const Arcs feet = GetListOfArcs(Arc::Edge);
  oNode = feet.Size() == 2 ? feet[1]->GetCommonNode(feet[2]) : nullptr;
  return oNode ? S_OK : E_FAIL;
}
long QORAutoMidSurfaceRibJunction::GetArcsOfBottomAndUpRib(Arcs& ioBottom, Arcs& ioUp) const {
  QORAutoMidSurfaceNode* bottom;
  if (FAILED(GetNodeOfBottom(bottom))) return E_FAIL;
  // GetOtherNode gives null for an arc that does not touch the bottom skin, which tells the rib
  // itself from the walls below. A rib set with only the three arcs of its cycle has no wall below
  // and ends in E_FAIL, though ioUp is filled by then.
  for (Arc* arc : GetListOfArcs(Arc::Pair)) (arc->GetOtherNode(bottom) ? ioBottom : ioUp).Append(arc);
  return ioBottom.Size() && ioUp.Size() ? S_OK : E_FAIL;
}

// Goes straight to Junction and not through the check of the cycle length, as the rule for holes
// is tested here: three arcs, all of them corners. DetectHoles ignores the status because its
// triples fulfil this already.
long QORAutoMidSurfaceHole::SetListOfArcs(const Arcs& iArcs) {
  const auto meets = [](const Arc* iArc) { return iArc && iArc->GetFlag() == Arc::Edge; };
  return iArcs.Size() == 3 && std::all_of(iArcs.begin(), iArcs.end(), meets) ? Junction::SetListOfArcs(iArcs)
                                                                             : E_INVALIDARG;
}

// One shared arc is enough to be involved. E_FAIL only says that there was nothing to choose from;
// a hole that no junction touches gives S_OK and an empty list, so callers must look at the size.
long QORAutoMidSurfaceHole::GetListOfInvolvedJunction(const QORListPtrQORAutoMidSurfaceJunction& iAmong,
                                                      QORListPtrQORAutoMidSurfaceJunction& oJunctions) const {
  oJunctions.RemoveAll();
  for (Junction* junction : iAmong)
    if (junction != this && IsSharingArcsWith(junction)) oJunctions.AppendUnique(junction);
  return iAmong.Size() ? S_OK : E_FAIL;
}

// ------------------------------------------------------------------ sets

bool QORAutoMidSurfaceHoleSet::IsBuilt() {
  return std::all_of(_ListOfJunction.begin(), _ListOfJunction.end(),
                     [](Junction* iJunction) { return iJunction->IsBuilt(); });
}
// An arc that several holes share is counted once. Below level 4 the weight is the mere number of
// arcs: two holes with one arc in common weigh 5, not 6. From level 4 on it is the sum of the
// weights of these arcs.
double QORAutoMidSurfaceHoleSet::ComputeAbsoluteWeight() {
  Arcs arcs;
  double weight = 0;
  for (const QORAutoMidSurfaceHole* hole : _ListOfHole) arcs.AppendUnique(hole->GetListOfArcs());
  if (_Context->GetLevel(QORAutoMidSurfacePilot::SuccessRateComputation) < 4) return arcs.Size();
  for (Arc* arc : arcs) weight += arc->ComputeAbsoluteWeight();
  return weight;
}
void QORAutoMidSurfaceHoleSet::Dump(QORVUXOutput& ioOut) const {
  ioOut << "  _ListOfHole :";
  for (const QORAutoMidSurfaceHole* hole : _ListOfHole) ioOut << " " << QORkyvObjName(hole);
  ioOut << "\n  _ListOfJunction :";
  for (const Junction* junction : _ListOfJunction) ioOut << " " << QORkyvObjName(junction);
  ioOut << "\n";
  if (const auto* const object = FindBuiltFor(HoleSetBOChain))
    ioOut << "  HoleSetBO : " << QORkyvObjName(object) << "\n";
}

// From level 2 of MacroPattern on, simple and double free forms count as one kind and can share a
// set. Below it, or for a junction without a context, each keeps its own type.
Graph::PatternType JunctionSet::GetTypeFor(const Junction& iJunction) {
  const bool isFreeForm =
      iJunction.GetType() == Graph::SimpleFreeFormJunction || iJunction.GetType() == Graph::DoubleFreeFormJunction;
  const bool isOneKind =
      isFreeForm && iJunction._Context && iJunction._Context->GetLevel(QORAutoMidSurfacePilot::MacroPattern) >= 2;
  return isOneKind ? Graph::FreeFormJunction : iJunction.GetType();
}

long JunctionSet::AddJunction(Junction* iJunction) {
  // Compared by GetTypeFor and not by the type of the junction, so a set of the common free form
  // kind accepts both forms.
  if (!iJunction || GetTypeFor(*iJunction) != _junctionsType) return E_INVALIDARG;
  return _junctionsList.AppendUnique(iJunction) ? S_OK : E_INVALIDARG;
}

long JunctionSet::SetComplexityLevel(int iLevel) {
  // Can be set once only, as long as the level is still 0; setting 0 therefore leaves it open for
  // a later call.
  return _complexityLevel ? E_FAIL : (_complexityLevel = iLevel, S_OK);
}

bool JunctionSet::IsBuilt() {
  return std::all_of(_junctionsList.begin(), _junctionsList.end(),
                     [](Junction* iJunction) { return iJunction->IsBuilt(); });
}

// Unlike in a set of holes, an arc that two of the junctions share counts in the weight of both.
double JunctionSet::ComputeAbsoluteWeight() {
  double weight = 0;
  for (Junction* junction : _junctionsList) weight += junction->ComputeAbsoluteWeight();
  return weight;
}

void JunctionSet::Dump(QORVUXOutput& ioOut) const {
  ioOut << "  _junctionsType : " << QORAutoMidSurfaceDebug::PatternTypeToString(_junctionsType)
        << "\n  _junctionsList : ";
  for (int i = 1; i <= _junctionsList.Size(); i++) ioOut << (i > 1 ? ", " : "") << QORkyvObjName(_junctionsList[i]);
  ioOut << "\n";
  // The last line is written only when an object has been built for this set.
  if (const auto* const object = FindBuiltFor(JunctionSetBOChain))
    ioOut << "  JunctionSetBO : " << QORkyvObjName(object) << "\n";
}
