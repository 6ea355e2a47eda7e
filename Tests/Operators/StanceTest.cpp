#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>
#include <vector>

#include "Operators/Stance.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Parts.h"
#include "Support/RoundedBox.h"
#include "Support/Shapes.h"
#include "Topology/BodyBuilding.h"
#include "Topology/Queries.h"

// Upright edges rounded with 3 and those below with 2: where they meet lie pieces of rings whose tube is wider than
// they are, 2 round 1. No copy could be made of such a part, and its draft failed.
TEST(Stance, OfAPartWithLemonsInItsCorners) {
  OneRun run;
  QORBody* const box = Shapes::RoundedBox(&run.factory, 3, 0, 2, {76, 46, 30});
  QORStance stance(&run.factory, run.data, box, QORMathDirection(0, 0, 1), 2 * QORMeasureSize(box));
  stance.Run();
  EXPECT_EQ(stance.GetResult()->GetFaces().Size(), box->GetFaces().Size());
  EXPECT_TRUE(Measures::IsValid(stance.GetResult()));
  EXPECT_NEAR(Measures::Volume(stance.GetResult()), 8 * Measures::Volume(box), 1e-3);
}

// Drawn in mm, then told in cm and in inches as if these were mm, and back. The second part has one length that is
// round in mm, and one that is nearly so in inches.
TEST(Stance, HasOneSizeInAllUnits) {
  OneRun run;
  const double size = QORMeasureSize(Shapes::Box(&run.factory, 12.5, 7.25, 3));
  const auto mixed = [&](double scale) {
    return Shapes::Box(&run.factory, 9.4 * scale, 123.4 / 25.4 * scale, QORPI * scale);
  };
  const double sizeOfMixed = QORMeasureSize(mixed(1));
  for (const double scale : {1., .1, 25.4, 2.54}) {
    EXPECT_NEAR(QORFindRoundSize(mixed(scale), 10), sizeOfMixed, 1e-9) << scale;
    EXPECT_NEAR(QORFindRoundSize(Shapes::Box(&run.factory, 12.5 * scale, 7.25 * scale, 3 * scale), 10), size, 1e-9);
    const double odd = scale * QORPI;  // no unit makes these round
    EXPECT_EQ(QORFindRoundSize(Shapes::Box(&run.factory, odd, odd / std::sqrt(2), odd / std::sqrt(3)), 10), 10);
  }
}

namespace {

/// The edges of the copy of a part: where each starts, its length, its parameters and its kind, to some digits.
std::vector<std::array<double, 7>> TellCopy(OneRun& ioRun, QORBody* iPart) {
  QORStance stance(&ioRun.factory, ioRun.data, iPart, QORMathDirection(0, 0, 1), 100);
  stance.Run();
  QORListPtrQORCell cells;
  stance.GetResult()->GetCells(1, cells);
  std::vector<std::array<double, 7>> edges;
  for (QORCell* cell : cells) {
    auto* const edge = static_cast<QOREdge*>(cell);
    QORCrvLimits limits;
    edge->GetLimits(limits);
    QORMathPoint start;
    edge->GetStartVertex()->GetMathPoint(start);
    edges.push_back({start[0], start[1], start[2], edge->GetLength(), limits.GetLow().GetParam(),
                     limits.GetHigh().GetParam(), double(edge->GetUsableGeometry()->GetType())});
    for (double& number : edges.back()) number = std::round(number * 1e6 + .123);
  }
  std::ranges::sort(edges);
  return edges;
}

}  // namespace

// Files tell a line or an arc as a spline here and there, and arcs on any turn of their circle.
TEST(Stance, IsTheSameWhateverFileThePartComesFrom) {
  OneRun run;
  for (QORBody* part : {Shapes::BallSlice(&run.factory, 10, -3, 5), Shapes::GroovedDisc(&run.factory),
                        Shapes::RoundedBox(&run.factory, 3, 2, 0)})
    EXPECT_EQ(TellCopy(run, part), TellCopy(run, Parts::ReadAgain(&run.factory, part)));
}

// Each looks like its mirror image, which it could cover in several ways. Only in one of them all edges start at the
// same end. By where they start, drafts had come out otherwise.
TEST(Stance, IsTheSameForTheMirrorImageOfASymmetricPart) {
  OneRun run;
  for (QORBody* part : {Shapes::LBracket(&run.factory), Shapes::Box(&run.factory, 10, 20, 30),
                        Shapes::RibbedPlate(&run.factory), Shapes::HexagonHead(&run.factory)}) {
    QORTransfoManager copies({QORMath3x3Matrix({-1, 0, 0}, {0, 1, 0}, {0, 0, 1}), {}}, &run.factory);
    copies.Add(part);
    copies.Run();
    EXPECT_EQ(TellCopy(run, part), TellCopy(run, static_cast<QORBody*>(copies.ReadImage(part))));
  }
}

// From corner to corner 14.75918.
TEST(Stance, ACopyHasOneSizeInAllUnits) {
  const double size = std::hypot(12.5, 7.25, 3);
  for (const double scale : {1., .1, .01, 25.4, 2540.}) {
    OneRun run;
    QORBody* const box = Shapes::Box(&run.factory, 12.5 * scale, 7.25 * scale, 3 * scale);
    EXPECT_NEAR(QORFindRoundSize(box, 10), size, 1e-6) << scale;
    EXPECT_NEAR(QORFindRoundSize(box, 30), 10 * size, 1e-5) << scale;
  }
}
