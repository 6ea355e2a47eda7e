// Walls that go smoothly into each other but end at different heights.
#include <gtest/gtest.h>

#include <cmath>

#include "Operators/Assemble.h"
#include "Operators/Draft.h"
#include "Support/Combined.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"

/// The sides of a bar 10 wide and 4 high go over into a post 10 high at its end. Each keeps its upper border, and the
/// bar does not get as wide as if it were as high as the post.
TEST(WallDraft, ALowBarBesideAHighPostHangsFromItsOwnBorder) {
  OneRun run;
  QORBody* const bar = Shapes::Box(&run.factory, 60, 10, 4, {0, -5, 0});
  QORBody* const post = Shapes::Cylinder(&run.factory, 5, 10);
  const std::unique_ptr<QORTopOperator> both(QORPGMCreateDynBoolean(&run.factory, QORTopData(), 1, bar, post));
  both->Run();
  QORBody* const part = both->GetResult();
  QORWallDraft draft(&run.factory, run.data, part, QORMathDirection(0, 0, 1), 5, QORWallDraft::Add);
  draft.Run();
  QORBody* const drafted = draft.GetResult();
  ASSERT_TRUE(drafted);
  EXPECT_TRUE(draft.GetLeft().empty());
  EXPECT_TRUE(Measures::IsValid(drafted));
  EXPECT_TRUE(JournalIsComplete({part}, drafted, &run.journal));

  const double slope = std::tan(5 * M_PI / 180);
  for (const double height : {0.5, 2., 3.5}) {
    SCOPED_TRACE(height);
    const double side = 5 + (4 - height) * slope, round = 5 + (10 - height) * slope, little = 0.001;
    const std::vector<bool> inside = Measures::AreInside(drafted, {{40, side - little, height},
                                                                   {40, side + little, height},
                                                                   {40, little - side, height},
                                                                   {40, -side - little, height},
                                                                   {little - round, 0, height},
                                                                   {-round - little, 0, height}});
    EXPECT_EQ(inside, std::vector<bool>({true, false, true, false, true, false}));
  }
  // The ledge between both leans as well.
  for (const QORFaceSlopes& slopes : QORMeasureSlopes(drafted, drafted->GetFaces(), QORMathDirection(0, 0, 1)))
    EXPECT_TRUE(slopes.least > std::sin(5 * M_PI / 180) - 1e-4 || slopes.most < -0.99);
}

/// A plate 10 high ends at a post 30 high, flush with its back; its front goes over smoothly into a round of the post.
/// The front hangs from the edge of the plate only with the level of that, where all that ends at the post stays. The
/// back, which ends on that of the post, turns all the same.
TEST(WallDraft, ALowerLevelLeavesNoWallBesideAPostUpright) {
  OneRun run;
  QORBody* const corner = Shapes::Combined(&run.factory, 2, Shapes::Box(&run.factory, 10, 10, 30),
                                           Shapes::Cylinder(&run.factory, 10, 30, {10, 10, 0}));
  QORBody* const post = Shapes::Combined(&run.factory, 1, corner, Shapes::Box(&run.factory, 10, 10, 30, {0, 10, 0}));
  QORBody* const part = Shapes::Combined(&run.factory, 1, post, Shapes::Box(&run.factory, 30, 20, 10, {10, 0, 0}));
  QORWallDraft draft(&run.factory, run.data, part, QORMathDirection(0, 0, 1), 3);
  draft.Run();
  EXPECT_TRUE(draft.GetLeft().empty());
  EXPECT_TRUE(Measures::IsValid(draft.GetResult()));
  EXPECT_TRUE(JournalIsComplete({part}, draft.GetResult(), &run.journal));
  const double out = 5 * std::tan(3 * M_PI / 180), little = 0.001;  // halfway up the plate
  EXPECT_EQ(Measures::AreInside(draft.GetResult(), {{30, 20 + out - little, 5},
                                                    {30, 20 + out + little, 5},
                                                    {30, little - out, 5},
                                                    {30, -out - little, 5},
                                                    {40 + out - little, 10, 5},
                                                    {40 + out + little, 10, 5}}),
            std::vector<bool>({true, false, true, false, true, false}));
}

/// Without time for it both turn about the upper border of the post.
TEST(WallDraft, ABarIsLoweredOnlyWhereThereIsTimeForIt) {
  const double slope = std::tan(5 * M_PI / 180);
  for (const bool hasTime : {true, false}) {
    SCOPED_TRACE(hasTime);
    OneRun run;
    QORBody* const bar = Shapes::Box(&run.factory, 60, 10, 4, {0, -5, 0});
    QORBody* const post = Shapes::Cylinder(&run.factory, 5, 10);
    const std::unique_ptr<QORTopOperator> both(QORPGMCreateDynBoolean(&run.factory, QORTopData(), 1, bar, post));
    both->Run();
    QORWallDraft draft(&run.factory, run.data, both->GetResult(), QORMathDirection(0, 0, 1), 5, QORWallDraft::Add);
    draft.SetBudget(hasTime ? 15 : .05);
    draft.Run();
    ASSERT_TRUE(draft.GetResult());
    const double border = hasTime ? 5 : 5 + (10 - 4) * slope;  // of the bar
    EXPECT_EQ(Measures::AreInside(draft.GetResult(), {{40, border - .01, 3.99}, {40, border + .01, 3.99}}),
              std::vector<bool>({true, false}));
  }
}

/// What is inclined just so below an upright wall would never meet it again: both become one wall. One that leans less
/// moves by what it lacks.
TEST(WallDraft, WallsBelowOthersGoOnFromThese) {
  const double slope = std::tan(5 * M_PI / 180), less = std::tan(3 * M_PI / 180);
  struct Case {
    const char* name;
    double upper, lower;  // how far the walls at the ends of a bar 30 long go out over 10 of height
    double foot;          // how far the inclined one does in all
  };
  for (const Case& one :
       {Case{"drafted below", 0, 10 * slope, 20 * slope}, Case{"leaning above", 10 * less, 0, 20 * slope},
        Case{"upright above, leaning below", 0, 10 * less, 20 * slope}}) {
    SCOPED_TRACE(one.name);
    OneRun run;
    const double a = one.upper, b = one.upper + one.lower;
    QORBody* const part = Shapes::Bar(
        &run.factory, {{-b, 0, 0}, {30 + b, 0, 0}, {30 + a, 0, 10}, {30, 0, 20}, {0, 0, 20}, {-a, 0, 10}}, {0, 20, 0});
    QORWallDraft draft(&run.factory, run.data, part, QORMathDirection(0, 0, 1), 5, QORWallDraft::Add);
    draft.Run();
    ASSERT_TRUE(draft.GetResult());
    // Over a rectangle 30 x 20; on the other sides the bar is as wide as a box with this draft.
    const double out = one.foot,
                 volume = 20 * (30 * 20 + 4 * (30 + out) * (20 + out) + (30 + 2 * out) * (20 + 2 * out)) / 6;
    EXPECT_NEAR(Measures::Volume(draft.GetResult()), volume, 1e-3);
    EXPECT_EQ(draft.GetResult()->GetFaces().Size(), 6);
    EXPECT_TRUE(JournalIsComplete({part}, draft.GetResult(), &run.journal));
  }
}
