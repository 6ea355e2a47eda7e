// What closes the corners between inclined walls, for users and in a run by zones alone. All shapes are 10 high and
// drafted by 3°.
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <memory>

#include "Base/System.h"
#include "Operators/Assemble.h"
#include "QORTopAutoDraft.h"
#include "Support/JournalChecker.h"
#include "Support/Ledger.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"

namespace {

constexpr double kAngle = 3 * QORPI / 180, kStopping = 8 * QORPI / 180;
const double kSine = std::sin(kAngle), kSlope = std::tan(kAngle);

class DraftCorners : public testing::TestWithParam<bool> {
 protected:
  enum Boolean { Unite = 1, Common = 2, Cut = 3 };
  void SetUp() override {
    QORVUXActivateDebug(nullptr);  // else the variable means nothing
    if (IsByZones()) setenv("QORAutoDraftOnlyZones", "1", 1);
  }
  void TearDown() override { unsetenv("QORAutoDraftOnlyZones"); }

  static bool IsByZones() { return GetParam(); }
  QORBody* Made(Boolean iHow, QORBody* iFirst, QORBody* iSecond) {
    const std::unique_ptr<QORTopOperator> made(
        QORPGMCreateDynBoolean(&run.factory, QORTopData(), iHow, iFirst, iSecond));
    made->Run();
    return made->GetResult();
  }
  /// From x = 0 to 20; its upper edge there is round.
  QORBody* RoundedBlock(double iRadius, double iFrom = 0, double iLength = 20, double iHeight = 10) {
    const QORMathPoint centre(20 - iRadius, iFrom, iHeight - iRadius);
    QORBody* const bar = Shapes::Cylinder(&run.factory, iRadius, iLength, centre);
    return Made(Unite,
                Made(Unite, Shapes::Box(&run.factory, 20 - iRadius, iLength, iHeight, {0, iFrom, 0}),
                     Shapes::Box(&run.factory, 20, iLength, iHeight - iRadius, {0, iFrom, 0})),
                Shapes::Moved(&run.factory, bar, centre, {1, 0, 0}, -QORPI / 2));
  }
  /// With a radius of 3, between y = iRise (x - 20) and y = 40.
  QORBody* CutAslant(double iRise) {
    const double back = iRise < -1 ? 12 : 0;
    return Made(
        Common, RoundedBlock(3, -20, 80),
        Shapes::Bar(&run.factory, {{back, iRise * (back - 20), -1}, {21, iRise, -1}, {21, 40, -1}, {back, 40, -1}},
                    {0, 0, 12}));
  }
  static QORMathPoint ReflectPoint(double iRadius) {  // in the plane y = 0
    return {20 - iRadius + iRadius * std::cos(kAngle), 0, 10 - iRadius + iRadius * kSine};
  }

  /// Gives back the ledger.
  Ledger ExpectVertices(QORBody* iPart, const std::vector<QORMathPoint>& iVertices, bool iAdds = true) {
    QORVUXJournalList journal;
    const QORTopData data(nullptr, &journal);
    const std::unique_ptr<QORTopAutoDraft> draft(QORCreateTopAutoDraft(
        &run.factory, &data, iPart, 3, {0, 0, 1}, iAdds ? QORTopAutoDraft::Add : QORTopAutoDraft::Remove));
    const Ledger ledger("QORAutoDraftLedger", *draft);
    QORBody* const result = draft->GetResult();
    for (const QORMathPoint& point : iVertices)
      EXPECT_LT(Measures::Distance(Shapes::VertexAt(result, point), point), 1e-4)
          << point[0] << " " << point[1] << " " << point[2] << "\n"
          << ledger.told;
    EXPECT_EQ(ledger.Count("stays, as"), 0) << ledger.told;
    EXPECT_TRUE(Measures::IsValid(result));
    EXPECT_TRUE(JournalIsComplete({iPart}, result, &journal));
    return ledger;
  }

  /// Where the edge of the round on the wall y = iRise (x - 20) is given up, and where the plane that goes on from
  /// there meets the surface below the round: at the reflect line, and at the foot.
  static std::vector<QORMathPoint> CornersOfPlane(double iRise) {
    const double x = 17 + 3 * std::cos(kStopping), length = std::hypot(1, iRise);
    const QORMathPoint critical(x, iRise * (x - 20), 7 + 3 * std::sin(kStopping)), reflect = ReflectPoint(3);
    const double along = kSine / std::tan(kStopping) / length, across = std::sqrt(1 - kSine * kSine - along * along);
    const QORMathVector normal((along + across * iRise) / length, (along * iRise - across) / length, kSine);
    const auto onPlane = [&](double x, double z) {
      return QORMathPoint(x, critical[1] - (normal[0] * (x - critical[0]) + kSine * (z - critical[2])) / normal[1], z);
    };
    return {critical, onPlane(reflect[0], reflect[2]), onPlane(reflect[0] + reflect[2] * kSlope, 0)};
  }

  OneRun run;
};

}  // namespace

/// The wall beside a round keeps its curved border down to where the round leans by 8°.
TEST_P(DraftCorners, ARoundRunsOutAtASharpEdge) {
  for (const double rise : {0., .6, -.6}) {
    SCOPED_TRACE(rise);
    std::vector<QORMathPoint> vertices = CornersOfPlane(rise);
    vertices.push_back({17, -3 * rise, 10});
    ExpectVertices(CutAslant(rise), vertices);
  }
}

/// The round is the upper half of a bar that goes on below the block: its ends reach down farther than their corners.
TEST_P(DraftCorners, ARoundRunsOutOverARoundUnderside) {
  const double x = 12 + 8 * std::cos(kStopping), z = 2 + 8 * std::sin(kStopping);
  std::vector<QORMathPoint> vertices{{12, 0, 10}, {12, 20, 10}};
  if (IsByZones()) vertices.insert(vertices.end(), {{x, 0, z}, {x, 20, z}});  // for users the walls turn piece by piece
  const Ledger ledger = ExpectVertices(RoundedBlock(8), vertices);
  EXPECT_EQ(ledger.Count("no inclined surface closes the part"), 0) << ledger.told;
}

/// The first one upside down, in a pocket of which matter is taken away.
TEST_P(DraftCorners, ARoundRunsOutInAPocket) {
  QORBody* const hollow = Shapes::Moved(&run.factory, RoundedBlock(3), {15, 10, 5}, {0, 1, 0}, QORPI);
  std::vector<QORMathPoint> vertices = CornersOfPlane(0);
  for (QORMathPoint& point : vertices) point = {30 - point[0], point[1], 10 - point[2]};
  ExpectVertices(Made(Cut, Shapes::Box(&run.factory, 40, 40, 15, {0, -10, -5}), hollow), vertices, false);
}

/// The same in a hollow that is open below. The lower half of the mold shapes its walls, and keeps their borders.
TEST_P(DraftCorners, ARoundRunsOutInAHollowFromBelow) {
  ExpectVertices(Made(Cut, Shapes::Box(&run.factory, 40, 40, 15, {-10, -10, 0}), RoundedBlock(3)), CornersOfPlane(0),
                 false);
}

/// One wall below two rounds, the second one 4 lower. It leaves each of them at its own height, and the walls at their
/// ends keep their borders.
TEST_P(DraftCorners, AWallUnderRoundsAtTwoHeights) {
  const QORMathPoint critical = CornersOfPlane(0)[0];
  std::vector<QORMathPoint> vertices;
  for (const auto& [y, lower] : {std::pair{0, 0}, {20, 0}, {40, 4}})
    vertices.push_back({critical[0], double(y), critical[2] - lower});
  ExpectVertices(Made(Unite, RoundedBlock(3), RoundedBlock(3, 20, 20, 6)), vertices);
}

/// At 18° the edge of the round is nowhere too steep. Both surfaces hold its tangent at the reflect line.
TEST_P(DraftCorners, ARoundRunsOutAtATip) {
  const QORMathPoint reflect = ReflectPoint(3);
  const double foot = reflect[0] + reflect[2] * kSlope;
  ExpectVertices(CutAslant(-3),
                 {{17, 9, 10}, {reflect[0], -3 * (reflect[0] - 20), reflect[2]}, {foot, -3 * (foot - 20), 0}});
}

/// The round of 3 is left lower than that of 2.9, and goes on to the surface that hangs from that.
TEST_P(DraftCorners, TwoRoundsAreLeftAtDifferentHeights) {
  QORBody* const other = Shapes::Moved(&run.factory, RoundedBlock(2.9), {10, 10, 0}, {0, 0, 1}, QORPI / 2);
  const QORMathPoint low = ReflectPoint(3), high = ReflectPoint(2.9);
  const Ledger ledger =
      ExpectVertices(Made(Common, RoundedBlock(3), other), {{low[0], high[0] + (high[2] - low[2]) * kSlope, low[2]},
                                                            {low[0] + low[2] * kSlope, high[0] + high[2] * kSlope, 0}});
  EXPECT_EQ(ledger.Count("at another height"), 2) << ledger.told;
  if (IsByZones()) {
    EXPECT_EQ(ledger.Count("hanging from its borders: done"), 4);
  }
}

/// Here the four walls cannot hang together. One by one, the border of a round of 2 gave a surface that folds.
TEST_P(DraftCorners, AFoldIsWorseThanAPlainCorner) {
  QORBody* const other = Shapes::Moved(&run.factory, RoundedBlock(2), {10, 10, 0}, {0, 0, 1}, QORPI / 2);
  const QORMathPoint low = ReflectPoint(3), high = ReflectPoint(2);
  ExpectVertices(Made(Common, RoundedBlock(3), other), {{low[0] + low[2] * kSlope, high[0] + high[2] * kSlope, 0}});
}

/// A step whose far end has the angle already: that face goes on to the surfaces beside it.
TEST_P(DraftCorners, BesideAFaceThatHasTheAngle) {
  const double shift = 10 * kSlope;
  QORBody* const step = Shapes::Bar(
      &run.factory, {{0, 0, 0}, {20 + shift, 0, 0}, {20, 0, 10}, {8, 0, 10}, {8, 0, 6}, {0, 0, 6}}, {0, 20, 0});
  const Ledger ledger = ExpectVertices(step, {{20 + shift, -shift, 0}, {20 + shift, 20 + shift, 0}, {0, 0, 6}});
  EXPECT_EQ(ledger.Count("goes on to a face that has the angle"), 2) << ledger.told;
}

/// One wall hangs from two lines at 45°: its two planes part below a ridge and cross below a valley.
TEST_P(DraftCorners, KinksInTheLineOfOneWall) {
  for (const double middle : {20., 10.}) {
    SCOPED_TRACE(middle);
    QORBody* const house = Shapes::Bar(
        &run.factory, {{0, 0, 0}, {20, 0, 0}, {20, 0, 30 - middle}, {10, 0, middle}, {0, 0, 30 - middle}}, {0, 20, 0});
    ExpectVertices(house, {{10, 0, middle}, {10, -middle * kSine / std::sqrt(1 - 2 * kSine * kSine), 0}});
  }
}

INSTANTIATE_TEST_SUITE_P(Each, DraftCorners, testing::Bool(),
                         [](const auto& info) { return info.param ? "ByZones" : "ForUsers"; });
