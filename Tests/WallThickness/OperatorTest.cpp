// How thick walls are whose thickness is known.
#include <unistd.h>

#include <atomic>
#include <cmath>
#include <cstdlib>
#include <set>
#include <thread>

#include "Operators/Assemble.h"
#include "Operators/Fill.h"
#include "Operators/Sweep.h"
#include "QORWallThicknessMessages.h"
#include "Support/Combined.h"
#include "Support/Ledger.h"
#include "Support/OneRun.h"
#include "Support/RoundedBox.h"
#include "Walls.h"

using enum QORTopWallThickness3D::MethodType;

TEST(WallThickness, OfABoxBySpheres) {
  QORGeoFactory factory;
  const Walls walls(Shapes::Box(&factory, 100, 60, 10), SphereMethod, .01, 2);
  EXPECT_NEAR(walls.body->GetMaxThickness(), 10, 1e-6);
  EXPECT_EQ(walls.body->GetMinThickness(), 0);
  // Near an edge the side wall stops the sphere: it is as wide as twice the distance.
  const std::pair<QORMathPoint, double> places[] = {{{50, 30, 10}, 10}, {{50, 30, 0}, 10}, {{50, 2, 10}, 4},
                                                    {{50, 58, 10}, 4},  {{50, 0, 10}, 0},  {{0, 30, 5}, 10}};
  for (const auto& [point, thickness] : places)
    EXPECT_NEAR(walls.At(point), thickness, 1e-6) << point[0] << " " << point[1] << " " << point[2];
}

// Where two side walls are as near, the thickness has a ridge. Triangles of any mesh reach across it.
TEST(WallThickness, BetweenVerticesFollowsTheWallsBesideIt) {
  QORGeoFactory factory;
  const Walls walls(Shapes::Box(&factory, 40, 40, 100), SphereMethod, .01, 4);
  for (const double way : {5.3, 7.1, 9.2, 11.7, 13.9, 16.6})
    EXPECT_NEAR(walls.At({way, way, 100}), 2 * way, 1e-6) << way;
}

TEST(WallThickness, OfABoxByRays) {
  QORGeoFactory factory;
  const Walls walls(Shapes::Box(&factory, 100, 60, 10), NormalRayMethod, .01, 2);
  EXPECT_NEAR(walls.body->GetMinThickness(), 10, 1e-6);  // also along the edges
  EXPECT_NEAR(walls.body->GetMaxThickness(), 100, 1e-6);
  EXPECT_EQ(walls.body->GetNbFaces(), 6);
  EXPECT_NEAR(walls.GetArea(), 15200, 1e-6);
  EXPECT_NEAR(walls.At({0, 30, 5}), 100, 1e-6);
  EXPECT_NEAR(walls.At({50, 0, 5}), 60, 1e-6);
}

// Under a rib the material gathers: the largest sphere on the lower side touches both corners where the rib begins. Its
// radius r goes from z = 0 to a corner 1 beside the middle, 4 high: r² = 1 + (4 - r)², so r = 17 / 8.
TEST(WallThickness, GathersUnderARib) {
  QORGeoFactory factory;
  const std::vector<QORMathPoint> profile = {{0, 0, 0},   {20, 0, 0}, {20, 0, 4}, {11, 0, 4},
                                             {11, 0, 10}, {9, 0, 10}, {9, 0, 4},  {0, 0, 4}};
  const Walls walls(Shapes::Bar(&factory, profile, {0, 20, 0}), SphereMethod, .01, .2);
  EXPECT_NEAR(walls.body->GetMaxThickness(), 4.25, .05);
  EXPECT_NEAR(walls.At({10, 10, 0}), 4.25, .05);
  EXPECT_NEAR(walls.At({3, 10, 0}), 4, .01);
  EXPECT_NEAR(walls.At({9, 10, 8}), 2, .01);
}

TEST(WallThickness, OfACylinderIsItsDiameter) {
  QORGeoFactory factory;
  const Walls walls(Shapes::Cylinder(&factory, 5, 40), SphereMethod, .01, 1);
  for (double angle = 0; angle < 6.28; angle += .5)
    EXPECT_NEAR(walls.At({5 * std::cos(angle), 5 * std::sin(angle), 20}), 10, .02) << "at " << angle;
}

// Towards the edges of a box every wall ends, and still it is 10 thin.
TEST(WallThickness, HowThinItIsDoesNotCountCorners) {
  QORGeoFactory factory;
  const Walls walls(Shapes::Box(&factory, 100, 60, 10), SphereMethod, .01, 2);
  EXPECT_EQ(walls.body->GetMinThickness(), 0);
  QORMathPoint place;
  EXPECT_NEAR(walls.body->GetThinnestWall(&place), 10, 1e-6);
  EXPECT_NEAR(std::fabs(place[2] - 5), 5, 1e-6) << "on the top or the bottom";
}

// Nor does it count the corners at the foot of posts, where edges are concave, too.
TEST(WallThickness, HowThinItIsDoesNotCountTheFeetOfPosts) {
  QORGeoFactory factory;
  const Walls walls(Shapes::StuddedPlate(&factory, 2), SphereMethod, .001, 3);
  EXPECT_NEAR(walls.body->GetThinnestWall(), 4, 1e-6);
}

// A passage comes to 0.5 below the top with its tip, along a line that hardly a vertex lies on. In a mesh with sides of
// 5 the thinnest wall had been told as 15. One passage has three flat sides, the other one two round ones.
TEST(WallThickness, HowThinItIsBeforeTheTipOfAGroove) {
  QORGeoFactory factory;
  const auto bore = [&](double x) {
    const QORMathPoint start(x, -1, 21.5);
    return Shapes::Moved(&factory, Shapes::Cylinder(&factory, 10, 42, start), start, QORMathVector(1, 0, 0),
                         -std::acos(0.));
  };
  QORBody* const passages[] = {Shapes::Bar(&factory, {{20.3, -1, 29.5}, {15, -1, 15}, {25, -1, 15}}, {0, 42, 0}),
                               Shapes::Combined(&factory, 2, bore(14.3), bore(26.3))};
  for (QORBody* const passage : passages) {
    QORBody* const block = Shapes::Combined(&factory, 3, Shapes::Box(&factory, 60, 40, 30), passage);
    for (const auto method : {SphereMethod, NormalRayMethod})
      for (const double length : {3.1, 5., 9.}) {
        const Walls walls(block, method, .005, length);
        QORMathPoint place;
        EXPECT_NEAR(walls.body->GetThinnestWall(&place), .5, 1e-3) << length;
        EXPECT_NEAR(place[0], 20.3, length);
      }
  }
}

// Between four equal sides a sphere reaches the one behind only right in the midst, where hardly ever a vertex lies.
TEST(WallThickness, HowThinItIsInSquarePostsAndBars) {
  QORGeoFactory factory;
  const auto onPlate = [&](double height) {
    QORTopOperator* const sum = QORPGMCreateDynBoolean(&factory, QORTopData(), 1, Shapes::Box(&factory, 20, 20, 5),
                                                       Shapes::Box(&factory, 4, 4, height, {8, 8, 5}));
    const std::unique_ptr<QORTopOperator> kept(sum);
    kept->Run();
    return kept->GetResult();
  };
  const struct {
    const char* name;
    QORBody* body;
    double thinnest;
  } cases[] = {
      {"posts", Shapes::StuddedPlate(&factory, 2), 4},
      {"bar", Shapes::Box(&factory, 4, 4, 30), 4},
      {"nearly square bar", Shapes::Box(&factory, 4.1, 4, 30), 4},
      // Between its leaning sides: area by length of a side.
      {"leaning bar", Shapes::Bar(&factory, {{0, 0, 0}, {4, 0, 0}, {5, 0, 4}, {1, 0, 4}}, {0, 30, 0}),
       16 / std::sqrt(17.)},
      // The rounds of its hole leave more room than the planes that touch them.
      {"plate with a hole", Shapes::PlateWithChamferedHole(&factory), 5},
      // No sphere as wide as this post touches its sides: it is too low.
      {"low post", onPlate(1), 5},
  };
  for (const auto& one : cases)
    for (const double angle : {0., .7345})
      for (const double length : {.3, .59, 1.1, 30.})
        for (const auto method : {SphereMethod, NormalRayMethod}) {
          SCOPED_TRACE(std::string(one.name) + (method == SphereMethod ? ", spheres" : ", rays") + ", turned by " +
                       std::to_string(angle) + ", length " + std::to_string(length));
          QORBody* const body = Shapes::Moved(&factory, one.body, {5, -7, 11}, QORMathDirection(1, 2, 3), angle);
          EXPECT_NEAR(Walls(body, method, .003, length).body->GetThinnestWall(), one.thinnest, 1e-3);
        }
}

// Nor the rounds along its edges, where spheres are as small as the rounds. Rays find the same wall.
TEST(WallThickness, HowThinItIsByBothMethods) {
  QORGeoFactory factory;
  // A rod of radius 3, bent by 90 degrees round a line on its own side: there it comes to a point, which has no normal,
  // and its ends leave no room for a sphere between its sides.
  const std::unique_ptr<QORPowerFill> disc(QORCreatePowerFill(&factory, QORTopData(), [&] {
    QORListPtrQORBody circle;
    circle.Append(Shapes::Circle(&factory, 3, {3, 0, 0}));
    return circle;
  }()));
  disc->Run();
  const std::unique_ptr<QORTopOperator> bend(QORCreateTopRevol(
      &factory, QORTopData(), disc->GetResult(), QORMathAxis({0, 0, 0}, QORMathDirection(0, 1, 0)), 0, 90));
  bend->Run();
  // A pocket 2.1 deep whose rim, 3.75 from the sides, lies inside the rounds of 3 along them. From within, rays find
  // less than 3.75, but no spheres between opposite sides; from outside they pass below the floor.
  const std::unique_ptr<QORTopOperator> cup(
      QORPGMCreateDynBoolean(&factory, QORTopData(), 3, Shapes::RoundedBox(&factory, 3, 3, 0),
                             Shapes::Box(&factory, 32.5, 22.5, 5, {3.75, 3.75, 17.9})));
  cup->Run();
  const struct {
    const char* name;
    QORBody* body;
    double thinnest;
  } cases[] = {
      {"rounded", Shapes::BoxWithGrowingRound(&factory), 20},
      // The least sphere that does not touch the low end: r = 4 / (0.9 + sqrt(1.01)).
      {"tapered", Shapes::Bar(&factory, {{0, 0, 0}, {20, 0, 0}, {20, 0, 6}, {0, 0, 4}}, {0, 30, 0}), 4.1995},
      {"bent rod", bend->GetResult(), 6},
      // The least sphere that touches a round 150 degrees from the edge of the floor, which is 0.75 and 0.9 off its
      // axis: 3 + sqrt(0.75² + 0.9² - (3 sin 15°)²) / cos 15°.
      {"cup", cup->GetResult(), 3.908},
  };
  for (const auto& one : cases)
    for (const auto method : {SphereMethod, NormalRayMethod}) {
      SCOPED_TRACE(std::string(one.name) + (method == SphereMethod ? ", spheres" : ", rays"));
      const Walls walls(one.body, method, .001, .5);
      EXPECT_NEAR(walls.body->GetThinnestWall(), one.thinnest, .005 * one.thinnest);
    }
}

// Parts of the skin are measured as bodies of their own, and a refusal shows the edges of the gap.
TEST(WallThickness, LeavesNothingInTheFactory) {
  static std::atomic<int> asked;
  QORGeoFactory factory;
  QORBody *const bracket = Shapes::LBracket(&factory), *const open = Shapes::OpenBox(&factory);
  for (QORBody* const body : {bracket, open})
    for (const int last : {20, 1 << 30}) {
      SCOPED_TRACE(last);
      const unsigned newest = factory.GetNewestTag();
      {
        const std::unique_ptr<QORTopWallThickness3D> walls(QORCreateTopWallThickness3D(&factory, QORTopData(), body));
        walls->SetTessellationSettings(.05, 5);
        asked = last;
        walls->EnableInterrupt([](int, int) -> unsigned char { return --asked < 0; });
        const std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] { walls->Run(); }));
        EXPECT_EQ(error != nullptr, last == 20 || body == open);
      }
      for (unsigned tag = newest + 1; tag <= factory.GetNewestTag(); tag++) {
        const QORGeometry* const left = factory.FindObjectFromTag(tag);
        EXPECT_FALSE(left && !left->GetNumberOfUsers()) << "object " << tag << " of " << newest;
      }
    }
}

// Lengths that leave no place inside a face, or are none.
TEST(WallThickness, AsksInsideEachFaceWhateverTheLength) {
  for (const double length : {25., 40., 100., 0., -1., double(NAN), double(INFINITY)}) {
    SCOPED_TRACE(length);
    QORGeoFactory factory;
    const Walls walls(Shapes::Box(&factory, 40, 30, 20), SphereMethod, .01, length);
    EXPECT_NEAR(walls.body->GetMaxThickness(), 20, 1e-6);
    EXPECT_NEAR(walls.body->GetThinnestWall(), 20, 1e-6);
    for (const QORMathPoint& middle : {QORMathPoint(20, 15, 0), {20, 0, 10}, {0, 15, 10}})
      EXPECT_NEAR(walls.At(middle), 20, 1);  // between vertices
  }
}

TEST(WallThickness, LengthsBelowTheResolutionAreRefused) {
  QORGeoFactory factory;
  const std::unique_ptr<QORTopWallThickness3D> walls(
      QORCreateTopWallThickness3D(&factory, QORTopData(), Shapes::Box(&factory, 40, 30, 20)));
  walls->SetTessellationSettings(.01, 1e-12);
  const std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] { walls->Run(); }));
  ASSERT_TRUE(error);
  EXPECT_TRUE(QORWallsTooFine == error->GetKey());
}

// A ridge with an edge of 21.8° leans out of a block. Along that edge a ray from its floor leaves the ridge at once,
// but where it meets the block it goes on through this: 15 up at a slope of 2 in 1, 15 · √5 / 2 long.
TEST(WallThickness, RaysGoOnBehindACorner) {
  QORGeoFactory factory;
  QORBody* const block = Shapes::Box(&factory, 20, 20, 20, {-20, 0, 0});
  QORBody* const ridge = Shapes::Bar(&factory, {{0, 5, 5}, {0, 15, 5}, {0, 5, 9}}, {10, 0, 5});
  const std::unique_ptr<QORTopOperator> join(QORPGMCreateDynBoolean(&factory, QORTopData(), 1, block, ridge));
  join->Run();
  const Walls walls(join->GetResult(), NormalRayMethod, .001, 2);
  const QORMathPoint corner(0, 15, 5);
  int found = 0;
  for (const Walls::Sample& sample : walls.GetSamples(1 << 30)) {
    if (sample.point.DistanceTo(corner) > 1e-6 || std::fabs(sample.inwards[0] + 1 / std::sqrt(5)) > 1e-6) continue;
    EXPECT_NEAR(sample.thickness, 7.5 * std::sqrt(5), 1e-3);
    found++;
  }
  EXPECT_EQ(found, 1);
}

// What an analysis knows of the cells does not hang on them: they belong to others, who may measure them, too.
TEST(WallThickness, TwoThreadsMeasureOneBody) {
  QORGeoFactory factory;
  QORBody* const body = Shapes::LBracket(&factory);
  const double expected = Walls(body, SphereMethod, .05, 2).body->GetMaxThickness();
  const auto work = [&] {
    for (int i = 0; i < 20; i++) EXPECT_EQ(Walls(body, SphereMethod, .05, 2).body->GetMaxThickness(), expected);
  };
  std::thread other(work);
  work();
  other.join();
}

TEST(WallThickness, GapsAreShown) {
  QORGeoFactory factory;
  QORBody* open = Shapes::OpenBox(&factory);
  const std::unique_ptr<QORTopWallThickness3D> operation(QORCreateTopWallThickness3D(&factory, QORTopData(), open));
  QORError* error = VUXTkCompatCtx::Run([&] { operation->Run(); });
  ASSERT_TRUE(error);
  EXPECT_STREQ(error->GetKey(), "TopOpInWTAVolumeContainsFreeEdge_ERR_8252");
  QORListPtrQORVUXDiagnosis diagnoses;
  dynamic_cast<QORTopOpInError&>(*error).GetDiagnosisList(diagnoses);
  ASSERT_EQ(diagnoses.Size(), 1);
  // The face and the edge, for each of the four edges at the rim.
  QORListPtrQORBody places, context;
  diagnoses[1]->GetLocation(places, context);
  EXPECT_EQ(places.Size(), 8);
  std::set<QORGeometry*> edges;
  for (QORBody* place : places) {
    QORListPtrQORCell cells;
    place->GetCells(place->GetDomain(1)->GetDimension(), cells);
    ASSERT_EQ(cells.Size(), 1);
    EXPECT_TRUE(open->Contains(cells[1]));
    if (cells[1]->GetDimension() == 1) edges.insert(cells[1]);
  }
  EXPECT_EQ(edges.size(), 4u);
  diagnoses[1]->Release();
  error->Flush();
  EXPECT_EQ(operation->DetachResultingPolyhedralBody(), nullptr);
}

// What the result does not tell is named, and why: the six faces of a box that no mesh can follow, and a wire.
TEST(WallThickness, NothingIsMissingInSilence) {
  QORGeoFactory factory;
  const std::tuple<QORBody*, double, int, QORMessageKey> cases[] = {
      {Shapes::Box(&factory, 10, 10, 10), 0, 6, QORWallsTooFine},
      {Shapes::Polyline(&factory, {{0, 0, 0}, {1, 0, 0}}), .01, 0, QORWallsNoSolid}};
  for (const auto& [body, sag, count, key] : cases) {
    const std::unique_ptr<QORTopWallThickness3D> operation(QORCreateTopWallThickness3D(&factory, QORTopData(), body));
    operation->SetTessellationSettings(sag, 2);
    for (int run : {1, 2}) {
      SCOPED_TRACE(run);
      QORError* error = VUXTkCompatCtx::Run([&] { operation->Run(); });
      ASSERT_TRUE(error);
      EXPECT_TRUE(key == error->GetKey());
      EXPECT_EQ(operation->DetachResultingPolyhedralBody(), nullptr);
      QORListPtrQORVUXDiagnosis diagnoses;
      dynamic_cast<QORTopOpInError&>(*error).GetDiagnosisList(diagnoses);
      ASSERT_EQ(diagnoses.Size(), 1);
      QORListPtrQORBody places, context;
      diagnoses[1]->GetLocation(places, context);
      ASSERT_EQ(places.Size(), 1);
      QORListPtrQORCell faces;
      places[1]->GetCells(2, faces);
      EXPECT_EQ(faces.Size(), count);
      diagnoses[1]->Release();
      error->Flush();
    }
  }
}

// Two boxes of 10 with one wall between them: each is measured on its own, and that wall from both sides.
TEST(WallThickness, VolumesMayShareAWall) {
  QORGeoFactory factory;
  QORBody* twins = Shapes::TwinBoxes(&factory);
  const Walls walls(twins, NormalRayMethod, .01, 2);
  EXPECT_EQ(walls.body->GetNbFaces(), 12);
  EXPECT_NEAR(walls.body->GetMinThickness(), 10, 1e-6);
  EXPECT_NEAR(walls.body->GetMaxThickness(), 10, 1e-6);
  QORListPtrQORCell cells;
  twins->GetCells(-1, cells);
  for (QORCell* cell : cells) EXPECT_TRUE(cell->GetAttributes().empty()) << "left behind";
}

TEST(WallThickness, RunsAgain) {
  QORGeoFactory factory;
  const std::unique_ptr<QORTopWallThickness3D> operation(
      QORCreateTopWallThickness3D(&factory, QORTopData(), Shapes::Box(&factory, 30, 20, 10)));
  EXPECT_EQ(operation->DetachResultingPolyhedralBody(), nullptr);
  const std::pair<QORTopWallThickness3D::MethodType, double> runs[] = {
      {SphereMethod, 10}, {NormalRayMethod, 30}, {SphereMethod, 10}};
  for (const auto& [method, most] : runs) {
    method == SphereMethod ? operation->UseSphereMethod() : operation->UseNormalRayMethod();
    ASSERT_EQ(operation->Run(), 0);
    ASSERT_EQ(operation->Run(), 0);  // an earlier result that nobody took is no more
    const std::unique_ptr<QORWallThicknessPolyhedralBody> body(operation->DetachResultingPolyhedralBody());
    EXPECT_NEAR(body->GetMaxThickness(), most, 1e-6);
    EXPECT_EQ(operation->DetachResultingPolyhedralBody(), nullptr) << "taken already";
  }
}

// The mesh that is made by itself is as fine as the part needs. To the resolution this ring has millions of triangles.
TEST(WallThickness, OfALargeRingComesSoon) {
  QORGeoFactory factory;
  const std::unique_ptr<QORTopWallThickness3D> operation(
      QORCreateTopWallThickness3D(&factory, QORTopData(), Shapes::Torus(&factory, 250, 30)));
  operation->UseSphereMethod();
  ASSERT_EQ(operation->Run(), 0);
  const std::unique_ptr<QORWallThicknessPolyhedralBody> body(operation->DetachResultingPolyhedralBody());
  EXPECT_NEAR(body->GetThinnestWall(), 60, 0.05);
}

// A tube with a wall of 0.8 mm on a plate of half a metre: the mesh must be fine enough for the tube.
TEST(WallThickness, OfASmallTubeOnALargePlate) {
  OneRun run;
  const auto combine = [&](int iKind, QORBody* iOne, QORBody* iOther) {
    const std::unique_ptr<QORTopOperator> boolean(QORPGMCreateDynBoolean(&run.factory, run.data, iKind, iOne, iOther));
    boolean->Run();
    return boolean->GetResult();
  };
  constexpr int kUnion = 1, kDifference = 3;
  QORBody* const plate = Shapes::Box(&run.factory, 500, 500, 10);
  QORBody* const rod = combine(kUnion, plate, Shapes::Cylinder(&run.factory, 3, 25, {20, 20, 5}));
  QORBody* const part = combine(kDifference, rod, Shapes::Cylinder(&run.factory, 2.2, 25.5, {20, 20, 5.5}));
  const std::unique_ptr<QORTopWallThickness3D> operation(QORCreateTopWallThickness3D(&run.factory, QORTopData(), part));
  operation->UseSphereMethod();
  ASSERT_EQ(operation->Run(), 0);
  const std::unique_ptr<QORWallThicknessPolyhedralBody> body(operation->DetachResultingPolyhedralBody());
  EXPECT_NEAR(body->GetThinnestWall(), 0.8, 0.002);
}

// For those who debug, when the process ends. The switches are read once, as the library loads.
TEST(WallThickness, OfSeveralRunsIsComparedWhereTheyAreThickest) {
  testing::GTEST_FLAG(death_test_style) = "threadsafe";
  const Wishes wishes{{"QORVUXDebug", "1"}, {"wtadbgcompare", "1"}, {"wtamaxsphere", "0.01"}};
  const auto run = [] {
    dup2(STDERR_FILENO, STDOUT_FILENO);
    QORGeoFactory factory;
    for (const double height : {10, 12}) Walls(Shapes::Box(&factory, 40, 40, height), SphereMethod, .01, 5);
    std::exit(0);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), " 12 <=> 10 +delta +2\n");
}

TEST(WallThickness, CanBeInterrupted) {
  QORGeoFactory factory;
  const std::unique_ptr<QORTopWallThickness3D> operation(
      QORCreateTopWallThickness3D(&factory, QORTopData(), Shapes::Box(&factory, 30, 20, 10)));
  static int asked;
  asked = 0;
  operation->EnableInterrupt([](int, int) -> unsigned char { return ++asked > 3; });
  QORError* error = VUXTkCompatCtx::Run([&] { operation->Run(); });
  ASSERT_TRUE(error);
  EXPECT_EQ(error->GetId(), 110);
  error->Flush();
  EXPECT_EQ(operation->DetachResultingPolyhedralBody(), nullptr);
}
