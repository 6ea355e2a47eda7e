// From a solid to its skeleton, driven by the least fillet that the engine can run.
#include <gtest/gtest.h>

#include "Maths/Boxes.h"
#include "MinimalFillet.h"
#include "Support/Parts.h"
#include "Topology/BodyBuilding.h"

using MinimalFillet::Findings;

namespace {

/// Empty when all went well, else the error that was raised or attached to the oracle.
std::string Analyse(Engine& ioEngine, QORBody* iBody, double iRadius, Findings& oFindings, bool iSmoothSkins = true) {
  MinimalFillet::Tool tool(&ioEngine.oracle, iRadius);
  tool.smoothSkins = iSmoothSkins;
  const auto error = QORTry([&] {
    MinimalFillet::Operation operation(&ioEngine.oracle, tool);
    operation.Analyse(ioEngine.Named(iBody));
  });
  oFindings = tool.findings;
  if (error) return "an error was raised";
  const QORError* const attached = ioEngine.oracle.GetAttachedError();
  return attached ? attached->GetKey() : "";
}

QORBody* Angle(QORGeoFactory* iFactory) {
  return Shapes::Bar(iFactory, {{0, 0, 0}, {40, 0, 0}, {40, 0, 4}, {4, 0, 4}, {4, 0, 20}, {0, 0, 20}, {0, 0, 0}},
                     {0, 20, 0});
}

}  // namespace

TEST(Skeleton, EachSharpEdgeIsABoneAndEachCornerAJoint) {
  struct {
    const char* name;
    QORBody* body;
    double radius;
    int frontiers, closed, convex, concave;
    std::vector<int> bonesAtJoints;
  } cases[] = {
      // A frontier runs round each face, beside its edges.
      {"box", nullptr, 1, 6, 6, 12, 0, std::vector<int>(8, 3)},
      {"cylinder", nullptr, 1, 4, 4, 2, 0, {}},
      // The strip along the concave edge runs out at both ends, and so do those of the convex edges beside it.
      {"angle", nullptr, 1, 10, 6, 17, 1, std::vector<int>(10, 3)},
  };
  for (auto& one : cases) {
    SCOPED_TRACE(one.name);
    Engine engine;
    const std::string name = one.name;
    one.body = name == "box"        ? Shapes::Box(&engine.factory, 10, 20, 30)
               : name == "cylinder" ? Shapes::Cylinder(&engine.factory, 10, 20)
                                    : Angle(&engine.factory);
    Findings found;
    EXPECT_EQ(Analyse(engine, one.body, one.radius, found), "");
    EXPECT_EQ(found.frontiers, one.frontiers);
    EXPECT_EQ(found.closedFrontiers, one.closed);
    EXPECT_EQ(found.convexCouples, one.convex);
    EXPECT_EQ(found.concaveCouples, one.concave);
    EXPECT_EQ(found.bones, one.convex + one.concave);
    EXPECT_EQ(found.bonesAtJoints, one.bonesAtJoints);
  }
}

TEST(Skeleton, TellsWhatCannotBeFilleted) {
  Engine engine[3];
  Findings found;
  EXPECT_EQ(Analyse(engine[0], Shapes::Sphere(&engine[0].factory, 10), 1, found),
            "TopOpInAutoFilletNoFilletToBeDone_ERR_8053");
  EXPECT_EQ(Analyse(engine[1], Shapes::BoxesOnOneEdge(&engine[1].factory), 1, found),
            "TopOpInAutoFilletNonManifold_ERR_8061");
  EXPECT_EQ(Analyse(engine[2], Shapes::BentSheet(&engine[2].factory), .5, found, false),
            "TopOpInAutoFilletLivingDeadEdge_6129")
      << "faces that go on smoothly, taken for supports of their own";
}

TEST(Skeleton, RealParts) {
  if (Parts::List().empty()) GTEST_SKIP() << "no parts here";
  for (const std::string& part : Parts::List()) {
    SCOPED_TRACE(part);
    Engine engine;
    QORBody* const solid = Parts::Read(&engine.factory, part);
    ASSERT_TRUE(solid);
    QORMathBox box;
    solid->GetBox(box);
    Findings found;
    EXPECT_EQ(Analyse(engine, solid, box.GetDiagonal() / 500, found), "");
    EXPECT_GT(found.bones, 0);
    EXPECT_EQ(found.bones, found.convexCouples + found.concaveCouples);
  }
}
