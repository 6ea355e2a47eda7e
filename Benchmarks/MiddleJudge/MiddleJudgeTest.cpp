// Solids and mid-surfaces made by hand, sound and faulty ones: a judge that takes a faulty one makes all figures
// worthless.
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <gp_Circ.hxx>
#include <gp_Pln.hxx>
#include <vector>

#include "MiddleJudge.h"
#include "gtest/gtest.h"

namespace {

TopoDS_Shape Box(const gp_Pnt& iLow, const gp_Pnt& iHigh) { return BRepPrimAPI_MakeBox(iLow, iHigh).Shape(); }

TopoDS_Shape Level(double iFromX, double iToX, double iToY, double iZ) {
  return BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(0, 0, iZ), gp::DZ()), iFromX, iToX, 0, iToY).Shape();
}

TopoDS_Shape Upright(double iX, double iFromY, double iToY, double iFromZ, double iToZ) {
  const gp_Pln plane(gp_Ax3(gp_Pnt(iX, 0, 0), gp::DX(), gp::DY()));
  return BRepBuilderAPI_MakeFace(plane, iFromY, iToY, iFromZ, iToZ).Shape();
}

TopoDS_Shape Joined(const TopoDS_Shape& iOne, const TopoDS_Shape& iOther) {
  BRepAlgoAPI_Fuse joined(iOne, iOther);
  joined.SimplifyResult();
  return joined.Shape();
}

TopoDS_Shape Loose(const std::vector<TopoDS_Shape>& iShapes) {
  TopoDS_Compound all;
  BRep_Builder().MakeCompound(all);
  for (const TopoDS_Shape& shape : iShapes) BRep_Builder().Add(all, shape);
  return all;
}

bool IsRight(const TopoDS_Shape& iSolid, const TopoDS_Shape& iMiddle) {
  return judge::Judge(judge::Walls(iSolid), iMiddle).IsRight();
}

}  // namespace

TEST(MiddleJudge, WantsRibJoinedToPlate) {
  const TopoDS_Shape solid = Joined(Box({0, 0, 0}, {40, 20, 2}), Box({19, 0, 0}, {21, 20, 15}));
  const TopoDS_Shape plate = Level(0, 40, 20, 1), rib = Upright(20, 0, 20, 1, 15);
  EXPECT_TRUE(IsRight(solid, Joined(plate, rib)));
  EXPECT_FALSE(IsRight(solid, Loose({plate, rib})));  // touches, without an edge in common
  EXPECT_FALSE(IsRight(solid, Loose({plate, Upright(20, 0, 20, 1.6, 15)})));
}

// Plates 1 and 3 thick side by side, with a fillet on the step: the matter there is no lump that would join them.
TEST(MiddleJudge, WantsRoundedStepJoined) {
  const TopoDS_Shape sharp = Joined(Box({0, 0, 0}, {20, 20, 1}), Box({20, 0, 0}, {40, 20, 3}));
  BRepFilletAPI_MakeFillet fillet(sharp);
  for (TopExp_Explorer edge(sharp, TopAbs_EDGE); edge.More(); edge.Next()) {
    const gp_Pnt first = BRep_Tool::Pnt(TopExp::FirstVertex(TopoDS::Edge(edge.Current()))),
                 last = BRep_Tool::Pnt(TopExp::LastVertex(TopoDS::Edge(edge.Current())));
    if (first.Distance(gp_Pnt(20, first.Y(), 1)) + last.Distance(gp_Pnt(20, last.Y(), 1)) < 1e-6 &&
        fillet.Contour(TopoDS::Edge(edge.Current())) == 0)
      fillet.Add(0.5, TopoDS::Edge(edge.Current()));
  }
  ASSERT_EQ(fillet.NbContours(), 1);
  const TopoDS_Shape low = Level(0, 20, 20, 0.5), high = Level(20, 40, 20, 1.5);
  EXPECT_FALSE(IsRight(fillet.Shape(), Loose({low, high})));
  EXPECT_TRUE(IsRight(fillet.Shape(), Joined(Joined(low, Upright(20, 0, 20, 0.5, 1.5)), high)));
}

// Two plates 2 thick, whose middles are 50 long and meet where the sine between them is 7/25. The back of one sees that
// of the other through both, up to 14 from their common edge: that is no wall of its own, but their middles have to
// meet.
TEST(MiddleJudge, WantsPlatesToMeetAtASharpSlant) {
  BRepBuilderAPI_MakePolygon outline;
  for (const gp_Pnt& corner : {gp_Pnt(-7, 0, -1), gp_Pnt(50, 0, -1), gp_Pnt(50, 0, 1), gp_Pnt(7, 0, 1),
                               gp_Pnt(48.28, 0, 13.04), gp_Pnt(47.72, 0, 14.96)})
    outline.Add(corner);
  outline.Close();
  const TopoDS_Shape solid =
      BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(0, 40, 0)).Shape();
  const auto sheet = [](const gp_Pnt& from, const gp_Pnt& to) {
    return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeEdge(from, to).Edge(), gp_Vec(0, 40, 0)).Shape();
  };
  const gp_Pnt corner(0, 0, 0), level(50, 0, 0), slanted(48, 0, 14);
  EXPECT_TRUE(IsRight(solid, Joined(sheet(corner, level), sheet(corner, slanted))));
  EXPECT_FALSE(IsRight(solid, sheet(corner, level)));
  // Each ends where they part: without a joint, and with a step.
  const gp_Pnt onLevel(7, 0, 0), onSlanted(6.72, 0, 1.96);
  const TopoDS_Shape one = sheet(onLevel, level), other = sheet(onSlanted, slanted);
  EXPECT_FALSE(IsRight(solid, Loose({one, other})));
  EXPECT_FALSE(IsRight(solid, Joined(Joined(one, sheet(onLevel, onSlanted)), other)));
}

// A cube with two sheets on it: each may end in the cube, but one sheet through it is for the most part no wall's.
TEST(MiddleJudge, WantsNoSheetThroughCube) {
  const TopoDS_Shape solid =
      Joined(Joined(Box({0, 0, 0}, {60, 60, 60}), Box({-8, 0, 14}, {0, 60, 16})), Box({60, 0, 14}, {68, 60, 16}));
  EXPECT_TRUE(IsRight(solid, Loose({Level(-8, 0, 60, 15), Level(60, 68, 60, 15)})));
  EXPECT_FALSE(IsRight(solid, Level(-8, 68, 60, 15)));
}

// Each of the 64 fins is small, 3.5 high and 1 thick; together they are a sixth of the walls.
TEST(MiddleJudge, WantsShortFins) {
  std::vector<TopoDS_Shape> fins;
  for (int i = 0; i < 64; i++) {
    const double x = 5 + 12 * (i % 8), y = 5 + 12 * (i / 8);
    fins.push_back(Box({x, y, 4}, {x + 1, y + 8, 7.5}));
  }
  EXPECT_FALSE(IsRight(Joined(Box({0, 0, 0}, {100, 100, 4}), Loose(fins)), Level(0, 100, 100, 2)));
}

// In a block nearly twice as wide as thick a place or two look like a wall. The leg below another one is small, but a
// whole wall.
TEST(MiddleJudge, AsksForNoMiddleOfSpotsInABlock) {
  const TopoDS_Shape block = Box({0, 0, 0}, {100, 60, 34});
  EXPECT_TRUE(judge::Walls(block).AreSpots());
  EXPECT_FALSE(judge::Walls(Joined(block, Box({10, 10, -20}, {11, 16, 0}))).AreSpots());
  EXPECT_FALSE(judge::Walls(Box({0, 0, 0}, {100, 60, 25})).AreSpots());
}

// Less than half of its skin is as far from the rims as a wall needs it, wherever the judge looks. Who wants a shell of
// it gets one, but no wrong one.
TEST(MiddleJudge, TakesABarWithAMiddleOrWithout) {
  const TopoDS_Shape legs =
      Loose({Box({2, 2, -8}, {2.5, 2.3, 0}), Box({4, 2, -8}, {4.5, 2.3, 0}), Box({6, 2, -8}, {6.5, 2.3, 0})});
  EXPECT_TRUE(judge::Walls(Joined(Box({0, 0, 0}, {10, 10, 8}), legs)).AreSpots());
  const TopoDS_Shape bar = Box({0, 0, 0}, {100, 16.5, 10});
  EXPECT_TRUE(judge::Walls(bar).AreSpots());
  EXPECT_TRUE(IsRight(bar, Level(0, 100, 16.5, 5)));
  EXPECT_FALSE(IsRight(bar, Level(0, 100, 16.5, 6)));
}

// The matter thins out towards the rim, from one side only. That does not lift the middle of a plate 5 thick, and one
// that is 0.5 too high is off all the same.
TEST(MiddleJudge, WantsFlatMiddleUpToARimRoundedOnOneSide) {
  const TopoDS_Shape sharp = Box({0, 0, 0}, {35, 35, 5});
  BRepFilletAPI_MakeFillet fillet(sharp);
  for (TopExp_Explorer edge(sharp, TopAbs_EDGE); edge.More(); edge.Next())
    if (BRep_Tool::Pnt(TopExp::FirstVertex(TopoDS::Edge(edge.Current()))).Z() > 4 &&
        BRep_Tool::Pnt(TopExp::LastVertex(TopoDS::Edge(edge.Current()))).Z() > 4 &&
        fillet.Contour(TopoDS::Edge(edge.Current())) == 0)
      fillet.Add(2, TopoDS::Edge(edge.Current()));
  EXPECT_TRUE(IsRight(fillet.Shape(), Level(0, 35, 35, 2.5)));
  EXPECT_FALSE(IsRight(fillet.Shape(), Level(0, 35, 35, 3)));
}

// Straight across from some places of the middle lie the edges of the inner corners.
TEST(MiddleJudge, KnowsTheMatterBeforeInnerCorners) {
  const auto corner = [](double radius, int i) {
    return gp_Pnt(radius * std::sin(i * 2 * M_PI / 3), radius * std::cos(i * 2 * M_PI / 3), 0);
  };
  const auto ring = [&](double radius) {
    return BRepBuilderAPI_MakePolygon(corner(radius, 0), corner(radius, 1), corner(radius, 2), true).Wire();
  };
  BRepBuilderAPI_MakeFace floor(ring(20));
  floor.Add(TopoDS::Wire(ring(10).Reversed()));
  const gp_Vec up(0, 0, 10);
  EXPECT_TRUE(IsRight(BRepPrimAPI_MakePrism(floor.Face(), up).Shape(), BRepPrimAPI_MakePrism(ring(15), up).Shape()));
}

// A plate 2 thick that ends in slopes of 1:3. Each faces one side of it, and yet the middle goes straight on.
TEST(MiddleJudge, WantsFlatMiddleUpToASlantedRim) {
  BRepBuilderAPI_MakePolygon outline;
  for (const gp_Pnt& corner : {gp_Pnt(0, 0, 0), gp_Pnt(40, 0, 0), gp_Pnt(46, 0, 2), gp_Pnt(6, 0, 2)})
    outline.Add(corner);
  outline.Close();
  const TopoDS_Shape solid =
      BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(0, 30, 0)).Shape();
  const auto level = [](double from, double to) {
    return BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(0, 0, 1), gp::DZ()), from, to, 0, 30).Shape();
  };
  EXPECT_TRUE(IsRight(solid, level(3, 43)));
  EXPECT_FALSE(IsRight(solid, level(9, 43)));
}

// Below the corner of a hexagonal bore the matter is 8 thick, and 10 aside nearly twice as much: as below a round bore.
// A plate 10 thick with one rim cut off is plain up to there.
TEST(MiddleJudge, AsksForNoMiddleOfWedges) {
  const auto bar = [](const std::vector<gp_Pnt>& corners) {
    BRepBuilderAPI_MakePolygon outline;
    for (const gp_Pnt& corner : corners) outline.Add(corner);
    outline.Close();
    return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(0, 60, 0)).Shape();
  };
  std::vector<gp_Pnt> hexagon;
  for (int i = 0; i < 6; i++)
    hexagon.emplace_back(50 + 10 * std::sin(i * M_PI / 3), 0, 18 + 10 * std::cos(i * M_PI / 3));
  EXPECT_TRUE(judge::Walls(BRepAlgoAPI_Cut(Box({0, 0, 0}, {100, 60, 70}), bar(hexagon)).Shape()).AreSpots());
  const TopoDS_Shape plate = bar({{0, 0, 0}, {60, 0, 0}, {60, 0, 10}, {8.66, 0, 10}, {0, 0, 5}});
  EXPECT_TRUE(IsRight(plate, Level(0, 60, 60, 5)));
  EXPECT_FALSE(IsRight(plate, Level(0, 60, 60, 6)));
}

// A board 4 thick runs into a tube as wide, with walls of 1.6. Where its rim touches the tube, it comes out of no side.
TEST(MiddleJudge, KnowsTheRimOfABoardBesideATube) {
  const auto round = [](double radius) { return BRepPrimAPI_MakeCylinder(radius, 12).Shape(); };
  const TopoDS_Shape solid = BRepAlgoAPI_Cut(Joined(Box({0, -6, 0}, {20, 6, 4}), round(6)), round(4.4)).Shape();
  const gp_Circ circle(gp_Ax2(gp_Pnt(0, 0, 0), gp::DZ()), 5.2);
  const TopoDS_Shape tube = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeEdge(circle).Edge(), gp_Vec(0, 0, 12)).Shape();
  const TopoDS_Shape level = BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(0, 0, 2), gp::DZ()), 0, 20, -6, 6).Shape();
  EXPECT_TRUE(IsRight(solid, Joined(tube, BRepAlgoAPI_Cut(level, round(5.2)).Shape())));
}
