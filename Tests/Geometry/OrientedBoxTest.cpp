// Boxes of congruent solids correspond, however their surfaces are parametrised.
#include <gtest/gtest.h>

#include "Support/Geometry/Geoms.h"

TEST(OrientedBoxes, OfCongruentPlatesCorrespond) {
  struct Case {
    const char* what;
    std::vector<QORMathPoint> outline;
    std::vector<TestHole> holes;
    double thickness;
    QORMathVector extents;
    bool symmetric = false;
  };
  const Case cases[] = {
      {"L with a hole",
       {{0, 0, 0}, {60, 0, 0}, {60, 15, 0}, {20, 15, 0}, {20, 40, 0}, {0, 40, 0}},
       {{10, 30, 4}},
       5,
       {}},
      // The moments of a square plate are equal; one hole beside the middle would tilt them, three in a triangle do
      // not.
      {"square with three holes round its middle",
       {{-20, -20, 0}, {20, -20, 0}, {20, 20, 0}, {-20, 20, 0}},
       {{10, 0, 3}, {-5, 5 * QORSQRT3, 3}, {-5, -5 * QORSQRT3, 3}},
       6,
       {40, 40, 6},
       true},
  };
  const QORMathTransformation moves[] = {
      {QORMathLine({0, 0, 0}, QORMathVector(0, 0, 1)), 0.4},
      {QORMathLine({10, -70, 30}, QORMathVector(3, 1, -2)), 2.1},
  };
  for (const Case& c : cases) {
    const QORMathOBB box = TestPlateBox(c.outline, c.holes, c.thickness, 0, {});
    if (c.extents.Norm() > 0) {
      EXPECT_LT((box.GetExtents() - c.extents).Norm(), 1e-6) << c.what;
    }
    QORMathPoint corners[8], others[8];
    box.GetCorners(corners);
    for (const QORMathTransformation& move : moves)
      for (double turn : {0.0, 0.7, 2.5}) {
        TestPlateBox(c.outline, c.holes, c.thickness, turn, move).GetCorners(others);
        for (int i = 0; i < 8; i++) {
          // The square plate is its own image when turned over, so its corners may change places.
          double apart = others[i].DistanceTo(move * corners[i]);
          for (int j = 0; j < 8 && c.symmetric; j++) apart = std::min(apart, others[i].DistanceTo(move * corners[j]));
          EXPECT_LT(apart, 1e-5) << c.what << i;
        }
      }
  }
}
