/*
 * Checks the operator that lays a row of parallels to a guide on a support, against lengths and
 * places worked out by hand. A typical test builds its shapes in the factory of Parallels, has
 * Make() set up the distance tool and the operator, runs it and walks through the results, where a
 * missing parallel is a null body in its place. Further tests look at error and warning keys,
 * journals, replays, older records and traces. Switches that are read once in a process are tried
 * in child processes, which report on stderr.
 */
#include "QORTopAutoParallel.h"

#include <cmath>
#include <filesystem>

#include "Base/Configuration.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "Harness/Record.h"
#include "Operators/Assemble.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OlderRecord.h"
#include "Support/OneRun.h"
#include "Support/Replay.h"
#include "Support/Shapes.h"

namespace {

// Destroyed from the bottom up: the operation goes before the distance tool it was given, and the
// factory with all the bodies goes last.
struct Parallels {
  QORGeoFactory factory;
  QORVUXJournalList journal;
  QORTopData data{nullptr, &journal};
  std::unique_ptr<QORDistanceTool> distance;
  std::unique_ptr<QORTopAutoParallel> operation;

  // Replaces the tool and the operator of an earlier call, so a reference from that call must not
  // be used any more. The bodies stay in the factory. iSide tells the tool on which side of the
  // guide a positive offset lies.
  QORTopAutoParallel& Make(QORBody* iSupport, QORBody* iGuide, const std::vector<double>& iOffsets, short iSide = 1) {
    distance.reset(QORCreateTopGeodesicDistanceTool(&factory, data, iSide, nullptr));
    operation.reset(QORCreateTopAutoParallel(&factory, data, iSupport, iGuide, distance.get()));
    QORRawColldouble offsets;
    for (double offset : iOffsets) offsets.Append(offset);
    operation->SetListOfOffsets(offsets);
    return *operation;
  }
  // Starts the walk anew on each call, so it can be repeated after one run. Missing parallels are
  // kept as null, and so the index here is that of the offset.
  std::vector<QORBody*> Results() {
    std::vector<QORBody*> bodies;
    for (operation->BeginningResult(); operation->NextResult();) bodies.push_back(operation->GetResult());
    return bodies;
  }
  std::vector<QORBody*> Run(QORBody* iSupport, QORBody* iGuide, const std::vector<double>& iOffsets, short iSide = 1) {
    Make(iSupport, iGuide, iOffsets, iSide).Run();
    return Results();
  }
};

// Runs the call and gives the key of its error, or an empty string when there was none. The key is
// copied before the error is deleted.
std::string KeyOf(const std::function<void()>& iCall) {
  const std::unique_ptr<QORError> error(VUXTkCompatCtx::Run(iCall));
  return error ? error->GetKey() : "";
}

}  // namespace

TEST(AutoParallel, EachOffsetIsMeasuredFromTheParallelBefore) {
  Parallels parallels;
  QORBody* const plate = Shapes::Rectangle(&parallels.factory, 200, 100);
  QORBody* const guide = Shapes::Polyline(&parallels.factory, {{0, 50, 0}, {200, 50, 0}});
  // The guide lies at 50 and the heights are running sums: with 5 and -10 the first is 55 and the
  // second 55 - 10 = 45, not 40. An offset of 0 repeats the line before it.
  const struct {
    std::vector<double> offsets, heights;
  } cases[] = {{{5, 5, 5}, {55, 60, 65}},   {{5, -10}, {55, 45}},      {{-2, -3}, {48, 45}},      {{5, -2}, {55, 53}},
               {{5, -5, -3}, {55, 50, 47}}, {{0, 0, 4}, {50, 50, 54}}, {{0, 0, -4}, {50, 50, 46}}};
  for (const auto& one : cases) {
    SCOPED_TRACE(one.offsets[0]);
    const std::vector<QORBody*> lines = parallels.Run(plate, guide, one.offsets);
    ASSERT_EQ(lines.size(), one.heights.size());
    for (size_t i = 0; i < lines.size(); i++) {
      ASSERT_TRUE(lines[i]);
      EXPECT_NEAR(Measures::Length(lines[i]), 200, 1e-6);
      EXPECT_NEAR(Measures::Distance(lines[i], {120, one.heights[i], 0}), 0, 1e-6);
    }
  }
  QORRawColldouble distances;
  // The distances from the guide are known without a run, as sums of the offsets.
  parallels.Make(plate, guide, {5, 5, 5}).GetListOfDistances(distances);
  EXPECT_EQ(std::vector<double>(distances.begin(), distances.end()), std::vector<double>({5, 10, 15}));
}

TEST(AutoParallel, KeepsASharedDistanceTool) {
  // Tells through gone when it is destroyed, so that the test can see who still holds it.
  struct Tool : QORIVUXDistanceTool {
    QORDistanceTool tool{QORDistanceTool::QORGeodesic, -1, nullptr};
    bool& gone;
    explicit Tool(bool& oGone) : gone(oGone) {}
    ~Tool() override { gone = true; }
    QORDistanceTool* GetDistanceTool() override { return &tool; }
  };
  Parallels parallels;
  QORBody* const plate = Shapes::Rectangle(&parallels.factory, 200, 100);
  QORBody* const guide = Shapes::Polyline(&parallels.factory, {{0, 50, 0}, {200, 50, 0}});
  bool isGone = false;
  QORIVUXDistanceTool* const tool = new Tool(isGone);
  parallels.operation.reset(QORCreateTopAutoParallel(&parallels.factory, parallels.data, plate, guide, tool));
  // Gives up the hold of the test. The tool has to live on, because the operator took one of its
  // own.
  tool->Release();
  ASSERT_FALSE(isGone);
  // Two parallels, each 5 from the one before. The tool looks to the side -1, so they lie at 45
  // and 40.
  parallels.operation->SetConstantOffset(5, 2);
  parallels.operation->Run();
  ASSERT_EQ(parallels.Results().size(), 2u);
  EXPECT_NEAR(Measures::Distance(parallels.Results()[1], {120, 40, 0}), 0, 1e-6);
  // With the operator the last hold goes, and the tool with it.
  parallels.operation.reset();
  EXPECT_TRUE(isGone);
}

TEST(AutoParallel, RoundACylinderAndOverABend) {
  Parallels parallels;
  QORBody* const side = Shapes::TurnedSheet(&parallels.factory, {{20, 0, 0}, {20, 0, 100}}, {0, 0, 1}, 2 * QORPI);
  QORBody* const ruling = Shapes::Polyline(&parallels.factory, {{20, 0, 0}, {20, 0, 100}});
  // Once an open skin with a seam, once a solid. A quarter of the way round is 20 * pi / 2 = 10
  // pi; from there -20 pi leads to the quarter on the other side. Both lines are therefore a chord
  // of 20 * sqrt(2) away from the ruling.
  for (QORBody* support : {side, Shapes::Cylinder(&parallels.factory, 20, 100)})
    for (QORBody* line : parallels.Run(support, ruling, {10 * QORPI, -20 * QORPI})) {
      ASSERT_TRUE(line);
      EXPECT_NEAR(Measures::Length(line), 100, 1e-3);
      EXPECT_NEAR(Measures::Distance(line, ruling), 20 * std::sqrt(2), 1e-3);
    }

  // Two plates that meet at a right angle along x = 40.
  QORListPtrQORBody sheets;
  sheets.Append(Shapes::Plate(&parallels.factory, {0, 0, 0}, {40, 0, 0}, {0, 60, 0}));
  sheets.Append(Shapes::Plate(&parallels.factory, {40, 0, 0}, {0, 0, 30}, {0, 60, 0}));
  OneRun join;
  join.operation.reset(QORCreateTopAssemble(&parallels.factory, {}, sheets));
  join.operation->Run();
  QORBody* const across = Shapes::Polyline(&parallels.factory, {{30, 0, 0}, {30, 60, 0}});
  // Of the 25 along the skin 10 lead to the bend and 15 up the second plate, so the line runs at
  // the height 15.
  const std::vector<QORBody*> lines = parallels.Run(join.operation->GetResult(), across, {25}, -1);
  ASSERT_TRUE(lines[0]);
  EXPECT_NEAR(Measures::Length(lines[0]), 60, 1e-6);
  EXPECT_NEAR(Measures::Distance(lines[0], {40, 0, 15}), 0, 1e-6);
  EXPECT_NEAR(Measures::Distance(lines[0], {40, 60, 15}), 0, 1e-6);
}

// Laid flat, the cone is a sector whose radius, 50, is the ruling.
TEST(AutoParallel, OfARulingUpToTheTipOfACone) {
  Parallels parallels;
  // The profile goes down 30 and out 40, which makes the ruling 50 long.
  QORBody* const cone = Shapes::TurnedSheet(&parallels.factory, {{0, 0, 30}, {40, 0, 0}}, {0, 0, 1}, 2 * QORPI);
  QORBody* const ruling = Shapes::Polyline(&parallels.factory, {{0, 0, 30}, {40, 0, 0}});
  for (const short side : {1, -1}) {
    const std::vector<QORBody*> lines = parallels.Run(cone, ruling, {14, 16}, side);
    ASSERT_TRUE(lines[0] && lines[1]);
    // On the sector a parallel is a straight line that ends at the arc: sqrt(50^2 - 14^2) = 48.
    // The second is 14 + 16 = 30 away, and sqrt(50^2 - 30^2) = 40.
    EXPECT_NEAR(Measures::Length(lines[0]), 48, 1e-2);
    EXPECT_NEAR(Measures::Length(lines[1]), 40, 1e-2);
  }
}

TEST(AutoParallel, ThroughSpaceOnRequest) {
  Parallels parallels;
  QORListPtrQORBody sheets;
  sheets.Append(Shapes::Plate(&parallels.factory, {0, 0, 0}, {40, 0, 0}, {0, 60, 0}));
  sheets.Append(Shapes::Plate(&parallels.factory, {40, 0, 0}, {0, 0, 30}, {0, 60, 0}));
  const std::unique_ptr<QORTopOperator> join(QORCreateTopAssemble(&parallels.factory, {}, sheets));
  join->Run();
  QORBody* const guide = Shapes::Polyline(&parallels.factory, {{30, 0, 0}, {30, 60, 0}});
  // Measures straight through space instead of along the skin, so the bend does not lengthen the
  // way.
  const std::unique_ptr<QORDistanceTool> straight(
      QORCreateTopEuclidianDistanceTool(&parallels.factory, {}, -1, nullptr));
  parallels.operation.reset(
      QORCreateTopAutoParallel(&parallels.factory, parallels.data, join->GetResult(), guide, straight.get()));
  parallels.operation->SetConstantOffset(26, 1);
  // There is no Run() before the results are read below: the comparison runs the operation as
  // well.
  EXPECT_TRUE(ReplaysAlike(*parallels.operation));
  QORBody* const line = parallels.Results()[0];
  ASSERT_TRUE(line);
  EXPECT_NEAR(Measures::Distance(line, {40, 30, 24}), 0, 1e-4);  // 10, 24, 26

  // What leaves the skin ends at its border; one that leaves it altogether does not end its row.
  QORBody* const plate = Shapes::RectangleWithHole(&parallels.factory);  // 20 x 20, radius 5
  parallels.operation.reset(QORCreateTopAutoParallel(&parallels.factory, parallels.data, plate,
                                                     Shapes::WireOf(plate, {{10, 0, 0}}), straight.get()));
  QORRawColldouble offsets;
  // For a tool with the side -1 negative offsets lead into the plate. The sums put the lines at 3,
  // 30, 10 and 18; the second is off the plate, which ends at 20, and the others have to come all
  // the same.
  for (double offset : {-3, -27, 20, -8}) offsets.Append(offset);
  parallels.operation->SetListOfOffsets(offsets);
  parallels.operation->Run();
  const std::vector<QORBody*> lines = parallels.Results();
  ASSERT_TRUE(lines[0] && lines[2] && lines[3]);
  EXPECT_NEAR(Measures::Length(lines[0]), 20, 1e-4);
  EXPECT_FALSE(lines[1]);
  // At 10 the hole takes its whole diameter of 10 out of 20. At 18 the line is above the hole, but
  // the stretch behind it is missing as well, which again leaves 10 in two pieces.
  for (QORBody* cut : {lines[2], lines[3]}) {  // across the middle of the hole, and behind it
    EXPECT_EQ(cut->GetNbDomains(), 2);
    EXPECT_NEAR(Measures::Length(cut), 10, 0.01);
  }
}

// Its end on the ground belongs to the wall, too. 20 off a ruling of the radius 20 is a sixth of the way round.
TEST(AutoParallel, ThroughSpaceBesideAGuideOnAWallWithGround) {
  Parallels parallels;
  QORGeoFactory* const factory = &parallels.factory;
  QORListPtrQORBody sheets;
  // The first end gives a wall of the height 40, the second a flat ring round its foot; both share
  // the circle of the radius 20.
  for (const QORMathPoint& end : {QORMathPoint(20, 0, 40), QORMathPoint(40, 0, 0)})
    sheets.Append(Shapes::TurnedSheet(factory, {{20, 0, 0}, end}, {0, 0, 1}, 2 * QORPI));
  const std::unique_ptr<QORTopOperator> join(QORCreateTopAssemble(factory, {}, sheets));
  join->Run();
  // At 0 the ruling lies where the turned profile begins and ends, at 1 radian in the midst of the
  // face.
  for (const double angle : {0., 1.}) {
    const double x = 20 * std::cos(angle), y = 20 * std::sin(angle);
    QORBody* const ruling = Shapes::Polyline(factory, {{x, y, 0}, {x, y, 40}});
    const std::unique_ptr<QORDistanceTool> straight(QORCreateTopEuclidianDistanceTool(factory, {}, 1, nullptr));
    parallels.operation.reset(
        QORCreateTopAutoParallel(factory, parallels.data, join->GetResult(), ruling, straight.get()));
    parallels.operation->SetConstantOffset(20, 1);
    parallels.operation->Run();
    QORBody* const line = parallels.Results()[0];
    ASSERT_TRUE(line) << angle;
    // A chord of 20 in a circle of the radius 20 spans 60 degrees, which is pi / 3. Either side
    // will do, so the nearer of the two ends counts.
    const double left = angle + QORPI / 3, right = angle - QORPI / 3;
    EXPECT_NEAR(Measures::Length(line), 40, 1e-3);
    EXPECT_LT(std::min(Measures::Distance(line, {20 * std::cos(left), 20 * std::sin(left), 0}),
                       Measures::Distance(line, {20 * std::cos(right), 20 * std::sin(right), 0})),
              1e-3);
  }
}

// Near the tip of a triangle it would be 0.0006 long.
TEST(AutoParallel, ShorterThanTheResolutionIsNone) {
  Parallels parallels;
  QORBody* const triangle = Shapes::FlatFace(&parallels.factory, {{0, 0, 0}, {20, 0, 0}, {10, 10, 0}});
  const std::unique_ptr<QORDistanceTool> straight(
      QORCreateTopEuclidianDistanceTool(&parallels.factory, {}, 1, nullptr));
  parallels.operation.reset(QORCreateTopAutoParallel(&parallels.factory, parallels.data, triangle,
                                                     Shapes::WireOf(triangle, {{10, 0, 0}}), straight.get()));
  // At the height h the triangle is 2 * (10 - h) wide, here 2 * 0.0003.
  parallels.operation->SetConstantOffset(9.9997, 1);
  parallels.operation->Run();
  EXPECT_FALSE(parallels.Results()[0]);
}

TEST(AutoParallel, OldLevelsKnowOneSideOnly) {
  Parallels parallels;
  QORBody* const plate = Shapes::Rectangle(&parallels.factory, 40, 30);
  QORBody* const guide = Shapes::Polyline(&parallels.factory, {{0, 20, 0}, {40, 20, 0}});
  // At this level a row that keeps to one side works, while one that changes sides, as 5 and then
  // -10, has to raise an error.
  QORSoftwareConfiguration* const old = GetVUXSoftwareConfiguration(6999);
  parallels.data = QORTopData(old, nullptr);
  EXPECT_EQ(parallels.Run(plate, guide, {-5, -5}).size(), 2u);
  EXPECT_NE(KeyOf([&] { parallels.Run(plate, guide, {5, -10}); }), "");
  // The operation was built with this configuration and is dropped before it is released.
  parallels.operation.reset();
  old->Release();
}

TEST(AutoParallel, AHoleEndsTheRowOfAnOpenGuide) {
  Parallels parallels;
  QORBody* const plate = Shapes::RectangleWithHole(&parallels.factory);  // 20 x 20, radius 5
  QORBody* const side = Shapes::WireOf(plate, {{10, 0, 0}});
  // The sums are 3, 10 and 18. The second runs into the hole, and the third is missing too
  // although it would lie behind it: along the skin the row ends there.
  const std::vector<QORBody*> lines = parallels.Run(plate, side, {3, 7, 8});
  EXPECT_NEAR(Measures::Length(lines[0]), 20, 1e-6);
  EXPECT_FALSE(lines[1] || lines[2]);
  // Asking without a journal gives null for a missing parallel; asking with one raises the error.
  // The first is there and has no error, the second has the key.
  parallels.operation->BeginningResult();
  QORVUXJournalList journal;
  for (const char* key : {"", "TopOpInAutoParallelOperatorResult_ERR_9185"}) {
    parallels.operation->NextResult();
    EXPECT_EQ(KeyOf([&] { parallels.operation->GetResult(&journal); }), key);
  }
  const std::unique_ptr<QORTopOpInError> warning(parallels.operation->GetWarning());
  ASSERT_TRUE(warning);
  EXPECT_STREQ(warning->GetKey(), "TopOpInAutoParallelOperatorResult_ERR_9185");

  // Of a closed guide what leaves the skin ends on its border.
  QORBody* const border = Shapes::WireOf(plate, {{10, 0, 0}, {20, 10, 0}, {10, 20, 0}, {0, 10, 0}});
  // At 4 from the border lies a square with sides of 12. The next is at 6, with sides of 8 that
  // pass the middle at 4: the hole cuts sqrt(25 - 16) * 2 = 6 from each and leaves four corners.
  const std::vector<QORBody*> inner = parallels.Run(plate, border, {4, 2});
  EXPECT_NEAR(Measures::Length(inner[0]), 4 * 12, 1e-6);
  ASSERT_TRUE(inner[1]);
  EXPECT_EQ(inner[1]->GetNbDomains(), 4);
  EXPECT_NEAR(Measures::Length(inner[1]), 4 * (8 - 6), 1e-3);  // the chord at 4 from the middle is 6 long
}

TEST(AutoParallel, AHoleAcrossFacesEndsTheRowAndTheEndOfATubeDoesNot) {
  Parallels parallels;
  QORGeoFactory* const factory = &parallels.factory;
  // The body belongs to the factory and so outlives the operator that made it.
  auto joined = [&](const std::vector<QORBody*>& iPlates) {
    QORListPtrQORBody plates;
    for (QORBody* plate : iPlates) plates.Append(plate);
    const std::unique_ptr<QORTopOperator> join(QORCreateTopAssemble(factory, {}, plates));
    join->Run();
    return join->GetResult();
  };
  // 30 x 30 with a hole of 10 x 10 in the middle, round which lie four faces. Also bent along the middle of the hole.
  for (const QORMathVector& up : {QORMathVector(0, 1, 0), QORMathVector(0, 0, 1)}) {
    // The plates on the far side go on from here along up: in the plane for the first round,
    // upright for the second. Measured along the skin both frames are alike.
    const QORMathPoint fold(0, 15, 0);
    const QORMathVector x(1, 0, 0), y(0, 1, 0);
    QORBody* const frame =
        joined({Shapes::Plate(factory, {0, 0, 0}, x * 30, y * 10), Shapes::Plate(factory, {0, 10, 0}, x * 10, y * 5),
                Shapes::Plate(factory, {20, 10, 0}, x * 10, y * 5), Shapes::Plate(factory, fold, x * 10, up * 5),
                Shapes::Plate(factory, fold + x * 20, x * 10, up * 5),
                Shapes::Plate(factory, fold + up * 5, x * 30, up * 10)});
    // The sums are 5, 12 and 25. The first stays in front of the hole, which reaches from 10 to
    // 20; the second meets it, and so the third is not made either.
    const std::vector<QORBody*> lines = parallels.Run(frame, Shapes::WireOf(frame, {{15, 0, 0}}), {5, 7, 13});
    EXPECT_NEAR(Measures::Length(lines[0]), 30, 1e-6);
    EXPECT_FALSE(lines[1] || lines[2]);
    const std::unique_ptr<QORTopOpInError> warning(parallels.operation->GetWarning());
    ASSERT_TRUE(warning);
    EXPECT_TRUE(QORParallelCutByHole == warning->GetKey());
  }

  // Round a square tube: the parallel of a notch leaves it over the open end and comes back.
  std::vector<QORBody*> walls;
  // The first corner comes again at the end, so that corners[i + 1] also closes the fourth wall.
  const QORMathPoint corners[] = {{0, 0, 0}, {20, 0, 0}, {20, 20, 0}, {0, 20, 0}, {0, 0, 0}};
  for (int i = 0; i < 4; i++)
    walls.push_back(Shapes::Plate(factory, corners[i], corners[i + 1] - corners[i], {0, 0, 40}));
  // The sides of the notch slope by 45 degrees, so a parallel at 6 is shifted by 6 * sqrt(2),
  // about 8.5, up or down.
  QORBody* const notch = Shapes::Polyline(factory, {{0, 0, 14}, {10, 0, 4}, {20, 0, 14}});
  for (short side : {1, -1}) {
    QORBody* const line = parallels.Run(joined(walls), notch, {6}, side)[0];
    ASSERT_TRUE(line);
    // Which side is the lower one is measured, not presumed. Below, the tip would come to 4 - 8.5,
    // under the open end at 0, so the line is in two pieces; above, it stays whole.
    const bool isBelow = Measures::Distance(line, {0, 0, 14 - 6 * std::sqrt(2)}) < 1e-3;
    EXPECT_EQ(line->GetNbDomains(), isBelow ? 2 : 1);
  }
}

// The guide runs from a hole to the border without dividing the face, and ends beside the border by less than the
// resolution.
TEST(AutoParallel, FromAHoleToTheBorder) {
  for (const double beyond : {-0.0003, 0.0, 0.0003}) {
    SCOPED_TRACE(beyond);
    Parallels parallels;
    QORBody* const plate = Shapes::RectangleWithHole(&parallels.factory);
    // The hole has its middle at (10, 10) and the radius 5. At the height 12 its rim is at 10 +
    // sqrt(25 - 4), where the guide starts.
    QORBody* const guide = Shapes::Polyline(&parallels.factory, {{10 + std::sqrt(21), 12, 0}, {20 + beyond, 12, 0}});
    const std::vector<QORBody*> lines = parallels.Run(plate, guide, {1, -2});
    ASSERT_EQ(lines.size(), 2u);
    for (int i : {0, 1}) {
      ASSERT_TRUE(lines[i]);
      // The sums 1 and -1 give the heights 13 and 11. The second point lies on the border, so the
      // line must get there even if the guide stops just short of it.
      EXPECT_NEAR(Measures::Distance(lines[i], {17, i ? 11. : 13., 0}), 0, 1e-3);
      EXPECT_NEAR(Measures::Distance(lines[i], {20, i ? 11. : 13., 0}), 0, 1e-3);
    }
  }
}

TEST(AutoParallel, LastOneMayBeTheFarBorder) {
  // A tenth of 33.3 has no exact value as a double, so the sum of ten steps may miss the border by
  // a rounding error.
  for (const double width : {100., 80., 33.3}) {
    Parallels parallels;
    QORBody* const plate = Shapes::Rectangle(&parallels.factory, 200, width);
    for (const std::vector<double>& offsets : {std::vector<double>(10, width / 10), std::vector<double>{width}}) {
      QORBody* const last = parallels.Run(plate, Shapes::WireOf(plate, {{100, 0, 0}}), offsets).back();
      ASSERT_TRUE(last);
      // It must come as one whole line, not in bits where it falls just outside.
      EXPECT_EQ(last->GetNbDomains(), 1);
      EXPECT_NEAR(Measures::Length(last), 200, 1e-3);
    }
  }
}

TEST(AutoParallel, MissingOnesAreReplacedByOtherKinds) {
  Parallels parallels;
  QORBody* const plate = Shapes::Rectangle(&parallels.factory, 40, 30);
  QORBody* const guide = Shapes::Polyline(&parallels.factory, {{0, 20, 0}, {40, 20, 0}});
  // From 20 a step of 15 leads to 35, beyond the plate, which ends at 30.
  EXPECT_FALSE(parallels.Run(plate, guide, {15})[0]);
  const std::unique_ptr<QORTopOpInError> warning(parallels.operation->GetWarning());
  ASSERT_TRUE(warning);
  EXPECT_TRUE(QORParallelMissing == warning->GetKey());

  QORTopAutoParallel& again = parallels.Make(plate, guide, {15});
  // Without a spec the parallel above was null; with this one the run has to give a line. The spec
  // is handed over by address and stays alive through the run.
  const QORAutoParallelFallback spec(0, 0);
  again.SetListOfSpecs(1, &spec);
  again.Run();
  QORBody* const beyond = parallels.Results()[0];  // on the plate as it goes on
  ASSERT_TRUE(beyond);
  EXPECT_NEAR(Measures::Distance(beyond, {20, 35, 0}), 0, 1e-4);
}

// The parallel beyond the plate has an inner corner at (100, 105.025), where it turns by 5.72 degrees.
TEST(AutoParallel, ReplacementsAreAsSmoothAsWanted) {
  for (const short smoothing : {0, 1, 2}) {
    Parallels parallels;
    QORBody* const plate = Shapes::Rectangle(&parallels.factory, 200, 100);
    QORBody* const guide = Shapes::Polyline(&parallels.factory, {{0, 95, 0}, {100, 90, 0}, {200, 95, 0}});
    // The last value is how far a smoothed line may leave the exact one; the checks at the end
    // hold it to that.
    const QORAutoParallelFallback spec(1, smoothing, 0.5);
    parallels.Make(plate, guide, {15}).SetListOfSpecs(1, &spec);
    parallels.operation->Run();
    QORBody* const line = parallels.Results()[0];
    ASSERT_TRUE(line);
    QORWire* const wire = line->GetDomain(1)->CastToWire();
    double kink = 0;
    // Vertex i lies between the edges i and i + 1, so the last edge has no partner. With a single
    // edge the kink stays 0.
    for (int i = 1; i < wire->GetNbEdges(); i++) {
      QORMathVector before, behind;
      wire->GetEdge(i)->EvalTangentAtVertex(wire->GetVertex(i), before);
      wire->GetEdge(i + 1)->EvalTangentAtVertex(wire->GetVertex(i), behind);
      // The cross product of the two tangents is as long as the sine of the angle between them;
      // the largest one counts.
      kink = std::max(kink, (before ^ behind).Norm());
    }
    EXPECT_NEAR(kink, smoothing ? 0 : std::sin(2 * std::atan(0.05)), QORSmoothAngle / 5);
    // Measured square to the sides of the guide, 15 become 15 / cos(atan(0.05)) at the corner,
    // where 0.05 is the slope of 5 in 100.
    const double off = Measures::Distance(line, {100, 90 + 15 / std::cos(std::atan(0.05)), 0});
    // A smoothed line has to cut the corner by a noticeable amount, or nothing was smoothed, yet
    // by no more than the 0.5 of the spec.
    EXPECT_GE(off, smoothing ? 0.005 : 0);
    EXPECT_LE(off, smoothing ? 0.5 : 1e-4);
  }
}

TEST(AutoParallel, TellsWhatIsMissingOrElsewhere) {
  Parallels parallels;
  QORBody* const plate = Shapes::Rectangle(&parallels.factory, 40, 30);
  QORBody* const guide = Shapes::Polyline(&parallels.factory, {{0, 20, 0}, {40, 20, 0}});
  parallels.distance.reset(QORCreateTopGeodesicDistanceTool(&parallels.factory, {}, 1, nullptr));
  QORDistanceTool* const tool = parallels.distance.get();
  QORGeoFactory* const factory = &parallels.factory;
  // Missing arguments are refused when the operator is made, before any run. Each call leaves out
  // one of them.
  EXPECT_EQ(KeyOf([&] { QORCreateTopAutoParallel(factory, {}, nullptr, guide, tool); }), "TopOpInNull");
  EXPECT_EQ(KeyOf([&] { QORCreateTopAutoParallel(factory, {}, plate, nullptr, tool); }), "TopOpInNull");
  // Two typed nulls, because a bare nullptr could not choose between the two kinds of tool.
  QORDistanceTool* const none = nullptr;
  QORIVUXDistanceTool* const noneShared = nullptr;
  EXPECT_EQ(KeyOf([&] { QORCreateTopAutoParallel(factory, {}, plate, guide, none); }), "TopOpInNull");
  EXPECT_EQ(KeyOf([&] { QORCreateTopAutoParallel(factory, {}, plate, guide, noneShared); }), "TopOpInNull");
  EXPECT_EQ(KeyOf([&] { QORCreateTopAutoParallel(nullptr, {}, plate, guide, tool); }), "TopOpInNull");
  EXPECT_EQ(KeyOf([&] { parallels.Run(guide, guide, {5}); }), "NullPointer");  // nothing to lie on
  QORBody* const above = Shapes::Polyline(&parallels.factory, {{0, 20, 5}, {40, 20, 5}});
  EXPECT_EQ(KeyOf([&] { parallels.Run(plate, above, {5}); }), "TopOpInNotLyingOn");
  // A little beside it is near enough.
  QORBody* const low = Shapes::Polyline(&parallels.factory, {{0, 20, .1}, {40, 20, .1}});
  EXPECT_NEAR(Measures::Distance(parallels.Run(plate, low, {5})[0], {10, 25, 0}), 0, 1e-4);
  // The guide runs on to 60, but the plate ends at 40. The 20 on the plate get their parallel, and
  // a warning tells that only a part was used.
  QORBody* const half = Shapes::Polyline(&parallels.factory, {{20, 20, 0}, {60, 20, 0}});
  EXPECT_NEAR(Measures::Length(parallels.Run(plate, half, {5})[0]), 20, 1e-4);
  const std::unique_ptr<QORTopOpInError> warning(parallels.operation->GetWarning());
  ASSERT_TRUE(warning);
  EXPECT_TRUE(QORParallelPartOfGuide == warning->GetKey());
}

// Also where the guide runs a little beside the support, or has wires that are left out. Near the pole of a ball the
// parallel is thrown on it.
TEST(AutoParallel, HistoriesBeginWithTheGivenGuide) {
  Parallels parallels;
  QORGeoFactory& factory = parallels.factory;
  QORBody* const plate = Shapes::Rectangle(&factory, 200, 100);
  QORBody* const beside = Shapes::Polyline(&factory, {{0, 50, 0.05}, {200, 50, 0.05}});
  // One body with two wires, at 50 and at 20, each with a vertex in its middle.
  QORBody* const both = factory.CreateBody();
  for (const double y : {50, 20})
    both->AddDomain(Shapes::Polyline(&factory, {{0, y, 0}, {100, y, 0}, {200, y, 0}})->GetDomain(1));
  both->Complete();
  for (QORBody* guide : {beside, both}) {
    // The offset 0 gives the guide itself as laid on the plate. Its history too has to start from
    // the given body, not from a copy made on the way.
    QORTopAutoParallel& operation = parallels.Make(plate, guide, {0, 5});
    operation.Run();
    for (operation.BeginningResult(); operation.NextResult();) {
      // A journal for each result, so that it is checked against its own line only.
      QORVUXJournalList journal;
      QORBody* const line = operation.GetResult(&journal);
      EXPECT_TRUE(JournalIsComplete({guide}, line, &journal, {plate}));
    }
  }
  QORBody* const ball = Shapes::Sphere(&factory, 10);
  QORBody* const equator = Shapes::Circle(&factory, 10);
  // From the equator to the pole it is a quarter of the circumference, 10 * pi / 2 = 5 pi. The
  // ring stays 0.05 short of it.
  QORTopAutoParallel& operation = parallels.Make(ball, equator, {5 * QORPI - 0.05});
  operation.Run();
  operation.BeginningResult(), operation.NextResult();
  QORVUXJournalList journal;
  QORBody* const ring = operation.GetResult(&journal);
  // A list that is not empty proves that the ring was thrown on the ball; without that the check
  // of the journal would not reach this case.
  QORRawCollint thrown;
  operation.GetListOfProjectedParallels(thrown);
  ASSERT_TRUE(ring && thrown.Size());
  EXPECT_TRUE(JournalIsComplete({equator}, ring, &journal, {ball}));
}

TEST(AutoParallel, ReplaysWithItsHistory) {
  Parallels parallels;
  QORBody* const plate = Shapes::Rectangle(&parallels.factory, 200, 100);
  QORBody* const guide = Shapes::Polyline(&parallels.factory, {{0, 50, 0}, {100, 60, 0}, {200, 50, 0}});
  // The sums are 10, 20 and -20, so the row also changes sides.
  QORTopAutoParallel& operation = parallels.Make(plate, guide, {10, 10, -40});
  EXPECT_TRUE(ReplaysAlike(operation));
  for (operation.BeginningResult(); operation.NextResult();) {
    QORVUXJournalList journal;
    QORBody* const line = operation.GetResult(&journal);
    EXPECT_TRUE(JournalIsComplete({guide}, line, &journal, {plate}));
  }

  QORRawColldouble offsets;
  for (double offset : {10, 10, -40}) offsets.Append(offset);
  // Unlike the row it gives its three parallels as the domains of one body.
  QORTopAutoParallelVUXReplay all(&parallels.factory, parallels.data,
                                  QORCreateTopGeodesicDistanceTool(&parallels.factory, {}, 1, nullptr), plate, guide,
                                  offsets);
  EXPECT_TRUE(ReplaysAlike(all));
  EXPECT_EQ(all.GetResult()->GetNbDomains(), 3);
}

// The first records hold no replacements.
TEST(AutoParallel, FirstRecordsAreRead) {
  Parallels parallels;
  QORBody* const guide = Shapes::Polyline(&parallels.factory, {{0, 50, 0}, {200, 50, 0}});
  QORTopAutoParallel& operation = parallels.Make(Shapes::Rectangle(&parallels.factory, 200, 100), guide, {10});
  // Writes the operator's own part in the form of version 1. The order of the values is the order
  // in which they are read. The operation has one offset and the record two, so two lines in the
  // end show that the record was used.
  const OlderRecord again(operation, "Own", 1, [](QORVUXStream& ioStream) {
    ioStream.WriteShort(1, "iVersion");
    ioStream.WriteShort(QORDistanceTool::QORGeodesic, "DistanceType"), ioStream.WriteShort(1, "Orientation");
    ioStream.WriteLong(2, "Number of Parallels");
    for (const double offset : {10, 20}) ioStream.WriteDouble(offset, "offset distance");
  });
  again.Run();
  int lines = 0;
  auto& row = dynamic_cast<QORTopAutoParallel&>(again.GetOperation());
  for (row.BeginningResult(); row.NextResult();) lines++;
  EXPECT_EQ(lines, 2);
}

TEST(AutoParallel, FormsForALookAtThem) {
  // The switches are read once in a process: each case has its own.
  testing::GTEST_FLAG(death_test_style) = "threadsafe";
  // The guide crosses the edge between two plates, so each of the two parallels has 2 edges, 4
  // together. The rows tell how a switch changes this: no results at all, one edge for each, both
  // marked as projected, or both in one body.
  const struct {
    const char *variable, *value;
    int results, edges, projected;
  } cases[] = {{"", "", 2, 4, 0},
               {"VUX_AutoPar_ResultMode", "1", 0, 0, 0},
               {"VUX_AutoPar_ResultMode", "2", 2, 2, 0},
               {"VUX_AutoPar_ResultMode", "4", 2, 4, 2},
               {"VUX_AutoPar_SingleResultBody", "1", 1, 4, 0}};
  for (const auto& one : cases) {
    SCOPED_TRACE(std::string(one.variable) + " " + one.value);
    // Runs in the child process. The switch has to be set before anything in there reads it.
    auto run = [&] {
      setenv(one.variable, one.value, 1);
      QORVUXActivateDebug("");
      Parallels parallels;
      // A bow on two plates side by side, across the edge between them.
      QORListPtrQORBody sheets;
      sheets.Append(Shapes::Plate(&parallels.factory, {0, 0, 0}, {40, 0, 0}, {0, 60, 0}));
      sheets.Append(Shapes::Plate(&parallels.factory, {40, 0, 0}, {40, 0, 0}, {0, 60, 0}));
      const std::unique_ptr<QORTopOperator> join(QORCreateTopAssemble(&parallels.factory, {}, sheets));
      join->Run();
      QORBody* const guide = Shapes::Polyline(&parallels.factory, {{0, 20, 0}, {80, 20, 0}});
      int edges = 0, count = 0;
      for (QORBody* line : parallels.Run(join->GetResult(), guide, {10, 10})) {
        int vertices, more, faces, volumes;
        // A missing parallel counts as a result but adds no edges.
        if (line) line->GetNbCells(vertices, more, faces, volumes), edges += more;
        count++;
      }
      QORRawCollint projected;
      parallels.operation->GetListOfProjectedParallels(projected);
      // EXPECT_EXIT compares what is written to stderr, so the numbers are told there.
      std::fprintf(stderr, "%d results, %d edges, %d projected\n", count, edges, projected.Size());
      std::exit(0);
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(0),
                std::to_string(one.results) + " results, " + std::to_string(one.edges) + " edges, " +
                    std::to_string(one.projected) + " projected");
  }
}

// Both operators, the row and the one that gives a single body, must tell the offsets they were
// asked for, the tags of the bodies they made, and the journal.
TEST(AutoParallel, TracesTellWhatWasAskedForAndWhatCame) {
  Parallels parallels;
  QORBody* const plate = Shapes::Rectangle(&parallels.factory, 200, 100);
  QORBody* const guide = Shapes::Polyline(&parallels.factory, {{0, 50, 0}, {200, 50, 0}});
  QORTopAutoParallel& row = parallels.Make(plate, guide, {10, 10});
  row.Run();
  QORRawColldouble offsets;
  for (const double offset : {10, 10}) offsets.Append(offset);
  QORTopAutoParallelVUXReplay all(&parallels.factory, parallels.data,
                                  QORCreateTopGeodesicDistanceTool(&parallels.factory, {}, 1, nullptr), plate, guide,
                                  offsets);
  all.Run();
  for (QORTopOperator* operation : {static_cast<QORTopOperator*>(&row), static_cast<QORTopOperator*>(&all)}) {
    // The walk belongs to the row; the other has just one body to look for.
    std::vector<QORBody*> bodies = parallels.Results();
    if (operation == &all) bodies = {all.GetResult()};
    QORVUXOutput asked("", 3), came("", 3);
    operation->Dump(asked), operation->DumpOutput(came);
    const std::string request = asked.Get(), outcome = came.Get();
    for (const char* told : {"Number of Parallels : 2\n", "offset distance : 10\n", "-> No Fallback"})
      EXPECT_NE(request.find(told), std::string::npos) << told << request;
    for (QORBody* body : bodies)
      EXPECT_NE(outcome.find("Body  : " + std::to_string(body->GetPersistentTag()) + "\n"), std::string::npos);
    EXPECT_NE(outcome.find("QOREdge"), std::string::npos) << "the journal";
  }
}

// Besides the row itself, with all parallels in one body. The switch is read once in a process.
TEST(AutoParallel, OneBodyIsRecordedAsAWhole) {
  testing::GTEST_FLAG(death_test_style) = "threadsafe";
  const auto run = [] {
    setenv("VUX_AutoPar_SingleResultBody", "1", 1);
    QORVUXActivateDebug("");
    const std::string folder = testing::TempDir() + "/one-body";
    // Emptied first, or records from an earlier run would be counted too.
    std::filesystem::remove_all(folder), std::filesystem::create_directory(folder);
    Parallels parallels;
    QORBody* const plate = Shapes::Rectangle(&parallels.factory, 200, 100);
    QORBody* const guide = Shapes::Polyline(&parallels.factory, {{0, 50, 0}, {200, 50, 0}});
    QORTopAutoParallel& row = parallels.Make(plate, guide, {10, 10});
    // Only operators of this name are recorded. It starts before the run and stops before the
    // records are played, so that playing adds none.
    QORVUXReplayRecord::Start(folder.c_str(), "QORTopAutoParallelVUXReplay");
    row.Run();
    QORVUXReplayRecord::Stop();
    int same = 0, all = 0;
    for (const auto& record : std::filesystem::directory_iterator(folder)) {
      QORVUXOutput out("", 3);
      // Play() gives 0 when the record replays as it was.
      all++, same += QORVUXReplayHarness::Play(record.path().c_str(), out) == 0;
    }
    std::fprintf(stderr, "%d of %d records replay", same, all);
    std::exit(0);
  };
  // Exactly one record is expected, for the row as a whole and not one for each parallel.
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "1 of 1 records replay");
}
