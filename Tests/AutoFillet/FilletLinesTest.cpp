#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <set>
#include <utility>
#include <vector>

#include "AutoBase/AtomicOperation.h"
#include "AutoBase/Context.h"
#include "AutoBase/LinearZone.h"
#include "AutoBase/Operation.h"
#include "AutoBase/PolyLine.h"
#include "AutoBase/PolyPoint.h"
#include "Base/Configuration.h"
#include "Operators/Assemble.h"
#include "Operators/Fillet.h"
#include "Persistence/PersistentBody.h"
#include "QORAutoConstantFilletTool.h"
#include "QORAutoFilletBoxSizeTool.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"
#include "Topology/Objects.h"

namespace {

struct Operation : QORAutoBaseOperation {
  using QORAutoBaseOperation::QORAutoBaseOperation;
  bool IsSupportExcludedFromSewing(QORAutoBasePolyLineSupport*) override { return false; }
  void CheckPolyLinesCreated(bool, int) override {}
};

/// The engine as far as to the lines of some edges' fillets.
struct Engine {
  QORGeoFactory factory;
  QORSoftwareConfiguration configuration;
  QORAutoBaseThreadContext thread{&factory};
  QORPersistentCellFactory names{&configuration};
  QORAutoBaseOracle oracle{&configuration, *factory.GetTolerance(), &thread, &names};
  QORAutoConstantFilletTool tool{&oracle};
  Operation operation{&oracle};

  void DrawLines(QORBody* iPart, const QORListPtrQOREdge& iEdges, double iRadius) {
    tool.SetRadii(iRadius, iRadius);
    std::vector<std::pair<QOREdge*, double>> edges;
    for (QOREdge* edge : iEdges) edges.emplace_back(edge, iRadius);
    DrawLines(iPart, edges);
  }
  void DrawLines(QORBody* iPart, const std::vector<std::pair<QOREdge*, double>>& iEdges) {
    QORListValQORAutoFilletRadiusData radii;
    for (const auto& [edge, radius] : iEdges) radii.Append(QORAutoFilletRadiusData(edge, radius));
    tool.SetRadData(radii);
    operation.SetTool(&tool);
    QORListPtrQORAutoBaseAtomicOperation shells;
    operation.SetInputBody(names.CreatePersistentBodyHelper(&thread, iPart, 1, true, true, true), shells);
    operation.AddAtomicOperations(shells);
    operation.RunAtomicOperations();
  }
  /// Of what lies along the lines: how many fillets, and how many corners between them.
  std::pair<int, int> CountZones() {
    operation.GenerateBuildableObjects();
    int fillets = 0, corners = 0;
    for (QORAutoBaseZone* zone : operation.GetZones())
      (dynamic_cast<QORAutoBaseLinearZone*>(zone) ? fillets : corners)++;
    return {fillets, corners};
  }
};

}  // namespace

// Steps that look around in a part grow with it: a thin plate counts by its area.
TEST(FilletLines, StepsFollowTheSizeOfThePart) {
  QORGeoFactory factory;
  const QORAutoFilletBoxSizeTool sizes(*factory.GetTolerance());
  EXPECT_NEAR(sizes.GetBodySize(Shapes::Box(&factory, 200, 200, 200)), std::cbrt(4), 1e-4);
  EXPECT_NEAR(sizes.GetBodySize(Shapes::Box(&factory, 2000, 1, 2000)), std::sqrt(2), 1e-4);
}

// What a ball leaves on the skins of a part is enough to tell its fillets and their corners: one for each edge, and one
// for each vertex.
TEST(FilletLines, TellFilletsAndCorners) {
  struct Case {
    const char* name;
    std::function<QORBody*(QORGeoFactory*)> make;
    int edges, vertices;
  };
  const Case cases[] = {
      {"box", [](QORGeoFactory* f) { return Shapes::Box(f, 10, 20, 30); }, 12, 8},
      {"angle",
       [](QORGeoFactory* f) {
         return Shapes::Bar(f, {{0, 0, 0}, {40, 0, 0}, {40, 0, 5}, {5, 0, 5}, {5, 0, 30}, {0, 0, 30}}, {0, 20, 0});
       },
       18, 12},
      {"plate with three ribs", [](QORGeoFactory* f) { return Shapes::RibbedPlate(f, 3); }, 48, 32},
  };
  for (const Case& one : cases) {
    SCOPED_TRACE(one.name);
    Engine engine;
    QORBody* const part = one.make(&engine.factory);
    engine.DrawLines(part, part->GetEdges(), 0.9);
    EXPECT_EQ(engine.CountZones(), std::pair(one.edges, one.vertices));
  }
}

// A box whose vertical edges are round but for one: its wall is a single skin that meets itself there. The edge
// consists of two that run against each other; their fillets are one.
TEST(FilletLines, GoOnWhereASkinMeetsItself) {
  Engine engine;
  const std::vector<QORMathPoint> square{{0, 0, 10}, {20, 0, 10}, {20, 20, 10}, {0, 20, 10}};
  const std::unique_ptr<QORTopOperator> join(QORPGMCreateDynBoolean(&engine.factory, QORTopData(), 1,
                                                                    Shapes::Bar(&engine.factory, square, {0, 0, 10}),
                                                                    Shapes::Bar(&engine.factory, square, {0, 0, -10})));
  join->Run();
  QORBody* const box = join->GetResult();
  QORListPtrQOREdge round;
  for (QOREdge* edge : box->GetEdges()) {
    const QORMathPoint middle = Measures::Middle(edge);
    if (std::abs(middle.GetZ() - 10) > 9 || std::abs(std::abs(middle.GetX() - 10) - 10) > 1e-6 ||
        std::abs(std::abs(middle.GetY() - 10) - 10) > 1e-6)
      continue;
    if (middle.GetX() + middle.GetY() > 1) round.Append(edge);
  }
  QORDynFilletRadius radius(3);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(round, radii, 1, {});
  const std::unique_ptr<QORDynAdvancedFillet> fillet(QORCreateDynAdvancedFillet(&engine.factory, QORTopData(), box));
  fillet->Append(&ribbon);
  fillet->Run();
  QORBody* const part = fillet->GetResult();
  QORListPtrQOREdge left;
  for (QOREdge* edge : part->GetEdges())
    if (const QORMathPoint middle = Measures::Middle(edge); middle.GetX() + middle.GetY() < 1e-6) left.Append(edge);
  engine.DrawLines(part, left, 1);
  EXPECT_EQ(engine.CountZones(), std::pair(1, 0));
}

// The top of a plate with a neck 1.5 wide: fillets of 1 leave nothing of the neck, and a piece on either side of it. A
// ball inside the matter touches both corners of the neck with its centre sqrt(1 - 0.75²) before them.
TEST(FilletLines, RunRoundWhatCrowdedFilletsLeave) {
  const std::vector<QORMathPoint> outline{{0, 0, 0},     {10, 0, 0},    {10, 4.25, 0}, {20, 4.25, 0},
                                          {20, 0, 0},    {30, 0, 0},    {30, 10, 0},   {20, 10, 0},
                                          {20, 5.75, 0}, {10, 5.75, 0}, {10, 10, 0},   {0, 10, 0}};
  Engine engine;
  QORBody* const plate = Shapes::Bar(&engine.factory, outline, {0, 0, 5});
  QORListPtrQOREdge top;
  for (QOREdge* edge : plate->GetEdges())
    if (Measures::Middle(edge).GetZ() > 4.9) top.Append(edge);
  engine.tool.SetProbesSkins();
  engine.DrawLines(plate, top, 1);
  int pieces = 0;
  double nearest = 0;  // to the neck, from the left
  for (int i = 1; i <= engine.operation.GetAtomicOperation(1)->GetNumberOfPolyLines(); i++) {
    const QORAutoBasePolyLine& line = *engine.operation.GetAtomicOperation(1)->GetPolyLine(i);
    if (line.GetPolyPoint(1)->GetMathPoint().GetZ() < 4.999) continue;
    pieces++;
    EXPECT_TRUE(line.IsClosed());
    for (int k = 1; k <= line.GetNumberOfPoints(); k++) {
      const double x = line.GetPolyPoint(k)->GetMathPoint().GetX();
      EXPECT_GT(std::abs(x - 15), 5);
      if (x < 15) nearest = std::max(nearest, x);
    }
  }
  EXPECT_EQ(pieces, 2);
  EXPECT_NEAR(nearest, 10 - std::sqrt(1 - 0.75 * 0.75), 0.05);
  Engine whole;  // the neck has one fillet on top and one below
  whole.tool.SetProbesSkins();
  QORBody* const other = Shapes::Bar(&whole.factory, outline, {0, 0, 5});
  whole.DrawLines(other, other->GetEdges(), 1);
  EXPECT_EQ(whole.CountZones(), std::pair(34, 20));
}

// One ball has no room on a low step: the fillets of its ridge and its notch lie against each other. A surface that is
// to lead from one to the other leaves the side of the larger ball farther behind.
TEST(FilletLines, TellHowASurfaceLeavesAStep) {
  const double convex = 2.5, concave = 1.5;
  Engine engine;
  QORBody* const step = Shapes::Bar(
      &engine.factory, {{0, 0, 0}, {40, 0, 0}, {40, 0, 10}, {20, 0, 10}, {20, 0, 11}, {0, 0, 11}}, {0, 30, 0});
  engine.tool.SetProbesSkins();
  engine.DrawLines(step, {{Shapes::EdgeAt(step, {20, 15, 11}), convex}, {Shapes::EdgeAt(step, {20, 15, 10}), concave}});
  engine.operation.GenerateBuildableObjects();
  std::set<double> found;
  for (QORAutoBaseZone* zone : engine.operation.GetZones())
    if (QORAutoBaseLinearZone* const linear = zone->GetAsLinearZone())
      for (const int side : {-1, 1}) found.insert(linear->GetSetbackFactor(side));
  ASSERT_EQ(found.size(), 2u);
  const auto factor = [](double own, double other) { return 2 * M_SQRT2 / (std::pow(other / own, 0.75) + 1); };
  EXPECT_NEAR(*found.begin(), factor(concave, convex), 1e-9);
  EXPECT_NEAR(*found.rbegin(), factor(convex, concave), 1e-9);
}
