#include "AutoMidSurface/Graph.h"

#include <gtest/gtest.h>

#include "AutoMidSurface/Operation.h"
#include "QORAutoMidSurfaceOpe.h"
#include "Support/OneRun.h"
#include "ThinSolids.h"

using ThinSolids::Combine;

namespace {

QORBody* PlateWithWall(QORGeoFactory* iFactory) {
  return Combine(iFactory, 1, Shapes::Box(iFactory, 100, 60, 2), Shapes::Box(iFactory, 2, 60, 31, {30, 0, 1}));
}
QORBody* PlateWithRib(QORGeoFactory* iFactory) {
  return Combine(iFactory, 1, Shapes::Box(iFactory, 100, 60, 2), Shapes::Box(iFactory, 40, 2, 21, {30, 29, 1}));
}
QORBody* Cross(QORGeoFactory* iFactory) {
  return Combine(iFactory, 1, Shapes::Box(iFactory, 42, 30, 2, {0, 0, 20}),
                 Shapes::Box(iFactory, 2, 30, 42, {20, 0, 0}));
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
}
INSTANTIATE_TEST_SUITE_P(AutoMidSurface, GraphOf, testing::ValuesIn(graphCases),
                         [](const auto& iCase) { return iCase.param.name; });
