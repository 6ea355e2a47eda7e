#include "Operators/Walls.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <map>

#include "Meshes/SkinMesh.h"
#include "Operators/Assemble.h"
#include "Operators/Simplify.h"
#include "Support/Combined.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"

namespace {

std::vector<QORWallPair> WallsOf(QORBody* solid) {
  std::vector<QORWallPair> walls;
  const auto all = QORWalls::Of(solid);
  for (const QORWallPair& pair : all->GetPairs())
    if (pair.isWall) walls.push_back(pair);
  return walls;
}

}  // namespace

TEST(Walls, OfAPlateAreItsLargeFaces) {
  QORGeoFactory factory;
  QORBody* const plate = Shapes::Box(&factory, 100, 60, 2);
  const std::vector<QORWallPair> walls = WallsOf(plate);
  ASSERT_EQ(walls.size(), 1u);  // its rims face each other as well
  for (QORFace* face : walls[0].faces) EXPECT_NEAR(Measures::Area(face), 6000, 1e-6);
  for (const double thickness : {walls[0].least, walls[0].most, walls[0].mean}) EXPECT_NEAR(thickness, 2, 1e-9);
  for (const double seen : walls[0].seen) EXPECT_NEAR(seen, 1, 1e-6);
  EXPECT_NEAR(walls[0].area, 6000, 1e-3);
  EXPECT_EQ(walls[0].kind, QORWallPair::Even);
  EXPECT_NEAR(QORWalls::Of(plate)->GetExplained(), 1, 1e-6);
}

TEST(Walls, OfATubeAreMeasuredFromSurfaceToSurface) {
  QORGeoFactory factory;
  double area = 0;
  for (const QORWallPair& wall : WallsOf(Shapes::Tube(&factory, 20, 16, 50))) {
    EXPECT_NEAR(wall.mean, 4, 1e-9);  // not by triangles, which are off by their sag
    area += wall.area;
  }
  EXPECT_NEAR(area, 2 * std::acos(-1.) * 18 * 50, 5);
}

TEST(Walls, ThatLeanHaveAPlaneBetween) {
  QORGeoFactory factory;
  const std::vector<QORWallPair> walls = WallsOf(
      Shapes::Bar(&factory, {{0, 0, 0}, {100, 0, 0}, {100, 0, 4}, {0, 0, 2}}, {0, 60, 0}));  // from 2 to 4 thick
  ASSERT_EQ(walls.size(), 1u);
  EXPECT_EQ(walls[0].kind, QORWallPair::Tapered);
  EXPECT_GT(walls[0].most, 1.5 * walls[0].least);
  EXPECT_NEAR(walls[0].middle.SignedDistanceTo({0, 0, 1}), 0, 0.01);
  EXPECT_NEAR(walls[0].middle.SignedDistanceTo({100, 0, 2}), 0, 0.01);
}

// The upper side of this plate is folded like a roof, so that the matter is 1.9 to 2.4 thick. Each of its faces is too
// small to tell of a wall by its size, and none has one thickness.
TEST(Walls, MayTaperInSmallParts) {
  QORGeoFactory factory;
  QORBody* const plate = Shapes::Bar(
      &factory, {{0, 0, 0}, {12, 0, 0}, {12, 0, 1.9}, {9, 0, 2.4}, {6, 0, 1.9}, {3, 0, 2.4}, {0, 0, 1.9}}, {0, 8, 0});
  EXPECT_EQ(WallsOf(plate).size(), 4u);
}

// A web with 2 degrees of draft, 2.6 thick at its foot and 2.2 at its top, is no wider than a letter would be.
TEST(Walls, AreSmallWebsWithDraft) {
  QORGeoFactory factory;
  QORBody* const web = Shapes::Bar(&factory, {{20, 10, 1}, {22.6, 10, 1}, {22.4, 10, 8}, {20.2, 10, 8}}, {0, 7, 0});
  const std::unique_ptr<QORTopOperator> joined(
      QORPGMCreateDynBoolean(&factory, QORTopData(), 1, Shapes::Box(&factory, 40, 30, 2), web));
  joined->Run();
  EXPECT_EQ(WallsOf(joined->GetResult()).size(), 2u);
}

// A lens 40 x 20 x 10 has no flat side that tells how it is turned. Its triangles are as fine as it is large.
TEST(Walls, AreReadAsFinelyHoweverALensIsTurned) {
  QORGeoFactory factory;
  const std::unique_ptr<QORTopOperator> common(QORPGMCreateDynBoolean(&factory, QORTopData(), 2,
                                                                      Shapes::Cylinder(&factory, 25, 10, {-15, 0, 0}),
                                                                      Shapes::Cylinder(&factory, 25, 10, {15, 0, 0})));
  common->Run();
  QORBody* const lens = common->GetResult();
  QORBody* const turned = Shapes::Moved(&factory, lens, {}, {0, 0, 1}, std::asin(0.6));
  const double area = QORWalls::Of(lens)->GetArea(Shapes::FaceAt(lens, {5, 15, 5}));  // half a side: a cylinder has two
  EXPECT_NEAR(area, 25 * std::asin(0.8) * 10, 0.05);
  EXPECT_NEAR(QORWalls::Of(turned)->GetArea(Shapes::FaceAt(turned, {-5, 15, 5})), area, 1e-8 * area);
}

TEST(Walls, GoOnRoundABendAndNotOverARim) {
  QORGeoFactory factory;
  const auto walls = QORWalls::Of(Shapes::BentSheet(&factory));
  ASSERT_EQ(walls->GetSides().size(), 1u);
  EXPECT_EQ(walls->GetSides()[0].faces.size(), 3u);
  EXPECT_EQ(walls->GetSides()[0].pairs.size(), 3u);
}

// Planes with holes, cylinders with and without a seam, cones.
TEST(Walls, AreReadFromTrianglesThatFillEveryFace) {
  const double pi = std::acos(-1.);
  QORGeoFactory factory;
  const struct {
    QORBody* solid;
    double area, volume;
  } cases[] = {
      {Shapes::Tube(&factory, 20, 16, 50), 2 * pi * 36 * 50 + 2 * pi * (400 - 256), pi * (400 - 256) * 50},
      {Shapes::Cone(&factory, 10, 4, 8), pi * (14 * 10 + 100 + 16), pi * 8 * (100 + 40 + 16) / 3},
      {Shapes::GroovedDisc(&factory), pi * (200 + 200 + 2 * 9 * 3), pi * (1000 - 9 * 3)},
      {Shapes::BentSheet(&factory), 2 * 50 * 20 + pi / 2 * (8 * 20 + 16) + 2 * (50 + 20) * 2,
       50 * 20 * 2 + pi / 4 * 16 * 20},
  };
  for (const auto& [solid, area, volume] : cases) {
    const auto walls = QORWalls::Of(solid);
    const QORSkinMesh& skin = walls->GetSkin();
    double own = 0, within = 0;
    for (QORFace* face : solid->GetFaces()) own += walls->GetArea(face);
    for (const QORSkinMesh::Triangle& triangle : skin.GetTriangles()) {
      QORMathVector ways[3];
      for (int k : {0, 1, 2}) ways[k] = skin.GetPoints()[size_t(triangle.corners[k])] - QORMathPoint();
      within += ways[0] * (ways[1] ^ ways[2]) / 6;  // negative where a triangle looks inwards
    }
    EXPECT_NEAR(own, area, 2e-3 * area);
    EXPECT_NEAR(within, volume, 4e-3 * volume);
  }
}

TEST(Walls, AreNoneInABlock) {
  QORGeoFactory factory;
  for (QORBody* const solid : {Shapes::Box(&factory, 20, 20, 20), Shapes::Sphere(&factory, 10)}) {
    EXPECT_TRUE(WallsOf(solid).empty());
    EXPECT_EQ(QORWalls::Of(solid)->GetExplained(), 0);
  }
}

// Half of a screw: its shank is twice as wide as thick, with an edge on either side. A saw takes a little more than
// half.
TEST(Walls, AreNoneInAHalvedScrew) {
  QORGeoFactory factory;
  for (const double more : {0., 0.3}) {
    QORBody* part = Shapes::Cylinder(&factory, 5, 60);
    for (const auto& [kind, other] : {std::pair(1, Shapes::Cylinder(&factory, 9, 6, {0, 0, 60})),
                                      {3, Shapes::Box(&factory, 20, 10, 66, {-10, -more, 0})}})
      part = Shapes::Combined(&factory, kind, part, other);
    EXPECT_TRUE(WallsOf(part).empty()) << more;
  }
}

// A rod of 10 cut over a length of 30: its tip gets thinner all along.
TEST(Walls, AreNoneAtTheTipOfARodCutAtASlant) {
  QORGeoFactory factory;
  QORBody* const above = Shapes::Bar(&factory, {{-5, -10, 5}, {5, -10, 35}, {5, -10, 80}, {-5, -10, 80}}, {0, 20, 0});
  EXPECT_TRUE(WallsOf(Shapes::Combined(&factory, 3, Shapes::Cylinder(&factory, 5, 40), above)).empty());
}

// The round rim of a slice leans to its large side, which it meets in an edge. Only what lies below the small one is
// wall.
TEST(Walls, OfASliceOfABallEndAtItsRim) {
  for (const auto& [radius, from, to] : {std::array{30., 19.5, 27.5}, {40, 28, 36}, {40, 30, 34}}) {
    QORGeoFactory factory;
    QORBody* const slice = Shapes::BallSlice(&factory, radius, from, to);
    EXPECT_EQ(WallsOf(slice).size(), 1u);
    const double thickness = to - from, all = radius * radius * thickness - (std::pow(to, 3) - std::pow(from, 3)) / 3;
    EXPECT_NEAR(QORWalls::Of(slice)->GetExplained(), (radius * radius - to * to) * thickness / all, 0.01);
  }
}

// The lower half of this housing, 5 thick and 6 wide, faces itself like a wall, but only the legs are sheet metal.
TEST(Walls, AreTheLegsOfAHousing) {
  QORGeoFactory factory;
  QORBody* part =
      Shapes::Bar(&factory, {{0, 0, 0}, {12, 0, 0}, {12, 0, 8}, {6, 0, 8}, {6, 0, 5}, {0, 0, 5}}, {0, 12, 0});
  for (const double x : {1., 10.5}) {
    QORBody* const leg = Shapes::Box(&factory, 0.5, 3, 8, {x, 3, -8});
    const std::unique_ptr<QORTopOperator> joined(QORPGMCreateDynBoolean(&factory, QORTopData(), 1, part, leg));
    joined->Run();
    part = joined->GetResult();
  }
  const std::vector<QORWallPair> walls = WallsOf(part);
  ASSERT_EQ(walls.size(), 2u);
  for (const QORWallPair& leg : walls) EXPECT_NEAR(leg.mean, 0.5, 1e-9);
  EXPECT_NEAR(QORWalls::Of(part)->GetExplained(), 2 * 12. / (6 * 12 * (5 + 8) + 2 * 12), 1e-3);
}

// A block of 40 on legs 1 thick, with a square hole 4 wide and 4 beside its side. What is left there is as wide as
// thick, and counted as a wall because it is no thicker than a leg may be.
TEST(Walls, AreNotLeftBesideAHoleInABlock) {
  QORGeoFactory factory;
  QORBody* part = Shapes::Box(&factory, 40, 40, 40);
  const auto combine = [&](int kind, QORBody* other) {
    const std::unique_ptr<QORTopOperator> combined(QORPGMCreateDynBoolean(&factory, QORTopData(), kind, part, other));
    combined->Run();
    part = combined->GetResult();
  };
  for (const double x : {10., 30.}) combine(1, Shapes::Box(&factory, 1, 4, 8, {x, 18, -8}));
  combine(3, Shapes::Box(&factory, 4, 4, 17, {4, 18, 24}));
  const std::vector<QORWallPair> walls = WallsOf(part);
  ASSERT_EQ(walls.size(), 2u);
  for (const QORWallPair& leg : walls) EXPECT_NEAR(leg.mean, 1, 1e-9);
  EXPECT_NEAR(QORWalls::Of(part)->GetExplained(), 2 * 32. / (40 * 40 * 40 + 2 * 32 - 4 * 4 * 16), 1e-4);
}

// A socket with four square holes of 5 in a row, 14 apart, on legs of 1.5. Between two holes 9 are left, beside
// them 6.5, and 4.5 at the ends. What is equal is told alike, though it may be a wall or not.
TEST(Walls, AreAllOrNoneOfWhatIsEqual) {
  QORGeoFactory factory;
  QORBody* part = Shapes::Box(&factory, 56, 18, 46);
  const auto combine = [&](int kind, QORBody* other) {
    const std::unique_ptr<QORTopOperator> combined(QORPGMCreateDynBoolean(&factory, QORTopData(), kind, part, other));
    combined->Run();
    part = combined->GetResult();
  };
  for (const int i : {0, 1, 2, 3}) {
    combine(3, Shapes::Box(&factory, 5, 5, 30, {4.5 + 14 * i, 6.5, 20}));
    combine(1, Shapes::Box(&factory, 4, 15, 1.5, {5. + 14 * i, i % 2 ? 18. : -15., 0}));
  }
  std::map<double, int> counts;  // by thickness
  for (const QORWallPair& wall : WallsOf(part)) counts[std::round(10 * wall.mean) / 10]++;
  EXPECT_EQ(counts[1.5], 4);
  EXPECT_EQ(counts[9] % 3, 0);
  EXPECT_EQ(counts[6.5] % 8, 0);
  EXPECT_EQ(counts[4.5] % 2, 0);
}

// A bar not twice as wide as thick is the wall that a thin tab hangs on, though it is twenty times as thick.
TEST(Walls, AreAThickBarWithAThinTab) {
  QORGeoFactory factory;
  const std::unique_ptr<QORTopOperator> joined(QORPGMCreateDynBoolean(
      &factory, QORTopData(), 1, Shapes::Box(&factory, 100, 18, 10), Shapes::Box(&factory, 8, 14, 0.5, {-8, 2, 4})));
  joined->Run();
  std::vector<double> thicknesses;
  for (const QORWallPair& wall : WallsOf(joined->GetResult())) thicknesses.push_back(wall.mean);
  std::ranges::sort(thicknesses);
  ASSERT_EQ(thicknesses.size(), 2u);
  EXPECT_NEAR(thicknesses[0], 0.5, 1e-9);
  EXPECT_NEAR(thicknesses[1], 10, 1e-9);
}

// 30 holes of 18 in a plate 20 thick: between them hardly a ball of 20 has room, but a block it is not.
TEST(Walls, AreAPlateFullOfHoles) {
  QORGeoFactory factory;
  QORBody* plate = Shapes::Box(&factory, 240, 200, 20);
  for (int i = 0; i < 30; i++) {
    QORBody* const hole = Shapes::Cylinder(&factory, 9, 22, {20. + 40 * (i % 6), 20. + 40 * (i / 6), -1});
    const std::unique_ptr<QORTopOperator> cut(QORPGMCreateDynBoolean(&factory, QORTopData(), 3, plate, hole));
    cut->Run();
    plate = cut->GetResult();
  }
  const std::vector<QORWallPair> walls = WallsOf(plate);
  ASSERT_EQ(walls.size(), 1u);
  EXPECT_NEAR(walls[0].mean, 20, 1e-9);
  EXPECT_NEAR(walls[0].area, 240 * 200 - 30 * 81 * std::acos(-1.), 30);  // holes of triangles are smaller
}

// Two posts and a beam between them, 4 wide and 2 thick, with edges cut off by 0.8: 2.4 are left of their sides. A
// single bar of this kind is none.
TEST(Walls, AreAFrameOfBars) {
  QORGeoFactory factory;
  const auto bar = [&](const QORMathPoint& corner, const QORMathVector& across, const QORMathVector& along) {
    std::vector<QORMathPoint> outline;
    for (const auto& [x, z] :
         {std::pair{0.8, 0.}, {3.2, 0.}, {4., 0.8}, {4., 1.2}, {3.2, 2.}, {0.8, 2.}, {0., 1.2}, {0., 0.8}})
      outline.push_back(corner + across * x + QORMathVector(0, 0, z));
    return Shapes::Bar(&factory, outline, along);
  };
  QORBody* frame = bar({0, 0, 0}, {1, 0, 0}, {0, 100, 0});
  EXPECT_TRUE(WallsOf(frame).empty());
  for (QORBody* const other : {bar({40, 0, 0}, {1, 0, 0}, {0, 100, 0}), bar({2, 50, 0}, {0, 1, 0}, {40, 0, 0})}) {
    const std::unique_ptr<QORTopOperator> joined(QORPGMCreateDynBoolean(&factory, QORTopData(), 1, frame, other));
    joined->Run();
    frame = joined->GetResult();
  }
  QORTopSimplify whole(&factory, QORTopData(), frame);
  whole.Run();
  const std::vector<QORWallPair> walls = WallsOf(whole.GetResult());
  ASSERT_EQ(walls.size(), 1u);
  EXPECT_NEAR(walls[0].area, 2 * 2.4 * 100 + 2.4 * (40 - 2.4), 1);
}

// Beside a bore the matter gets thicker to both sides of a line: what is left of a block there, 3 thick, is no wall. An
// arm with a wide hollow in its side is one, though it is half as thick again at its ends.
TEST(Walls, AreNotLeftBesideABore) {
  QORGeoFactory factory;
  const auto bored = [&](QORBody* block, double radius, double least) {
    QORBody* const bore = Shapes::Cylinder(&factory, radius, 50, {least + radius, 10, -5});
    const std::unique_ptr<QORTopOperator> cut(QORPGMCreateDynBoolean(&factory, QORTopData(), 3, block, bore));
    cut->Run();
    return WallsOf(cut->GetResult());
  };
  EXPECT_EQ(bored(Shapes::Box(&factory, 25, 20, 40), 4, 3).size(), 0u);
  const std::vector<QORWallPair> arm = bored(Shapes::Box(&factory, 10, 20, 40), 25, 4);
  ASSERT_EQ(arm.size(), 2u);  // the bore has two faces
  for (const QORWallPair& half : arm) {
    EXPECT_NEAR(half.least, 4, 0.05);
    EXPECT_GT(half.most, 5);
  }
}

// A block on three legs, 0.5 x 0.4, that are 0.65 wide for a while: nothing there is twice as wide as thick. Beside a
// slot in the top of another one a strip of 2 x 0.3 is left, which is no shell of that block either.
TEST(Walls, AreNotSmallPartsOfABlock) {
  QORGeoFactory factory;
  const auto combined = [&](int kind, QORBody* one, QORBody* other) {
    const std::unique_ptr<QORTopOperator> combine(QORPGMCreateDynBoolean(&factory, QORTopData(), kind, one, other));
    combine->Run();
    return combine->GetResult();
  };
  QORBody* onLegs = Shapes::Box(&factory, 10, 8, 12);
  for (const double x : {2., 5., 8.})
    onLegs = combined(1, onLegs,
                      combined(1, Shapes::Box(&factory, 0.65, 0.4, 2, {x - 0.325, 3.8, -5}),
                               Shapes::Box(&factory, 0.5, 0.4, 8, {x - 0.25, 3.8, -8})));
  QORTopSimplify whole(&factory, QORTopData(), onLegs);
  whole.Run();
  EXPECT_EQ(WallsOf(whole.GetResult()).size(), 0u);
  QORBody* const slotted =
      combined(3, Shapes::Box(&factory, 9.4, 9.4, 4.4), Shapes::Box(&factory, 0.7, 2, 1, {0.25, 4, 4.1}));
  EXPECT_EQ(WallsOf(slotted).size(), 0u);
}

TEST(Walls, AreReadOnceAsLongAsSomebodyHoldsThem) {
  QORGeoFactory factory;
  QORBody* const plate = Shapes::Box(&factory, 100, 60, 2);
  const auto walls = QORWalls::Of(plate);
  EXPECT_EQ(QORWalls::Of(plate), walls);
}
