// Partings that are not level: both halves of the part go on meeting there.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>

#include "Operators/Sweep.h"
#include "QORTopAutoDraft.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/RoundedBox.h"
#include "Support/Shapes.h"
#include "Topology/Journal.h"

namespace {

double DistanceToEdges(QORBody* iBody, const QORMathPoint& iPoint) {
  double least = 1e100;
  for (QOREdge* edge : iBody->GetEdges()) least = std::min(least, Measures::Distance(edge, iPoint));
  return least;
}

}  // namespace

/// Where matter is removed each wall leans back from the line in which the parting cuts it, however that runs: walls
/// that turned about one level line would leave ledges of up to 17 mm * tan(3°) = 0.9 mm between the halves.
TEST(AutoDraft, HalvesMeetOnPartingsThatAreNotLevel) {
  constexpr double kAngle = 3 * M_PI / 180, kX = 100, kY = 60, kZ = 40, kRadius = 8;
  const auto ridge = [](double x) { return 25 - .34 * std::abs(x - 50); };
  const auto slope = [](double x) { return 10 + .075 * (x + 50); };
  const double inCorner = kRadius * (1 - M_SQRT1_2);
  const struct {
    const char* name;
    bool isRounded;                        // its upright edges
    std::function<double(double)> height;  // of the parting
    int faces;
  } cases[] = {{"box with a ridge", false, ridge, 2 + 2 * 6},
               {"upright rounds on a slope", true, slope, 2 + 2 * 8},
               {"upright rounds with a ridge", true, ridge, 2 + 2 * 10}};
  for (const auto& one : cases) {
    SCOPED_TRACE(one.name);
    OneRun run;
    QORBody* part = one.isRounded ? Shapes::RoundedBox(&run.factory, kRadius, 0, 0, {kX, kY, kZ})
                                  : Shapes::Box(&run.factory, kX, kY, kZ);
    const std::vector<QORMathPoint> profile = {
        {-50, -50, one.height(-50)}, {50, -50, one.height(50)}, {150, -50, one.height(150)}};
    QORBody* const parting = run.Result(QORCreateTopPrism(
        &run.factory, QORTopData(), Shapes::Polyline(&run.factory, profile), QORMathDirection(0, 1, 0), 0, 200));
    for (const double pull : {1., -1.}) {
      QORVUXJournalList journal;
      const QORTopData data(nullptr, &journal);
      auto* const draft = QORCreateTopAutoDraft(&run.factory, &data, part, 3, {0, 0, pull}, QORTopAutoDraft::Remove);
      draft->SetPartingBody(parting);
      QORBody* const drafted = run.Result(draft);
      EXPECT_TRUE(JournalIsComplete({part}, drafted, &journal, {parting}));
      part = drafted;
    }
    EXPECT_TRUE(Measures::IsValid(part));
    EXPECT_EQ(part->GetFaces().Size(), one.faces);
    for (const double x : {20., 45., 50., 70.})
      for (const double y : {0., kY}) EXPECT_LT(DistanceToEdges(part, {x, y, one.height(x)}), 1e-3) << x;
    for (const double x : {0., kX}) EXPECT_LT(DistanceToEdges(part, {x, 30, one.height(x)}), 1e-3) << x;
    if (one.isRounded) {
      EXPECT_LT(DistanceToEdges(part, {inCorner, inCorner, one.height(inCorner)}), 1e-3);
    }
    // Both planes of the ridge lean by the angle against the pull, so more than that against their line. They meet in
    // the middle, 15 mm below the top.
    if (!one.isRounded) {
      const double sine = std::sin(kAngle), back = 15 * sine / std::sqrt(1 - sine * sine * (1 + .34 * .34));
      EXPECT_LT(DistanceToEdges(part, {50, back, kZ}), 1e-5);
    }
  }
}
