/*
 * Checks the operators that relate points, curves and surfaces: inclusion within a tolerance,
 * projection, least distance and intersection. Each test builds its geometry from the fixture's
 * factory, lets a creating function hand back an operator, and compares counts, parameters and
 * distances with values worked out by hand. Parameters are lengths, so expected values are radius
 * times angle on circles and round surfaces. Several tests change the point or limits of an
 * existing operator and expect its next answers to follow the change.
 */
#include <gtest/gtest.h>

#include <memory>

#include "Geometry/PointOnGeometry.h"
#include "Support/Geometry/Geoms.h"

namespace {

struct Places : testing::Test {
  // Must stay the first member: the initialisers of the two curves below use its address, and
  // members are initialised in order of declaration.
  QORGeoFactory factory;
  QORCurve* circle = TestCurve::Circle(10).In(&factory);
  QORCurve* line = factory.CreateLine({0, 0, 0}, QORMathPoint(30, 0, 0));

  // Takes ownership of the raw pointer from a creating function, so the operator is deleted at the
  // end of the test or when another one is assigned to the same variable.
  template <class Operator>
  static std::unique_ptr<Operator> Own(Operator* iOperator) {
    return std::unique_ptr<Operator>(iOperator);
  }
  // Ranks count from 1. Callers check the number of solutions first, because the parameter is read
  // without testing that this rank exists.
  template <class Operator>
  static double ParamOf(Operator& iOperator, int iRank = 1) {
    QORCrvParam param;
    iOperator.GetParam(iRank, param);
    return param.GetParam();
  }
};

}  // namespace

TEST_F(Places, InclusionGivesOnePlace) {
  // At the seam of the circle both ends of its limits are the same place.
  auto inclusion = Own(QORCreateInclusion(&factory, nullptr, QORMathPoint(10.0005, 0, 0), circle, 1e-3));
  // The point is 0.0005 from the circle, within 0.001. Parameters 0 and 20·pi both name that
  // place, and it must count once.
  ASSERT_EQ(inclusion->GetNumberOfSolutions(), 1);
  EXPECT_NEAR(inclusion->GetDistance(1), 0.0005, 1e-9);
  // Beyond the end of a line, but within the tolerance: the end.
  inclusion = Own(QORCreateInclusion(&factory, nullptr, QORMathPoint(30.4, 0.3, 0), line, 0.6));
  ASSERT_EQ(inclusion->GetNumberOfSolutions(), 1);
  EXPECT_NEAR(ParamOf(*inclusion), 30, 1e-9);
  EXPECT_NEAR(inclusion->GetDistance(1), 0.5, 1e-9);
  inclusion->SetPoint({30.4, 0.5, 0});  // √0.41 = 0.64
  EXPECT_FALSE(inclusion->IsIncluded());
  // The point lies on the line at parameter 5, but the limits set next run from 6 to 9. The
  // nearest end is 1 away, more than the tolerance of 0.6 that is still in force.
  inclusion->SetPoint({5, 0, 0});
  inclusion->SetLimits(QORCrvLimits(line->CreateParam(6), line->CreateParam(9)));
  EXPECT_FALSE(inclusion->IsIncluded());
}

TEST_F(Places, InclusionOnAnEdgeCurveKeepsToTheEdge) {
  QOREdgeCurve* edge = factory.CreateEdgeCurve(circle, circle->CreateParam(0), circle->CreateParam(10 * QORPIBY2));
  // (-10, 0, 0) is exactly on the circle, but half a turn round, while the edge covers the first
  // quarter. The end of that quarter, (0, 10, 0), still belongs to it.
  auto inclusion = Own(QORCreateInclusion(&factory, nullptr, QORMathPoint(-10, 0, 0), edge, circle, 1e-3));
  EXPECT_FALSE(inclusion->IsIncluded());
  inclusion->SetPoint(QORMathPoint(0, 10, 0));
  ASSERT_EQ(inclusion->GetNumberOfSolutions(), 1);
  EXPECT_NEAR(ParamOf(*inclusion), 10 * QORPIBY2, 1e-9);
}

TEST_F(Places, InclusionOnSurfaces) {
  const TestCurve arc = TestCurve::Spline({{5, 0, 0}, {9, 0, 4}, {5, 0, 8}}, 0, 1);  // bulges outwards
  const TestSurface bulge = TestSurface::Patch(
      3, 3, {{0, 0, 0}, {0, 5, 1}, {0, 10, 0}, {5, 0, 1}, {5, 5, 4}, {5, 10, 1}, {10, 0, 0}, {10, 5, 1}, {10, 10, 0}});
  struct Case {
    const char* what;
    QORSurface* surface;
    double u, v;
  };
  // The places keep clear of seams and poles, so each has one pair of parameters to find again. On
  // the cylinder, for example, u = 30 is shortly before the full turn of 10·pi = 31.4.
  const Case cases[] = {
      {"plane", factory.CreatePlane({1, 2, 3}, QORMathVector(1, 1, 0), {0, 0, 1}), 70, -20},
      {"cylinder", factory.CreateCylinder(QORMathOIJK, 5, 0, 9, 0, QOR2PI), 30, 8},
      {"cone", factory.CreateCone(QORMathOIJK, 5, -0.4, 0, QOR2PI, 0, 9), 20, 7},
      {"sphere", factory.CreateSphere(QORMathOIJK, 5), 22, -6},
      {"torus", TestSurface::Torus(20, 5).In(&factory), 100, 25},
      {"extrusion", TestSurface::Extrusion(TestCurve::Ellipse(9, 4)).In(&factory), 30, 1000},
      {"revolution", TestSurface::Revolution(arc).In(&factory), 13, 6},
      {"free form", bulge.In(&factory), 2.5, 7.5},
      {"offset", TestSurface::Offset(bulge, 2).In(&factory), 8.5, 3.5},
  };
  for (const Case& c : cases) {
    const QORSurParam place = c.surface->CreateParam(c.u, c.v);
    QORMathPoint point;
    QORMathVector normal;
    ASSERT_TRUE(c.surface->EvalPoint(place, point) && c.surface->EvalNormal(place, normal)) << c.what;
    for (double height : {0.0, 0.4, -0.4}) {  // above and below the same place
      // Moving along the normal keeps the foot in place as long as the height is below the radius
      // of curvature, and 0.4 stays within the tolerance of 0.5. The distance must come back as
      // the height without its sign.
      auto inclusion = Own(QORCreateInclusion(&factory, nullptr, point + normal * height, c.surface, 0.5));
      ASSERT_EQ(inclusion->GetNumberOfSolutions(), 1) << c.what;
      QORSurParam found;
      inclusion->GetParam(1, found);
      EXPECT_NEAR(found.GetU(), c.u, 1e-6) << c.what;
      EXPECT_NEAR(found.GetV(), c.v, 1e-6) << c.what;
      EXPECT_NEAR(inclusion->GetDistance(1), std::abs(height), 1e-7) << c.what;
    }
  }
}

TEST_F(Places, ProjectionGivesAllFeetAndEndsOnlyNextToOne) {
  auto projection = Own(QORCreateProjection(&factory, nullptr, QORMathPoint(13, 0, 4), circle));
  // The near foot (10, 0, 0) is also the seam of the circle, so a count of 2 shows that it is not
  // reported once for each end. Rank 1 is the nearer foot.
  ASSERT_EQ(projection->GetNumberOfSolutions(), 2);  // the near and the far side
  EXPECT_NEAR(projection->GetDistance(1), 5, 1e-9);  // 3, 4, 5
  EXPECT_NEAR(projection->GetDistance(2), std::hypot(23, 4), 1e-9);
  projection->SetPoint({0, 0, 7});  // above the centre all places are alike
  EXPECT_EQ(projection->GetNumberOfSolutions(), 0);

  projection = Own(QORCreateProjection(&factory, nullptr, QORMathPoint(30.0005, 4, 0), line));
  ASSERT_EQ(projection->GetNumberOfSolutions(), 1);
  // The true foot lies 0.0005 beyond the end, which is near enough for the end itself to be taken,
  // hence the exact comparison. At 0.01 beyond, there is no solution.
  EXPECT_EQ(ParamOf(*projection), 30);
  projection->SetPoint({30.01, 4, 0});
  EXPECT_EQ(projection->GetNumberOfSolutions(), 0);

  const QORMathDirection down(0, -1, 1);  // from (7, 5, -5) the line y = z = 0 is met at x = 7
  projection = Own(QORCreateProjection(&factory, nullptr, QORMathPoint(7, 5, -5), line, &down));
  ASSERT_EQ(projection->GetNumberOfSolutions(), 1);
  EXPECT_NEAR(ParamOf(*projection), 7, 1e-9);
  QORMathPoint place;
  projection->GetPoint(1)->GetCoord(place);
  EXPECT_LT(place.DistanceTo({7, 0, 0}), 1e-9);
}

TEST_F(Places, LeastDistances) {
  struct Case {
    const char* what;
    QORCurve *first, *second;
    double distance;
  };
  const Case cases[] = {
      {"skew lines", line, factory.CreateLine({7, -5, 4}, QORMathPoint(7, 5, 4)), 4},
      {"end against line", line, factory.CreateLine({5, 3, 0}, QORMathPoint(5, 9, 0)), 3},
      {"end against end", line, factory.CreateLine({33, 4, 0}, QORMathPoint(40, 20, 0)), 5},
      {"parallel", line, factory.CreateLine({40, 2, 0}, QORMathPoint(-10, 2, 0)), 2},
      {"line beside a circle", circle, factory.CreateLine({12, -50, 0}, QORMathPoint(12, 50, 0)), 2},
      {"two circles", circle, TestCurve::Circle(7).In(&factory), 3},
  };
  for (const Case& c : cases) {
    auto distance = Own(QORCreateDistanceMin(&factory, nullptr, c.first, c.second));
    EXPECT_NEAR(distance->GetDistance(), c.distance, 1e-7) << c.what;
    // The parameters are checked through the points they give, not against fixed numbers: parallel
    // lines and concentric circles have many closest pairs, and any of them will do.
    QORCrvParam params[2];
    QORMathPoint places[2];
    distance->GetParams(params[0], params[1]);
    ASSERT_TRUE(c.first->EvalPoint(params[0], places[0]) && c.second->EvalPoint(params[1], places[1]));
    EXPECT_NEAR(places[0].DistanceTo(places[1]), c.distance, 1e-7) << c.what;
  }
  auto distance = Own(QORPGMCreateDistanceMin(&factory, nullptr, QORMathPoint(34, 3, 0), line, 0));
  EXPECT_NEAR(distance->GetDistance(), 5, 1e-9);
  // Cutting the line at 22 moves the nearest place from (30, 0, 0) to (22, 0, 0), so the
  // differences become 12 and 3.
  distance->SetLimits(QORCrvLimits(line->CreateParam(0), line->CreateParam(22)));
  EXPECT_NEAR(distance->GetDistance(), std::hypot(12, 3), 1e-9);
}

TEST_F(Places, DistanceToALimitedSurface) {
  QORSphere* sphere = factory.CreateSphere(QORMathOIJK, 5);
  // The northern half only; the point lies below: the nearest place is on the equator.
  const QORSurLimits north(sphere->CreateParam(0, 0), sphere->CreateParam(10 * QORPI, 5 * QORPIBY2));
  // Without limits the nearest place would be in the southern half, √80 - 5 = 3.94 away. The
  // limits exclude it, and the foot slides up to their lower border v = 0, three quarters of a
  // turn round.
  auto distance = Own(QORCreateDistanceMinLim(&factory, nullptr, QORMathPoint(0, -8, -4), sphere, north));
  EXPECT_EQ(distance->GetDiagnostic(), 0);
  EXPECT_NEAR(distance->GetDistance(), 5, 1e-9);  // from (0, -5, 0): 3, 4, 5
  QORSurParam place;
  distance->GetParam(place);
  EXPECT_NEAR(place.GetU(), 5 * 3 * QORPIBY2, 1e-6);
  EXPECT_NEAR(place.GetV(), 0, 1e-9);
}

TEST_F(Places, CurvesMeet) {
  QORCurve* chord = factory.CreateLine({-20, 6, 0}, QORMathPoint(20, 6, 0));
  auto meeting = Own(QORCreateIntersection(&factory, nullptr, chord, circle));
  ASSERT_EQ(meeting->GetNumberOfSolutions(), 2);  // x = ∓8, in the order of the chord
  QORCrvParam first, second;
  // The first argument chooses the curve, the second the rank. The chord starts at x = -20, so x =
  // -8 and x = 8 are at 12 and 28 along it.
  meeting->GetParam(1, 1, first);
  meeting->GetParam(1, 2, second);
  EXPECT_NEAR(first.GetParam(), 12, 1e-7);
  EXPECT_NEAR(second.GetParam(), 28, 1e-7);
  QORCurve* tangent = factory.CreateLine({-20, 10, 0}, QORMathPoint(20, 10, 0));
  // Touching is a double solution and must be reported once. The line raised by 0.01 in the next
  // case no longer counts as meeting the circle.
  EXPECT_EQ(Own(QORCreateIntersection(&factory, nullptr, tangent, circle))->GetNumberOfSolutions(), 1);
  QORCurve* above = factory.CreateLine({-20, 6, 0.01}, QORMathPoint(20, 6, 0.01));
  EXPECT_EQ(Own(QORCreateIntersection(&factory, nullptr, above, circle))->GetNumberOfSolutions(), 0);

  // On a cylinder: a ring and a line along the axis.
  QORCylinder* cylinder = factory.CreateCylinder(QORMathOIJK, 5, 0, 10, 0, QOR2PI);
  // The ring lies at 0.3 of the height of 10, the ruling at a quarter turn. They cross at height
  // 3, which is also the length along the ruling from its start at 0.
  QORPCurve* ring = factory.CreateIsoCurve(cylinder, 1, 0.3);
  QORPCurve* ruling = factory.CreateIsoCurve(cylinder, 2, 0.25);
  meeting = Own(QORCreateIntersection(&factory, nullptr, ring, ruling));
  ASSERT_EQ(meeting->GetNumberOfSolutions(), 1);
  meeting->GetParam(2, 1, second);
  EXPECT_NEAR(second.GetParam(), 3, 1e-7);
}

TEST_F(Places, CurveMeetsSurface) {
  QORSphere* sphere = factory.CreateSphere(QORMathOIJK, 5);
  QORSurface* torus = TestSurface::Torus(20, 5).In(&factory);
  QORSurface* patch = TestSurface::Patch(2, 2, {{0, 0, 0}, {0, 10, 0}, {10, 0, 0}, {10, 10, 10}}).In(&factory);
  // Gives a line by origin and direction instead of two end points. It has to reach backwards too:
  // in the case of z = xy / 10 it starts at z = 100 and points up, yet must meet the patch at 2.5.
  auto endless = [&](const QORMathPoint& iOrigin, const QORMathVector& iDirection) {
    return factory.CreateLine(iOrigin, QORMathDirection(iDirection));
  };
  struct Case {
    const char* what;
    QORCurve* curve;
    QORSurface* surface;
    std::vector<QORMathPoint> places;
  };
  // Places are listed in the order in which the curve passes them: downwards through the sphere,
  // 60 degrees before 300 on the circle. A line lying inside the plane gives one solution, its
  // start.
  const Case cases[] = {
      {"endless line through a sphere", endless({0, 3, 900}, {0, 0, -1}), sphere, {{0, 3, 4}, {0, 3, -4}}},
      {"touching it", endless({0, 5, 900}, {0, 0, -1}), sphere, {{0, 5, 0}}},
      {"through a torus", endless({-500, 0, 0}, {1, 0, 0}), torus, {{-25, 0, 0}, {-15, 0, 0}, {15, 0, 0}, {25, 0, 0}}},
      {"through a plane", line, factory.CreatePlane({12, 0, 0}, QORMathVector(0, 1, 0), {0, 0, 1}), {{12, 0, 0}}},
      {"inside a plane", line, factory.CreatePlane(QORMathPlane()), {{0, 0, 0}}},
      {"circle through a cylinder",
       circle,
       factory.CreateCylinder(QORMathAxis({10, 0, 0}, QORMathK), 10, -5, 5, 0, QOR2PI),
       {{5, 5 * QORSQRT3, 0}, {5, -5 * QORSQRT3, 0}}},
      {"line through z = xy / 10", endless({5, 5, 100}, {0, 0, 1}), patch, {{5, 5, 2.5}}},
      {"line beside it", endless({11, 5, 100}, {0, 0, 1}), patch, {}},
  };
  for (const Case& c : cases) {
    auto meeting = Own(QORCreateIntersection(&factory, nullptr, c.curve, c.surface));
    // The counts must agree before the loop, which uses the same index for the expected places
    // and, plus one, for the ranks.
    ASSERT_EQ(meeting->GetNumberOfSolutions(), int(c.places.size())) << c.what;
    for (size_t i = 0; i < c.places.size(); i++) {
      QORMathPoint place;
      meeting->GetPoint(int(i) + 1)->GetCoord(place);
      // Where the line touches the sphere, the gap grows with the square of the way along it: 0.1
      // from the true place it is about 0.1² / (2·5) = 0.001. The place is therefore poorly
      // determined and gets a wider bound.
      EXPECT_LT(place.DistanceTo(c.places[i]), c.what == std::string("touching it") ? 0.2 : 1e-6) << c.what << i;
    }
  }
}
