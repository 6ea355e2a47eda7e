/*
 * Finds the main sheet of connected walls in a graph of skins and builds a structure junction on
 * it. DetectStructurePattern screens the graph by counts, groups its pair arcs into manifold
 * components, picks the one with strictly most junctions and lets Structure::Initialize split its
 * nodes into an up and a down side. The sides are also written as orientation flags on the nodes
 * themselves, so a trial split or an unbuildable structure has to reset them. The context at the
 * end answers which junctions and arcs have been taken in, from what AddMacroStructure has
 * recorded. Lists here are indexed from one, and Locate yields zero for an absent element.
 */
#include "Graph/Structure.h"

#include <algorithm>
#include <map>
#include <set>

#include "Base/Trace.h"
#include "Graph/GraphUtil.h"
#include "Ground/Context.h"
#include "Walls/FacesGroup.h"

using Arc = QORAutoMidSurfaceArc;
using Arcs = QORListPtrQORAutoMidSurfaceArc;
using Component = QORAutoMidSurfaceManifoldComponent;
using Context = QORkyvAutoMidSurfaceContext;
using Graph = QORAutoMidSurfaceGraph;
using Junction = QORAutoMidSurfaceJunction;
using Micro = QORAutoMidSurfaceMicroJunction;
using Micros = QORListPtrQORAutoMidSurfaceMicroJunction;
using Node = QORAutoMidSurfaceNode;
using Nodes = QORListPtrQORAutoMidSurfaceNode;
using Structure = QORAutoMidSurfaceStructureJunction;
using StructureContext = QORAutoMidSurfaceStructureContext;

QORVUXImplementMetaClass(QORAutoMidSurfaceManifoldComponent, QORkyvAutoMidSurfaceAlgoElt);
QORVUXImplementMetaClass(QORAutoMidSurfaceStructureJunction, QORAutoMidSurfaceMicroJunction);
QORVUXImplementMetaClass(QORAutoMidSurfaceMacroStructure, QORAutoMidSurfaceMacroJunction);

// ------------------------------------------------------------------ sheets of walls

namespace {

/// The walls that stand on others at a junction.
Arcs WallsOn(const Junction* iJunction) {
  // Only the upper list is handed back; the lower one merely satisfies the calls. For any type
  // other than T, rib and K both stay empty, so callers can search the result without testing the
  // type first.
  Arcs below, up;
  if (iJunction->GetType() == Graph::TJunction)
    static_cast<const QORAutoMidSurfaceTJunction*>(iJunction)->GetArcsOfBottomAndUpT(below, up);
  else if (iJunction->GetType() == Graph::RibJunction)
    static_cast<const QORAutoMidSurfaceRibJunction*>(iJunction)->GetArcsOfBottomAndUpRib(below, up);
  else if (iJunction->GetType() == Graph::KJunction)
    static_cast<const QORAutoMidSurfaceKJunction*>(iJunction)->GetArcsOfBaseAndBranches(below, up);
  return up;
}

bool IsFreeForm(const Junction* iJunction) {
  return iJunction->GetType() == Graph::SimpleFreeFormJunction || iJunction->GetType() == Graph::DoubleFreeFormJunction;
}

// Decides whether a wall may belong to a sheet at all. Three kinds are refused: one that stands on
// others at its sole junction, one whose junctions are all free-form, and one bordering an island
// as described below.
bool TakesPart(Arc* iWall) {
  const QORListPtrQORAutoMidSurfaceJunction& junctions = iWall->GetAssociatedJunctions();
  if (junctions.Size() == 1 && WallsOn(junctions[1]).Locate(iWall)) return false;
  // The size test is needed because all_of is true on an empty range: without it a wall with no
  // junctions would be refused here.
  if (junctions.Size() && std::all_of(junctions.begin(), junctions.end(), IsFreeForm)) return false;
  Node* sides[2];
  iWall->GetNodes(sides[0], sides[1]);
  return std::none_of(sides, sides + 2, [](const Node* iSide) {  // an island within a ring that is no wall
    // All conditions must hold together for a side to count as an island. The neighbour count is
    // tested before element 1 is read, and isClosed is believed only when IsClosed succeeded.
    bool isClosed = false;
    return iSide->GetNbNeighborPairArcs() == 1 && iSide->GetNbNeighborEdgeArcs() == 1 &&
           iSide->GetNeighborEdgeArcs()[1]->GetEquivalentConvexity() == Arc::FreeForm &&
           SUCCEEDED(iSide->GetNeighborEdgeArcs()[1]->IsClosed(isClosed)) && isClosed;
  });
}

// Keeps the order of the input, which matters because DetectManifoldComponent starts each sheet
// from the first wall still left.
Arcs FilterOutPairArcsForMCDetection(const Arcs& iArcs) {
  Arcs walls;
  for (Arc* arc : iArcs)
    if (arc->GetFlag() == Arc::Pair && TakesPart(arc)) walls.Append(arc);
  return walls;
}

/// For each wall those that must not be in one sheet with it.
std::map<Arc*, std::set<Arc*>> FindIncompatibleArcs(const Arcs& iWalls) {
  std::map<Arc*, std::set<Arc*>> apart;
  // Each conflict is entered in both directions, so it is found whichever of the two walls joins a
  // sheet first. With walls a, b and c at an incompatible junction, a gets {b, c} while b and c
  // each get a. A wall without conflicts may have no entry, so readers must look it up with find.
  for (Arc* wall : iWalls)
    for (Junction* junction : wall->GetAssociatedJunctions())
      if (Structure::IsCompatibleWithStructure(junction) == S_FALSE)
        for (Arc* other : junction->GetListOfArcs(Arc::Pair))
          if (other != wall) apart[wall].insert(other), apart[other].insert(wall);
  return apart;
}

}  // namespace

Component::QORAutoMidSurfaceManifoldComponent(Context* iContext, const Arcs& iWalls)
    : QORkyvAutoMidSurfaceAlgoElt(iContext, ManifoldComponentChain), _ListOfConnectedArcs(iWalls) {
  ComputeListOfAssociatedJunctions();
}

// A junction shared by several walls is kept once, so the size of this list, by which the sheets
// are later ranked, counts distinct junctions.
void Component::ComputeListOfAssociatedJunctions() {
  for (const Arc* wall : _ListOfConnectedArcs) _ListOfAssociatedJunctions.AppendUnique(wall->GetAssociatedJunctions());
}

// Splits the eligible walls into sheets by growing each from a seed. Every eligible wall ends up
// in exactly one sheet, though that sheet may hold it alone. With no eligible walls the result is
// empty.
std::vector<Component*> Component::DetectManifoldComponent(Context* iContext, const Arcs& iArcs) {
  Arcs walls = FilterOutPairArcsForMCDetection(iArcs);
  const std::map<Arc*, std::set<Arc*>> apart = FindIncompatibleArcs(walls);
  std::vector<Component*> components;
  while (walls.Size()) {
    Arcs sheet;
    std::set<Arc*> forbidden;
    // Walls must enter a sheet through this lambda, since it also bars the walls in conflict with
    // the newcomer. The bar takes effect at once, even for the rest of the current pass.
    const auto take = [&](Arc* iWall) {
      sheet.Append(iWall);
      if (const auto others = apart.find(iWall); others != apart.end())
        forbidden.insert(others->second.begin(), others->second.end());
    };
    take(walls[1]);
    // The sheet grows while it is walked, so its size is read again on each turn and new members
    // get their own neighbours examined. If a touches b and b touches c, c joins through b; but if
    // a and b conflict, b is barred and c joins only if another member touches it.
    for (int i = 1; i <= sheet.Size(); i++)
      for (Arc* wall : walls)
        if (!sheet.Locate(wall) && !forbidden.count(wall) && sheet[i]->IsConnectedTo(wall)) take(wall);
    // The sheet holds at least its seed, so the list of walls shrinks on every turn and the outer
    // loop ends. A wall barred from this sheet stays in the list and can join or start a later
    // one.
    walls.Remove(sheet);
    components.push_back(new Component(iContext, sheet));
  }
  return components;
}

void Component::Dump(QORVUXOutput& ioOut) const {
  ioOut << "  _ListOfConnectedArcs :";
  for (const Arc* arc : _ListOfConnectedArcs) ioOut << " " << QORkyvObjName(arc);
  ioOut << "\n  _ListOfAssociatedJunctions :";
  for (const Junction* junction : _ListOfAssociatedJunctions) ioOut << " " << QORkyvObjName(junction);
  ioOut << "\n";
}

// ------------------------------------------------------------------ the two sides of a framework

namespace {

/// The skin with most walls; of two alike the one in more pieces.
Node* FindPrincipalNode(const Arcs& iArcs, const Nodes& iNodes) {
  const auto rank = [&](const Node* iNode) {
    const auto count =
        std::count_if(iArcs.begin(), iArcs.end(), [&](const Arc* iArc) { return iArc->GetOtherNode(iNode); });
    // Pairs compare by wall count first and by the number of skin pieces only on a tie: (5, 1)
    // beats (4, 9), and (5, 3) beats (5, 1).
    return std::pair(int(count), iNode->GetSmoothSkin().Size());
  };
  // The iterator is dereferenced unchecked, so the node list must not be empty; GetUpAndDownNodes
  // tests that before calling. On a full tie the first node wins.
  return *std::max_element(iNodes.begin(), iNodes.end(),
                           [&](const Node* iOne, const Node* iOther) { return rank(iOne) < rank(iOther); });
}

}  // namespace

// Splits the nodes so that crossing a wall changes side, starting with the principal node as down.
// For walls A-B, B-C and B-D, B has three walls, so down is {B} and up is {A, C, D}. On E_FAIL
// neither the output lists nor the orientation flags have been touched.
long Structure::GetUpAndDownNodes(const Arcs& iArcs, Nodes& oUp, Nodes& oDown) {
  Nodes nodes, sides[2];
  QORAutoMidSurfaceGraphUtil::GetNodesOfArcs(iArcs, nodes);
  if (!nodes.Size()) return E_FAIL;
  sides[0].Append(FindPrincipalNode(iArcs, nodes));
  // Passes over the arcs repeat until one adds no node. A single pass may not suffice, because an
  // arc can come up before either of its nodes has been reached.
  for (int reached = 0; reached < sides[0].Size() + sides[1].Size();) {
    reached = sides[0].Size() + sides[1].Size();
    for (const Arc* arc : iArcs)
      for (const int side : {0, 1})
        for (Node* node : Nodes(sides[side]))
          if (Node* const other = arc->GetOtherNode(node)) sides[1 - side].AppendUnique(other);
  }
  // A total below the node count means that some node cannot be reached from the principal one
  // through these walls, so it has no side.
  if (sides[0].Size() + sides[1].Size() < nodes.Size()) return E_FAIL;
  oDown = sides[0], oUp = sides[1];
  for (Node* node : oDown) node->SetOrientationFlag(Node::DownSide);
  for (Node* node : oUp) node->SetOrientationFlag(Node::UpSide);
  return S_OK;
}

// S_FALSE means that the junction rules out a structure: a simple free-form junction with exactly
// one edge arc, which is free-form and of dimension 2. Given iUp, both ends of that arc must also
// be up nodes; without it the side is ignored, as when sheets are being formed. A null junction
// gives E_POINTER, which callers comparing with S_FALSE do not treat as a conflict.
long Structure::IsCompatibleWithStructure(Junction* iJunction, const Nodes* iUp) {
  if (!iJunction) return E_POINTER;
  const Arcs bands = iJunction->GetListOfArcs(Arc::Edge);
  if (iJunction->GetType() != Graph::SimpleFreeFormJunction || bands.Size() != 1) return S_OK;
  short dimension = 0;
  Node *one, *other;
  bands[1]->GetCellsDimension(dimension), bands[1]->GetNodes(one, other);
  const bool isBetween = !iUp || (iUp->Locate(one) && iUp->Locate(other));
  return dimension == 2 && bands[1]->GetEquivalentConvexity() == Arc::FreeForm && isBetween ? S_FALSE : S_OK;
}

// The steps depend on each other: the junctions are sorted by means of the node sides, and
// buildability is judged on the up junctions after a possible reversal. S_OK alone means a usable
// structure; S_FALSE reports an incompatible up junction.
long Structure::Initialize(const std::vector<Component*>& iComponents) {
  Arcs arcs;
  for (const Component* component : iComponents) arcs.AppendUnique(component->GetListOfConnectedArcs());
  if (const long code = QORAutoMidSurfaceJunction::SetListOfArcs(arcs); code != S_OK) return code;
  if (const long code = GetUpAndDownNodes(arcs, _ListOfUpNodes, _ListOfDownNodes); code != S_OK) return code;
  _ListOfManifoldComponents = iComponents;
  SetUpAndDownJunctions();
  // Up is to be the side with at least as many junctions, whatever the principal node suggested.
  // With 3 up and 8 down junctions the sides are exchanged; with 5 and 5 they stay.
  if (_ListOfUpJunctions.Size() < _ListOfDownJunctions.Size()) ReverseSides();
  const long buildable = ComputeBuildability();
  // The flags live on nodes that outlast this structure, so they are reset when it is refused.
  if (buildable != S_OK) Node::ResetOrientationNodes(_ListOfUpNodes), Node::ResetOrientationNodes(_ListOfDownNodes);
  return buildable;
}

// Swapping the lists is not enough: the flags on the nodes still name the former sides and must be
// rewritten to agree with them.
void Structure::ReverseSides() {
  std::swap(_ListOfUpJunctions, _ListOfDownJunctions), std::swap(_ListOfUpNodes, _ListOfDownNodes);
  for (Node* node : _ListOfDownNodes) node->SetOrientationFlag(Node::DownSide);
  for (Node* node : _ListOfUpNodes) node->SetOrientationFlag(Node::UpSide);
}

long Structure::ComputeBuildability() const {
  return std::ranges::all_of(
             _ListOfUpJunctions,
             [&](Junction* iOne) { return IsCompatibleWithStructure(iOne, &_ListOfUpNodes) != S_FALSE; })
             ? S_OK
             : S_FALSE;
}

// A junction lies on the side to which its corners lead; one that leads to both on none.
void Structure::SetUpAndDownJunctions() {
  for (const Component* component : _ListOfManifoldComponents)
    for (Junction* junction : component->GetListOfAssociatedJunctions()) {
      // These count corner ends, not corners: one corner joining two up nodes already gives 2, as
      // do two corners with one up end each.
      int up = 0, down = 0;
      for (const Arc* corner : junction->GetListOfArcs(Arc::Edge)) {
        Node* ends[2];
        corner->GetNodes(ends[0], ends[1]);
        const auto isAmong = [](const Nodes& iNodes) { return [&](Node* iNode) { return iNodes.Locate(iNode) > 0; }; };
        const auto below = std::count_if(ends, ends + 2, isAmong(_ListOfDownNodes)),
                   above = std::count_if(ends, ends + 2, isAmong(_ListOfUpNodes));
        // A corner with one end on each side adds to neither count, so it does not by itself keep
        // the junction from being placed.
        if (!above) down += int(below);
        if (!below) up += int(above);
      }
      // At least two ends on one side and none on the other are required. Counts of up 2 and down
      // 0 make an up junction; 2 and 1, or 1 and 0, leave it in neither list.
      if (up >= 2 && !down) _ListOfUpJunctions.AppendUnique(junction);
      if (down >= 2 && !up) _ListOfDownJunctions.AppendUnique(junction);
    }
}

void Structure::Dump(QORVUXOutput& ioOut) const {
  QORAutoMidSurfaceMicroJunction::Dump(ioOut);
  const auto write = [&](const char* iTitle, const auto& iElements) {
    ioOut << iTitle;
    for (const auto* element : iElements) ioOut << " " << QORkyvObjName(element);
    ioOut << "\n";
  };
  ioOut << "QORAutoMidSurfaceStructureJunction : \n";
  write("  _ListOfUpNodes :", _ListOfUpNodes), write("  _ListOfDownNodes :", _ListOfDownNodes);
  write("  _ListOfUpJunctions :", _ListOfUpJunctions), write("  _ListOfDownJunctions :", _ListOfDownJunctions);
  write("  _ListOfManifoldComponents :", _ListOfManifoldComponents);
}

// Takes the first structure junction if there are several, and gives null if there is none, which
// callers must test.
Structure* QORAutoMidSurfaceMacroStructure::GetMicroStructure() const {
  Micros structures;
  GetListOfMicroJunctions(Graph::StructureJunction, structures);
  return structures.Size() ? static_cast<Structure*>(structures[1]) : nullptr;
}
Micros QORAutoMidSurfaceMacroStructure::GetListOfAbsorbedMicroJunctions() const {
  Micros junctions;
  QORAutoMidSurfaceMacroJunction::GetListOfMicroJunctions(junctions);
  junctions.RemoveValue(GetMicroStructure());
  return junctions;
}

// ------------------------------------------------------------------ the search

namespace {

// A cheap screen before the costly sheet search. The forcing pilot skips every other condition,
// including the limit on pairings.
bool MayHaveStructure(const Context& iContext, const Graph& iGraph) {
  if (iContext._Pilot[QORAutoMidSurfacePilot::ForceStructureRecog]) return true;
  if (!iContext._CastedParts || iContext._IsProfiledPart || iGraph.GetNbResults(Graph::HullJunction)) return false;
  constexpr int kMostPairings = 5000;  // sheets are found wall by wall, each beside all others
  if (iContext.GetChain(QORkyvAutoMidSurfaceAlgoElt::PairingChain)->GetLastNumber() > kMostPairings) return false;
  int walls = 0, junctions = 0;
  for (const Arc* arc : iGraph.ListArcs()) walls += arc->GetFlag() == Arc::Pair;
  // The sum relies on the order of the pattern enumeration: it runs from the rib type, included,
  // to the hull type, excluded.
  for (int type = Graph::RibJunction; type < Graph::HullJunction; type++)
    junctions += iGraph.GetNbResults(Graph::PatternType(type));
  for (const auto type : {Graph::FiveBranchBottomJunction, Graph::FiveBranchJunction, Graph::SixBranchJunction})
    if (iGraph.GetNbResults(type)) return false;
  // All four minimums must be met at once: 100 walls, 100 junctions, 30 ribs and 10 T junctions
  // pass, while 29 ribs fail however many walls there are.
  return walls >= 100 && junctions >= 100 && iGraph.GetNbResults(Graph::RibJunction) >= 30 &&
         iGraph.GetNbResults(Graph::TJunction) >= 10;
}

/// For the eyes of a developer.
class Log {
 public:
  explicit Log(const Context& iContext) : _isOn(iContext._Debug.IsDebugOn()) {}
  void Write(const char* iText) const {
    if (_isOn) QORVUXOutput::GetOut() << iText << "\n";
  }
  void WriteElement(const char* iTitle, const QORkyvAutoMidSurfaceAlgoElt* iElement) const {
    if (!_isOn) return;
    QORVUXOutput::GetOut() << iTitle << iElement->GetNumber() << "\n";
    iElement->Dump(QORVUXOutput::GetOut());
    Write(" ");
  }
  template <class List>
  void Write(const char* iTitle, const List& iElements) const {
    Write(iTitle);
    for (const auto* element : iElements)
      if (_isOn) element->Dump(QORVUXOutput::GetOut()), Write(" ");
  }

 private:
  const bool _isOn;
};

/// T junctions whose upper wall is also that of another one: a wall between two others.
Micros FindCrossedTJunctions(const QORListPtrQORAutoMidSurfaceJunction& iJunctions) {
  Micros crossed;
  std::map<Arc*, std::vector<Micro*>> standing;
  for (Junction* junction : iJunctions)
    if (junction->GetType() == Graph::TJunction)
      for (Arc* wall : WallsOn(junction)) standing[wall].push_back(static_cast<Micro*>(junction));
  // A wall with a single foot contributes nothing. One with feet t1, t2 and t3 contributes t1 and
  // t2, and AppendUnique keeps a T from being listed again through another of its walls.
  for (const auto& [wall, feet] : standing)
    for (size_t i = 1; i < feet.size(); i++) crossed.AppendUnique(feet[i - 1]);
  return crossed;
}

/// Why the first versions could not build a framework on a sheet; null: they could.
const char* WhyUnmanaged(const Component& iSheet) {
  const QORListPtrQORAutoMidSurfaceJunction& junctions = iSheet.GetListOfAssociatedJunctions();
  const auto standsIn = [&](const Junction* iJunction) {
    const Arcs up = WallsOn(iJunction);
    return iJunction->GetType() == Graph::TJunction &&
           std::ranges::any_of(up, [&](Arc* iWall) { return iSheet.GetListOfConnectedArcs().Locate(iWall) > 0; });
  };
  Nodes up, down;
  // This comes before the test on types because it concerns T junctions, which that test lets
  // through: here a wall of the sheet itself stands on others.
  if (std::ranges::any_of(junctions, standsIn)) return "This configuration isn't supported for now";
  if (std::ranges::any_of(junctions, [](const Junction* iOne) { return iOne->GetType() != Graph::TJunction; }))
    return "Unmanaged Junctions : Configuration not supported for now";
  if (FindCrossedTJunctions(junctions).Size()) return "Crossed Ts Up and Down : Configuration not supported for now";
  // The split is only a trial, but it marks the nodes, hence the reset right after it. If it
  // fails, both lists stay empty and the comparison of sizes below, 0 against 0, still gives a
  // reason to refuse.
  Structure::GetUpAndDownNodes(iSheet.GetListOfConnectedArcs(), up, down);
  Node::ResetOrientationNodes(up), Node::ResetOrientationNodes(down);
  if (up.Size() == 1 || down.Size() == 1) return "There is a Hull, here !";
  if (up.Size() == down.Size()) return "Same number of up and down junctions, structure pattern unbuildable ";
  return nullptr;
}

}  // namespace

// The sheet at which most junctions lie; none when two are alike.
void DetectStructurePattern(Context* iContext, const Graph& iGraph, Micros& ioFound) {
  if (!MayHaveStructure(*iContext, iGraph)) return;
  const Log log(*iContext);
  std::vector<Component*> components = Component::DetectManifoldComponent(iContext, iGraph.ListArcs());
  for (const Component* component : components) log.WriteElement("Manifold Component : ", component);
  const auto hasMore = [](const Component* iOne, const Component* iOther) {
    return iOne->GetListOfAssociatedJunctions().Size() > iOther->GetListOfAssociatedJunctions().Size();
  };
  // Sorted by falling junction count, so the best candidate comes first and its only possible
  // rival second.
  std::stable_sort(components.begin(), components.end(), hasMore);
  if (components.empty()) return;
  // After the sort, a first that does not exceed the second must equal it. Counts of 40, 40 and 12
  // give no structure; 40 and 39 give the first.
  if (components.size() > 1 && !hasMore(components[0], components[1]))
    return log.Write("Main Manifold Component detection FAILED ! => No Structure Pattern");
  log.WriteElement("Main Manifold Component Detected : ", components[0]);
  // Below level 2 the restrictions of WhyUnmanaged apply, as does the minimum of junctions per
  // side further down; from level 2 on Initialize alone decides.
  const bool isFirst = iContext->GetLevel(QORAutoMidSurfacePilot::StructurePattern) < 2;
  const char* const reason = isFirst ? WhyUnmanaged(*components[0]) : nullptr;
  if (reason) return log.Write(reason);
  // Until it is appended to ioFound the structure belongs to this function, so each refusal below
  // deletes it.
  auto* const structure = new Structure(iContext);
  if (structure->Initialize({components[0]}) != S_OK) return delete structure;
  log.Write("List of Up Nodes", structure->GetListOfUpNodes());
  log.Write("List of Down Nodes", structure->GetListOfDownNodes());
  log.Write("List of Down Junctions :", structure->GetListOfDownJunctions());
  log.Write("List of Up Junctions :", structure->GetListOfUpJunctions());
  // Both sides need two junctions here, so 12 up and 1 down is refused. This has to wait for
  // Initialize, which fills the two lists.
  if (isFirst && std::min(structure->GetListOfUpJunctions().Size(), structure->GetListOfDownJunctions().Size()) < 2) {
    log.Write("There is a Hull, here !");
    return delete structure;
  }
  ioFound.Append(structure);
}

// ------------------------------------------------------------------ what they have taken in

void StructureContext::AddMacroStructure(QORAutoMidSurfaceMacroStructure* iStructure) {
  // A structure already recorded is ignored, so adding it twice is harmless.
  if (!iStructure || !_listOfMacroStructures.AppendUnique(iStructure)) return;
  for (Junction* corner : iStructure->GetListOfAbsorbedMicroJunctions())
    _listOfJunctionsAbsorbedByMacroStructures.AppendUnique(corner);
  // The two lists have different sources: the one above holds the macro's own micro junctions,
  // this one the T, rib and K junctions along the sheet. Without a micro structure only the first
  // is filled.
  const Structure* const micro = iStructure->GetMicroStructure();
  if (!micro) return;
  for (const Component* component : micro->GetListOfManifoldComponents())
    for (Junction* junction : component->GetListOfAssociatedJunctions())
      if (junction->GetType() == Graph::TJunction || junction->GetType() == Graph::RibJunction ||
          junction->GetType() == Graph::KJunction)
        _listOfJunctionsAbsorbedByStructureJunctions.AppendUnique(junction);
}

bool StructureContext::IsJunctionAbsorbedByMacroStructures(Junction* iJunction) const {
  return GetListOfJunctionsAbsorbedByMacroStructures().Locate(iJunction) > 0;
}

// What stands on the sheet goes with it.
bool StructureContext::IsJunctionAbsorbed(Junction* iJunction) const {
  return GetListOfJunctionsAbsorbedByStructureJunctions().Locate(iJunction) > 0;
}

// One absorbed junction is enough, even if the arc's other junctions are free. Only the macro
// structures' list is consulted, not that of the junctions along the sheet.
bool StructureContext::IsArcAbsorbed(Arc* iArc) const {
  if (!iArc) return false;
  const auto& junctions = iArc->GetAssociatedJunctions();
  return std::any_of(junctions.begin(), junctions.end(),
                     [&](Junction* iJunction) { return IsJunctionAbsorbedByMacroStructures(iJunction); });
}

// Wider than IsArcAbsorbed: arcs belonging to a macro structure count too, even if none of their
// junctions is absorbed. A null arc gives false.
bool StructureContext::IsArcInStructure(Arc* iArc) const {
  return IsArcAbsorbed(iArc) ||
         std::any_of(_listOfMacroStructures.begin(), _listOfMacroStructures.end(),
                     [&](const auto* iStructure) { return iArc && iStructure->GetListOfArcs().Locate(iArc); });
}

// True for a wall that stands alone on the sheet at an absorbed junction. Where two walls stand at
// the same junction, neither qualifies through it.
bool StructureContext::IsSingleUpArcOfAbsorbedJunction(Arc* iArc) const {
  if (!iArc || iArc->GetFlag() != Arc::Pair) return false;
  const auto& junctions = iArc->GetAssociatedJunctions();
  return std::any_of(junctions.begin(), junctions.end(), [&](Junction* iJunction) {
    // K junctions are given an empty list on purpose, so they never qualify even though
    // AddMacroStructure records them as absorbed.
    const Arcs up = iJunction->GetType() == Graph::KJunction ? Arcs() : WallsOn(iJunction);
    return up.Size() == 1 && up[1] == iArc && IsJunctionAbsorbed(iJunction);
  });
}
