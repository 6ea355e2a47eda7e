// Walls that go smoothly into each other but end at different heights.
#include <gtest/gtest.h>

#include <cmath>

#include "Operators/Assemble.h"
#include "Operators/Draft.h"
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
