// Walls that end at several heights: each part of them turns about its own border.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>

#include "Operators/Draft.h"
#include "Support/Combined.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"

namespace {

constexpr double kSlope = 0.052407779283041196;  // tan 3°

struct Block {
  double x, y, width, depth, top;  // it stands on the ground

  /// Of its section at a height, where all sides lean from its top.
  std::array<double, 4> SectionAt(double iHeight) const {
    const double out = (top - iHeight) * kSlope;
    return {x - out, x + width + out, y - out, y + depth + out};
  }
};

double AreaOf(const std::array<double, 4>& iSides) {
  return std::max(0., iSides[1] - iSides[0]) * std::max(0., iSides[3] - iSides[2]);
}

/// Of two inclined blocks together. Between the heights where something begins the section is a polynomial of second
/// degree: three places tell its mean.
double VolumeOf(const Block& iLow, const Block& iHigh) {
  const auto areaAt = [&](double height) {
    const std::array high = iHigh.SectionAt(height), low = iLow.SectionAt(height);
    if (height > iLow.top) return AreaOf(high);
    return AreaOf(high) + AreaOf(low) -
           AreaOf({std::max(high[0], low[0]), std::min(high[1], low[1]), std::max(high[2], low[2]),
                   std::min(high[3], low[3])});
  };
  constexpr double kAside = 1e-9;  // of the ledge
  const auto between = [&](double from, double to) {
    return (to - from) * (areaAt(from) + 4 * areaAt((from + to) / 2) + areaAt(to)) / 6;
  };
  return between(0, iLow.top) + between(iLow.top + kAside, iHigh.top);
}

}  // namespace

/// A post at the side of a plate, at its corner, and as deep as the plate. Below the ledge the side of the post goes on
/// between the walls of both.
TEST(WallDraft, EachPartOfAWallTurnsAboutItsOwnBorder) {
  const Block plate{0, 0, 100, 60, 20};
  for (const Block& post : {Block{45, 0, 10, 10, 100}, Block{0, 0, 10, 10, 100}, Block{0, 0, 40, 60, 50}}) {
    SCOPED_TRACE(post.x + post.width);
    OneRun run;
    QORBody* const part = Shapes::Combined(
        &run.factory, 1, Shapes::Box(&run.factory, plate.width, plate.depth, plate.top),
        Shapes::Box(&run.factory, post.width, post.depth, post.top - plate.top, {post.x, post.y, plate.top}));
    QORWallDraft draft(&run.factory, run.data, part, QORMathDirection(0, 0, 1), 3);
    draft.Run();
    EXPECT_TRUE(draft.GetLeft().empty());
    EXPECT_TRUE(Measures::IsValid(draft.GetResult()));
    EXPECT_NEAR(Measures::Volume(draft.GetResult()), VolumeOf(plate, post), 1e-3);
    EXPECT_TRUE(JournalIsComplete({part}, draft.GetResult(), &run.journal));
  }
}
