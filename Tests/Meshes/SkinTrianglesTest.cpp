#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <set>

#include "Geometry/Factory.h"
#include "Meshes/SkinMesh.h"
#include "Support/Shapes.h"
#include "Topology/BodyBuilding.h"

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

/// At the corners of a rectangle both diagonals are as good: neither the place of a part may choose, nor its size, nor a
/// mirror.
TEST(SkinTriangles, AreTheSameHoweverAPartStands) {
  using Place = std::array<long, 3>;  // in the part as it is, by its own grid
  QORGeoFactory factory;
  QORBody* const part = Shapes::RibbedPlate(&factory);
  const auto trianglesOf = [&](const QORMathTransformation& iWay) {
    QORTransfoManager copies(iWay, &factory);
    copies.Add(part), copies.Run();
    QORMathTransformation back;
    iWay.Invert(back);
    std::multiset<std::array<Place, 3>> all;
    const double sag = 0.01 * iWay.GetMatrix().GetColumn(0).Norm();
    for (const QORSkinTriangle& one : QORFindSkinTriangles(static_cast<QORBody*>(copies.ReadImage(part)), sag, 0.3)) {
      std::array<Place, 3> corners;
      for (size_t k = 0; k < 3; k++) {
        const QORMathPoint place = back * (k == 0 ? one.a : k == 1 ? one.b : one.c);
        for (int axis = 0; axis < 3; axis++) corners[k][size_t(axis)] = std::lround(1e3 * place[axis]);
      }
      std::ranges::sort(corners);
      all.insert(corners);
    }
    return all;
  };
  const auto asItIs = trianglesOf({});
  ASSERT_FALSE(asItIs.empty());
  const double c = std::cos(.7345), s = std::sin(.7345);
  for (const QORMathTransformation& way : {QORMathTransformation({{c, s, 0}, {-s, c, 0}, {0, 0, 1}}, {600, -640, 480}),
                                           QORMathTransformation({{c, 0, s}, {0, 1, 0}, {-s, 0, c}}, {}),
                                           QORMathTransformation({{-1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {}),
                                           QORMathTransformation({{25.4, 0, 0}, {0, 25.4, 0}, {0, 0, 25.4}}, {})})
    EXPECT_EQ(trianglesOf(way), asItIs);
}
