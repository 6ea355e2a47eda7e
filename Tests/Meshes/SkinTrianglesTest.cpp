#include <gtest/gtest.h>

#include <cmath>

#include "Geometry/Factory.h"
#include "Meshes/SkinMesh.h"
#include "Support/Shapes.h"

// The whole ring, of some 4,000 mm2, would need half a million triangles for this sag.
TEST(SkinTriangles, AreFineWithinABoxAndFew) {
  QORGeoFactory factory;
  const double sag = 1e-3;
  const QORMathBox box(QORMathPoint(23, 23, 0.5), QORMathPoint(24.5, 24.5, 2.5));
  const std::vector<QORSkinTriangle> triangles = QORFindSkinTriangles(Shapes::Torus(&factory, 30, 3), sag, 0.5, {box});
  EXPECT_LT(triangles.size(), 5000u);
  int within = 0;
  for (const QORSkinTriangle& one : triangles) {
    const QORMathPoint middle = one.a + ((one.b - one.a) + (one.c - one.a)) * (1 / 3.);
    if (box.SquareDistanceTo(middle) > 0) continue;
    within++;
    EXPECT_NEAR(std::hypot(std::hypot(middle[0], middle[1]) - 30, middle[2]), 3, 1.5 * sag);
  }
  EXPECT_GT(within, 10);
}
