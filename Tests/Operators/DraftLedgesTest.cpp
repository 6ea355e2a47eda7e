// Walls that end at several heights: each part of them turns about its own border.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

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

/// A tab on the side of a block, 30 high, reaches from 20 to 26 and is flush with the front. There the side of the
/// block passes between both, as the front of the block leans out farther than that of the tab.
TEST(WallDraft, ATabTurnsAboutItsOwnBorder) {
  OneRun run;
  QORBody* const part = Shapes::Combined(&run.factory, 1, Shapes::Box(&run.factory, 20, 20, 30),
                                         Shapes::Box(&run.factory, 4, 5, 6, {20, 0, 20}));
  QORWallDraft draft(&run.factory, run.data, part, QORMathDirection(0, 0, 1), 3);
  draft.Run();
  const auto mean = [](double from, double to, const auto& areaAt) {  // exact, as these are polynomials
    return (to - from) * (areaAt(from) + 4 * areaAt((from + to) / 2) + areaAt(to)) / 6;
  };
  const double block = mean(0, 30, [](double height) { return std::pow(20 + 2 * (30 - height) * kSlope, 2); });
  const double tab = mean(20, 26, [](double height) {
    return (4 - 4 * kSlope) * (5 + 2 * (26 - height) * kSlope);  // beyond the side of the block
  });
  EXPECT_TRUE(draft.GetLeft().empty());
  EXPECT_NEAR(Measures::Volume(draft.GetResult()), block + tab, 1e-3);
  EXPECT_TRUE(Measures::IsValid(draft.GetResult()));
  EXPECT_TRUE(JournalIsComplete({part}, draft.GetResult(), &run.journal));
}

/// The same with a tab at the front and one at the back, on a plate whose front is to stay. It ends so close to the
/// front of the block that this leans out over it. The back keeps its borders all the same.
TEST(WallDraft, WallsWithoutRoomDoNotMoveTheBordersOfOthers) {
  OneRun run;
  QORBody* part = Shapes::Combined(&run.factory, 1, Shapes::Box(&run.factory, 20, 20, 30),
                                   Shapes::Box(&run.factory, 40, 40, 5, {-10, -.5, -5}));
  for (const double y : {0., 15.})
    part = Shapes::Combined(&run.factory, 1, part, Shapes::Box(&run.factory, 4, 5, 6, {20, y, 20}));
  QORWallDraft draft(&run.factory, run.data, part, QORMathDirection(0, 0, 1), 3);
  for (QORFace* face : part->GetFaces())
    if (Measures::Distance(face, {0, -.5, -2.5}) < 1e-6) draft.KeepFace(face);
  draft.Run();
  for (const QORMathPoint& place : {QORMathPoint(10, 20, 30), QORMathPoint(22, 20, 26), QORMathPoint(24, 18, 26)}) {
    double least = 1e100;
    for (QOREdge* edge : draft.GetResult()->GetEdges()) least = std::min(least, Measures::Distance(edge, place));
    EXPECT_LT(least, 1e-4);
  }
  EXPECT_TRUE(Measures::IsValid(draft.GetResult()));
  EXPECT_TRUE(JournalIsComplete({part}, draft.GetResult(), &run.journal));
}

/// A post of 1 by 39 stands flush on a plate that is 1 high, with a front of 300. With little time such fronts turn
/// about one line, which would move the edge of the plate by 39 tan 3° = 2.04 and leave a ledge larger than both.
TEST(WallDraft, ALowWallBelowASlimPostKeepsItsEdgeWithoutTime) {
  OneRun run;
  QORBody* const plate = Shapes::Combined(&run.factory, 1, Shapes::Box(&run.factory, 300, 200, 1),
                                          Shapes::Box(&run.factory, 1, 10, 39, {150, 0, 1}));
  QORBody* const part = Shapes::Combined(&run.factory, 1, plate, Shapes::Box(&run.factory, 200, 120, 60, {50, 40, 1}));
  QORWallDraft draft(&run.factory, run.data, part, QORMathDirection(0, 0, 1), 3);
  draft.SetBudget(.1);
  draft.Run();
  constexpr double kAside = .01, kOfBlock = 30 * kSlope;  // halfway up
  EXPECT_EQ(Measures::AreInside(draft.GetResult(), {{50, kAside, .5},
                                                    {50, -kSlope - kAside, .5},
                                                    {50 - kOfBlock + kAside, 100, 31},
                                                    {50 - kOfBlock - kAside, 100, 31}}),
            std::vector<bool>({true, false, true, false}));
  EXPECT_TRUE(Measures::IsValid(draft.GetResult()));
}

/// Three sides of a plate have such posts: 339, 339 and 239 mm² of some 42,000. Two of them are less than a fiftieth of
/// all walls, and stay; the third one turns.
TEST(WallDraft, LowWallsThatStayAreFewTogether) {
  OneRun run;
  QORBody* part = Shapes::Box(&run.factory, 300, 200, 1);
  for (const auto& [size, low] : {std::pair(QORMathPoint(1, 10, 39), QORMathPoint(150, 0, 1)),
                                  {{1, 10, 39}, {150, 190, 1}},
                                  {{10, 1, 39}, {0, 100, 1}},
                                  {{200, 120, 60}, {50, 40, 1}}})
    part = Shapes::Combined(&run.factory, 1, part, Shapes::Box(&run.factory, size[0], size[1], size[2], low));
  QORWallDraft draft(&run.factory, run.data, part, QORMathDirection(0, 0, 1), 3);
  draft.SetBudget(.1);
  draft.Run();
  const std::vector<bool> haveMoved =
      Measures::AreInside(draft.GetResult(), {{50, -1, .5}, {50, 201, .5}, {-1, 50, .5}});
  EXPECT_EQ(haveMoved[0] + haveMoved[1], 1);
  EXPECT_FALSE(haveMoved[2]);
  EXPECT_TRUE(Measures::IsValid(draft.GetResult()));
}
