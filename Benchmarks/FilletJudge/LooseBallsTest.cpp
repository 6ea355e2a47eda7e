#include "LooseBalls.h"

#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeWedge.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>

#include "Geometry/Factory.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"
#include "Topology/OcctBridge.h"
#include "gtest/gtest.h"

namespace {

constexpr double kRadius = 2;

QOREdge* EdgeAt(QORBody* iBody, const QORMathPoint& iMiddle) {
  for (QOREdge* edge : iBody->GetEdges())
    if (Measures::Middle(edge).DistanceTo(iMiddle) < 1e-3) return edge;
  throw std::runtime_error("no edge there");
}

bool AreLoose(QORBody* iBody, const QORMathPoint& iMiddle) {
  return LooseBalls(iBody, kRadius).AreAllAlong(EdgeAt(iBody, iMiddle));
}

/// A bar 40 long whose top is 10 high, and from x = 20 on higher by a step; its wall leans by so much.
QORBody* Step(QORGeoFactory* iFactory, double iHeight, double iLean = 0) {
  return Shapes::Bar(
      iFactory, {{0, 0, 0}, {40, 0, 0}, {40, 0, 10 + iHeight}, {20 + iLean, 0, 10 + iHeight}, {20, 0, 10}, {0, 0, 10}},
      {0, 30, 0});
}

}  // namespace

// The ball reaches 2 up an upright wall, and 2 tan(22.5°) = 0.83 up one that leans by 45°, which is 0.59 in height.
TEST(LooseBalls, HangBesideStepsLowerThanTheirReach) {
  QORGeoFactory factory;
  const struct {
    double height, lean;
    bool hangs;
  } cases[] = {{1.9, 0, true}, {2.1, 0, false}, {0.4, 0, true}, {0.5, 0.5, true}, {0.62, 0.62, false}};
  for (const auto& [height, lean, hangs] : cases) {
    QORBody* const step = Step(&factory, height, lean);
    EXPECT_EQ(AreLoose(step, {20, 15, 10}), hangs) << "notch below " << height;
    EXPECT_EQ(AreLoose(step, {20 + lean, 15, 10 + height}), hangs) << "ridge above " << height;
  }
}

// A wall of 1 that a round of 3 continues up to the top: the ball rolls up to the round and touches it.
TEST(LooseBalls, TouchWhatContinuesAFaceSmoothly) {
  BRepAlgoAPI_Fuse step(BRepPrimAPI_MakeBox(gp_Pnt(0, 0, 0), gp_Pnt(40, 30, 10)).Shape(),
                        BRepPrimAPI_MakeBox(gp_Pnt(20, 0, 0), gp_Pnt(40, 30, 14)).Shape());
  step.SimplifyResult();
  QORGeoFactory factory;
  QORBody* const sharp = QOROcctBridge::CreateBody(&factory, step.Shape());
  BRepFilletAPI_MakeFillet round(step.Shape());
  round.Add(3, TopoDS::Edge(QOROcctBridge::ToOcct(EdgeAt(sharp, {20, 15, 14}))));
  QORBody* const rounded = QOROcctBridge::CreateBody(&factory, round.Shape());
  EXPECT_FALSE(AreLoose(rounded, {20, 15, 10}));
}

// Pins 10 thick. Across a round wall the ball reaches as high as across a flat one.
TEST(LooseBalls, HangAtLowPins) {
  QORGeoFactory factory;
  for (const double height : {1., 3.}) {
    QORBody* const pin = Shapes::Turned(
        &factory, {{0, 0, 0}, {20, 0, 0}, {20, 0, 10}, {5, 0, 10}, {5, 0, 10 + height}, {0, 0, 10 + height}});
    const LooseBalls balls(pin, kRadius);
    int rims = 0;
    for (QOREdge* edge : pin->GetEdges()) {
      QORMathPoint end;
      edge->GetStartVertex()->GetMathPoint(end);
      if (std::abs(std::hypot(end[0], end[1]) - 5) > 1e-3 || edge->GetLength() < 10) continue;
      rims++;
      EXPECT_EQ(balls.AreAllAlong(edge), height < kRadius) << end[2];
    }
    EXPECT_EQ(rims, 4);  // each in two halves
  }
}

// The step falls from 8 to nothing along its edge: on three quarters of the way the ball touches its wall.
TEST(LooseBalls, CountOnlyAllAlongAnEdge) {
  QORGeoFactory factory;
  const TopoDS_Shape block = BRepPrimAPI_MakeBox(gp_Pnt(0, 0, 0), gp_Pnt(40, 30, 10)).Shape();
  const TopoDS_Shape wedge = BRepPrimAPI_MakeWedge(gp_Ax2(gp_Pnt(20, 0, 10), gp::DX(), gp::DY()), 30, 8, 20, 0).Shape();
  BRepAlgoAPI_Fuse step(block, wedge);
  EXPECT_FALSE(AreLoose(QOROcctBridge::CreateBody(&factory, step.Shape()), {20, 15, 10}));
}

// Over a groove 3 wide and 1 deep the ball lies on both rims, above the ground.
TEST(LooseBalls, LeanOnRims) {
  QORGeoFactory factory;
  QORBody* const groove = Shapes::Bar(
      &factory, {{0, 0, 0}, {40, 0, 0}, {40, 0, 11}, {23, 0, 11}, {23, 0, 10}, {20, 0, 10}, {20, 0, 11}, {0, 0, 11}},
      {0, 30, 0});
  EXPECT_TRUE(AreLoose(groove, {20, 15, 10}));
}

// It passes a chamfer of 0.5, and lies against the two faces beyond.
TEST(LooseBalls, PassNarrowChamfers) {
  QORGeoFactory factory;
  QORBody* const bar =
      Shapes::Bar(&factory, {{0, 0, 0}, {40, 0, 0}, {40, 0, 10}, {0.5, 0, 10}, {0, 0, 9.5}}, {0, 30, 0});
  EXPECT_FALSE(AreLoose(bar, {0.5, 15, 10}));
  EXPECT_FALSE(AreLoose(bar, {0, 15, 9.5}));
}
