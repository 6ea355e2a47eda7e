#include <gtest/gtest.h>

#include "Base/Run.h"
#include "Support/Shapes.h"

// What is remembered of a face in a run holds for copies of it, but not for one that differs in a tolerance alone.
TEST(Soundness, OpenBordersAreFoundBesideSoundOnes) {
  QORGeoFactory factory;
  const unsigned outside = QORBeginRun();
  for (const double tolerance : {0.021, 0.001, 0.021, 0.001})
    EXPECT_EQ(bool(Shapes::SquareWithFatVertex(&factory, tolerance)->IsSound()), tolerance > 0.02) << tolerance;
  QOREndRun(outside);
}
