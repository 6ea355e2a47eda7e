/*
 * Puts surfaces whose nature is known beforehand through three tools: a comparison, a recognition
 * of canonical shapes behind free forms, and a search for faults. The surfaces come from the
 * factory in the fixture, which is new for each test, either directly or from a TestSurface
 * description that is put into it with In. Tables hold the expected answers beside labels that are
 * printed when a check fails.
 */
#include <gtest/gtest.h>

#include <memory>

#include "Geometry/SurfaceChecker.h"
#include "Geometry/SurfaceMaking.h"
#include "Support/Geometry/Geoms.h"

namespace {

struct Surfaces : testing::Test {
  QORGeoFactory factory;
  // Asks twice with the surfaces exchanged, so an answer that depends on their order fails even
  // where it matches the table. Neither surface may be null: one of the two calls would get it as
  // its second surface and return no operator to ask.
  bool AreIdentical(QORSurface* iFirst, QORSurface* iSecond) {
    const std::unique_ptr<QORIdenticalSurSur> test(QORCreateIdentical(&factory, nullptr, iFirst, iSecond, 0));
    const std::unique_ptr<QORIdenticalSurSur> back(QORCreateIdentical(&factory, nullptr, iSecond, iFirst, 0));
    EXPECT_EQ(test->IsIdentical(), back->IsIdentical());
    return test->IsIdentical();
  }
};

}  // namespace

TEST_F(Surfaces, IdenticalWhateverTheirParameters) {
  QORSurface* plane = factory.CreatePlane(QORMathPlane());
  QORSurface* cylinder = factory.CreateCylinder(QORMathOIJK, 5, 0, 10, 0, QORPI);
  // The patch is the saddle z = xy / 10. Exchanging its first and last corners keeps all
  // neighbours, so turned is the same saddle run from the opposite corner with u and v exchanged.
  // The half ends at x = 5, where z = 5·10 / 10 = 5: it lies on the patch but does not cover it.
  const TestSurface patch = TestSurface::Patch(2, 2, {{0, 0, 0}, {0, 10, 0}, {10, 0, 0}, {10, 10, 10}});
  const TestSurface turned = TestSurface::Patch(2, 2, {{10, 10, 10}, {0, 10, 0}, {10, 0, 0}, {0, 0, 0}});
  const TestSurface half = TestSurface::Patch(2, 2, {{0, 0, 0}, {0, 10, 0}, {5, 0, 0}, {5, 10, 5}});
  struct Case {
    const char* what;
    QORSurface *first, *second;
    bool identical;
  };
  // Limits do not count for canonical surfaces: the cylinder on the reversed axis from z = 40 has
  // to match although it lies at other heights. They do count for free forms, where a half is not
  // the whole.
  const Case cases[] = {
      {"plane turned over", plane, factory.CreatePlane({7, 8, 0}, QORMathVector(1, 1, 0), {1, -1, 0}), true},
      {"plane shifted", plane, factory.CreatePlane({0, 0, 0.01}, QORMathVector(1, 0, 0), {0, 1, 0}), false},
      {"plane tilted by 0.01", plane, factory.CreatePlane({0, 0, 0}, QORMathVector(1, 0, 0.01), {0, 1, 0}), false},
      {"the other half of a cylinder", cylinder,
       factory.CreateCylinder(QORMathAxis({0, 0, 40}, -QORMathK), 5, 0, 10, 0, QORPI), true},
      {"cylinder of another radius", cylinder, factory.CreateCylinder(QORMathOIJK, 5.01, 0, 10, 0, QORPI), false},
      {"free form with its corners renamed", patch.In(&factory), turned.In(&factory), true},
      {"half of a free form", patch.In(&factory), half.In(&factory), false},
      {"cylinder and its extruded circle", cylinder, TestSurface::Extrusion(TestCurve::Circle(5)).In(&factory), true},
  };
  for (const Case& c : cases) EXPECT_EQ(AreIdentical(c.first, c.second), c.identical) << c.what;
  EXPECT_EQ(QORCreateIdentical(&factory, nullptr, plane, nullptr, 0), nullptr);
}

TEST_F(Surfaces, CanonicalOnesAreRecognised) {
  // Free forms that follow round surfaces exactly: revolutions and extrusions hide what they are.
  auto recognise = [&](QORSurface* iSurface, const QORSurLimits& iLimits) {
    std::unique_ptr<QORSurfaceToCanonic> tool(QORCreateSurfaceToCanonic(&factory, nullptr, iSurface, 1e-4));
    // Limits and the wish for a ruling go in before Run. The caller gets the tool and not just the
    // surface, because the ruling is asked of it too.
    tool->SetLimits(iLimits);
    tool->SearchRuleDirection(1);
    tool->Run();
    return tool;
  };
  QORSurface* pipe = TestSurface::Extrusion(TestCurve::Circle(5)).In(&factory);
  auto tool = recognise(pipe, QORSurLimits(pipe->CreateParam(2, 3), pipe->CreateParam(9, 13)));
  auto* cylinder = dynamic_cast<QORCylinder*>(tool->GetSurface());
  ASSERT_TRUE(cylinder);
  EXPECT_NEAR(cylinder->GetRadius(), 5, 1e-7);
  QORSurLimits limits;
  cylinder->GetLimits(limits);
  // The cylinder has to cover just the part that was asked for: 9 - 2 = 7 in u and 13 - 3 = 10 in
  // v. Only differences are compared, so its parameters may start elsewhere.
  EXPECT_NEAR(limits.GetHigh().GetU() - limits.GetLow().GetU(), 7, 1e-6);
  EXPECT_NEAR(limits.GetHigh().GetV() - limits.GetLow().GetV(), 10, 1e-6);
  QORMathDirection ruling;
  ASSERT_TRUE(tool->GetRuleDirection(ruling));
  EXPECT_NEAR(std::abs(ruling.GetZ()), 1, 1e-9);

  // A slanted line round z: radius 4 to 10 over a height of 8, half angle atan(6 / 8).
  QORSurface* funnel = TestSurface::Revolution(TestCurve::Spline({{4, 0, 0}, {10, 0, 8}}, 0, 1)).In(&factory);
  funnel->GetLimits(limits);
  QORSurLimits part(funnel->CreateParam(1, 0), funnel->CreateParam(12, limits.GetHigh().GetV()));
  tool = recognise(funnel, part);
  auto* cone = dynamic_cast<QORCone*>(tool->GetSurface());
  ASSERT_TRUE(cone);
  EXPECT_NEAR(std::abs(cone->GetAngle()), std::atan2(6, 8), 1e-7);
  // The rulings of a cone all run through its apex, so no single direction describes them.
  EXPECT_FALSE(tool->GetRuleDirection(ruling));

  QORSurface* tube = TestSurface::Torus(20, 5).In(&factory);
  tool = recognise(tube, QORSurLimits(tube->CreateParam(10, 2), tube->CreateParam(40, 12)));
  auto* torus = dynamic_cast<QORTorus*>(tool->GetSurface());
  ASSERT_TRUE(torus);
  EXPECT_NEAR(torus->GetRadius(), 20, 1e-6);
  EXPECT_NEAR(torus->GetMinorRadius(), 5, 1e-6);

  QORSurface* saddle = TestSurface::Patch(2, 2, {{0, 0, 0}, {0, 10, 0}, {10, 0, 0}, {10, 10, 10}}).In(&factory);
  EXPECT_EQ(recognise(saddle, {})->GetSurface(), nullptr);
  // Flat within the tolerance, and only cylinders are wanted.
  QORSurface* flat = TestSurface::Patch(2, 2, {{0, 0, 0}, {0, 10, 0}, {10, 0, 0}, {10, 10, 1e-5}}).In(&factory);
  EXPECT_TRUE(dynamic_cast<QORPlane*>(recognise(flat, {})->GetSurface()));
  QORSurfaceToCanonic picky(&factory, nullptr, flat, 1e-4);
  picky.SearchIsoCylinder();
  EXPECT_EQ(picky.GetSurface(), nullptr);
}

TEST_F(Surfaces, CheckerNamesEachKindOfFault) {
  // A strip that is laid in a loop, (x, y) = poles of a curve that crosses itself, 5 wide.
  std::vector<QORMathPoint> loop, calm;
  // Each pole is doubled at z = 0 and z = 5, which gives the 4 x 2 poles in the order that Patch
  // takes. As a cubic Bézier curve the first row would cross itself at x = 5, y = 3.75, where t·(1
  // - t) = 1/16.
  for (const QORMathPoint& pole : {QORMathPoint(0, 0, 0), {30, 20, 0}, {-20, 20, 0}, {10, 0, 0}})
    for (double z : {0.0, 5.0}) loop.push_back({pole[0], pole[1], z});
  for (const QORMathPoint& pole : {QORMathPoint(0, 0, 0), {5, 20, 0}, {15, 20, 0}, {20, 0, 0}})
    for (double z : {0.0, 5.0}) calm.push_back({pole[0], pole[1], z});
  struct Case {
    const char* what;
    QORSurface* surface;
    std::vector<int> kinds;
  };
  // An empty list means that no fault may be reported: seams and poles of closed surfaces are not
  // faults.
  const Case cases[] = {
      {"arch", TestSurface::Patch(4, 2, calm).In(&factory), {}},
      {"whole sphere, closed and with poles", factory.CreateSphere(QORMathOIJK, 5), {}},
      {"whole torus", TestSurface::Torus(20, 5).In(&factory), {}},
      {"loop", TestSurface::Patch(4, 2, loop).In(&factory), {QORSurfaceFault::Crossing}},
      {"roof", TestSurface::Extrusion(TestCurve::Corner()).In(&factory), {QORSurfaceFault::Kink}},
  };
  for (const Case& c : cases) {
    QORSurLimits limits;
    c.surface->GetLimits(limits);
    // A surface that reaches very far in v is cut to v from 0 to 10; its range in u stays.
    if (limits.GetHigh().GetV() > 1e5)
      limits.Set(c.surface->CreateParam(limits.GetLow().GetU(), 0),
                 c.surface->CreateParam(limits.GetHigh().GetU(), 10));
    const std::unique_ptr<QORSurfaceChecker> checker(QORCreateSurfaceChecker(&factory, nullptr, c.surface, &limits));
    const std::unique_ptr<QORListValQORSurfaceFault> faults(checker->GetErrors());
    // A wrong count has to end the test here, as the next line reads that many entries. The list
    // counts from 1, the vector from 0.
    ASSERT_EQ(checker->GetNumberOfErrors(), int(c.kinds.size())) << c.what;
    for (size_t i = 0; i < c.kinds.size(); i++) EXPECT_EQ((*faults)[int(i) + 1].kind, c.kinds[i]) << c.what;
  }
  // The last corner lies inside the triangle of the other three. At the first corner the edges
  // (10, 0) and (0, 10) have the cross product 100, at the last (3, -7) and (-7, 3) have 9 - 49 =
  // -40, so the normal reverses in between.
  QORSurface* folded = TestSurface::Patch(2, 2, {{0, 0, 0}, {0, 10, 0}, {10, 0, 0}, {3, 3, 0}}).In(&factory);
  const std::unique_ptr<QORSurfaceChecker> checker(QORCreateSurfaceChecker(&factory, nullptr, folded));
  const std::unique_ptr<QORListValQORSurfaceFault> faults(checker->GetErrors());
  ASSERT_GE(faults->Size(), 1);
  EXPECT_EQ((*faults)[1].kind, QORSurfaceFault::Fold);
}
