#include <gtest/gtest.h>

#include <cmath>
#include <memory>

#include "Operators/Fillet.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"

// Two edges of 10 go on in each other, one rounded by 2, the other by 1. The strip passes from one to the other within
// the edge of the smaller radius, on a quarter of its length: there the radius is 2 - q, where q = 6 t^5 - 15 t^4 +
// 10 t^3 for t from 0 to 1. The mean of q is 1/2, that of its square 181/462. A strip takes (1 - pi/4) r^2 from a
// square edge, for each unit of length.
TEST(FilletRadii, PassIntoEachOther) {
  const double strip = 1 - std::acos(-1.) / 4, square = 4 - 4. / 2 + 181. / 462;
  const double taken = strip * (10 * 4 + 2.5 * square + 7.5 * 1);
  for (const bool isSwapped : {false, true}) {
    SCOPED_TRACE(isSwapped);
    OneRun run;
    QORBody* const bar = Shapes::SplitBar(&run.factory);
    QORDynFilletRadius radii[] = {QORDynFilletRadius(isSwapped ? 1 : 2), QORDynFilletRadius(isSwapped ? 2 : 1)};
    std::vector<std::unique_ptr<QORDynEdgeFilletRibbon>> ribbons;
    auto* const fillet = QORCreateDynAdvancedFillet(&run.factory, run.data, bar);
    for (const int i : {0, 1}) {
      QORListPtrQOREdge edges;
      edges.Append(Shapes::EdgeAt(bar, {i ? 15. : 5., 0, 0}));
      QORListPtrQORDynFilletRadius own;
      own.Append(&radii[i]);
      ribbons.push_back(std::make_unique<QORDynEdgeFilletRibbon>(edges, own, 0, QORListPtrQOREdge()));
      fillet->Append(ribbons.back().get());
    }
    QORBody* const rounded = run.Result(fillet);
    EXPECT_TRUE(Measures::IsValid(rounded));
    EXPECT_TRUE(JournalIsComplete({bar}, rounded, &run.journal));
    EXPECT_NEAR(Measures::Volume(rounded), 2000 - taken, 1e-5);
  }
}
