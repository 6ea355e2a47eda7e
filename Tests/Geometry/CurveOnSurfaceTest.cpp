/*
 * Checks curves laid on surfaces, by projection along the normal or along a fixed direction, and
 * the recognition of lines and circles among free curves. The inputs come from the fixture's
 * factory. A projection tool gives out its images by number, counted from 1, together with their
 * limits, and the tests compare image and source at the same parameter, which works because an
 * image keeps the parameter of its source. The recognition test feeds such an image back in as its
 * input.
 */
#include <gtest/gtest.h>

#include <memory>

#include "Geometry/CurveMaking.h"
#include "Support/Geometry/Geoms.h"

namespace {

struct OnSurface : testing::Test {
  QORGeoFactory factory;
  static QORMathPoint At(const QORCurve* iCurve, double t) {
    // The point starts at a huge x, so that an evaluation which fails and leaves it untouched also
    // fails the distance checks.
    QORMathPoint point(QORdoubleMax, 0, 0);
    EXPECT_TRUE(iCurve->EvalPoint(QORCrvParam(t), point));
    return point;
  }
};

}  // namespace

TEST_F(OnSurface, ProjectionRunsOnTheParameterOfTheCurve) {
  struct Case {
    const char* what;
    QORSurface* surface;
    QORCurve* curve;
    std::vector<std::pair<double, double>> stretches;
  };
  QORSurface* patch =
      TestSurface::Patch(
          3, 3,
          {{0, 0, 0}, {0, 5, 1}, {0, 10, 0}, {5, 0, 1}, {5, 5, 4}, {5, 10, 1}, {10, 0, 0}, {10, 5, 1}, {10, 10, 0}})
          .In(&factory);
  QORCylinder* half = factory.CreateCylinder(QORMathOIJK, 5, -10, 10, 0, QORPI);  // y >= 0
  const Case cases[] = {
      {"slanted line on a plane",
       factory.CreatePlane(QORMathPlane()),
       factory.CreateLine({1, 2, 3}, QORMathPoint(9, 8, 7)),
       {{0, std::sqrt(64 + 36 + 16)}}},
      {"line across a whole cylinder",
       factory.CreateCylinder(QORMathOIJK, 5, -10, 10, 0, QOR2PI),
       factory.CreateLine({-20, 1, -3}, QORMathPoint(20, 1, 4)),
       {{0, std::hypot(40, 7)}}},
      // x² + y² = 64 with y >= 0 only: half of it.
      {"circle round half a cylinder", half, TestCurve::Circle(8).In(&factory), {{0, 8 * QORPI}}},
      {"line over a free form, longer than it",
       patch,
       factory.CreateLine({-5, 5, 20}, QORMathPoint(15, 5, 20)),
       {{-1, -1}}},
  };
  for (const Case& c : cases) {
    const std::unique_ptr<QORProjectionCrvSru> tool(QORPGMCreateProjection(c.curve, {}, c.surface, {}));
    ASSERT_EQ(tool->GetNumberOfCurves(), int(c.stretches.size())) << c.what;
    for (size_t i = 0; i < c.stretches.size(); i++) {
      QORCrvLimits limits;
      QORPCurve* image = tool->GetCurve(int(i) + 1, limits);
      // Negative limits stand for a stretch that is not given in numbers; the count of curves and
      // the check along the normal still apply.
      if (c.stretches[i].first >= 0) {
        EXPECT_NEAR(limits.GetLow().GetParam(), c.stretches[i].first, 1e-3) << c.what;
        EXPECT_NEAR(limits.GetHigh().GetParam(), c.stretches[i].second, 1e-3) << c.what;
      }
      for (int k = 1; k < 60; k++) {
        QORCrvParam t;
        t.SetParam(k / 60.0, limits);
        QORSurParam place;
        QORMathVector normal;
        ASSERT_TRUE(image->EvalUV(t, place) && c.surface->EvalNormal(place, normal));
        // The vector from the image to the curve has to be parallel to the surface normal there,
        // so their cross product vanishes.
        const QORMathVector way = At(c.curve, t.GetParam()) - At(image, t.GetParam());
        EXPECT_LT((way ^ normal).Norm(), 2e-3) << c.what << k;  // along the normal
      }
    }
  }
}

TEST_F(OnSurface, ProjectionAlongADirection) {
  // Down on a sphere of radius 10: a line at height 20, 6 beside the middle, meets it at z = √(100 - 36 - x²).
  QORSphere* sphere = factory.CreateSphere(QORMathOIJK, 10);
  QORCurve* line = factory.CreateLine({-5, 6, 20}, QORMathPoint(5, 6, 20));
  const QORMathDirection down(0, 0, -1);
  const std::unique_ptr<QORProjectionCrvSru> tool(QORPGMCreateProjection(line, {}, sphere, {}, &down));
  // The direction meets the sphere twice below the line, but one curve is expected, the one on the
  // upper half: z = 8 at x = 0 and √39, about 6.24, at the ends.
  ASSERT_EQ(tool->GetNumberOfCurves(), 1);
  QORCrvLimits limits;
  QORPCurve* image = tool->GetCurve(1, limits);
  for (double t = 0; t <= 10; t += 0.5) {
    const double x = t - 5;
    EXPECT_LT(At(image, t).DistanceTo({x, 6, std::sqrt(64 - x * x)}), 2e-4) << t;
  }
}

TEST_F(OnSurface, LinesAndCirclesAreRecognised) {
  // Arc of radius 10 round (1, 2), clockwise from 90 to -90 degrees, through 25 points.
  QORMathSetOfPointsND points(3);
  for (int i = 0; i <= 24; i++) {
    const double angle = QORPIBY2 - QORPI * i / 24;
    points.AddPoint(QORMathPoint(1 + 10 * std::cos(angle), 2 + 10 * std::sin(angle), 0));
  }
  QORCurve* arc = factory.CreateCurve(points);
  std::unique_ptr<QORCurveToCanonic> tool(QORCreateCurveToCanonic(&factory, nullptr, arc, {}, nullptr, 1));
  tool->SetTolerance(1e-3);
  QORCrvLimits limits;
  QORCurve* circle = tool->GetResult(limits);
  ASSERT_TRUE(circle);
  EXPECT_NEAR(limits.GetLength(), 10 * QORPI, 1e-4);
  EXPECT_LT(At(circle, limits.GetLow().GetParam()).DistanceTo({1, 12, 0}), 1e-4);
  EXPECT_LT(At(circle, 10 * QORPIBY2).DistanceTo({11, 2, 0}), 1e-4);  // the same way round

  // In the parameters of a plane: an image of the same arc, which turns against the plane's sense.
  QORPlane* plane = factory.CreatePlane(QORMathPlane());
  const std::unique_ptr<QORProjectionCrvSru> projection(QORPGMCreateProjection(arc, {}, plane, {}));
  QORPCurve* image = projection->GetCurve(1, limits);
  tool.reset(QORCreateCurveToCanonic(&factory, nullptr, image, {}, plane, 1));
  auto* onPlane = dynamic_cast<QORPCurve*>(tool->GetResult(limits));
  ASSERT_TRUE(onPlane);
  EXPECT_EQ(onPlane->GetSurface(), plane);
  EXPECT_NEAR(limits.GetLength(), 10 * QORPI, 1e-3);
  // The result on a plane may run against its source: it starts at y = 2 - 10 = -8, where the arc
  // ends. Its direction must therefore be read from the result and not taken from the input.
  EXPECT_LT(At(onPlane, limits.GetLow().GetParam()).DistanceTo({1, -8, 0}), 1e-3);  // the other way round

  // A new tool comes with its own default tolerance. That takes a bow of no more than about 0.001
  // over a length of 20 for a line, while an ellipse of 10 by 9 passes for neither line nor circle
  // and gives null.
  QORCurve* bent = TestCurve::Spline({{0, 0, 0}, {10, 0.001, 0}, {20, 0, 0}}, 0, 1).In(&factory);
  tool.reset(QORCreateCurveToCanonic(&factory, nullptr, bent, {}, nullptr, 1));
  ASSERT_TRUE(tool->GetResult(limits));
  EXPECT_TRUE(tool->GetResult(limits)->IsATypeOf(0x3500003));
  QORCurve* ellipse = TestCurve::Ellipse(10, 9).In(&factory);
  tool.reset(QORCreateCurveToCanonic(&factory, nullptr, ellipse, {}, nullptr, 1));
  EXPECT_EQ(tool->GetResult(limits), nullptr);
}
