// Wires at a distance from a guide.
#include "Operators/Parallel.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>

#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"

namespace {

// The factory and the journal last as long as the Maker, not as long as one run, so bodies built
// for a test can be used in several runs. Runs of the same Maker share one journal, so a journal
// check belongs directly after the run it is about, before another run can add to it.
struct Maker {
  QORGeoFactory factory;
  QORVUXJournalList journal;
  // Builds a chain: the constant law goes into the distance tool, that into the extrapolating
  // tool, and that into the parallel. Each link is passed on as a raw pointer, so the order of the
  // unique_ptrs matters: they are destroyed backwards, the user before what it uses. The result is
  // still used after the operator is gone, and it is null when no parallel is found on the
  // support.
  QORBody* Run(QORBody* iSupport, QORBody* iGuide, short iSide, double iDistance, bool iGeodesic = false,
               int iExtend = 0) {
    QORTopData data(nullptr, &journal);
    QORLaw* law = factory.CreateConstantLaw(iDistance);
    std::unique_ptr<QORDistanceTool> distance(iGeodesic
                                                  ? QORCreateTopGeodesicDistanceTool(&factory, data, iSide, law)
                                                  : QORCreateTopEuclidianDistanceTool(&factory, data, iSide, law));
    std::unique_ptr<QORExtrapolParallelTool> tool(
        CreateExtrapolParallelTool(&factory, data, distance.get(), iSupport, iExtend));
    std::unique_ptr<QORTopParallel> parallel(QORCreateTopParallel(tool.get(), iGuide));
    parallel->Run();
    return parallel->GetResult();
  }
};

}  // namespace

TEST(Parallel, InsideItMeetsItselfAndOutsideItGoesRoundTheCorners) {
  // Round a square of 10 in a plate whose normal points up; the square runs so that its inside is on the left.
  Maker maker;
  QORBody* plate = Shapes::Sheet(&maker.factory, {-10, -10, 0}, {30, 0, 0}, {0, 30, 0});
  QORBody* square = Shapes::Polyline(&maker.factory, {{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}, {0, 0, 0}});
  QORBody* inside = maker.Run(plate, square, 1, 2);
  ASSERT_TRUE(inside);
  // Neighbouring sides meet at points such as (2, 2), so each side of 10 loses 2 at both ends and
  // 6 remain.
  EXPECT_NEAR(Measures::Length(inside), 4 * 6, 1e-5);
  EXPECT_TRUE(JournalIsComplete({square}, inside, &maker.journal, {plate}));
  QORBody* outside = maker.Run(plate, square, -1, 2);
  ASSERT_TRUE(outside);
  // Outside, the sides keep their length of 10, and a quarter circle of radius 2 closes the gap at
  // each corner. The four quarters add up to one full circle of 2π · 2.
  EXPECT_NEAR(Measures::Length(outside), 4 * 10 + 2 * M_PI * 2, 1e-4);
  EXPECT_TRUE(outside->GetDomain(1)->IsClosed());
}

TEST(Parallel, ItCrossesEdgesAndIsMeasuredOnTheSkinOrThroughSpace) {
  // A line on the bottom of an open box, 2 before a wall. Laid flat, the parallel at 5 runs 3 up the wall; through
  // space at √(5² − 2²).
  Maker maker;
  QORBody* box = Shapes::OpenBox(&maker.factory);
  QORBody* line = Shapes::Polyline(&maker.factory, {{8, 2, 0}, {8, 8, 0}});
  for (bool geodesic : {true, false}) {
    double height = geodesic ? 3 : std::sqrt(21.);
    QORBody* found = nullptr;
    // The test does not assume which side number faces the wall; it runs both and tells them apart
    // by position. Away from the wall the bottom is flat, so both ways of measuring give x = 8 - 5
    // = 3.
    for (short side : {1, -1}) {
      QORBody* parallel = maker.Run(box, line, side, 5, geodesic);
      ASSERT_TRUE(parallel);
      EXPECT_NEAR(Measures::Length(parallel), 6, 1e-5);
      if (Measures::Distance(parallel, {10, 5, height}) < 1e-5)
        found = parallel;
      else
        EXPECT_NEAR(Measures::Distance(parallel, {3, 5, 0}), 0, 1e-5);  // on the other side, on the bottom
    }
    ASSERT_TRUE(found);
    // Lying on the wall in space is not enough: the edge must also name the wall as its carrier in
    // the box. These lists count from 1.
    QORListPtrQORCell carriers;
    Shapes::EdgeAt(found, {10, 5, height})->GetSupports(box, carriers);
    EXPECT_EQ(carriers[1], Shapes::FaceAt(box, {10, 5, 5}));
  }
}

TEST(Parallel, BeyondTheSupportOnlyWhenItIsExtended) {
  Maker maker;
  QORBody* plate = Shapes::Rectangle(&maker.factory, 20, 10);
  QORBody* line = Shapes::Polyline(&maker.factory, {{2, 8, 0}, {18, 8, 0}});
  // The line at y = 8 moves to y = 13, but the plate ends at y = 10. Without extension the run
  // gives null and does not throw.
  EXPECT_FALSE(maker.Run(plate, line, 1, 5));
  QORBody* beyond = maker.Run(plate, line, 1, 5, false, 1);
  ASSERT_TRUE(beyond);
  EXPECT_NEAR(Measures::Distance(beyond, {10, 13, 0}), 0, 1e-5);
  EXPECT_NEAR(Measures::Length(beyond), 16, 1e-5);
}

TEST(Parallel, ShortEdgesVanish) {
  // A step of 1 in the guide disappears in a parallel at 3 on its inner side.
  Maker maker;
  QORBody* plate = Shapes::Rectangle(&maker.factory, 40, 40);
  QORBody* guide = Shapes::Polyline(&maker.factory, {{5, 10, 0}, {20, 10, 0}, {21, 11, 0}, {21, 30, 0}});
  QORBody* parallel = maker.Run(plate, guide, 1, 3);
  ASSERT_TRUE(parallel);
  // The neighbours' parallels, y = 13 and x = 18, meet at (18, 13). That point is 5 / √2, about
  // 3.54, from the line of the slanted step, so the step's own parallel at 3 falls behind the
  // corner and adds no edge.
  EXPECT_NEAR(Measures::Length(parallel), (18 - 5) + (30 - 13), 1e-4);
}

// A rectangle 20 x 10 without two of its corners, 0.1 each way: in the parallel at 1 these are sharp again.
TEST(Parallel, ItDoesNotMatterWhereAClosedGuideBegins) {
  Maker maker;
  QORBody* const plate = Shapes::Sheet(&maker.factory, {-10, -10, 0}, {40, 0, 0}, {0, 30, 0});
  std::vector<QORMathPoint> corners = {{0.1, 0, 0}, {20, 0, 0}, {20, 9.9, 0}, {19.9, 10, 0}, {0, 10, 0}, {0, 0.1, 0}};
  // Each pass begins the ring one corner later. A short edge is thus the last one of the ring when
  // i is 0 or 3, the first when i is 2 or 5, and in the middle otherwise, so it also has to vanish
  // across the seam.
  for (size_t i = 0; i < corners.size(); i++) {
    std::vector<QORMathPoint> ring = corners;
    ring.push_back(ring[0]);
    QORBody* const inside = maker.Run(plate, Shapes::Polyline(&maker.factory, ring), 1, 1);
    ASSERT_TRUE(inside) << i;
    // A distance of 1 on both sides turns 20 x 10 into 18 x 8. Exactly four edges means that
    // neither the short edges nor the starting point leave an extra piece.
    EXPECT_NEAR(Measures::Length(inside), 2 * (18 + 8), 1e-4) << i;
    EXPECT_EQ(inside->GetEdges().Size(), 4) << i;
    std::ranges::rotate(corners, corners.begin() + 1);
  }
}

// A step up of 1, which vanishes in the parallel at 3 above it; after it an arc goes round its upper corner. A hook of
// 0.5 at the end of a guide bends back before its parallel at 1, and there is none. A slot 1 wide has none at 3.
TEST(Parallel, ItDoesNotMatterWhichWayAGuideRuns) {
  Maker maker;
  QORBody* const plate = Shapes::Sheet(&maker.factory, {-50, -50, 0}, {100, 0, 0}, {0, 100, 0});
  for (const bool isTurned : {false, true}) {
    SCOPED_TRACE(isTurned);
    // Reversing the points swaps left and right, so the side changes sign too and the parallel is
    // expected in the same place. The guide is taken by value, which leaves the caller's hook and
    // slot as they were for the next pass.
    const auto run = [&](std::vector<QORMathPoint> guide, double distance) {
      if (isTurned) std::ranges::reverse(guide);
      return maker.Run(plate, Shapes::Polyline(&maker.factory, guide), isTurned ? -1 : 1, distance);
    };
    QORBody* const step = run({{0, 0, 0}, {20, 0, 0}, {20, 1, 0}, {40, 1, 0}}, 3);
    ASSERT_TRUE(step);
    // The arc of radius 3 round (20, 1) cuts the line y = 3 where the height over its centre is 2,
    // at x = 20 - √5. From there it turns by acos(2/3) up to (20, 4), and the last 20 run straight
    // along y = 4.
    EXPECT_NEAR(Measures::Length(step), 20 - std::sqrt(5.) + 3 * std::acos(2 / 3.) + 20, 1e-4);
    const std::vector<QORMathPoint> hook = {{0, 0, 0}, {20, 0, 0}, {20, 0.5, 0}};
    const std::vector<QORMathPoint> slot = {{0, 0, 0},  {20, 0, 0},  {20, -9, 0}, {21, -9, 0}, {21, 0, 0},
                                            {40, 0, 0}, {40, 20, 0}, {0, 20, 0},  {0, 0, 0}};
    for (const auto& [guide, distance] : {std::pair(hook, 1.), std::pair(slot, 3.)}) {
      // The context catches what the run throws and hands it back as a pointer the caller owns;
      // null means that nothing was thrown.
      const std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] { run(guide, distance); }));
      ASSERT_TRUE(error) << distance;
      EXPECT_NE(std::string(error->GetShortMessage()).find("too short"), std::string::npos) << error->GetShortMessage();
    }
  }
}

TEST(Parallel, InsideACircleThereIsNoneBeyondItsMiddle) {
  Maker maker;
  QORBody* plate = Shapes::Sheet(&maker.factory, {-20, -20, 0}, {40, 0, 0}, {0, 40, 0});
  QORBody* circle = Shapes::Circle(&maker.factory, 10);
  // A circle of 10 with a distance of 4 leaves a radius of 6, so a length of 12π. A distance of 12
  // passes the centre, and an error is expected instead of a wire.
  EXPECT_NEAR(Measures::Length(maker.Run(plate, circle, 1, 4)), 12 * M_PI, 1e-4);
  std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] { maker.Run(plate, circle, 1, 12); }));
  EXPECT_TRUE(error) << "it would run backwards, on a circle of 2";
}

TEST(AutoParallel, GeodesicsRunOverEdgesUntilTheBorder) {
  // From a line on the bottom of an open box, 2 before a wall 10 high: 1 further on the bottom, 3 further 2 up the
  // wall, and 20 further beyond its upper border.
  QORGeoFactory factory;
  QORBody* box = Shapes::OpenBox(&factory);
  QORBody* line = Shapes::Polyline(&factory, {{8, 2, 0}, {8, 8, 0}});
  QOREdge* guide = Shapes::EdgeAt(line, {8, 5, 0});
  QORFace* bottom = Shapes::FaceAt(box, {5, 5, 0});
  short inShell = 0;
  // The side of the face depends on two signs: the face's own orientation on its surface and its
  // orientation in the shell. Their product goes to the computer below.
  dynamic_cast<QORShell*>(box->GetDomain(1))->GetOrientation(bottom, inShell);
  QORListPtrQORFace faces;
  faces.Append(bottom);
  faces.Append(Shapes::FaceAt(box, {10, 5, 5}));
  QORCrvLimits limits;
  guide->GetLimits(limits);
  QORListValQORCrvParam samples;
  // One line of points is computed for each sample along the guide. The second sample, halfway at
  // y = 5, is the one examined below.
  for (double share : {0., .5, 1.}) {
    QORCrvParam sample;
    sample.SetParam(share, limits);
    samples.Append(sample);
  }
  // Each increment counts from the previous point, not from the guide. After 1 and 3 the total is
  // 4: 2 to the wall and 2 up it. The third brings it to 24, past the border at 2 + 10 = 12.
  QORRawColldouble increments;
  for (double increment : {1., 3., 20.}) increments.Append(increment);

  int found = 0;
  for (short side : {1, -1}) {
    QORDistanceTool tool(QORDistanceTool::QORGeodesic, side, nullptr);
    QORParallelConnectTool connect(nullptr, &tool);
    connect.AddAttribute(box, box->GetDomain(1), line->GetDomain(1), guide);
    connect.SetVariableAttribute(bottom);
    auto* function = tool.GetExplicitFunctionForAutoParallel(nullptr, &factory, &connect, increments);
    QORGeodesicAutoParallelComputer computer(nullptr, &factory, bottom->GetSurface(), guide->GetCurve(), limits, 1,
                                             bottom->GetOrientation() * inShell, &connect, function, samples, .1,
                                             faces);
    computer.SetListOfOffsets(increments);
    // Running out over the border is no failure: the run still returns 0 and the line simply has
    // fewer points.
    EXPECT_EQ(computer.Run(), 0);
    QORListPtrQORMathSetOfPointsND points, places;
    computer.GetResult(points, places);
    ASSERT_EQ(points.Size(), 3);
    QORMathPoint first;
    // The list of sets counts from 1, but the points in a set count from 0. Point 0 lies on the
    // guide, so point 1 is the first that shows the direction, at x = 9 towards the wall.
    points[2]->GetPoint(1, first);
    if (first[0] > 8) {
      found++;
      const QORMathPoint expected[3] = {{8, 5, 0}, {9, 5, 0}, {10, 5, 2}};
      ASSERT_EQ(points[2]->GetNumberOfPoints(), 3);
      for (int n = 0; n < 3; n++) {
        QORMathPoint point, onFace;
        double place[6];
        points[2]->GetPoint(n, point);
        EXPECT_NEAR(point.DistanceTo(expected[n]), 0, 1e-6);
        places[2]->GetPoint(n, place);
        EXPECT_EQ(place[5], n < 2 ? 1 : 2);
        // The first two values of a place are surface parameters and the last is the number of the
        // face in the list given above: 1 for the bottom, 2 for the wall. Evaluating that surface
        // must lead back to the same point in space.
        QORSurface* surface = faces[int(place[5])]->GetSurface();
        surface->EvalPoint(surface->CreateParam(place[0], place[1]), onFace);
        EXPECT_NEAR(onFace.DistanceTo(point), 0, 1e-6);
        EXPECT_NEAR(place[3], 1, 1e-6);  // the parallel runs like the guide, along y
      }
      QORListPtrQOREdge ends;
      function->GetEndEdgeInformation(ends);
      ASSERT_EQ(ends.Size(), 1);
      EXPECT_EQ(ends[1], Shapes::EdgeAt(box, {10, 5, 10}));
    }
    tool.RemoveExpliFunc();
    // The lists hold plain pointers, so the sets are deleted here, one by one.
    for (auto* sets : {&points, &places})
      for (QORMathSetOfPointsND* set : *sets) delete set;
  }
  // Guards against a test that passes without checking anything: just one of the two sides must
  // have met the wall.
  EXPECT_EQ(found, 1);
}

TEST(Parallel, ASharedDistanceToolLastsAsLongAsItIsNeeded) {
  QORGeoFactory factory;
  QORBody* const plate = Shapes::Rectangle(&factory, 40, 30);
  QORBody* const guide = Shapes::Polyline(&factory, {{0, 20, 0}, {40, 20, 0}});
  QORIPGMTopDistanceTool* const distance =
      QORPGMCreateTopGeodesicDistanceTool(&factory, {}, 1, factory.CreateConstantLaw(15));
  EXPECT_TRUE(distance->IsConstantLaw());
  const std::unique_ptr<QORExtrapolParallelTool> tool(
      QORVUXCreateExtrapolParallelTool(&factory, {}, distance, plate, 1));
  // Gives up the caller's reference before the tool is used, so the tool must hold one of its own
  // until the run is over. The result at 20 + 15 = 35 lies beyond the plate's edge at 30, which
  // needs the extension by 1.
  distance->Release();
  const std::unique_ptr<QORIPGMTopParallel> parallel(QORPGMCreateTopParallelMostContinuous(tool.get(), guide));
  parallel->Run();
  EXPECT_NEAR(Measures::Distance(parallel->GetResult(), {20, 35, 0}), 0, 1e-4);
}
