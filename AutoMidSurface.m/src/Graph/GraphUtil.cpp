/*
 * Answers questions on lists of arcs, holds the table of patterns as cycles, and finds holes and
 * the sets they form. RunHoleDetection hands the arcs of the graph to DetectHoles, which follows
 * closed rings of three edge arcs and makes a hole of each ring that IsHole accepts. GroupHoles
 * takes holes together with junctions and lets one HoleGrouping gather them, whose record of
 * visited holes spans the whole call. Lists count from 1 and Locate gives 0 for what is not there,
 * while positions in a template count from 0.
 */
#include "Graph/GraphUtil.h"

#include <algorithm>
#include <map>
#include <set>

#include "AutoMidSurface/Junction.h"
#include "Base/Trace.h"
#include "Ground/Context.h"
#include "Ground/GeoUtil.h"
#include "Topology/ShapeUtilities.h"

using Arc = QORAutoMidSurfaceArc;
using Arcs = QORListPtrQORAutoMidSurfaceArc;
using Graph = QORAutoMidSurfaceGraph;
using GraphUtil = QORAutoMidSurfaceGraphUtil;
using Node = QORAutoMidSurfaceNode;

// Gives only the first match; others with the same flag may follow before _EndSeed. For a K
// junction, P P E P E P E with seeds 1 to 4, a pair arc gives 1 although 3 fits too, and an edge
// arc gives 2. The empty template has no seeds, so the answer is -1.
int QORAutoMidSurfacePatternCycleTemplate::GetSeed(int iFlag) const {
  for (int position = _FirstSeed; position < _EndSeed; position++)
    if (_ArcFlags[position] == iFlag) return position;
  return -1;
}

// The reference stays valid after the call because the table and the empty template are static. A
// type without an entry gets the empty one, of length 0, which Micro::SetListOfArcs takes as no
// rule on the number of arcs.
const QORAutoMidSurfacePatternCycleTemplate& GraphUtil::GetPatternCycleTemplate(int iType) {
  constexpr int P = Arc::Pair, E = Arc::Edge;
  // After the flags come first and end of the seeds, then first and end of those for both ways. L
  // is P E P E: turned by two it is the same again, so 0 and 1 are seeds enough. In the rib P E E
  // the last E mirrors the middle one, so 1 is tried both ways and 2 is no seed. The end of the
  // seeds must not exceed the length, since GetSeed reads the flags up to it.
  static const std::map<int, QORAutoMidSurfacePatternCycleTemplate> templates = {
      {Graph::RibJunction, {{P, E, E}, 0, 2, 1, 2}},
      {Graph::LJunction, {{P, E, P, E}, 0, 2, 0, 0}},
      {Graph::TJunction, {{P, P, E, P, E}, 1, 4, 1, 3}},
      {Graph::YJunction, {{P, E, P, E, P, E}, 0, 2, 0, 0}},
      {Graph::KJunction, {{P, P, E, P, E, P, E}, 1, 5, 1, 4}},
      {Graph::FiveBranchBottomJunction, {{P, P, E, P, E, P, E, P, E}, 1, 6, 1, 5}},
      {Graph::XJunction, {{P, E, P, E, P, E, P, E}, 0, 2, 0, 0}},
      {Graph::FiveBranchJunction, {{P, E, P, E, P, E, P, E, P, E}, 0, 2, 0, 0}},
      {Graph::SixBranchJunction, {{P, E, P, E, P, E, P, E, P, E, P, E}, 0, 2, 0, 0}},
      {Graph::SimpleFreeFormJunction, {{P, P, E}, 1, 3, 1, 2}},
      {Graph::DoubleFreeFormJunction, {{P, E, P, E}, 0, 2, 0, 0}},
      {Graph::ParasiteSquare, {{E, E, E, E}, 0, 1, 0, 0}},
      {Graph::YCyclicJunction, {{P, E, E}, 0, 2, 1, 2}},
      {Graph::ParasiteCrossedT, {{P, P, E, P, E}, 1, 4, 1, 3}},
      {Graph::ParasiteCrossedStool, {{E, E, P, P, P}, 1, 4, 1, 3}},
      {Graph::YSmoothJunction, {{P, P, E, P}, 0, 3, 1, 2}},
      {Graph::XSmoothJunction, {{P, P, E, P, E, P}, 0, 4, 1, 3}},
      {Graph::DoubleReturnFreeForm, {{P, E, E, P, E, E}, 0, 2, 1, 2}},
      {Graph::ParasiteCrossedStairs, {{P, E, E, P, E, E}, 0, 2, 1, 2}},
      {Graph::ParasiteCrossedL, {{P, P, E, P, E}, 1, 4, 1, 3}},
      {Graph::IndirectFreeForm, {{P, P, E, E}, 0, 3, 0, 3}}};
  static const QORAutoMidSurfacePatternCycleTemplate none;
  const auto found = templates.find(iType);
  return found == templates.end() ? none : found->second;
}

int GraphUtil::GetArcsWithFlag(const Arcs& iArcs, int iFlag, Arcs& oArcs) {
  // Emptied before iArcs is read, so the two must not be the same list.
  oArcs.RemoveAll();
  for (Arc* arc : iArcs)
    if (arc && arc->GetFlag() == iFlag) oArcs.Append(arc);
  return !oArcs.Size();
}

// Adds to what ioNodes holds already, each node once, so the nodes of several lists can be
// gathered by repeated calls.
long GraphUtil::GetNodesOfArcs(const Arcs& iArcs, QORListPtrQORAutoMidSurfaceNode& ioNodes) {
  for (const Arc* arc : iArcs) {
    Node *one, *other;
    if (!arc) continue;
    arc->GetNodes(one, other);
    ioNodes.AppendUnique(one), ioNodes.AppendUnique(other);
  }
  return S_OK;
}

long GraphUtil::GetEdgesOfArcs(const Arcs& iArcs, QORListPtrQOREdge& ioEdges) {
  for (const Arc* arc : iArcs) {
    QORListPtrQORCell cells;
    // New for each arc. At dimension 1 only the first is filled, at any dimension but 1 and 2
    // neither, and then nothing is added below.
    QORListPtrQOREdge sides[2];
    short dimension;
    if (!arc) continue;
    arc->GetCells(cells, dimension);
    if (dimension == 1) QORGMLumoShapeUtilities::GetEdges(cells, sides[0]);
    if (dimension == 2) arc->GetSupportEdges(sides[0], sides[1]);
    for (const QORListPtrQOREdge& side : sides) ioEdges.AppendUnique(side);
  }
  return S_OK;
}

// Arcs made of faces are passed over, so the list of edges may be empty when ComputeMinEdgeAngle
// gets it. Its status is handed on unchanged; Micro::GetExtrapolationDistance takes anything but
// S_OK as no angle to reckon with.
long QORAutoMidSurfaceGeoUtil::ComputeMinEdgeAngleOfArcs(Context* iContext, const QORListPtrQORAutoMidSurfaceArc& iArcs,
                                                         double iThickness, double& oDistance) {
  QORListPtrQOREdge edges;
  for (const QORAutoMidSurfaceArc* arc : iArcs) {
    QORListPtrQORCell cells;
    short dimension;
    if (!arc) continue;
    arc->GetCells(cells, dimension);
    if (dimension == 1) QORGMLumoShapeUtilities::GetEdges(cells, edges);
  }
  return ComputeMinEdgeAngle(iContext, edges, iThickness, oDistance);
}

// True also when either list is empty; null junctions are passed over.
bool GraphUtil::HasNoArcInJunctions(const Arcs& iArcs, const QORListPtrQORAutoMidSurfaceMicroJunction& iJunctions) {
  for (const QORAutoMidSurfaceMicroJunction* junction : iJunctions)
    for (Arc* arc : iArcs)
      if (junction && junction->GetListOfArcs().Locate(arc)) return false;
  return true;
}

// ------------------------------------------------------------------ holes

namespace {

/// Edges that meet in one vertex, and only there. Fillets have no such vertex.
bool DoMeetAtOneVertex(const Arcs& iArcs) {
  // The vertices at which all arcs so far end. Three edges with the same two ends leave two here
  // and are refused, as are edges that leave none.
  QORListPtrQORVertex common;
  for (int i = 1; i <= iArcs.Size(); i++) {
    QORListPtrQORCell cells;
    QORListPtrQORVertex ends, both;
    short dimension;
    iArcs[i]->GetCells(cells, dimension);
    // One fillet among the arcs is enough to accept them, even when the edges before it share no
    // vertex.
    if (dimension != 1) return true;
    QORGMLumoShapeUtilities::GetExtremities(cells, ends);
    if (i > 1) QORListPtrQORVertex::Intersection(common, ends, both);
    common = i > 1 ? both : ends;
  }
  return common.Size() == 1;
}

// Mode 0 asks for three concave arcs, mode 1 for two and mode 2 for one; the sum of 3 makes the
// others sharp convex edges. In mode 1 two concave arcs and one convex edge give 2 >= 2 and 2 + 1
// == 3, so the vertex decides. Were the convex one a fillet, the sum would be 2 and the triple
// refused.
bool IsHole(const Arcs& iArcs, short iMode) {
  int concave = 0, sharpConvex = 0;
  for (const Arc* arc : iArcs) {
    short dimension = 0;
    arc->GetCellsDimension(dimension);
    concave += arc->GetEquivalentConvexity() == Arc::Concave;
    sharpConvex += arc->GetEquivalentConvexity() == Arc::Convex && dimension == 1;
  }
  return concave >= 3 - iMode && concave + sharpConvex == 3 && DoMeetAtOneVertex(iArcs);
}

}  // namespace

long GraphUtil::DetectHoles(Context* iContext, const Arcs& iArcs, QORListPtrQORAutoMidSurfaceHole& oHoles, int& oCount,
                            short iMode) {
  // Done before the checks, so that a caller who gets an error finds no holes and a count of 0.
  oHoles.RemoveAll(), oCount = 0;
  if (!iContext || !iArcs.Size()) return E_INVALIDARG;
  if (iArcs.Locate(nullptr)) return E_FAIL;
  Arcs arcs;
  GetArcsWithFlag(iArcs, Arc::Edge, arcs);
  std::map<const Node*, std::vector<int>> arcsOf;  // their positions
  for (int i = 1; i <= arcs.Size(); i++) {
    Node *one, *other;
    arcs[i]->GetNodes(one, other);
    arcsOf[one].push_back(i), arcsOf[other].push_back(i);
  }
  // Each triple once: the arcs in the order of the list.
  for (int i = 1; i <= arcs.Size(); i++) {
    // With arcs 1 = AB, 2 = BC and 3 = AC, i = 1 leads over B to j = 2, far is C, start is A, and
    // k = 3 closes the ring. Over A it leads to j = 3, but there k = 2 is not above 3. So i < j <
    // k gives each ring once.
    Node* ends[2];
    arcs[i]->GetNodes(ends[0], ends[1]);
    for (const int side : {0, 1})
      for (const int j : arcsOf[ends[side]]) {
        Node *const far = arcs[j]->GetOtherNode(ends[side]), *const start = ends[1 - side];
        // An arc between the same two skins as the first would be back at the start after two
        // steps, which is no ring of three.
        if (j <= i || far == start) continue;
        for (const int k : arcsOf[far]) {
          Arcs triple;
          if (k <= j || arcs[k]->GetOtherNode(far) != start) continue;
          for (const int position : {i, j, k}) triple.Append(arcs[position]);
          // Tested before the hole is made, because SetListOfArcs enters the hole in its arcs.
          if (!IsHole(triple, iMode)) continue;
          auto* const hole = new QORAutoMidSurfaceHole(iContext);
          hole->SetListOfArcs(triple);
          oHoles.Append(hole), oCount++;
        }
      }
  }
  return S_OK;
}

long Graph::RunHoleDetection() {
  if (!_pContext) return E_FAIL;
  // Levels up to 1 give mode 0, level 2 gives 1, and levels from 3 on give 2.
  const int mode = std::clamp(_pContext->GetLevel(QORAutoMidSurfacePilot::HoleDetection) - 1, 0, 2);
  int count;
  _pContext->_Debug.WriteTitle("Start : Hole detection");
  const long result = GraphUtil::DetectHoles(_pContext, _listOfArcs, _listOfHoles, count, short(mode));
  if (_pContext->_Debug.IsDebugOn()) QORVUXOutput::GetOut() << "     Number of unitary holes : " << count << "\n\n";
  _pContext->_Debug.WriteTitle("End : Hole detection");
  return result;
}

namespace {

/// Holes that are closed together: on both sides of a wall that ends in a corner the same junctions lie round two of
/// them. Each belongs to one set only.
class HoleGrouping {
 public:
  using Holes = QORListPtrQORAutoMidSurfaceHole;
  using Junctions = QORListPtrQORAutoMidSurfaceJunction;
  // Both lists are kept by reference and must outlive this object.
  HoleGrouping(const Holes& iHoles, const Junctions& iJunctions) : _holes(iHoles), _junctions(iJunctions) {}

  /// None when it is in a set already, or other than three junctions lie round it.
  void ComputeHoleSet(QORAutoMidSurfaceHole* iSeed, Holes& ioGroup, Junctions& ioRound) {
    Junctions involved;
    iSeed->GetListOfInvolvedJunction(_junctions, involved);
    // The insertion comes first, so a hole with other than three junctions is marked too and not
    // tried again.
    if (!_visited.insert(iSeed).second || involved.Size() != 3) return;
    ioGroup.Append(iSeed), ioRound.AppendUnique(involved);
    // Depth first: a hole joins through the three junctions round the current seed, not through
    // all of ioRound. The group grows during the recursion, so each candidate is compared with all
    // that came in before it. One that is passed over stays unmarked and may still join through
    // another seed or start its own set.
    for (QORAutoMidSurfaceHole* next : _holes)
      if (!_visited.count(next) && CountCorners(next, involved) >= 2 &&
          std::ranges::none_of(ioGroup, [&](const auto* iOther) { return next->IsConnectedTo(iOther); }))
        ComputeHoleSet(next, ioGroup, ioRound);
  }
  /// What joins the same skins belongs to them, too.
  void Complete(Junctions& ioRound) const {
    // Gathered before the loop that adds junctions, so what is added does not widen the test.
    QORListPtrQORAutoMidSurfaceNode nodes;
    for (const QORAutoMidSurfaceJunction* junction : ioRound) nodes.AppendUnique(junction->GetListOfNodes());
    for (QORAutoMidSurfaceJunction* junction : _junctions)
      if (std::ranges::all_of(junction->GetListOfNodes(), [&](Node* iNode) { return nodes.Locate(iNode) > 0; }))
        ioRound.AppendUnique(junction);
  }

 private:
  // An arc that belongs to two of the junctions counts for both.
  static int CountCorners(const QORAutoMidSurfaceHole* iHole, const Junctions& iJunctions) {
    int corners = 0;
    for (const QORAutoMidSurfaceJunction* junction : iJunctions)
      for (Arc* arc : junction->GetListOfArcs(Arc::Edge)) corners += iHole->GetListOfArcs().Locate(arc) > 0;
    return corners;
  }
  const Holes& _holes;
  const Junctions& _junctions;
  // Must last over all seeds of one grouping, or sets would overlap.
  std::set<const QORAutoMidSurfaceHole*> _visited;
};

// Kinds outside this table are not written, so the numbers may add up to less than the junctions
// of the group.
void WriteKinds(const QORListPtrQORAutoMidSurfaceJunction& iJunctions, QORVUXOutput& ioOut) {
  const std::pair<int, const char*> kinds[] = {
      {Graph::LJunction, "L"}, {Graph::RibJunction, "Rib"}, {Graph::TJunction, "T"},      {Graph::YJunction, "Y"},
      {Graph::KJunction, "K"}, {Graph::XJunction, "X"},     {Graph::HullJunction, "Hull"}};
  const char* separator = " (";
  for (const auto& [type, name] : kinds) {
    ioOut << separator
          << int(std::ranges::count_if(iJunctions, [&](const auto* one) { return one->GetType() == type; })) << name;
    separator = ", ";
  }
  ioOut << ")\n";
}

}  // namespace

long GraphUtil::GroupHoles(Context* iContext, const QORListPtrQORAutoMidSurfaceHole& iHoles,
                           const QORListPtrQORAutoMidSurfaceJunction& iJunctions,
                           QORListPtrQORAutoMidSurfaceHoleSet& ioSets) {
  if (!iContext) return E_FAIL;
  iContext->_Debug.WriteTitle("Start : Hole grouping");
  HoleGrouping grouping(iHoles, iJunctions);
  for (QORAutoMidSurfaceHole* hole : iHoles) {
    QORListPtrQORAutoMidSurfaceHole group;
    QORListPtrQORAutoMidSurfaceJunction round;
    grouping.ComputeHoleSet(hole, group, round);
    // The order of iHoles decides which hole starts a set; the others of that set end here.
    if (!group.Size()) continue;
    grouping.Complete(round);
    // The sets are added to those the caller has, and the numbers written below go on from them.
    ioSets.Append(new QORAutoMidSurfaceHoleSet(iContext, group, round));
    if (!iContext->_Debug.IsDebugOn()) continue;
    QORVUXOutput::GetOut() << "     - Hole group " << ioSets.Size() << " : " << group.Size() << " holes and "
                           << round.Size() << " junctions";
    WriteKinds(round, QORVUXOutput::GetOut());
  }
  if (iContext->_Debug.IsDebugOn())
    QORVUXOutput::GetOut() << "\n     Number of hole group : " << ioSets.Size() << "\n\n";
  iContext->_Debug.WriteTitle("End : Hole detection");
  return S_OK;
}
