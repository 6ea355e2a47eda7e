#include "AutoMidSurface/Graph.h"

#include <gtest/gtest.h>

#include "AutoMidSurface/Junction.h"
#include "Graph/Parasites.h"
#include "QORAutoMidSurfaceOpe.h"
#include "Run/Operation.h"
#include "Support/Ledger.h"
#include "Support/OneRun.h"
#include "ThinSolids.h"
#include "Topology/ShapeUtilities.h"
#include "Walls/FacesGroup.h"

namespace {

QORBody* PlateWithWall(QORGeoFactory* iFactory) {
  return Shapes::Combined(iFactory, 1, Shapes::Box(iFactory, 100, 60, 2), Shapes::Box(iFactory, 2, 60, 31, {30, 0, 1}));
}
QORBody* PlateWithRib(QORGeoFactory* iFactory) {
  return Shapes::Combined(iFactory, 1, Shapes::Box(iFactory, 100, 60, 2),
                          Shapes::Box(iFactory, 40, 2, 21, {30, 29, 1}));
}
QORBody* Cross(QORGeoFactory* iFactory) {
  return Shapes::Combined(iFactory, 1, Shapes::Box(iFactory, 42, 30, 2, {0, 0, 20}),
                          Shapes::Box(iFactory, 2, 30, 42, {20, 0, 0}));
}

/// Its upper side rises to the middle, and falls again.
template <int PerMille>
QORBody* Kinked(QORGeoFactory* iFactory) {
  return Shapes::Bar(
      iFactory, {{0, 0, 0}, {100, 0, 0}, {100, 0, 2}, {50, 0, 2 + 0.05 * PerMille}, {0, 0, 2}, {0, 0, 0}}, {0, 60, 0});
}

struct GraphCase {
  const char* name;
  QORBody* (*make)(QORGeoFactory*);
  int nodes, pairs, concave, convex, freeForm;
};
const GraphCase graphCases[] = {
    {"Plate", ThinSolids::Plate, 2, 1, 0, 0, 0},
    {"Bracket", ThinSolids::Bracket, 4, 2, 1, 1, 0},
    {"Wall", PlateWithWall, 5, 3, 2, 0, 0},
    {"Rib", PlateWithRib, 4, 2, 2, 0, 0},
    {"Cross", Cross, 8, 4, 4, 0, 0},
    {"Box", ThinSolids::OpenBox, 10, 5, 8, 8, 0},
    {"Bend", Shapes::BentSheet, 2, 1, 0, 0, 0},
    {"AlmostFlat", Kinked<8>, 2, 1, 0, 0, 0},
    {"Kinked", Kinked<20>, 3, 2, 0, 1, 0},
};

}  // namespace

class GraphOf : public testing::TestWithParam<GraphCase> {};
TEST_P(GraphOf, ShowsWhereWallsMeet) {
  const GraphCase& expected = GetParam();
  OneRun run;
  auto* const operation = new QORAutoMidSurfaceOpeImpl(&run.factory, expected.make(&run.factory), nullptr);
  QORAutoMidSurfaceOpe middle(&run.factory, run.data, operation);
  middle.SetAutoMaxThickness(1);
  middle.Run();
  const QORAutoMidSurfaceGraph* const graph = operation->GetGraph();
  ASSERT_TRUE(graph);
  int pairs = 0, turns[5] = {};
  for (const QORAutoMidSurfaceArc* arc : graph->ListArcs())
    arc->GetFlag() == QORAutoMidSurfaceArc::Pair ? pairs++ : turns[arc->GetEquivalentConvexity()]++;
  EXPECT_EQ(graph->GetNumberOfNodes(), expected.nodes);
  EXPECT_EQ(pairs, expected.pairs);
  EXPECT_EQ(turns[QORAutoMidSurfaceArc::Concave], expected.concave);
  EXPECT_EQ(turns[QORAutoMidSurfaceArc::Convex], expected.convex);
  EXPECT_EQ(turns[QORAutoMidSurfaceArc::FreeForm], expected.freeForm);
  EXPECT_EQ(turns[0] + turns[QORAutoMidSurfaceArc::Ambiguous], 0);
  EXPECT_EQ(operation->GetContext()->IsSimplePlateGraph(), expected.pairs == 1);
  EXPECT_EQ(operation->GetContext()->IsSimpleLShapeGraph(), expected.name == std::string("Kinked"));
}
INSTANTIATE_TEST_SUITE_P(AutoMidSurface, GraphOf, testing::ValuesIn(graphCases),
                         [](const auto& iCase) { return iCase.param.name; });

namespace {

/// A graph by hand: skins are faces, known by points on them.
class HandMadeGraph {
 public:
  explicit HandMadeGraph(QORBody* (*iMake)(QORGeoFactory*))
      : _part(iMake(&_factory)), _run(&_factory, _part, nullptr), graph(_run.GetContext(), _part) {
    for (QORFace* face : _part->GetFaces()) {
      QORListPtrQORFace skin;
      skin.Append(face);
      _nodes.Append(QORAutoMidSurfaceNode::CreateNode(_run.GetContext(), skin));
    }
    graph.AddNodes(_nodes);
  }
  QORAutoMidSurfaceNode* NodeAt(const QORMathPoint& iPoint) const {
    return _nodes[_part->GetFaces().Locate(Shapes::FaceAt(_part, iPoint))];
  }
  QORAutoMidSurfaceArc* Join(const QORMathPoint& iOne, const QORMathPoint& iOther, QORAutoMidSurfaceArc::Flag iFlag,
                             double iDistance = 0) {
    QORAutoMidSurfaceNode *const one = NodeAt(iOne), *const other = NodeAt(iOther);
    QORListPtrQORAutoMidSurfaceArc arcs;
    arcs.Append(new QORAutoMidSurfaceArc(one, other, iFlag, _run.GetContext()));
    if (iFlag == QORAutoMidSurfaceArc::Pair) {
      QORListPtrQORAutoMidSurfacePairing pairings;
      QORAutoMidSurfaceFacesGroup* group;
      pairings.Append(QORAutoMidSurfacePairing::CreateExact(_run.GetContext(), one->GetSmoothSkin()[1],
                                                            other->GetSmoothSkin()[1], iDistance, 1));
      QORAutoMidSurfaceFacesGroup::CreateFacesGroup(_run.GetContext(), pairings, {}, group);
      arcs[1]->SetFacesGroup(group);
    }
    graph.AddArcs(arcs);
    return arcs[1];
  }
  /// Two skins that touch each other.
  void Meet(const QORMathPoint& iOne, const QORMathPoint& iOther, int iConvexity) {
    QORListPtrQORCell edges;
    QORListPtrQOREdge common;
    QORAutoMidSurfaceArc* const corner = Join(iOne, iOther, QORAutoMidSurfaceArc::Edge);
    QORGMLumoShapeUtilities::GetCommonEdges(NodeAt(iOne)->GetSmoothSkin(), NodeAt(iOther)->GetSmoothSkin(), common);
    edges.Append(common);
    corner->SetCells(edges, 1), corner->SetEquivalentConvexity(iConvexity);
  }
  int RemoveParasites(int iType) {
    QORListPtrQORAutoMidSurfaceParasitePattern found;
    graph.SetParasitePatternToDetect(iType);
    graph.RunParasitePatternDetection();
    graph.GetResults(iType, found);
    for (QORAutoMidSurfaceParasitePattern* pattern : found) EXPECT_EQ(pattern->RemoveParasite(), S_OK);
    return found.Size();
  }

 private:
  QORGeoFactory _factory;
  QORBody* _part;
  QORAutoMidSurfaceOpeImpl _run;
  QORListPtrQORAutoMidSurfaceNode _nodes;

 public:
  QORAutoMidSurfaceGraph graph;
};

QORBody* Strip(QORGeoFactory* iFactory) { return Shapes::Box(iFactory, 100, 5, 2); }
QORBody* TProfile(QORGeoFactory* iFactory) {
  return Shapes::Combined(iFactory, 1, Shapes::Box(iFactory, 20, 30, 2, {0, 0, 10}),
                          Shapes::Box(iFactory, 2, 30, 10, {9, 0, 0}));
}

/// 2 thick, then 6; the step is on the upper side only, or on both.
QORBody* PlateWithStep(QORGeoFactory* iFactory) {
  return Shapes::Combined(iFactory, 1, Shapes::Box(iFactory, 50, 60, 2), Shapes::Box(iFactory, 50, 60, 6, {50, 0, 0}));
}
QORBody* PlateWithTwoSteps(QORGeoFactory* iFactory) {
  return Shapes::Combined(iFactory, 1, Shapes::Box(iFactory, 50, 60, 2), Shapes::Box(iFactory, 50, 60, 6, {50, 0, -2}));
}

}  // namespace

TEST(Graph, TakesWhatIsNewToIt) {
  HandMadeGraph plate(ThinSolids::Plate);
  QORListPtrQORAutoMidSurfaceNode nodes;
  QORListPtrQORAutoMidSurfaceArc arcs;
  nodes.Append(nullptr), arcs.Append(nullptr);
  EXPECT_EQ(plate.graph.AddNodes(nodes), E_ACCESSDENIED);
  EXPECT_EQ(plate.graph.AddArcs(arcs), E_ACCESSDENIED);
  EXPECT_EQ(plate.graph.GetNumberOfNodes(), 6);
  EXPECT_EQ(plate.graph.GetNumberOfArcs(), 0);
  arcs.Append(plate.Join({50, 30, 0}, {50, 30, 2}, QORAutoMidSurfaceArc::Pair, 2));
  EXPECT_EQ(plate.graph.AddArcs(arcs), E_ACCESSDENIED);  // is there
  EXPECT_EQ(plate.graph.GetNumberOfArcs(), 1);
}

TEST(Graph, FindsSidesAndWhatTiesThem) {
  using Arc = QORAutoMidSurfaceArc;
  OneRun run;
  auto* const operation = new QORAutoMidSurfaceOpeImpl(&run.factory, ThinSolids::Bracket(&run.factory), nullptr);
  QORAutoMidSurfaceOpe middle(&run.factory, run.data, operation);
  middle.SetAutoMaxThickness(1);
  middle.Run();
  QORAutoMidSurfaceGraph* const graph = operation->GetGraph();
  for (Arc* arc : QORListPtrQORAutoMidSurfaceArc(graph->ListArcs())) {
    QORAutoMidSurfaceNode *one = nullptr, *other = nullptr;
    arc->GetNodes(one, other);
    EXPECT_EQ(QORAutoMidSurfaceNode::FindNode(operation->GetContext(), one->GetSmoothSkin()[1]), one);
    QORListPtrQORAutoMidSurfaceArc between;
    EXPECT_EQ(one->GetArcBetween(other, arc->GetFlag(), graph, between), S_OK);
    ASSERT_EQ(between.Size(), 1);
    EXPECT_EQ(between[1], arc);
    EXPECT_EQ(one->GetArcBetween(other, arc->GetFlag() == Arc::Pair ? Arc::Edge : Arc::Pair, graph, between), S_FALSE);
    if (arc->GetFlag() == Arc::Pair) continue;
    QORListPtrQORCell cells;
    short dimension = 0;
    arc->GetCells(cells, dimension);
    EXPECT_EQ(Arc::FindArcFromCells(operation->GetContext(), cells, dimension, true), arc);
    bool isClosed = true;
    EXPECT_EQ(arc->IsClosed(isClosed), S_OK);
    EXPECT_FALSE(isClosed);
  }
}

TEST(Steps, WithSkinsOfTheirOwnJoinWalls) {
  constexpr auto Pair = QORAutoMidSurfaceArc::Pair;
  constexpr int Concave = QORAutoMidSurfaceArc::Concave, Convex = QORAutoMidSurfaceArc::Convex;
  using Graph = QORAutoMidSurfaceGraph;
  const auto typeOfOnly = [](Graph& ioGraph, Graph::PatternType iWanted, Graph::PatternType iList) {
    QORListPtrQORAutoMidSurfaceMicroJunction found;
    ioGraph.SetPatternToDetect(iWanted);
    EXPECT_EQ(ioGraph.RunPatternDetection(), S_OK);
    ioGraph.GetResults(iList, found);
    return found.Size() == 1 ? int(found[1]->GetType()) : -found.Size();
  };

  HandMadeGraph one(PlateWithStep);
  const QORMathPoint below(70, 30, 0), thin(25, 30, 2), thick(75, 30, 6), step(50, 30, 4),
      sides[] = {{75, 0, 3}, {75, 60, 3}};
  one.Join(below, thin, Pair, 2), one.Join(below, thick, Pair, 6);
  one.Meet(thin, step, Concave), one.Meet(step, thick, Convex);
  EXPECT_EQ(typeOfOnly(one.graph, Graph::IndirectFreeForm, Graph::SimpleFreeFormJunction), 0);  // it goes on sideways
  for (const QORMathPoint& side : sides) one.Meet(step, side, Convex);
  EXPECT_EQ(typeOfOnly(one.graph, Graph::IndirectFreeForm, Graph::SimpleFreeFormJunction), Graph::IndirectFreeForm);

  HandMadeGraph two(PlateWithTwoSteps);
  const QORMathPoint thinSides[] = {{25, 30, 0}, {25, 30, 2}}, thickSides[] = {{75, 30, -2}, {75, 30, 4}},
                     steps[] = {{50, 30, -1}, {50, 30, 3}};
  two.Join(thinSides[0], thinSides[1], Pair, 2), two.Join(thickSides[0], thickSides[1], Pair, 6);
  for (const int i : {0, 1}) two.Meet(thinSides[i], steps[i], Concave), two.Meet(steps[i], thickSides[i], Convex);
  EXPECT_EQ(typeOfOnly(two.graph, Graph::DoubleReturnFreeForm, Graph::DoubleFreeFormJunction), 0);
  for (const int i : {0, 1}) two.Join(thinSides[i], thickSides[1 - i], Pair, 4);  // as if they faced each other, too
  EXPECT_EQ(typeOfOnly(two.graph, Graph::DoubleReturnFreeForm, Graph::DoubleFreeFormJunction),
            Graph::DoubleReturnFreeForm);
}

TEST(Parasites, JoinTheNarrowSidesOfAStrip) {
  HandMadeGraph strip(Strip);
  const QORMathPoint around[] = {{50, 2.5, 0}, {50, 0, 1}, {50, 2.5, 2}, {50, 5, 1}};
  for (const int i : {0, 1, 2, 3}) strip.Join(around[i], around[(i + 1) % 4], QORAutoMidSurfaceArc::Edge);
  auto* const wall = strip.Join(around[0], around[2], QORAutoMidSurfaceArc::Pair, 2);
  auto* const width = strip.Join(around[1], around[3], QORAutoMidSurfaceArc::Pair, 5);
  EXPECT_EQ(strip.RemoveParasites(QORAutoMidSurfaceGraph::ParasiteSquare), 1);
  EXPECT_TRUE(strip.graph.IsArcInGraph(wall));
  EXPECT_FALSE(strip.graph.IsArcInGraph(width));
}

TEST(Parasites, JoinTheTopOfATToTheEndOfItsWeb) {
  HandMadeGraph profile(TProfile);
  constexpr auto Pair = QORAutoMidSurfaceArc::Pair, Edge = QORAutoMidSurfaceArc::Edge;
  const QORMathPoint top(10, 15, 12), left(4, 15, 10), right(16, 15, 10), webLeft(9, 15, 5), webRight(11, 15, 5),
      end(10, 15, 0);
  profile.Join(top, left, Pair, 2), profile.Join(top, right, Pair, 2), profile.Join(webLeft, webRight, Pair, 2);
  profile.Join(left, webLeft, Edge), profile.Join(right, webRight, Edge);
  profile.Join(end, webLeft, Edge), profile.Join(end, webRight, Edge);
  auto* const parasite = profile.Join(top, end, Pair, 12);
  EXPECT_EQ(profile.RemoveParasites(QORAutoMidSurfaceGraph::ParasiteCrossedT), 1);
  EXPECT_FALSE(profile.graph.IsArcInGraph(parasite));
  EXPECT_EQ(profile.graph.GetNumberOfArcs(), 7);
}

// Two treads 4 thick, one 2 above the other, that lie over each other for 4. The upper one is two faces.
TEST(Parasites, JoinTheTreadsOfStairs) {
  HandMadeGraph stairs([](QORGeoFactory* iFactory) {
    return Shapes::Bar(iFactory,
                       {{0, 0, 2},
                        {48, 0, 2},
                        {48, 0, 0},
                        {100, 0, 0},
                        {100, 0, 4},
                        {52, 0, 4},
                        {52, 0, 6},
                        {20, 0, 6},
                        {0, 0, 6},
                        {0, 0, 2}},
                       {0, 60, 0});
  });
  using Arc = QORAutoMidSurfaceArc;
  const QORMathPoint upper(36, 30, 6), front(52, 30, 5), lower(76, 30, 4), belowUpper(24, 30, 2), back(48, 30, 1),
      belowLower(74, 30, 0);
  stairs.Meet(upper, front, Arc::Convex), stairs.Meet(front, lower, Arc::Concave);
  stairs.Meet(belowLower, back, Arc::Convex), stairs.Meet(back, belowUpper, Arc::Concave);
  stairs.Join(upper, belowUpper, Arc::Pair, 4), stairs.Join(lower, belowLower, Arc::Pair, 4);
  stairs.Join(front, back, Arc::Pair, 4);
  auto* const parasite = stairs.Join(upper, belowLower, Arc::Pair, 6);
  EXPECT_EQ(stairs.RemoveParasites(QORAutoMidSurfaceGraph::ParasiteCrossedStairs), 1);
  EXPECT_FALSE(stairs.graph.IsArcInGraph(parasite));
  EXPECT_EQ(stairs.graph.GetNumberOfArcs(), 7);

  QORListPtrQORAutoMidSurfaceParasitePattern found;
  stairs.graph.GetResults(QORAutoMidSurfaceGraph::ParasiteCrossedStairs, found);
  EXPECT_NEAR(found[1]->ComputeAbsoluteWeight(), (32 + 48 + 48 + 52) * 60 + 4 * 60, 1e-6);  // treads, and their edges
  QORVUXOutput output("", 3);
  found[1]->DumpObj(output, 0, 0);
  EXPECT_EQ(CountWords(output.Get(), "  _parasitePatternType : ParasiteCrossedStairs\n"), 1) << output.Get();
  EXPECT_EQ(found[1]->GetDebugBody()->GetFaces().Size(), 6);
}
