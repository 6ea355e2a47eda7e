/*
 * Lays lines at given distances from a guide on small skins and compares their lengths, places and
 * counts of pieces with values worked out by hand. The helper Row owns the factory in which a test
 * builds its shapes and in which the lines are made, so it has to outlive the bodies used. Run
 * turns plain distances into an operator, runs it and hands back its results in order; the tests
 * then match them by index to the distances they asked for. A null entry stands for a distance at
 * which there is no line. The operator stays in Row after a run, so that gaps at holes can be
 * asked for afterwards.
 */
#include "Operators/ParallelRow.h"

#include <tuple>

#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"
#include "Support/ThinParts.h"

namespace {

// The factory is declared first and so is destroyed last: the operator made with it goes before it
// does.
struct Row {
  QORGeoFactory factory;
  std::unique_ptr<QORTopParallelRow> row;
  // A positive distance lies to the left of the guide's direction when the skin is seen against
  // its normal, a negative one to the right. Each call replaces the operator of the call before,
  // so questions put to row concern the latest run alone.
  std::vector<QORBody*> Run(QORBody* iSkin, QORBody* iGuide, const std::vector<double>& iDistances) {
    std::vector<QORTopParallelRow::Line> lines;
    for (double distance : iDistances) lines.push_back({distance});
    row.reset(QORCreateTopParallelRow(&factory, {}, iSkin, iGuide, lines));
    if (QORError* error = VUXTkCompatCtx::Run([&] { row->Run(); })) {
      ADD_FAILURE() << error->GetShortMessage();
      error->Flush();
      // As many nulls as there are distances, so that a caller who indexes the result stays in
      // range after a failed run.
      return std::vector<QORBody*>(iDistances.size());
    }
    std::vector<QORBody*> bodies;
    // BeginningResult stands before the first result, hence NextResult comes before the first
    // GetResult. Each line gets a fresh journal, which is checked for that line alone.
    for (row->BeginningResult(); row->NextResult();) {
      QORVUXJournalList journal;
      bodies.push_back(row->GetResult(&journal));
      // The null has been stored already: skipping it altogether would shift the later lines away
      // from their distances.
      if (!bodies.back()) continue;
      EXPECT_TRUE(JournalIsComplete({iGuide}, bodies.back(), &journal, {iSkin}));
    }
    return bodies;
  }
};

}  // namespace

TEST(ParallelRow, OnAPlateTheyAreStraightOnBothSides) {
  Row maker;
  QORBody* const plate = Shapes::Rectangle(&maker.factory, 200, 100);
  QORBody* const guide = Shapes::Polyline(&maker.factory, {{0, 50, 0}, {200, 50, 0}});
  const std::vector<QORBody*> lines = maker.Run(plate, guide, {5, 20, -30, 60});
  ASSERT_EQ(lines.size(), 4u);
  // The guide runs along y = 50, so 5, 20 and -30 lead to 55, 70 and 20. The fourth, 60, would lie
  // at 110, beyond the plate's border at 100, and gives no line.
  const double heights[] = {55, 70, 20};
  for (int i = 0; i < 3; i++) {
    ASSERT_TRUE(lines[i]);
    EXPECT_NEAR(Measures::Length(lines[i]), 200, 1e-6);
    EXPECT_NEAR(Measures::Distance(lines[i], {30, heights[i], 0}), 0, 1e-6);
    EXPECT_EQ(lines[i]->GetDomain(1)->GetNbCells(), 1);
  }
  EXPECT_FALSE(lines[3]);
}

TEST(ParallelRow, RoundACylinderAndOverABend) {
  Row maker;
  QORBody* const post = Shapes::Cylinder(&maker.factory, 20, 100);
  QORBody* const ruling = Shapes::Polyline(&maker.factory, {{20, 0, 0}, {20, 0, 100}});
  // On a radius of 20 a way of 10π is a quarter turn. Both lines stand square to the ruling as
  // seen from the axis, 20√2 from it in a straight line, and 20 from the axis itself.
  for (QORBody* line : maker.Run(post, ruling, {10 * QORPI, -10 * QORPI})) {
    ASSERT_TRUE(line);
    EXPECT_NEAR(Measures::Length(line), 100, 1e-3);
    EXPECT_NEAR(Measures::Distance(line, {20, 0, 50}), 20 * std::sqrt(2), 1e-3);
    EXPECT_NEAR(Measures::Distance(line, {0, 0, 50}), 20, 1e-4);
  }

  QORBody* const bent = Shapes::Bar(&maker.factory, {{0, 0, 0}, {40, 0, 0}, {40, 0, 30}}, {0, 60, 0});
  QORBody* const across = Shapes::Polyline(&maker.factory, {{30, 0, 0}, {30, 60, 0}});
  // From x = 30, a way of 25 takes 10 to the bend at x = 40 and 15 up the wall, to z = 15. The
  // other way ends at x = 5 on the flat part.
  const std::vector<QORBody*> lines = maker.Run(bent, across, {25, -25});
  ASSERT_TRUE(lines[0] && lines[1]);
  // Which sign leads over the bend depends on how the face is oriented, so the test finds out
  // which line is which instead of assuming it.
  const double up = Measures::Distance(lines[0], {40, 20, 15}), down = Measures::Distance(lines[0], {5, 20, 0});
  EXPECT_NEAR(std::min(up, down), 0, 1e-6);
  QORBody* const behind = up < down ? lines[0] : lines[1];
  EXPECT_NEAR(Measures::Distance(behind, {40, 20, 15}), 0, 1e-6);
  EXPECT_NEAR(Measures::Length(behind), 60, 1e-6);
}

// The guide runs along the foot of a step, 1 high with a round of 0.4 on top, from one sharp upright to the other. Both
// uprights run out between that round and those along the sides: from there on the skin is smooth, and ways go on round
// their tips.
TEST(ParallelRow, ASharpEdgeThatRunsOutIsNoBorderBeyondItsTip) {
  constexpr double kRound = 0.4 * QORPI / 2, kTip = 0.6 + kRound;  // over a round, and from the guide to a tip
  Row maker;
  QORBody* const plate = Shapes::SteppedRoundPlate(&maker.factory);
  QORBody* const foot = Shapes::Polyline(&maker.factory, {{30, 0, 2}, {30, 30, 2}});
  const std::vector<QORBody*> lines = maker.Run(plate, foot, {5, -5});
  ASSERT_TRUE(lines[0] && lines[1]);
  // The way to the tip takes 0.6 up the wall and about 0.628 over the round, 1.228 in all. The
  // remaining 3.772 run along the top from x = 29.6, to about x = 25.83.
  const QORMathPoint onTop(29.6 - (5 - kTip), 15, 3);
  // The comparison serves as index: 0 if the first line passes near the point, else 1.
  QORBody* const up = lines[Measures::Distance(lines[0], onTop) > 1];
  EXPECT_NEAR(Measures::Distance(up, onTop), 0, 1e-3);
  // Unrolled, this is a right triangle at the tip: its long side is the remaining 3.772, one short
  // side leads 0.628 across the side's round, and the other is the way along x, about 3.72.
  const double beyond = 29.6 - std::sqrt(std::pow(5 - kTip, 2) - kRound * kRound);  // under the round of a side
  for (const double side : {0., 30.}) EXPECT_NEAR(Measures::Distance(up, {beyond, side, 2.6}), 0, 1e-3);
}

TEST(ParallelRow, CornersAreSharpInsideAndRoundOutside) {
  Row maker;
  QORBody* const plate = Shapes::Rectangle(&maker.factory, 100, 100);
  QORBody* const square =
      Shapes::Polyline(&maker.factory, {{30, 30, 0}, {70, 30, 0}, {70, 70, 0}, {30, 70, 0}, {30, 30, 0}});
  const std::vector<QORBody*> lines = maker.Run(plate, square, {1, 10, 25, -10});
  // Inwards each side of 40 loses the distance at both ends: 38 are left at 1, 20 at 10, and
  // nothing at 25, since the middle is only 20 away.
  EXPECT_NEAR(Measures::Length(lines[0]), 4 * 38, 1e-6);
  EXPECT_NEAR(Measures::Length(lines[1]), 4 * 20, 1e-6);
  EXPECT_EQ(lines[1]->GetDomain(1)->GetNbCells(), 4);
  EXPECT_FALSE(lines[2]) << "the middle is nearer";
  // Outwards the sides keep their 40, and a quarter circle of radius 10 joins them at each corner.
  // Four of these make one full circle of 20π, and sides and arcs together eight edges.
  EXPECT_NEAR(Measures::Length(lines[3]), 4 * 40 + 20 * QORPI, 1e-4);
  EXPECT_EQ(lines[3]->GetDomain(1)->GetNbCells(), 8);

  // Of its whole border inwards.
  QORBody* const border = Shapes::WireOf(plate, {{50, 0, 0}, {100, 50, 0}, {50, 100, 0}, {0, 50, 0}});
  EXPECT_NEAR(Measures::Length(maker.Run(plate, border, {20})[0]), 4 * 60, 1e-6);
}

TEST(ParallelRow, TurnsTwiceInANarrowStrip) {
  // Round three sides of a strip: there, across and back, so near to itself that one triangle of a mesh holds it all.
  const struct {
    // Twice the distance stays just below the width, so a short piece across is left: at width 4
    // and distance 1.98 it is 0.04 long.
    double width, lean, distance;  // the third side leans by so much
  } cases[] = {{4, 0, 1.98}, {1, .75, .475}, {1, .75, .485}, {.5, 0, .2}};
  for (const auto& one : cases) {
    SCOPED_TRACE(one.distance);
    Row maker;
    QORBody* const strip =
        Shapes::FlatFace(&maker.factory, {{0, 0, 0}, {20, 0, 0}, {20, one.width, 0}, {one.lean, one.width, 0}});
    QORBody* const guide = Shapes::WireOf(strip, {{10, 0, 0}, {one.lean / 2, one.width / 2, 0}, {10, one.width, 0}});
    QORBody* const line = maker.Run(strip, guide, {one.distance})[0];
    ASSERT_TRUE(line);
    const double slope = one.lean / one.width, stretch = std::hypot(1, slope);
    const double across = (one.width - 2 * one.distance) * stretch;
    // The leaning side shifts the two long pieces by unlike amounts, but their sum needs just the
    // mean. For width 1, lean 0.75 and distance 0.475 the stretch is 1.25, along is 19.03125 and
    // across 0.0625, which gives 38.125 in all.
    const double along = 20 - one.distance * stretch - one.lean / 2;  // the mean of both
    EXPECT_NEAR(Measures::Length(line), 2 * along + across, 1e-5);
    EXPECT_EQ(line->GetDomain(1)->GetNbCells(), 3);
  }
}

TEST(ParallelRow, AZigzagNeverRunsBack) {
  Row maker;
  QORBody* const plate = Shapes::Rectangle(&maker.factory, 200, 100);
  std::vector<QORMathPoint> zigzag;
  for (int i = 0; i <= 10; i++) zigzag.push_back({20. * i, i % 2 ? 30. : 20., 0});
  QORBody* const guide = Shapes::Polyline(&maker.factory, zigzag);
  const std::vector<QORBody*> lines = maker.Run(plate, guide, {2, 8, 30, 60});
  for (size_t i = 0; i < lines.size(); i++) {
    ASSERT_TRUE(lines[i]);
    EXPECT_EQ(lines[i]->GetNbDomains(), 1);
    // This is the least distance, so it catches a line that runs back towards the guide, not one
    // that strays away from it.
    EXPECT_NEAR(Measures::Distance(lines[i], guide), std::vector<double>({2, 8, 30, 60})[i], 1e-4);
  }
  // Five arcs of 60 round the upper corners meet half way between them.
  EXPECT_NEAR(Measures::Length(lines[3]), 5 * 2 * 60 * std::asin(20. / 60), 1e-3);
}

TEST(ParallelRow, KeepsItsDistanceWhereABentGuideComesNearItself) {
  // Each guide has a piece shorter than the distance, such as one of about 1.2 in the first case
  // at 1.6. On the inner side of a bend, the parallel of such a piece can vanish altogether.
  const struct {
    double distance;
    std::vector<QORMathPoint> guide;
  } cases[] = {{-1.6, {{0, 30}, {79.7, 29.5}, {80.2, 30.6}, {80.6, 31.9}, {81.9, 32.5}, {97.1, 18.8}, {100, 15.7}}},
               {1.3, {{0, 30}, {4.8, 28.5}, {6, 28.5}, {6.8, 28.6}, {18.9, 29.3}, {100, 24.5}}},
               {2.4,
                {{0, 30},
                 {11.5, 31.4},
                 {11.9, 30.3},
                 {12.2, 29.1},
                 {14.8, 23.1},
                 {16.5, 28.9},
                 {17.1, 30},
                 {18.3, 31.5},
                 {19, 32.4},
                 {100, 28.2}}},
               {-1.2,
                {{0, 30},
                 {43.3, 48.2},
                 {58.8, 46.2},
                 {68.4, 43.8},
                 {69, 43.4},
                 {71.3, 42.4},
                 {72.7, 41.9},
                 {73.7, 41.1},
                 {74.3, 40.8},
                 {79.4, 33.5},
                 {100, 30}}}};
  for (const auto& one : cases) {
    SCOPED_TRACE(one.distance);
    Row maker;
    QORBody* const plate = Shapes::Rectangle(&maker.factory, 100, 60);
    QORBody* const line = maker.Run(plate, Shapes::Polyline(&maker.factory, one.guide), {one.distance})[0];
    ASSERT_TRUE(line);
    // Works out the distance to the guide without the library: the nearest point of each piece,
    // held within its ends by the clamp, and the least of all pieces.
    auto distance = [&](const QORMathPoint& point) {
      double least = 1e100;
      for (size_t i = 0; i + 1 < one.guide.size(); i++) {
        const QORMathVector side = one.guide[i + 1] - one.guide[i], way = point - one.guide[i];
        const double share = std::clamp((way * side) / (side * side), 0., 1.);
        least = std::min(least, (way - side * share).Norm());
      }
      return least;
    };
    QORListPtrQORCell edges;
    line->GetCells(1, edges);
    double worst = 0;
    for (QORCell* cell : edges) {
      QOREdge* const edge = cell->CastToEdge();
      QORCrvLimits limits;
      edge->GetLimits(limits);
      // Samples 21 points on each edge, both ends included. Deviations to either side count, which
      // a single least distance between two bodies would not show.
      for (int i = 0; i <= 20; i++) {
        QORMathPoint point;
        const double at = limits.GetLow().GetParam() + limits.GetLength() * i / 20;
        edge->GetCurve()->EvalPoint(edge->GetCurve()->CreateParam(at), point);
        worst = std::max(worst, std::abs(distance(point) - std::abs(one.distance)));
      }
    }
    EXPECT_LT(worst, .005);
  }
}

TEST(ParallelRow, AGuideMayCrossItself) {
  // Along, up, back and down across its own start; that ends on the border or inside the face.
  for (double end : {0., 5.}) {
    SCOPED_TRACE(end);
    Row maker;
    QORBody* const plate = Shapes::Rectangle(&maker.factory, 100, 60);
    QORBody* const guide =
        Shapes::Polyline(&maker.factory, {{0, 10, 0}, {60, 10, 0}, {60, 40, 0}, {30, 40, 0}, {30, end, 0}});
    const std::vector<QORBody*> lines = maker.Run(plate, guide, {3, -3});
    ASSERT_TRUE(lines[0] && lines[1]);
    for (QORBody* line : lines) EXPECT_NEAR(Measures::Distance(line, guide), 3, 1e-6);
    EXPECT_EQ(lines[0]->GetNbDomains(), 3);  // before the crossing, inside the loop, behind the crossing
    // The loop is a square of 30 that shrinks to 24 a side. Ahead of it the line stops 3 short of
    // the crossing at x = 30, and behind it runs from y = 7 down to the guide's end.
    EXPECT_NEAR(Measures::Length(lines[0]), 27 + 4 * 24 + 7 - end, 1e-5);
    // On the outside the two tails meet in a sharp corner at (27, 7). The loop's line goes round
    // three corners on quarter circles of radius 3, 4.5π together, and its first and last sides
    // lose 3 at the crossing.
    EXPECT_NEAR(Measures::Length(lines[1]), 27 + 7 - end + 27 + 30 + 30 + 27 + 4.5 * QORPI, 1e-4);
  }
}

TEST(ParallelRow, EndsAtBordersAndSquareToAGuideThatStopsInside) {
  Row maker;
  QORBody* const plate = Shapes::Rectangle(&maker.factory, 200, 100);
  QORBody* const inside = Shapes::Polyline(&maker.factory, {{50, 50, 0}, {150, 50, 0}});
  for (QORBody* line : maker.Run(plate, inside, {20, -20})) {
    ASSERT_TRUE(line);
    // The length equals the guide's: nothing is added round its free ends.
    EXPECT_NEAR(Measures::Length(line), 100, 1e-4);
  }
  // A border at 60 degrees to the guide: shorter on one side, on the other one it is reached on an arc of 30 degrees.
  QORBody* const leaning = Shapes::Plate(&maker.factory, {0, 0, 0}, {100, 0, 0}, {50, 50 * std::sqrt(3), 0});
  QORBody* const bottom = Shapes::WireOf(leaning, {{50, 0, 0}});
  QORBody* const line = maker.Run(leaning, bottom, {20})[0];
  ASSERT_TRUE(line);
  // At a height of 20 the left border has moved in by 20 / √3, about 11.55. At the right end the
  // border leans away, so the line follows a circle round the guide's end until it meets it.
  EXPECT_NEAR(Measures::Length(line), 100 - 20 / std::sqrt(3) + 20 * QORPI / 6, 1e-4);
}

TEST(ParallelRow, LinesOfABentGuideEndSquareToIt) {
  // Half round a cone that narrows by 4 on its way of 20.
  for (const double size : {0.1, 1., 25.4}) {
    SCOPED_TRACE(size);
    Row maker;
    QORBody* const cone = Shapes::Cone(&maker.factory, 10 * size, 6 * size, 20 * size);
    QORBody* const half = Shapes::Copy(&maker.factory, Shapes::FaceAt(cone, {0, 8 * size, 10 * size}));
    // By how much the radius changes for each unit of way on the cone, about 0.196. From the wide
    // rim, 12 along the skin lead to a radius of about 7.65.
    const double slope = 4 / std::hypot(4, 20);
    for (const auto& [radius, height, grows] : {std::tuple(10., 0., -slope), {6., 20., slope}}) {
      QORBody* const rim = Shapes::WireOf(half, {{0, radius * size, height * size}});
      const std::vector<QORBody*> lines = maker.Run(half, rim, {3 * size, 12 * size, -3 * size, -12 * size});
      // The skin lies on one side of the rim only, so exactly one sign gives lines. Which one is
      // left open, and the index below picks that pair.
      ASSERT_NE(!lines[0], !lines[2]);
      for (const int i : {0, 1}) {
        QORBody* const line = lines[0] ? lines[i] : lines[i + 2];
        ASSERT_TRUE(line);
        EXPECT_NEAR(Measures::Length(line) / size, QORPI * (radius + grows * (i ? 12 : 3)), 1e-5);
        EXPECT_EQ(line->GetDomain(1)->GetNbCells(), 1);
      }
    }
  }
}

TEST(ParallelRow, AlongAnInnerEdgeALineStaysOnOneFace) {
  // Sectors of rings from 10 to 6, and on to 3, flat or rising from there. A line 4 from a border is the edge between.
  constexpr double kTurn = 2;
  for (const double size : {0.1, 1., 25.4})
    for (const double rise : {0., 3.}) {
      SCOPED_TRACE(::testing::Message() << size << " " << rise);
      Row maker;
      QORBody* const rings = Shapes::TurnedSheet(
          &maker.factory, {{10 * size, 0, 0}, {6 * size, 0, 0}, {3 * size, 0, rise * size}}, {0, 0, 1}, kTurn);
      const QORMathPoint onBorder(10 * size * std::cos(kTurn / 2), 10 * size * std::sin(kTurn / 2), 0);
      // The border has radius 10, so 4 inwards is radius 6, where the two faces meet. The arc
      // there over an angle of 2 radians is 12 long at size 1, and must come as one edge.
      const std::vector<QORBody*> lines = maker.Run(rings, Shapes::WireOf(rings, {onBorder}), {4 * size, -4 * size});
      ASSERT_NE(!lines[0], !lines[1]);
      QORBody* const line = lines[0] ? lines[0] : lines[1];
      EXPECT_NEAR(Measures::Length(line) / size, 6 * kTurn, 1e-5);
      EXPECT_EQ(line->GetDomain(1)->GetNbCells(), 1);
    }
}

TEST(ParallelRow, AHoleCutsALineInTwo) {
  Row maker;
  QORBody* const plate = Shapes::RectangleWithHole(&maker.factory);  // 20 x 20, radius 5
  QORBody* const side = Shapes::WireOf(plate, {{10, 0, 0}});
  const std::vector<QORBody*> lines = maker.Run(plate, side, {3, 10, 18});
  ASSERT_TRUE(lines[0] && lines[1] && lines[2]);
  EXPECT_EQ(lines[1]->GetNbDomains(), 2);
  EXPECT_NEAR(Measures::Length(lines[1]), 10, 1e-3);
  EXPECT_EQ(maker.row->GetGapAtHole(1).length, 0);
  // Holes are asked for by the line's number, counted from 1. The second line passes through the
  // middle, so the gap is the straight 10 across and not the half circle of about 15.7; the lines
  // at 3 and 18 miss the hole, which spans 5 to 15.
  EXPECT_NEAR(maker.row->GetGapAtHole(2).length, 10, 1e-2);
  EXPECT_EQ(maker.row->GetGapAtHole(2).edges[1], Shapes::EdgeAt(plate, {15, 10, 0}));
  EXPECT_EQ(lines[2]->GetNbDomains(), 1);
}
