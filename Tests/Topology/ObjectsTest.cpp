#include <gtest/gtest.h>

#include <cmath>

#include "Support/Measures.h"
#include "Support/Shapes.h"

namespace {

struct Count {
  int vertices, edges, faces, volumes;
  bool operator==(const Count&) const = default;
};
std::ostream& operator<<(std::ostream& ioOut, const Count& c) {
  return ioOut << c.vertices << " vertices, " << c.edges << " edges, " << c.faces << " faces, " << c.volumes
               << " volumes";
}
Count countOf(QORBody* iBody) {
  Count count{};
  iBody->GetNbCells(count.vertices, count.edges, count.faces, count.volumes);
  return count;
}

int freeEdges(QORBody* iBody) {
  QORListPtrQORCell edges;
  iBody->GetCells(1, edges);
  int count = 0;
  for (QORCell* edge : edges) count += edge->GetNbBoundedCells(iBody) == 1;
  return count;
}

}  // namespace

TEST(Objects, SolidsComeWithoutSeamsAndWithTheirVolume) {
  QORGeoFactory factory;
  const double pi = M_PI;
  struct Case {
    const char* name;
    QORBody* body;
    double volume, area;
    Count count;
  } cases[] = {
      {"box", Shapes::Box(&factory, 1, 2, 3), 6, 22, {8, 12, 6, 1}},
      // Two half turns and two discs.
      {"cylinder", Shapes::Cylinder(&factory, 2, 3), 12 * pi, 20 * pi, {4, 6, 4, 1}},
      {"cone", Shapes::Cone(&factory, 3, 0, 4), 12 * pi, 24 * pi, {3, 4, 3, 1}},
      {"ball", Shapes::Sphere(&factory, 3), 36 * pi, 36 * pi, {2, 2, 2, 1}},
      // Closed both ways: 2 x 2 faces.
      {"torus", Shapes::Torus(&factory, 5, 2), 40 * pi * pi, 40 * pi * pi, {4, 8, 4, 1}},
      {"tube", Shapes::Tube(&factory, 3, 2, 4), 20 * pi, 50 * pi, {8, 12, 6, 1}},
      // 8000 - 500/3 pi; 2400 + 100 pi.
      {"hollow box", Shapes::HollowBox(&factory), 8000 - 500 * pi / 3, 2400 + 100 * pi, {10, 14, 8, 1}},
      // Section 40 x 4 + 36 x 4, 20 wide, two holes of radius 3 through 4.
      {"bracket", Shapes::LBracket(&factory), 304 * 20 - 72 * pi, 0, {20, 30, 12, 1}},
      // Section 60 + a quarter of the ring between 3 and 5 + 40.
      {"bent sheet", Shapes::BentSheet(&factory), 20 * (100 + 4 * pi), 0, {16, 24, 10, 1}},
      {"ribbed plate", Shapes::RibbedPlate(&factory, 3), 60 * 40 * 3 + 3 * 2 * 10 * 40, 0, {32, 48, 18, 1}},
      {"studded plate", Shapes::StuddedPlate(&factory, 3), 30 * 30 * 5 + 9 * 4 * 4 * 3, 0, {80, 120, 51, 1}},
      {"twins", Shapes::TwinBoxes(&factory), 2000, 1100, {12, 20, 11, 2}},
  };
  for (Case& c : cases) {
    SCOPED_TRACE(c.name);
    ASSERT_TRUE(c.body);
    EXPECT_NEAR(Measures::Volume(c.body), c.volume, 1e-6 * c.volume);
    if (c.area) {
      EXPECT_NEAR(Measures::Area(c.body), c.area, 1e-6 * c.area);
    }
    EXPECT_EQ(countOf(c.body), c.count);
    EXPECT_EQ(freeEdges(c.body), 0);
    EXPECT_TRUE(Measures::IsValid(c.body));
  }
}
