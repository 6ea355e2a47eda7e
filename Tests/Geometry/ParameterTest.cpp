// Parameters are lengths: on every curve and surface, evaluated places must fit parameters computed by hand.
#include <gtest/gtest.h>

#include "Support/Geometry/Geoms.h"

namespace {

struct Parameters : testing::Test {
  QORGeoFactory factory;
};

QORMathPoint At(const QORSurface* iSurface, double u, double v) {
  QORMathPoint point(QORdoubleMax, 0, 0);
  EXPECT_TRUE(iSurface->EvalPoint(iSurface->CreateParam(u, v), point));
  return point;
}

void ExpectPoint(const QORMathPoint& iPoint, double x, double y, double z) {
  EXPECT_LT(iPoint.DistanceTo({x, y, z}), 1e-9) << iPoint[0] << " " << iPoint[1] << " " << iPoint[2];
}

}  // namespace

TEST_F(Parameters, Circle) {
  QORCurve* circle = TestCurve::Circle(10).In(&factory);
  QORMathPoint point;
  ASSERT_TRUE(circle->EvalPoint(circle->CreateParam(10 * QORPI / 6), point));  // 30 degrees
  ExpectPoint(point, 10 * QORSQRT3 / 2, 5, 0);
  QORCrvEvalLocal local;
  ASSERT_TRUE(circle->Eval(circle->CreateParam(0), QORCrvEvalCommand::EvalUpToSecondDerivative, local));
  EXPECT_LT((local.GetFirstDeriv() - QORMathVector(0, 1, 0)).Norm(), 1e-12);      // speed 1
  EXPECT_LT((local.GetSecondDeriv() - QORMathVector(-0.1, 0, 0)).Norm(), 1e-12);  // 1 / r towards the centre
  QORCrvLimits limits;
  circle->GetLimits(limits);
  EXPECT_NEAR(limits.GetLength(), 20 * QORPI, 1e-12);
  EXPECT_TRUE(circle->IsClosed());
}

TEST_F(Parameters, SplineRunsAtMeanSpeedOne) {
  // Poles evenly spread on a line: even speed, 30 mm over a parameter range of 2.
  QORCurve* line = TestCurve::Spline({{0, 0, 0}, {10, 0, 0}, {20, 0, 0}, {30, 0, 0}}, 5, 7).In(&factory);
  QORCrvLimits limits;
  line->GetLimits(limits);
  EXPECT_NEAR(limits.GetLength(), 30, 1e-6);
  QORCrvParam third;
  third.SetParam(1 / 3.0, limits);
  QORMathPoint point;
  ASSERT_TRUE(line->EvalPoint(third, point));
  EXPECT_NEAR(point.GetX(), 10, 1e-9);
  // A parabola's length by its formula: y = x² on [0, 1] has √5/2 + asinh(2)/4.
  QORCurve* parabola = TestCurve::Spline({{0, 0, 0}, {0.5, 0, 0}, {1, 1, 0}}, 0, 1).In(&factory);
  parabola->GetLimits(limits);
  EXPECT_NEAR(limits.GetLength(), std::sqrt(5) / 2 + std::asinh(2) / 4, 1e-7);
}

TEST_F(Parameters, CylinderAndSphere) {
  QORCylinder* cylinder = factory.CreateCylinder(QORMathOIJK, 5, -3, 8, 0, QORPI);
  ExpectPoint(At(cylinder, 5 * QORPIBY2, 7), 0, 5, 7);
  QORSurLimits limits;
  cylinder->GetLimits(limits);
  EXPECT_NEAR(limits.GetHigh().GetU(), 5 * QORPI, 1e-12);
  EXPECT_NEAR(limits.GetLow().GetV(), -3, 1e-12);

  QORSphere* sphere = factory.CreateSphere(QORMathOIJK, 4);
  ExpectPoint(At(sphere, 4 * QORPI, 4 * QORPIBY4), -4 * QORINVSQRT2, 0, 4 * QORINVSQRT2);
  ExpectPoint(At(sphere, 0, 4 * QORPIBY2), 0, 0, 4);  // the pole
  double u, v;
  sphere->GetPeriod(u, v);
  EXPECT_NEAR(u, 8 * QORPI, 1e-12);
  EXPECT_EQ(v, 0);
}

TEST_F(Parameters, Cone) {
  // Radius 10 at the origin, half angle 30 degrees, rulings up to 8: there the radius is 10 + 8·sin 30 = 14.
  QORCone* cone = factory.CreateCone(QORMathOIJK, 10, QORPI / 6, 0, QOR2PI, 0, 8);
  ExpectPoint(At(cone, 14 * QORPIBY2, 8), 0, 14, 8 * QORSQRT3 / 2);
  ExpectPoint(At(cone, 14 * QORPIBY2, 0), 0, 10, 0);
}

TEST_F(Parameters, Torus) {
  QORSurface* torus = TestSurface::Torus(20, 5).In(&factory);
  // A quarter turn round the outer rim, 25·pi/2; half a turn round the tube, 5·pi.
  ExpectPoint(At(torus, 25 * QORPIBY2, 0), 0, 25, 0);
  ExpectPoint(At(torus, 25 * QORPIBY2, 5 * QORPI), 0, 15, 0);
}

TEST_F(Parameters, SplineSurfaceAlongItsMiddle) {
  // Straight along u, 40 mm; at the middle of u each v line is 12 long, at the ends 8 and 16.
  QORSurface* patch = TestSurface::Patch(2, 2, {{0, 0, 0}, {0, 8, 0}, {40, 0, 0}, {40, 16, 0}}).In(&factory);
  QORSurLimits limits;
  patch->GetLimits(limits);
  EXPECT_NEAR(limits.GetHigh().GetV() - limits.GetLow().GetV(), 12, 1e-6);
  EXPECT_NEAR(limits.GetHigh().GetU() - limits.GetLow().GetU(), std::hypot(40, 4), 1e-6);  // from (0,4) to (40,8)
}

TEST_F(Parameters, ExtrusionFollowsItsCurve) {
  QORSurface* surface = TestSurface::Extrusion(TestCurve::Circle(3)).In(&factory);
  ExpectPoint(At(surface, 3 * QORPI, 11), -3, 0, 11);
  EXPECT_TRUE(surface->IsATypeOf(0x60B0004));
}

TEST_F(Parameters, LimitsAcrossASeam) {
  QORCylinder* cylinder = factory.CreateCylinder(QORMathOIJK, 1, 0, 1, 0, QOR2PI);
  auto at = [&](double u, double v) { return cylinder->CreateParam(u, v); };
  const QORSurLimits across(at(6, 0), at(0.5, 1), 1);  // from shortly before the seam to shortly behind it
  EXPECT_NEAR(across.GetHigh().GetU(), 0.5 + QOR2PI, 1e-12);
  EXPECT_TRUE(across.IsContaining(at(0.2, 0.5)));
  EXPECT_TRUE(across.IsContaining(at(6.2, 0.5)));
  EXPECT_FALSE(across.IsContaining(at(3, 0.5)));
}

// Normals and poles.

TEST_F(Parameters, NormalsPointToSuCrossSv) {
  QORMathVector normal;
  QORSphere* sphere = factory.CreateSphere(QORMathOIJK, 4);
  ASSERT_TRUE(sphere->EvalNormal(sphere->CreateParam(0, 0), normal));
  EXPECT_LT((normal - QORMathVector(1, 0, 0)).Norm(), 1e-12);
  QORPlane* plane = factory.CreatePlane({0, 0, 0}, QORMathVector(0, 3, 0), {2, 1, 0});
  ASSERT_TRUE(plane->EvalNormal(plane->CreateParam(1, 1), normal));
  EXPECT_LT((normal - QORMathVector(0, 0, -1)).Norm(), 1e-12);  // y × x
}

TEST_F(Parameters, PolesHaveNoNormalAndLeaveTheOutputAlone) {
  QORSphere* sphere = factory.CreateSphere(QORMathOIJK, 4);
  QORCone* cone = factory.CreateCone(QORMathOIJK, 10, QORPI / 6, 0, QOR2PI, -20, 0);  // its apex lies at -20
  QORMathVector normal(7, 8, 9);
  EXPECT_FALSE(sphere->EvalNormal(sphere->CreateParam(3, 4 * QORPIBY2), normal));
  EXPECT_FALSE(cone->EvalNormal(cone->CreateParam(3, -20), normal));
  EXPECT_EQ(normal.GetX(), 7);
  EXPECT_TRUE(sphere->EvalNormal(sphere->CreateParam(3, 4 * QORPIBY2 - 0.001), normal));
  QORMathPoint point;
  EXPECT_TRUE(sphere->EvalPoint(sphere->CreateParam(3, 4 * QORPIBY2), point));
}

// Curves on surfaces.

TEST_F(Parameters, CurvesOnASurfaceEvaluateInSpace) {
  QORCylinder* cylinder = factory.CreateCylinder(QORMathOIJK, 10, 0, 30, 0, QOR2PI);
  // A helix: 3 mm round, 4 mm up, 5 mm long.
  QORPCurve* helix = factory.CreatePLine(cylinder, cylinder->CreateParam(0, 0), cylinder->CreateParam(3, 4));
  QORCrvEvalLocal local;
  ASSERT_TRUE(helix->Eval(helix->CreateParam(5), QORCrvEvalCommand::EvalUpToSecondDerivative, local));
  ExpectPoint(local.GetPoint(), 10 * std::cos(0.3), 10 * std::sin(0.3), 4);
  EXPECT_NEAR(local.GetFirstDeriv().Norm(), 1, 1e-12);
  EXPECT_NEAR(local.GetSecondDeriv().Norm(), 0.6 * 0.6 / 10, 1e-12);  // curvature of the helix
  EXPECT_NEAR(helix->GetDiagonal(), 5, 1e-9);

  QORPCurve* ring = factory.CreateIsoCurve(cylinder, 1, 0.5);  // constant v = 15
  QORMathPoint point;
  ASSERT_TRUE(ring->EvalPoint(ring->CreateParam(10 * QORPI), point));
  ExpectPoint(point, -10, 0, 15);

  QORSphere* sphere = factory.CreateSphere(QORMathOIJK, 10);
  QORPCurve* arc = factory.CreatePArc(sphere, sphere->CreateParam(20, 0), 2, 0, QORPI);
  QORSurParam place;
  ASSERT_TRUE(arc->EvalUV(arc->CreateParam(2 * QORPIBY2), place));
  EXPECT_NEAR(place.GetU(), 20, 1e-9);
  EXPECT_NEAR(place.GetV(), 2, 1e-9);
}

TEST_F(Parameters, GreatCircleByLaws) {
  // The plane with normal (1, 0, 1) through the centre cuts the sphere in a great circle: x + z = 0.
  constexpr double r = 10;
  QORSphere* sphere = factory.CreateSphere(QORMathOIJK, r);
  QORLaw* u = factory.CreateLinearLaw(0, 0, 30, 30);
  QORLaw* v = factory.CreateAtanCosLaw(r, {1, 0, 1}, 0, 0, 30);
  QORPCurve* circle = factory.CreatePCurve(sphere, u, v, 0, 30);
  ASSERT_TRUE(circle);
  for (double t = 0; t <= 30; t += 0.37) {
    QORMathPoint point;
    ASSERT_TRUE(circle->EvalPoint(circle->CreateParam(t), point));
    EXPECT_NEAR(point.GetX() + point.GetZ(), 0, 1e-6);
    EXPECT_NEAR(std::atan2(point.GetY(), point.GetX()), std::remainder(t / r, QOR2PI), 1e-6);
  }
}
