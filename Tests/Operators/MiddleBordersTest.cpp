#include <gtest/gtest.h>

#include <tuple>

#include "Operators/Assemble.h"
#include "Operators/Middle.h"
#include "Operators/Simplify.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"

namespace {

QORBody* Combined(QORGeoFactory* factory, int type, QORBody* one, QORBody* other) {
  const std::unique_ptr<QORTopOperator> combine(QORPGMCreateDynBoolean(factory, QORTopData(), type, one, other));
  combine->Run();
  return combine->GetResult();
}

}  // namespace

// A tongue in a plate 2 thick, as a lance leaves it. On one face it is 3 wide at its foot and 1 at its tip; its sides
// lean towards each other, and cross in the midst halfway along it. A second one is the other way up, so that neither
// face of the plate is without: each of them tells of one tongue only.
TEST(MiddleBorders, AreCutCleanWhereTheyCross) {
  OneRun run;
  QORBody* plate = Shapes::Box(&run.factory, 40, 14, 2);
  for (const auto& [x, wide, narrow] : {std::tuple{4., 2., 0.}, {24., 0., 2.}}) {  // heights
    QORBody* tongue = Shapes::Bar(
        &run.factory, {{x + 4, 2, wide}, {x + 7, 2, wide}, {x + 6, 8, wide}, {x + 5, 8, wide}}, {0, 0, narrow - wide});
    for (const double side : {-1., 1.}) {
      const double middle = x + 5.5;
      tongue = Combined(&run.factory, 3, tongue,
                        Shapes::Bar(&run.factory,
                                    {{middle + side * 9, 2, wide},
                                     {middle + side * 1.5, 2, wide},
                                     {middle + side * 0.5, 8, wide},
                                     {middle + side * 9, 8, wide}},
                                    {-2 * side, 0, narrow - wide}));
    }
    plate = Combined(&run.factory, 3, plate, Shapes::Box(&run.factory, 11, 10, 2, {x, 2, 0}));
    plate = Combined(&run.factory, 1, plate, tongue);
  }
  QORTopSimplify whole(&run.factory, QORTopData(), plate);  // the tongues go on in the plate's faces
  whole.Run();
  QORTopMiddle middle(&run.factory, run.data, whole.GetResult());
  middle.Run();
  EXPECT_NEAR(Measures::Area(middle.GetResult()), 40 * 14 - 2 * 11 * 10 + 1 * 3 / 2., 1e-3);
  EXPECT_EQ(middle.GetResult()->GetNbDomains(), 1);
  EXPECT_TRUE(Measures::IsValid(middle.GetResult()));
}

// Two pockets of a block leave a wall 14 thick beside one, one of 20 beside the other, and a floor of 22 between them.
// Each comes out of the block where the other one's wall is: there the middles ended at each other, and a sixth of the
// walls had none. Now each goes on to the corner at (10, 7, 55), where all three meet.
TEST(MiddleBorders, MeetInTheCornerBetweenTwoPockets) {
  OneRun run;
  QORBody* const low = Shapes::Box(&run.factory, 57, 20, 45, {-1, 14, -1});
  QORBody* const high = Shapes::Box(&run.factory, 20, 33, 35, {20, -1, 66});
  QORBody* const block =
      Combined(&run.factory, 3, Combined(&run.factory, 3, Shapes::Box(&run.factory, 100, 100, 100), low), high);
  QORTopMiddle middle(&run.factory, run.data, block);
  middle.Run();
  const double floor = 30 * 25, besideLow = 56 * 44 + 40 * 11, besideHigh = 32 * (34 + 11);
  EXPECT_NEAR(Measures::Area(middle.GetResult()), floor + besideLow + besideHigh, 1e-3);
  EXPECT_EQ(middle.GetResult()->GetFaces().Size(), 3);
  EXPECT_EQ(middle.GetResult()->GetNbDomains(), 1);
  EXPECT_NEAR(Measures::Distance(middle.GetResult(), {10, 7, 55}), 0, 1e-6);
  EXPECT_TRUE(Measures::IsValid(middle.GetResult()));
  EXPECT_TRUE(JournalIsComplete({block}, middle.GetResult(), &run.journal));
}
