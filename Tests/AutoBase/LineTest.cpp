// Stretches of polylines by the numbers of their points.
#include <gtest/gtest.h>

#include "AutoBase/SubInterval.h"
#include "Engine.h"

namespace {

struct Lines {
  Engine engine;
  // The length counts steps between points, so a stretch of length 3 has four points. On a loop of
  // 10 it goes 9, 10, 1, 2 when started at 9.
  QORAutoBaseSubInterval Make(int iStart, int iLength, int iSize, bool iClosed) {
    QORAutoBaseSubInterval stretch(&engine.oracle, iStart, iSize, iClosed);
    // Points count from 1, so the remainder is taken before the 1 is added: after 10 of 10 comes
    // 1, and after 9 comes 10.
    for (int i = 0; i < iLength; i++) stretch.Extend(stretch.GetPointFromEnd(1, 0) % iSize + 1, 1);
    return stretch;
  }
};

std::vector<int> Indexes(const QORAutoBaseSubInterval& iStretch) {
  QORRawCollint indexes;
  iStretch.GetPointIndexes(indexes);
  return {indexes.begin(), indexes.end()};
}

}  // namespace

TEST(SubInterval, RunsOverTheSeamOfALoop) {
  Lines lines;
  QORAutoBaseSubInterval stretch = lines.Make(9, 3, 10, true);
  EXPECT_EQ(Indexes(stretch), (std::vector<int>{9, 10, 1, 2}));
  // The second argument is the end at which the point would join: 3 follows the last point 2, and
  // 8 precedes the first point 9.
  EXPECT_TRUE(stretch.IsNextTo(3, 1) && stretch.IsNextTo(8, -1));
  EXPECT_FALSE(stretch.IsNextTo(3, -1) || stretch.IsNextTo(4, 1));
  EXPECT_TRUE(stretch.Contains(1) && !stretch.Contains(3));
  stretch.SetFullLoop();
  EXPECT_TRUE(stretch.IsFull());
  EXPECT_EQ(stretch.GetNbPoints(), 10);
  EXPECT_EQ(Indexes(stretch).size(), 11u) << "it ends on its start";
  // Even its own start is no neighbour now, as a full loop has no room to grow.
  EXPECT_FALSE(stretch.IsNextTo(9, 1));
}

TEST(SubInterval, LongerArcs) {
  Lines lines;
  struct {
    // From 3 to 7 there are 4 steps, but 6 from 7 over the seam to 3, so the arc starts at 7.
    // Between 2 and 7 both ways take 5, and the first point given stays the start.
    int first, second, start, length;
  } cases[] = {{3, 7, 7, 6}, {2, 7, 2, 5}};
  for (auto& one : cases) {
    QORAutoBaseSubInterval stretch = lines.Make(1, 0, 10, true);
    stretch.SetLongerArc(one.first, one.second);
    EXPECT_EQ(stretch.GetStart(), one.start);
    EXPECT_EQ(stretch.GetLength(), one.length);
  }
}

TEST(SubInterval, EachKeepsHalfOfWhatTheyShare) {
  Lines lines;
  struct {
    int second;
    std::pair<int, int> first, rest;
  } cases[] = {{6, {1, 8}, {9, 16}}, {7, {1, 9}, {10, 17}}};
  for (auto& one : cases) {
    QORAutoBaseSubInterval first = lines.Make(1, 10, 20, false), second = lines.Make(one.second, 10, 20, false);
    EXPECT_TRUE(first.Intersects(second, true));
    first.SplitOverlap(second, 1);
    EXPECT_EQ(std::make_pair(first.GetStart(), first.GetEnd()), one.first);
    EXPECT_EQ(std::make_pair(second.GetStart(), second.GetEnd()), one.rest);
    EXPECT_FALSE(first.Intersects(second));
  }
  // These cover 1 to 5 and 5 to 9, so point 5 is all they have in common.
  const QORAutoBaseSubInterval left = lines.Make(1, 4, 20, false), right = lines.Make(5, 4, 20, false);
  EXPECT_TRUE(left.Intersects(right)) << "they share a point";
  EXPECT_FALSE(left.Intersects(right, true)) << "but only an end";
}

TEST(SubInterval, CouplesGrowFromCouplesOfPoints) {
  Lines lines;
  const int sizes[2] = {10, 10};
  const bool closed[2] = {true, true};
  QORAutoBaseSubIntervalCoupleSet set(&lines.engine.oracle, sizes, closed);
  // Each couple lies next to the one before on both lines, so the three merge into one couple of
  // two steps.
  for (int index : {1, 2, 3}) set.AddPointCouple(index, index);
  ASSERT_EQ(set.GetNumberOfCouples(), 1);
  EXPECT_EQ(set.GetCouple(1).GetSubInterval(2).GetLength(), 2);
  set.AddPointCouple(10, 10);
  ASSERT_EQ(set.GetNumberOfCouples(), 1);
  EXPECT_EQ(Indexes(set.GetCouple(1).GetSubInterval(1)), (std::vector<int>{10, 1, 2, 3}));
  // Point 6 touches neither end of the stretch from 10 to 3, so a second couple begins.
  set.AddPointCouple(6, 6);
  EXPECT_EQ(set.GetNumberOfCouples(), 2);
}
