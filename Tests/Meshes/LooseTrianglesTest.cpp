#include "Meshes/LooseTriangles.h"

#include <gtest/gtest.h>

#include <cmath>

#include "Geometry/Factory.h"
#include "Support/Shapes.h"

// Holes are left open, poles are closed, and all triangles look out of the matter: else the volume would be another.
TEST(LooseTriangles, CoverSolidsOnce) {
  QORGeoFactory factory;
  const struct {
    const char* name;
    QORBody* solid;
    double area, volume;
  } cases[] = {
      {"box", Shapes::Box(&factory, 10, 20, 30, {5, 5, 5}), 2200, 6000},
      {"tube", Shapes::Tube(&factory, 10, 6, 5), (2 * 64 + 2 * 16 * 5) * M_PI, 64 * 5 * M_PI},
      {"ring", Shapes::Torus(&factory, 10, 2), 80 * M_PI * M_PI, 80 * M_PI * M_PI},
      {"hollow ball", Shapes::HollowBall(&factory, 6, 3), 4 * 45 * M_PI, 4 * 63 * M_PI},
  };
  for (const auto& one : cases) {
    double area = 0, volume = 0;
    for (const auto& [a, b, c, face] : QORCoverWithTriangles(one.solid, .005)) {
      const QORMathVector normal = (b - a) ^ (c - a);
      area += normal.Norm() / 2, volume += normal * (a - QORMathPoint()) / 6;
    }
    EXPECT_NEAR(area, one.area, .01 * one.area) << one.name;
    EXPECT_NEAR(volume, one.volume, .01 * one.volume) << one.name;
  }
}
