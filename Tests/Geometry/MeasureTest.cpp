#include <gtest/gtest.h>

#include <memory>

#include "Base/Error.h"
#include "Geometry/Measure.h"
#include "Support/Geometry/Geoms.h"

TEST(Measure, LengthsAndParametersAlongACurve) {
  QORGeoFactory factory;
  // y = x² from 0 to 1: s(x) = x√(1 + 4x²)/2 + asinh(2x)/4.
  auto length = [](double x) { return x * std::sqrt(1 + 4 * x * x) / 2 + std::asinh(2 * x) / 4; };
  QORCurve* parabola = TestCurve::Spline({{0, 0, 0}, {0.5, 0, 0}, {1, 1, 0}}, 0, 1).In(&factory);
  const QORMassProperties1D properties(nullptr, parabola);
  EXPECT_NEAR(properties.GetLength(), length(1), 1e-9);
  QORCrvParam param;
  properties.GetParamFromLength(parabola->CreateParam(length(1)), -(length(1) - length(0.3)), param);
  QORMathPoint point;
  parabola->EvalPoint(param, point);
  EXPECT_NEAR(point.GetX(), 0.3, 1e-9);
  EXPECT_LT(properties.GetLengthFromParams(param, parabola->CreateParam(0)), 0);
}

TEST(Measure, CurvatureSigns) {
  QORGeoFactory factory;
  struct Case {
    const char* what;
    QORSurface* surface;
    double u, v, min, max;
  };
  // Normals of round surfaces point outwards, so these bend away from them: negative.
  const Case cases[] = {
      {"cylinder", factory.CreateCylinder(QORMathOIJK, 5, 0, 9, 0, QOR2PI), 3, 3, -0.2, 0},
      {"sphere", factory.CreateSphere(QORMathOIJK, 4), 3, 3, -0.25, -0.25},
      {"inside of a torus", TestSurface::Torus(20, 5).In(&factory), 0, 5 * QORPI, -0.2, 1 / 15.0},
      {"saddle z = xy", TestSurface::Patch(2, 2, {{-1, -1, 1}, {-1, 1, -1}, {1, -1, -1}, {1, 1, 1}}).In(&factory),
       QORdoubleMax, 0, -1, 1},
  };
  for (const Case& c : cases) {
    QORSurParam place = c.surface->CreateParam(c.u, c.v);
    if (c.u == QORdoubleMax) {
      QORSurLimits limits;
      c.surface->GetLimits(limits);
      place.SetParam(0.5, 0.5, limits);
    }
    double min, max;
    QORLocalAnalysis2D(c.surface, place).GetMinMaxCurvature(min, max);
    EXPECT_NEAR(min, c.min, 1e-9) << c.what;
    EXPECT_NEAR(max, c.max, 1e-9) << c.what;
  }
  QORLocalAnalysis2D analysis(cases[0].surface, cases[0].surface->CreateParam(0, 0));
  EXPECT_FALSE(analysis.ProjectVector({7, 0, 0}));  // along the normal
  ASSERT_TRUE(analysis.ProjectVector({7, 1, 1}));   // 45 degrees between ring and ruling
  EXPECT_NEAR(analysis.GetCurvatureAlongDirection(), -0.1, 1e-12);
  try {
    QORLocalAnalysis2D(cases[1].surface, cases[1].surface->CreateParam(0, 4 * QORPIBY2));
    FAIL() << "a pole has no curvature";
  } catch (QORError* error) {
    error->Flush();
  }
}

TEST(Measure, PrincipalCurvaturesOfASkewParametrisation) {
  // z = x²/2·3 + y²/2·(-1) with u = x, v = x + 2y: x = u, y = (v - u)/2.
  const QORMathVector u(1, -0.5, 0), v(0, 0.5, 0);
  const QORMathVector uu(0, 0, 3 - 0.25), uv(0, 0, 0.25), vv(0, 0, -0.25);
  double first, second;
  QORMathVector d1, d2;
  ComputePrincipalCurvatures(u, v, uu, uv, vv, first, second, d1, d2);
  EXPECT_NEAR(first, 3, 1e-12);
  EXPECT_NEAR(second, -1, 1e-12);
  EXPECT_NEAR(std::abs(d1.GetX()), 1, 1e-12);
  EXPECT_NEAR(std::abs(d2.GetY()), 1, 1e-12);
  EXPECT_NEAR(GaussianCurvature(u, v, uu, uv, vv), -3, 1e-12);
}

TEST(Measure, SharpestBendOfAnEllipse) {
  QORGeoFactory factory;
  QORCurve* ellipse = TestCurve::Ellipse(10, 4).In(&factory);
  std::unique_ptr<QORMaxCurveCurvature> curvature(QORCreateMaxCurveCurvature(&factory, nullptr, ellipse, {}));
  EXPECT_NEAR(curvature->GetMaxCurvature(), 10 / 16.0, 1e-9);  // a / b²
  QORCurve* line = factory.CreateLine({0, 0, 0}, QORMathPoint(1, 2, 3));
  curvature.reset(QORCreateMaxCurveCurvature(&factory, nullptr, line, {}));
  EXPECT_EQ(curvature->GetMaxCurvature(), 0);
}

TEST(Measure, LargestOffset) {
  QORGeoFactory factory;
  QORCylinder* cylinder = factory.CreateCylinder(QORMathOIJK, 5, 0, 9, 0, QOR2PI);
  QORMaxOffset pipe(&factory, nullptr, cylinder, {});
  EXPECT_NE(pipe.GetPositiveFlag(), 2);  // outwards it is free
  EXPECT_EQ(pipe.GetNegativeFlag(), 2);
  EXPECT_NEAR(pipe.GetNegativeThreshold(), -5, 1e-9);
  double limit = 0;
  EXPECT_EQ(pipe.EvalLocal(cylinder->CreateParam(1, 1), 1, limit), 0);
  EXPECT_EQ(pipe.EvalLocal(cylinder->CreateParam(1, 1), -1, limit), 2);
  EXPECT_NEAR(limit, -5, 1e-9);

  QORMaxOffset plane(&factory, nullptr, factory.CreatePlane(QORMathPlane()), {});
  EXPECT_NE(plane.GetPositiveFlag(), 2);
  EXPECT_NE(plane.GetNegativeFlag(), 2);

  // A wave with its valley between the samples: the parabola z = (x - 3.3)²/2·k over [0, 10], k = 0.5, as a ruled
  // patch. Bézier poles of k/2·(x - c)²: ends 2.7225, 11.2225, middle k/2·(c² - 10c) = -5.5275.
  QORSurface* valley =
      TestSurface::Patch(
          3, 2, {{0, 0, 2.7225}, {0, 5, 2.7225}, {5, 0, -5.5275}, {5, 5, -5.5275}, {10, 0, 11.2225}, {10, 5, 11.2225}})
          .In(&factory);
  QORMaxOffset offset(&factory, nullptr, valley, {});
  EXPECT_EQ(offset.GetPositiveFlag(), 2);  // the normal points up, into the valley
  EXPECT_NEAR(offset.GetPositiveThreshold(), 2, 1e-6);
  QORMathPoint bottom;
  valley->EvalPoint(offset.GetPositiveUV(), bottom);
  EXPECT_NEAR(bottom.GetX(), 3.3, 1e-3);
}

TEST(Measure, Twists) {
  QORGeoFactory factory;
  // A flat patch; then one whose corner at (10, 10) is pulled back over the middle, so that it folds there.
  QORSurface* flat = TestSurface::Patch(2, 2, {{0, 0, 0}, {0, 10, 0}, {10, 0, 0}, {10, 10, 0}}).In(&factory);
  QORSurface* folded = TestSurface::Patch(2, 2, {{0, 0, 0}, {0, 10, 0}, {10, 0, 0}, {3, 3, 0}}).In(&factory);
  QORSphere* sphere = factory.CreateSphere(QORMathOIJK, 5);  // normals in all directions, but no fold
  std::unique_ptr<QORTwistAnalysis> twist(QORCreateTwistAnalysis(&factory, nullptr, flat, {}));
  EXPECT_FALSE(twist->IsTwisted());
  twist.reset(QORCreateTwistAnalysis(&factory, nullptr, sphere, {}));
  EXPECT_FALSE(twist->IsTwisted());
  twist.reset(QORCreateTwistAnalysis(&factory, nullptr, folded, {}));
  twist->SetSearchAllTwist(1);
  int found = 0;
  QORRawColldouble pairs;
  twist->GetTwistUVs(found, pairs);
  EXPECT_TRUE(found);
  ASSERT_EQ(pairs.Size(), 2);
  // The normal is 100 - 70·(s + t) for ratios s and t: reversed where s + t > 10/7.
  QORSurLimits limits;
  folded->GetLimits(limits);
  EXPECT_GT(pairs[1] / limits.GetHigh().GetU() + pairs[2] / limits.GetHigh().GetV(), 10 / 7.0);
}

TEST(Measure, PointedSides) {
  QORGeoFactory factory;
  QORSphere* sphere = factory.CreateSphere(QORMathOIJK, 5);
  const QORIsPointedSurface poles(sphere, {}, 1e-3);
  ASSERT_EQ(poles.GetNumberOfPoles(), 2);
  QORSurParam place;
  int iso;
  poles.GetPole(1, place, iso);
  EXPECT_EQ(iso, 1);
  EXPECT_NEAR(place.GetV(), -5 * QORPIBY2, 1e-12);
  EXPECT_FALSE(QORIsPointedSurface(factory.CreateCylinder(QORMathOIJK, 5, 0, 9, 0, 1), {}, 1e-3).IsPointed());
}

TEST(Measure, EdgeBetweenAPlaneAndACylinder) {
  QORGeoFactory factory;
  // The plane x = 3 cuts the cylinder of radius 5 at y = 4: between their normals (1, 0) and (3, 4)/5.
  QORCylinder* cylinder = factory.CreateCylinder(QORMathOIJK, 5, 0, 10, 0, QOR2PI);
  QORPlane* plane = factory.CreatePlane({3, 4, 0}, QORMathVector(0, 0, 1), {0, 1, 0});
  const double u = 5 * std::atan2(4, 3);
  QORPCurve* onCylinder = factory.CreatePLine(cylinder, cylinder->CreateParam(u, 0), cylinder->CreateParam(u, 10));
  QORPCurve* onPlane = factory.CreatePLine(plane, plane->CreateParam(0, 0.01), plane->CreateParam(10, 0.01));
  QOREdgeCurve* edge = factory.CreateEdgeCurve(onCylinder, onCylinder->CreateParam(0), onCylinder->CreateParam(10));
  TestCurve::AddTo(edge, onPlane);
  double min, max;
  const QOREdgeCurveQuality quality(&factory, nullptr, edge, nullptr, nullptr, onCylinder, onPlane);
  quality.ComputeMinMaxAngle(min, max);
  EXPECT_NEAR(min, std::acos(0.6), 1e-9);
  EXPECT_NEAR(max, std::acos(0.6), 1e-9);
  EXPECT_NEAR(quality.ComputeGlobalMaxGap(0, 0), 0.01, 1e-9);
}
