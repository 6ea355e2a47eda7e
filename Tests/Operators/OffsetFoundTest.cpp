// Solids as the files of other systems tell them, moved by a little.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>

#include "Operators/Assemble.h"
#include "Operators/Offset.h"
#include "Support/AsSplines.h"
#include "Support/Combined.h"
#include "Support/FoundParts.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"

namespace {

struct FoundCase {
  const char* name;
  QORBody* (*make)(QORGeoFactory* iFactory);
  double inwards, volume, error = 1e-6;
};

double Frustum(double iFoot, double iTop, double iHeight) {
  return M_PI / 3 * iHeight * (iFoot * iFoot + iFoot * iTop + iTop * iTop);
}

double LengthOfEllipse(double iAlongX, double iAlongY) {
  constexpr int kSteps = 1000;  // exact: it is periodic
  double length = 0;
  for (int i = 0; i < kSteps; i++)
    length += std::hypot(iAlongX * std::sin(2 * M_PI * i / kSteps), iAlongY * std::cos(2 * M_PI * i / kSteps));
  return length * 2 * M_PI / kSteps;
}

QORBody* DrilledBox(QORGeoFactory* iFactory) {
  QORBody* whole = Shapes::Box(iFactory, 20, 20, 20);
  for (QORBody* drill :
       {Shapes::Cylinder(iFactory, 1.5, 7, {10, 10, -1}), Shapes::Cone(iFactory, 1.5, 0, 1.5, {10, 10, 6})}) {
    const std::unique_ptr<QORTopOperator> cut(QORPGMCreateDynBoolean(iFactory, QORTopData(), 3, whole, drill));
    cut->Run();
    whole = cut->GetResult();
  }
  return whole;
}

// A bar 10 x 5 with a groove 0.1 deep in its top, which ends in a ridge without width at a side that leans by a
// fiftieth. One less all round, the ridge is gone.
double SectionBesideRidge() {
  const double right = 10 - std::hypot(1, 0.02);
  return 2.9 * (right - 1) - 0.01 * (3.9 * 3.9 - 1) + 0.1 * 4;
}

// A box 20 x 20 x 20 round a void of radius 5, in which a ball lies.
QORBody* BallInAVoid(QORGeoFactory* iFactory) {
  std::unique_ptr<QORTopOperator> both(QORPGMCreateDynBoolean(iFactory, QORTopData(), 1, Shapes::HollowBox(iFactory),
                                                              Shapes::Sphere(iFactory, 3, {10, 10, 10})));
  both->Run();
  return both->GetResult();
}

// A shaft of radius 2.5 with a flat as deep below its axis, from which a lug of 1 x 2.2 with a round end stands out.
// The side of the lug lies a hair inside the outermost line of the shaft, and passes through it at half a degree to
// one.
QORBody* ShaftWithLug(QORGeoFactory* iFactory, double iFlat, double iHair) {
  QORBody* const shaft = Shapes::Combined(iFactory, 3, Shapes::Cylinder(iFactory, 2.5, 20, {0, 0, -10}),
                                          Shapes::Box(iFactory, 6, 3, 22, {-3, -3 - iFlat, -11}));
  const QORMathPoint foot(1.5 - iHair, 1.5, 0);
  QORBody* const disc = Shapes::Moved(iFactory, Shapes::Cylinder(iFactory, 3, 1, foot), foot, {0, 1, 0}, M_PI / 2);
  QORBody* const lug = Shapes::Combined(iFactory, 3, disc, Shapes::Box(iFactory, 4, 4, 8, {0, 0.7, -4}));
  return Shapes::Combined(iFactory, 1, shaft, lug);
}

// Grown. Slices across the flat: of the lug there is what lies beside the shaft.
double VolumeOfShaftWithLug(double iFlat, double iHair, double iWay) {
  constexpr int kSlices = 200000;
  const double radius = 2.5 + iWay, flat = -iFlat - iWay, low = -1.5 - iWay, top = 0.7 + iWay;
  const double side = 2.5 - iHair + iWay, thick = 1 + 2 * iWay;
  double lug = 0;
  for (int i = 0; i < kSlices; i++) {
    const double height = std::lerp(low, top, (i + 0.5) / kSlices);
    const double width = 2 * std::sqrt(std::pow(3 + iWay, 2) - std::pow(height - 1.5, 2));
    const double shaft = height < flat ? 0 : std::sqrt(radius * radius - height * height);
    lug += width * std::clamp(side - shaft, 0., thick) * (top - low) / kSlices;
  }
  const double section = radius * radius * std::acos(flat / radius) - flat * std::sqrt(radius * radius - flat * flat);
  return section * (20 + 2 * iWay) + lug;
}

// All sides go straight on beyond its three corners, which are square. The vault turns by as much as one of them.
double VaultGrown(QORBody* iBar, double iLength, double iBy) {
  const double section = Measures::Volume(iBar) / iLength, around = (Measures::Area(iBar) - 2 * section) / iLength;
  return (section + iBy * around + iBy * iBy * (3 + M_PI / 4)) * (iLength + 2 * iBy);
}

}  // namespace

class FoundOffset : public testing::TestWithParam<FoundCase> {};

TEST_P(FoundOffset, HasItsVolume) {
  QORGeoFactory factory;
  QORBody* const solid = GetParam().make(&factory);
  QORVUXJournalList journal(0);
  QORThickPlus offset(QORTopData(0, &journal), solid, GetParam().inwards);
  offset.SetLocalRegularization(1);
  offset.Run();
  ASSERT_TRUE(offset.GetResult());
  EXPECT_TRUE(Measures::IsValid(offset.GetResult()));
  EXPECT_NEAR(Measures::Volume(offset.GetResult()), GetParam().volume, GetParam().error * GetParam().volume);
  EXPECT_TRUE(JournalIsComplete({solid}, offset.GetResult(), &journal));
}

INSTANTIATE_TEST_SUITE_P(
    Parts, FoundOffset,
    testing::Values(
        FoundCase{"ConeToldFromBeyondItsApex", [](QORGeoFactory* f) { return Shapes::FrustumBeyondApex(f, 3, 1, 2); },
                  -1, Frustum(4 + std::sqrt(2), std::sqrt(2), 4)},
        FoundCase{"ClosedSplineAcrossItsJoint",
                  [](QORGeoFactory* f) { return Shapes::EllipticBarAcrossJoint(f, 4, 2, 5); }, -0.5,
                  6 * (M_PI * 8 + 0.5 * LengthOfEllipse(4, 2) + M_PI / 4)},
        // The drill grows by 1, its tip of 90 degrees by the root of 2.
        FoundCase{"TipOfADrillAsSplines", [](QORGeoFactory* f) { return Shapes::AsSplines(f, DrilledBox(f)); }, 1,
                  18. * 18 * 18 - M_PI * 2.5 * 2.5 * (6.5 + std::sqrt(2) - 2.5) - M_PI / 3 * std::pow(2.5, 3)},
        FoundCase{"RidgeWithoutWidth",
                  [](QORGeoFactory* f) {
                    return Shapes::Bar(
                        f, {{0, 0, 0}, {10, 0, 0}, {9.9, 0, 5}, {9.9, 0, 4.9}, {6, 0, 4.9}, {6, 0, 5}, {0, 0, 5}},
                        {0, 10, 0});
                  },
                  1, 8 * SectionBesideRidge()},
        FoundCase{"SplineWithCurvatureInSteps", [](QORGeoFactory* f) { return Shapes::BarWithOneRoundSide(f, 5); }, -1,
                  7 * (10 * 12 + M_PI * 36), 1e-5},
        FoundCase{"SideOfAThinDiscAsSpline",
                  [](QORGeoFactory* f) { return Shapes::AsSplines(f, Shapes::Cylinder(f, 10, 0.05)); }, -0.5,
                  M_PI * 10.5 * 10.5 * 1.05},
        FoundCase{"BevelOfAThinDiscAsSpline",
                  [](QORGeoFactory* f) { return Shapes::AsSplines(f, Shapes::Cone(f, 10, 9.95, 0.05)); }, -0.5,
                  Frustum(10.5 + std::sqrt(0.5), 9.45 + std::sqrt(0.5), 1.05)},
        // The void closes over the ball, which is part of the block then, although neither touches the other's skin.
        FoundCase{"BallSwallowedWithItsVoid", BallInAVoid, -5.5, 31. * 31 * 31},
        FoundCase{"LugAHairInsideItsShaft", [](QORGeoFactory* f) { return ShaftWithLug(f, 0.3, 1e-4); }, -0.238,
                  VolumeOfShaftWithLug(0.3, 1e-4, 0.238)},
        // It grows past the line in which the flat ends, and comes out of the shaft there.
        FoundCase{"LugThatLeavesItsShaft", [](QORGeoFactory* f) { return ShaftWithLug(f, 0.03, 3e-4); }, -0.238,
                  VolumeOfShaftWithLug(0.03, 3e-4, 0.238)},
        // What lies between the strip and its place is no volume for certain.
        FoundCase{"FaceOffItsEdges", Shapes::BoxWithLiftedStrip, 0.05, 9.9 * 9.9 * 4.9, 1e-3}),
    [](auto& info) { return info.param.name; });

TEST(FoundOffset, SideOfALetterGoesStraightOn) {
  QORGeoFactory factory;
  for (const double by : {0.5, 1., 2.}) {
    QORBody* const bar = Shapes::VaultedBar(&factory, 2, 10);
    QORVUXJournalList journal(0);
    QORThickPlus offset(QORTopData(0, &journal), bar, -by);
    offset.SetLocalRegularization(1);
    offset.Run();
    ASSERT_TRUE(offset.GetResult());
    const double volume = VaultGrown(bar, 10, by);
    EXPECT_NEAR(Measures::Volume(offset.GetResult()), volume, 1e-4 * volume) << by;
  }
}
