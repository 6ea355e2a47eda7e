#include <gtest/gtest.h>

#include <tuple>

#include "Operators/Assemble.h"
#include "Operators/Middle.h"
#include "Operators/Simplify.h"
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
