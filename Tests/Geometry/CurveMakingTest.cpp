/*
 * Checks the tools that make, match and smooth curves against shapes whose answers follow from
 * arithmetic: polynomials, circles, straight lines and a sine. The fixture holds the factory
 * through which curves are made, so tests keep raw curve pointers and delete none of them, while
 * the tools sit in unique pointers or on the stack. A typical test builds points or curves, sets
 * tolerances, runs the tool and evaluates the result between the given points too, since a fit at
 * the points alone proves little.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>

#include "Geometry/CurveMaking.h"
#include "Support/Geometry/Geoms.h"

namespace {

struct Curves : testing::Test {
  QORGeoFactory factory;

  // iCoords lists the points one after another, iDimension numbers to a point: six numbers with
  // dimension 3 make two points. The count has to be a multiple of iDimension, because the loop
  // ends only when p lands exactly on the end.
  static QORMathSetOfPointsND Set(int iDimension, std::initializer_list<double> iCoords) {
    QORMathSetOfPointsND set(iDimension);
    for (const double* p = iCoords.begin(); p != iCoords.end(); p += iDimension) set.AddPoint(p);
    return set;
  }
  // Arguments left at 0 leave parameters and derivatives to the tool. The result of Run is not
  // looked at here, so input that cannot be interpolated shows up as a null curve, which
  // PointsOnALineGiveALine relies on.
  QORCurve* Interpolate(const QORMathSetOfPointsND& iPoints, const double* iParams = 0,
                        const QORMathSetOfPointsND* iFirst = 0, const QORMathSetOfPointsND* iSecond = 0,
                        const int* iFlags = 0) {
    const std::unique_ptr<QORQuinticInterpolation> tool(
        QORCreateCrvQuinticInterpolation(&factory, nullptr, iPoints, iParams, iFirst, iSecond, iFlags, 1));
    tool->Run();
    return tool->GetResult(&factory, 1);
  }
  static QORCrvEvalLocal At(const QORCurve* iCurve, double t) {
    QORCrvEvalLocal local;
    EXPECT_TRUE(iCurve->Eval(QORCrvParam(t), QORCrvEvalCommand::EvalUpToSecondDerivative, local));
    return local;
  }
};

}  // namespace

// Interpolation.

TEST_F(Curves, QuinticReproducesPolynomialsOfItsDegree) {
  // (t, t³ - t, t⁵) at uneven parameters.
  const double params[] = {-1, -0.6, -0.1, 0.2, 0.5, 0.9, 1.3, 1.5};
  QORMathSetOfPointsND points(3);
  auto at = [](double t) { return QORMathPoint(t, t * t * t - t, std::pow(t, 5)); };
  for (double t : params) points.AddPoint(at(t));
  QORCurve* curve = Interpolate(points, params);
  // No derivatives are given, so the tool's own end conditions must leave a polynomial of degree 5
  // unchanged. The samples also fall between the parameters, for example at 0.7 between 0.5 and
  // 0.9, where a wrong condition would show.
  for (double t = -1; t <= 1.5; t += 0.05) EXPECT_LT(At(curve, t).GetPoint().DistanceTo(at(t)), 1e-9) << t;
}

TEST_F(Curves, QuinticKeepsImposedTangents) {
  // A U: up, over and down again. Tangents at both ends and in the middle; that in the middle is slanted, and its
  // length does not count.
  const QORMathSetOfPointsND points = Set(3, {0, 0, 0, 0, 10, 0, 5, 15, 0, 10, 10, 0, 10, 0, 0});
  const QORMathSetOfPointsND tangents = Set(3, {0, 7, 0, 9, 9, 9, 300, 0, 300, 9, 9, 9, 0, -0.1, 0});
  const int flags[] = {1, 0, 1, 0, 1};
  const std::unique_ptr<QORQuinticInterpolation> tool(
      QORCreateCrvQuinticInterpolation(nullptr, points, 0, &tangents, 0, flags, 1));
  ASSERT_EQ(tool->Run(), 0);
  QORCurve* curve = tool->GetResult(&factory, 1);
  // With no parameters passed the tool makes its own, ending at about 34.14. The array belongs to
  // the caller, who frees it with std::free.
  double* params = tool->GetParameters();
  // Distances along the polyline: 10, √50, √50, 10.
  EXPECT_NEAR(params[4], 20 + 2 * std::sqrt(50), 1e-12);
  const QORMathVector wanted[] = {{0, 1, 0}, {}, {QORINVSQRT2, 0, QORINVSQRT2}, {}, {0, -1, 0}};
  for (int i = 0; i < 5; i++) {
    QORMathPoint point;
    QORMathVector tangent;
    points.GetPoint(i, point);
    EXPECT_LT(At(curve, params[i]).GetPoint().DistanceTo(point), 1e-9) << i;
    ASSERT_TRUE(curve->EvalTangent(curve->CreateParam(params[i]), tangent));
    if (flags[i]) {
      EXPECT_LT((tangent - wanted[i]).Norm(), 1e-9) << i;
    }
    if (i == 0 || i == 4) continue;
    // Second derivatives run on everywhere.
    const QORMathVector jump =
        At(curve, params[i] + 1e-9).GetSecondDeriv() - At(curve, params[i] - 1e-9).GetSecondDeriv();
    // The two samples are 2e-9 apart, so a continuous second derivative differs by next to
    // nothing, while a break would show at its full size.
    EXPECT_LT(jump.Norm(), 1e-6) << i;
  }
  // The derivatives it reports are those of the curve.
  QORMathPoint first;
  // GetPoint counts from 0, so this is the second point, where no tangent was imposed and the
  // derivative is the tool's own. It comes stored as a point; subtracting a default point turns it
  // into a vector.
  tool->GetFirstDerivatives()->GetPoint(1, first);
  EXPECT_LT((At(curve, params[1]).GetFirstDeriv() - (first - QORMathPoint())).Norm(), 1e-9);
  std::free(params);
}

TEST_F(Curves, QuinticThroughACircleStaysOnIt) {
  QORMathSetOfPointsND points(3), tangents(3);
  for (int i = 0; i <= 12; i++) {
    const double angle = i * QORPI / 12;
    points.AddPoint(QORMathPoint(10 * std::cos(angle), 10 * std::sin(angle), 0));
    tangents.AddPoint(QORMathPoint(-std::sin(angle), std::cos(angle), 0));
  }
  std::vector<int> flags(13, 1);
  for (QORCurve* curve : {Interpolate(points), Interpolate(points, 0, &tangents, 0, flags.data())}) {
    QORCrvLimits limits;
    curve->GetLimits(limits);
    double worst = 0;
    for (int i = 0; i <= 500; i++)
      worst = std::max(worst, std::abs(At(curve, limits.GetLength() * i / 500).GetPoint().DistanceTo({0, 0, 0}) - 10));
    EXPECT_LT(worst, 1e-4);
  }
}

TEST_F(Curves, QuinticWithGivenDerivatives) {
  // x⁵ in space again, now from two points with everything imposed: (0, 0, 0) and at t = 2: 32, 80, 160.
  const double params[] = {0, 2};
  // The derivatives of t⁵ at 2 are 5·2⁴ = 80 and 20·2³ = 160. Position and two derivatives at both
  // ends make six conditions for a coordinate, as many as a polynomial of degree 5 has
  // coefficients, so the curve must be t⁵ itself.
  const QORMathSetOfPointsND points = Set(3, {0, 0, 0, 2, 32, 0}), first = Set(3, {1, 0, 0, 1, 80, 0}),
                             second = Set(3, {0, 0, 0, 0, 160, 0});
  QORCurve* curve = Interpolate(points, params, &first, &second);
  EXPECT_LT(At(curve, 1.5).GetPoint().DistanceTo({1.5, std::pow(1.5, 5), 0}), 1e-12);
}

TEST_F(Curves, PointsOnALineGiveALine) {
  QORCurve* line = Interpolate(Set(3, {1, 1, 0, 4, 5, 0, 7, 9, 0}));
  ASSERT_TRUE(line->IsATypeOf(0x3500003));
  QORCrvLimits limits;
  line->GetLimits(limits);
  EXPECT_NEAR(limits.GetLength(), 10, 1e-12);
  EXPECT_LT(At(line, 5).GetPoint().DistanceTo({4, 5, 0}), 1e-9);
  EXPECT_TRUE(Interpolate(Set(3, {0, 0, 0, 0, 0, 5}))->IsATypeOf(0x3500003));
  EXPECT_EQ(Interpolate(Set(3, {1, 1, 1, 1, 1, 1})), nullptr);  // one place only
  // Parameters have to rise: going from 2 back to 1 yields no curve, although the points are
  // distinct and not in a row.
  const double back[] = {0, 2, 1};
  EXPECT_EQ(Interpolate(Set(3, {0, 0, 0, 1, 1, 0, 2, 5, 0}), back), nullptr);
}

TEST_F(Curves, QuinticOnASurface) {
  QORSphere* sphere = factory.CreateSphere(QORMathOIJK, 10);
  const std::unique_ptr<QORQuinticInterpolation> tool(
      QORCreateCrvQuinticInterpolation(Set(2, {0, 0, 5, 3, 10, 4, 15, 9}), 1));
  QORPCurve* curve = tool->CreatePCurve(&factory, sphere, 1);
  double* params = tool->GetParameters();
  QORSurParam place;
  ASSERT_TRUE(curve->EvalUV(curve->CreateParam(params[2]), place));
  EXPECT_NEAR(place.GetU(), 10, 1e-9);
  EXPECT_NEAR(place.GetV(), 4, 1e-9);
  std::free(params);
}

TEST_F(Curves, JoinedCurves) {
  QORListPtrQORCurve parts;
  parts.Append(factory.CreateLine({0, 0, 0}, QORMathPoint(10, 0, 0)));
  parts.Append(factory.CreateLine({10, 20, 0}, QORMathPoint(10, 0, 0)));
  const short orientations[] = {1, -1};
  QORCurve* corner = factory.CreateCurve(parts, orientations);
  ASSERT_TRUE(corner);
  QORCrvLimits limits;
  corner->GetLimits(limits);
  EXPECT_NEAR(limits.GetLength(), 30, 1e-6);
  EXPECT_LT(At(corner, limits.GetHigh().GetParam()).GetPoint().DistanceTo({10, 20, 0}), 1e-9);
}

// Tessellation.

TEST_F(Curves, TessellatorKeepsSagAngleAndStep) {
  QORCurve* line = factory.CreateLine({0, 0, 0}, QORMathPoint(100, 0, 0));
  QORCurve* circle = TestCurve::Circle(10).In(&factory);
  QORCurveTessellator tessellator(0.01, QORPIBY4);
  // A straight line has neither sag nor turn, so the step alone divides it: 100 / 5 gives 20
  // pieces and 21 points.
  tessellator.SetStep(5);
  tessellator.AddCurve(line);
  tessellator.AddCurve(circle, QORCrvLimits(circle->CreateParam(3), circle->CreateParam(20)));
  ASSERT_EQ(tessellator.Run(), 0);
  QORMathSetOfPointsND *points, *params;
  tessellator.GetCurve(line, points, params);
  ASSERT_EQ(params->GetNumberOfPoints(), 21);
  for (int i = 0; i <= 20; i++) EXPECT_NEAR(params->GetCoordinates()[i], 5 * i, 1e-7);
  tessellator.GetCurve(circle, points, params);
  const int number = params->GetNumberOfPoints();
  ASSERT_EQ(points->GetNumberOfPoints(), number);
  EXPECT_EQ(params->GetCoordinates()[0], 3);
  EXPECT_EQ(params->GetCoordinates()[number - 1], 20);
  // An arc of length d on radius 10 spans the angle d / 10 and sags by 10·(1 - cos(d / 20)). A sag
  // of 0.01 allows d up to about 0.89, so on the circle the sag rules and not the step of 5.
  for (int i = 1; i < number; i++)
    EXPECT_LE(10 * (1 - std::cos((params->GetCoordinates()[i] - params->GetCoordinates()[i - 1]) / 20)), 0.01);
  tessellator.GetCurve(nullptr, points, params);
  EXPECT_EQ(points, nullptr);
}

// Matching.

TEST_F(Curves, EdgeCurveOfTwoStrangers) {
  // The same quarter of a circle, run the other way and at uneven speed.
  QORCurve* circle = TestCurve::Circle(10).In(&factory);
  QORMathSetOfPointsND points(3);
  std::vector<double> params;
  for (int i = 0; i <= 40; i++) {
    // The angle falls from 90 degrees to 0 while that of the circle rises, and the parameters go
    // unevenly from 100 to 140: at ratio 0.5 stands 115, not 120. No linear map matches the two
    // curves, so the tool has to pair them point by point.
    const double ratio = i / 40.0, angle = QORPIBY2 * (1 - ratio);
    points.AddPoint(QORMathPoint(10 * std::cos(angle), 10 * std::sin(angle), 0.004));
    params.push_back(100 + 20 * ratio * (1 + ratio));
  }
  QORCurve* other = Interpolate(points, params.data());
  std::unique_ptr<QOREdgeCurveComputation> tool(QORCreateEdgeCurveComputation(&factory, nullptr, circle, other));
  tool->SetMaxGap(0.01);
  tool->SetLimits(circle->CreateParam(0), circle->CreateParam(10 * QORPIBY2), other->CreateParam(140),
                  other->CreateParam(100));
  ASSERT_EQ(tool->Run(), 0);
  QOREdgeCurve* edge = tool->GetResult();
  ASSERT_TRUE(edge);
  EXPECT_EQ(edge->GetReferenceCurve(), circle);
  EXPECT_EQ(edge->GetOrientation(other), -1);
  EXPECT_NEAR(edge->GetTolerance(), 0.004, 1e-5);
  for (double t = 0; t <= 15.7; t += 0.5) {
    QORCrvParam there, back;
    circle->TransferParam(circle->CreateParam(t), other, there);
    // The 0.004 in height remains even with perfect pairing, so 0.0045 leaves √(0.0045² - 0.004²),
    // about 0.002, for a slip along the arc.
    EXPECT_LT(At(other, there.GetParam()).GetPoint().DistanceTo(At(circle, t).GetPoint()), 0.0045) << t;
    other->TransferParam(there, circle, back);
    EXPECT_NEAR(back.GetParam(), t, 1e-9);
  }
  // GetResult heeds a gap set after Run, without a second Run: the curves are 0.004 apart, which
  // is more than 0.003.
  tool->SetMaxGap(0.003);
  EXPECT_EQ(tool->GetResult(), nullptr);
}

TEST_F(Curves, CommonStretches) {
  QORCurve* line = factory.CreateLine({0, 0, 0}, QORMathPoint(100, 0, 0));
  struct Case {
    const char* what;
    QORCurve* other;
    std::vector<std::pair<double, double>> stretches;
  };
  // Distances are held against 0.05. The crossing line is that near for a short way, and the last
  // line starts 0.0495 beyond the end, yet neither counts as a stretch.
  const Case cases[] = {
      {"short piece between two samples, run backwards",
       factory.CreateLine({52.5, 0, 0}, QORMathPoint(51.5, 0, 0)),
       {{51.5, 52.5}}},
      {"overlap beyond the end", factory.CreateLine({60, 0, 0}, QORMathPoint(160, 0, 0)), {{60, 100}}},
      // z = 0.1·x / 100: within 0.05 up to x = 50.
      {"leaving slowly", factory.CreateLine({0, 0, 0}, QORMathPoint(100, 0, 0.1)), {{0, 50}}},
      {"crossing", factory.CreateLine({50, -10, 0}, QORMathPoint(50, 10, 0)), {}},
      {"touching end to end", factory.CreateLine({100.0495, 0, 0}, QORMathPoint(150, 0, 0)), {}},
  };
  for (const Case& c : cases) {
    const std::unique_ptr<QORTryConfusionCrvCrv> tool(
        QORCreateTryConfusionCrvCrv(&factory, nullptr, line, c.other, {}, {}, 0.05));
    size_t found = 0;
    for (tool->BeginningConfusion(); tool->NextConfusion(); found++) {
      ASSERT_LT(found, c.stretches.size()) << c.what;
      QORCrvLimits first, second;
      tool->GetConfusionLimits(first, second);
      // The end of a stretch is blurred by the tolerance: a point 0.05 before x = 60 is still
      // within reach of the other line's start, hence 0.051.
      EXPECT_NEAR(first.GetLow().GetParam(), c.stretches[found].first, 0.051) << c.what;
      EXPECT_NEAR(first.GetHigh().GetParam(), c.stretches[found].second, 0.051) << c.what;
      EXPECT_GT(second.GetLength(), 0) << c.what;
    }
    EXPECT_EQ(found, c.stretches.size()) << c.what;
  }
}

TEST_F(Curves, ArrangedHeadToTail) {
  // An open chain 0 → 10 → 20 → 30 along x, given out of order; the middle piece runs backwards.
  auto piece = [&](double a, double b) { return factory.CreateLine({a, 0, 0}, QORMathPoint(b, 0, 0)); };
  QORListPtrQORCurve curves;
  curves.Append(piece(20, 30));
  curves.Append(piece(20, 10));
  curves.Append(piece(0, 10));
  QORCurvesArrange arrange(nullptr, curves, {}, 1e-3);
  EXPECT_EQ(arrange.Run(), 0);
  EXPECT_EQ(arrange.GetRank(3), 1);
  EXPECT_EQ(arrange.GetRank(2), 2);
  EXPECT_EQ(arrange.GetRank(1), 3);
  EXPECT_EQ(arrange.GetOrientation(1), 1);
  EXPECT_EQ(arrange.GetOrientation(2), -1);
  curves.Append(piece(40, 50));
  EXPECT_EQ(QORCurvesArrange(nullptr, curves, {}, 1e-3).Run(), 1);  // a gap of 10
}

TEST_F(Curves, ProjectionFromCurveToCurve) {
  // Concentric circles: the angle stays, so lengths shrink by 7 / 10. The target ends at half a turn.
  QORCurve* source = TestCurve::Circle(10).In(&factory);
  QORCurve* target = TestCurve::Circle(7).In(&factory);
  QORProjectionCrvCrv projection(&factory, nullptr, source,
                                 QORCrvLimits(source->CreateParam(0), source->CreateParam(50)), target,
                                 QORCrvLimits(target->CreateParam(0.7), target->CreateParam(7 * QORPI)));
  // Both start parameters stand for the angle 1: 10 / 10 and 7 / 7. The result reaches both ways
  // from there until the target ends, at angle 0.1 or source 1, and at angle π or source 31.4,
  // before the source's own end at 50.
  projection.SetStart(source->CreateParam(10), target->CreateParam(7));
  ASSERT_GT(projection.Run(), 2);
  const QORMathSetOfPointsND& pairs = *projection.GetResult();
  const double* p = pairs.GetCoordinates();
  const int last = pairs.GetNumberOfPoints() - 1;
  EXPECT_NEAR(p[0], 1, 1e-9);  // exactly where the target begins
  EXPECT_NEAR(p[1], 0.7, 1e-9);
  EXPECT_NEAR(p[2 * last], 10 * QORPI, 1e-9);
  EXPECT_NEAR(p[2 * projection.GetInitIndex()], 10, 1e-9);
  for (int i = 0; i <= last; i++) EXPECT_NEAR(p[2 * i + 1], 0.7 * p[2 * i], 1e-9);
  int low, high;
  projection.GetDiagnostics(low, high);
  EXPECT_EQ(low, 2);
  EXPECT_EQ(high, 2);
  double image;
  ASSERT_EQ(projection.GetImage(12.34, image), 0);
  EXPECT_NEAR(image, 0.7 * 12.34, 1e-9);
  QORMathSetOfPointsND images(1);
  EXPECT_EQ(projection.GetImages(Set(1, {0, 5, 49}), images), -1);  // the first and the last have none
  // A return of -1 does not empty the result: 5 lies between 1 and 31.4 and keeps its image.
  EXPECT_EQ(images.GetNumberOfPoints(), 1);

  // Inside a bend, beyond its centre, the way turns sideways: a line across a circle's centre.
  QORCurve* across = factory.CreateLine({5, 0, 0}, QORMathPoint(-5, 0.0, 0));
  // The line starts at (5, 0), whose foot on the circle is (7, 0). After a length of 5 it reaches
  // the centre, where every point of the circle is 7 away and no foot is determined, so the
  // diagnosis on that side must not be 1.
  QORProjectionCrvCrv turning(&factory, nullptr, across, {}, target, {});
  turning.SetStart(across->CreateParam(0), target->CreateParam(0));
  turning.Run();
  turning.GetDiagnostics(low, high);
  EXPECT_NE(high, 1);
}

// Smoothing.

namespace {

/// A quarter of a circle of radius 50, each point off by up to 0.05 in a fixed disorder.
QORMathSetOfPointsND NoisyArc() {
  QORMathSetOfPointsND points(3);
  for (int i = 0; i <= 60; i++) {
    // Sines of i² scatter the values but give the same ones in each run. Radius and height vary
    // separately, so together they can reach about 0.05·√2 = 0.071, still below the tolerances of
    // 0.12 and 0.15 used with these points.
    const double angle = QORPIBY2 * i / 60, radius = 50 + 0.05 * std::sin(i * i * 1.7);
    points.AddPoint(QORMathPoint(radius * std::cos(angle), radius * std::sin(angle), 0.05 * std::sin(i * i * 2.9)));
  }
  return points;
}

}  // namespace

TEST_F(Curves, SmoothingLeavesNoRipples) {
  const QORMathSetOfPointsND points = NoisyArc();
  std::unique_ptr<QORFrFSmoothingOper> tool(QORFrFCreateSmoothingOper(&factory, nullptr, points));
  // Constraints count the points from 1, so 61 is the last, the one that GetPoint below calls 60.
  tool->SetPointConstraint(1, 1);
  tool->SetPointConstraint(61, 1);
  tool->SetTolerance(0.12);
  int number = 0;
  QORCurve** curves = nullptr;
  ASSERT_EQ(tool->GetResult(number, curves), 1);
  ASSERT_EQ(number, 1);
  QORCurve* curve = curves[0];
  std::free(curves);

  QORCrvLimits limits;
  curve->GetLimits(limits);
  QORMathPoint end;
  points.GetPoint(60, end);
  EXPECT_LT(At(curve, limits.GetHigh().GetParam()).GetPoint().DistanceTo(end), 1e-9);  // exactly
  for (int i = 0; i <= 60; i++) {
    QORMathPoint point;
    points.GetPoint(i, point);
    double distance = 1e9;
    for (int k = 0; k <= 3000; k++) {
      QORCrvParam param;
      param.SetParam(k / 3000.0, limits);
      // The nearest of 3001 samples stands in for the true distance. On an arc of about 78.5 they
      // are some 0.026 apart, so the nearest may miss by 0.013 along the curve: √(0.12² + 0.013²)
      // = 0.1207, hence the bound of 0.121.
      distance = std::min(distance, At(curve, param.GetParam()).GetPoint().DistanceTo(point));
    }
    EXPECT_LT(distance, 0.121) << i;
  }
  EXPECT_LE(tool->GetMaxDeviation(1), 0.12);
  // Through the points themselves the curve would bend to and fro with a radius of a few mm.
  for (int k = 0; k <= 100; k++) {
    QORCrvParam param;
    param.SetParam(k / 100.0, limits);
    const QORCrvEvalLocal local = At(curve, param.GetParam());
    const double speed = local.GetFirstDeriv().Norm();
    // Signed curvature about z, expected near 1 / 50 = 0.02. The band from 0.01 to 0.03 excludes
    // 0, so the curve may not change the side it bends to.
    const double bend = (local.GetFirstDeriv() ^ local.GetSecondDeriv()).GetZ() / (speed * speed * speed);
    EXPECT_NEAR(bend, 0.02, 0.01) << k;
  }
}

TEST_F(Curves, SmoothingWithinItsNumberOfArcs) {
  // Five waves need more than two arcs of degree 5.
  QORMathSetOfPointsND points(3);
  for (int i = 0; i <= 100; i++) points.AddPoint(QORMathPoint(i, 5 * std::sin(i * QORPI / 10), 0));
  std::unique_ptr<QORCbtMultiSmoothing> tool(QORCbtCreateMultiSmoothing(&factory, nullptr, 1, &points, 0));
  tool->SetTolerance(0.01);
  // Two arcs have at most three knots. Where that is too few for the tolerance the tool still
  // gives a curve, so a caller has to look at the deviation.
  tool->SetArcs(2);
  ASSERT_TRUE(tool->GetCurve(1));
  EXPECT_GT(tool->GetMaxDeviation(), 0.5);  // and it says so
  EXPECT_LE(tool->GetCurve(1)->GetNumberOfKnots(), 3);
  tool->SetArcs(64);
  ASSERT_TRUE(tool->GetCurve(1));
  EXPECT_LE(tool->GetMaxDeviation(), 0.01);
  EXPECT_LE(tool->GetCurve(1)->GetNumberOfKnots(), 65);
  EXPECT_EQ(QORCbtCreateMultiSmoothing(&factory, nullptr, 0, &points, 0), nullptr);
}

TEST_F(Curves, SmoothingWithATangent) {
  const QORMathSetOfPointsND points = Set(3, {0, 0, 0, 10, 1, 0, 20, 0, 0, 30, 1, 0, 40, 0, 0});
  struct Directed : QORCurveSmoothing {
    using QORCurveSmoothing::Constrain;
    using QORCurveSmoothing::GetSmoothCurve;
    using QORCurveSmoothing::QORCurveSmoothing;
    using QORCurveSmoothing::Tolerate;
  } tool(&factory, nullptr, points);
  // The length is 5, so up / 5 is the unit vector. It rises at about 53 degrees, far steeper than
  // the points do, so the curve would hardly take it without the constraint.
  const QORMathVector up(3, 4, 0);
  tool.Constrain(1, &up);
  tool.Tolerate(1.5);
  QORMathVector tangent;
  ASSERT_TRUE(tool.GetSmoothCurve());
  ASSERT_TRUE(tool.GetSmoothCurve()->EvalTangent(QORCrvParam(0), tangent));
  EXPECT_LT((tangent - up / 5).Norm(), 1e-9);
}

TEST_F(Curves, SmootherCurveAtEqualParameters) {
  QORCurve* rough = Interpolate(NoisyArc());
  QORCrvLimits limits;
  rough->GetLimits(limits);
  const std::unique_ptr<QORSmoothCurve> tool(QORCreateSmoothCurve(&factory, rough, limits, 3, 0.15, nullptr));
  QORCurve* smooth = tool->GetResult();
  ASSERT_TRUE(smooth);
  double roughest[2] = {0, 0};
  for (int k = 0; k <= 500; k++) {
    QORCrvParam param;
    param.SetParam(k / 500.0, limits);
    // Comparing at one and the same parameter is stricter than measuring to the nearest point: the
    // smooth curve has to keep the pace of the rough one as well.
    EXPECT_LT(At(rough, param.GetParam()).GetPoint().DistanceTo(At(smooth, param.GetParam()).GetPoint()), 0.151);
    roughest[0] = std::max(roughest[0], At(rough, param.GetParam()).GetSecondDeriv().Norm());
    roughest[1] = std::max(roughest[1], At(smooth, param.GetParam()).GetSecondDeriv().Norm());
  }
  EXPECT_LT(roughest[1], roughest[0] / 4);
}
