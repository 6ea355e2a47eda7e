#include "Operators/Offset.h"

#include <gtest/gtest.h>

#include <cmath>

#include "Operators/Domains.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"

namespace {

const double pi = std::acos(-1.);

// The kernel's normals point into the matter: a solid grows by negative offsets.
struct SolidCase {
  const char* name;
  std::function<QORBody*(QORGeoFactory*)> make;
  double offset, volume;
};

class SolidOffset : public testing::TestWithParam<SolidCase> {};

TEST_P(SolidOffset, HasTheExactVolume) {
  QORGeoFactory factory;
  QORBody* solid = GetParam().make(&factory);
  QORVUXJournalList journal(0);
  QORThickPlus offset(QORTopData(0, &journal), solid, GetParam().offset);
  offset.SetLocalRegularization(1);
  offset.Run();
  QORBody* result = offset.GetResult();
  ASSERT_TRUE(result);
  EXPECT_TRUE(Measures::IsValid(result));
  EXPECT_NEAR(Measures::Volume(result), GetParam().volume, 1e-6 * GetParam().volume);
  EXPECT_TRUE(JournalIsComplete({solid}, result, &journal));
}

QORBody* ExampleBox(QORGeoFactory* iFactory) { return Shapes::Box(iFactory, 10, 20, 30); }

INSTANTIATE_TEST_SUITE_P(
    Simple, SolidOffset,
    testing::Values(
        SolidCase{"BoxOut", ExampleBox, -1, 12. * 22 * 32}, SolidCase{"BoxIn", ExampleBox, 1, 8. * 18 * 28},
        SolidCase{"BoxCopied", ExampleBox, 0, 10. * 20 * 30},
        SolidCase{"Cylinder", [](QORGeoFactory* f) { return Shapes::Cylinder(f, 5, 10); }, -1, pi * 36 * 12},
        // A cone from 6 to 3 over a height of 4: its side has the slope 3 : 4 and moves by 5/4 along the radius.
        // With 1 more at the base and top, radii are 6 + 5/4 + 3/4 = 8 and 3 + 5/4 - 3/4 = 3.5 over a height of 6.
        SolidCase{"Cone", [](QORGeoFactory* f) { return Shapes::Cone(f, 6, 3, 4); }, -1,
                  pi * 6 / 3 * (64 + 8 * 3.5 + 3.5 * 3.5)},
        SolidCase{"Sphere", [](QORGeoFactory* f) { return Shapes::Sphere(f, 5); }, -1, 4. / 3 * pi * 216},
        SolidCase{"Torus", [](QORGeoFactory* f) { return Shapes::Torus(f, 10, 2); }, -1, 2 * pi * pi * 10 * 9},
        // Both shells move: 22³ outside, a ball of 4 inside.
        SolidCase{"Hollow", Shapes::HollowBox, -1, 22. * 22 * 22 - 4. / 3 * pi * 64},
        // The hole of radius 1 closes.
        SolidCase{"Tube", [](QORGeoFactory* f) { return Shapes::Tube(f, 5, 1, 10); }, -1.5, pi * 6.5 * 6.5 * 13}),
    [](auto& info) { return info.param.name; });

TEST(Offset, VanishedFacesFailUnlessTheyMayBeDropped) {
  QORGeoFactory factory;
  QORBody* tube = Shapes::Tube(&factory, 5, 1, 10);
  QORThickPlus offset(QORTopData(), tube, -1.5);
  EXPECT_ANY_THROW(offset.Run());
}

}  // namespace
