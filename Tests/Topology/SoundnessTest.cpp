#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "Base/Run.h"
#include "Support/Measures.h"
#include "Support/Outlines.h"
#include "Support/Shapes.h"

// What is remembered of a face in a run holds for copies of it, but not for one that differs in a tolerance alone.
TEST(Soundness, OpenBordersAreFoundBesideSoundOnes) {
  QORGeoFactory factory;
  const unsigned outside = QORBeginRun();
  for (const double tolerance : {0.021, 0.001, 0.021, 0.001})
    EXPECT_EQ(bool(Shapes::SquareWithFatVertex(&factory, tolerance)->IsSound()), tolerance > 0.02) << tolerance;
  QOREndRun(outside);
}

// Where vertices cover a way as long as the face is wide, nothing tells its inside from its outside.
TEST(Soundness, AStripWithoutEndsHasNoInside) {
  QORGeoFactory factory;
  QORBody* const strip = Shapes::StripWithoutEnds(&factory, 0.0009);
  EXPECT_FALSE(strip->IsSound());
  EXPECT_FALSE(Measures::IsValid(strip));
}

// A parabola goes half the way to the point that pulls it, a quarter of a circle 1 / (1 + √2) of it. So the poles of
// most of these curves reach over other edges, while the curves pass these by a thousandth, or cross them by as much.
TEST(Soundness, CurvesThatNearlyMeetAreToldFromThoseThatCross) {
  using Outline = std::vector<Shapes::OutlinePoint>;
  const double arc = std::sqrt(0.5), bulge = std::sqrt(2.) - 1;
  const Outline square{{0, 0}, {10, 0}, {10, 10}, {0, 10}};
  const auto dented = [](double depth) { return Outline{{0, 0}, {10, 0}, {10, 10}, {5, 10 - 2 * depth, 1}, {0, 10}}; };
  const auto lens = [&](double y) { return Outline{{4, y}, {5, y + 1, arc}, {6, y}, {5, y - 1, arc}}; };
  const struct {
    const char* name;
    std::vector<Outline> outlines;
    bool isSound;
  } cases[] = {
      {"a dent short of the far side", {dented(9.999)}, true},
      {"a dent through it", {dented(10.001)}, false},
      {"a side that loops", {{{0, 0}, {10, 0}, {10, 10}, {-5, 20, 1}, {15, 20, 1}, {0, 10}}}, false},
      {"a cusp", {{{0, 0}, {10, 0}, {10, 5}, {5, 0, 1}}}, true},
      {"neighbours that cross beside their corner", {{{0, 0}, {10, 0}, {10, 5}, {5, -0.5, 1}}}, false},
      {"a hole short of the outline", {square, lens(bulge + 0.001)}, true},
      {"a hole through it", {square, lens(bulge - 0.001)}, false},
      {"a hole in the dent", {dented(5), lens(5.001 + 2 * bulge)}, false},
      {"a hole under the dent", {dented(5), lens(4.999 - bulge)}, true},
      {"a hole in a hole", {square, {{1, 1}, {1, 9}, {9, 9}, {9, 1}}, lens(5)}, false},
      {"a hole that runs as the outline does", {square, {{1, 1}, {9, 1}, {9, 9}, {1, 9}}}, false},
  };
  for (const auto& one : cases) {
    QORGeoFactory factory;
    QORBody* const face = Shapes::FaceWithin(&factory, one.outlines);
    EXPECT_EQ(bool(face->IsSound()), one.isSound) << one.name;
    EXPECT_EQ(Measures::IsValid(face), one.isSound) << one.name;
  }
}
