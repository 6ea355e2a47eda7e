/*
 * Checks the numerical tools: roots and maxima, interpolation, sampling of curves, a plane mapping
 * solved backwards, distances, plane fits and a voxel tree. Small classes turn formulas into the
 * function objects that the tools ask for. Most of these classes give values alone, so slopes,
 * bends and normals have to be derived from values by the code under test. Expected numbers come
 * from closed formulas, and the tolerances are wider where a result is derived in this way.
 */
#include <gtest/gtest.h>

#include <memory>

#include "Maths/Functions.h"
#include "Maths/Numerics.h"

namespace {

// Takes the type of the lambda from the constructor's argument and keeps the lambda by value, so a
// test can write Function f(...) without naming the type. Only Eval is defined; derivatives are
// left to the base class.
template <class F>
class Function : public QORMathFunctionX {
 public:
  explicit Function(F iF) : _f(iF) {}
  double Eval(double x) const override { return _f(x); }

 private:
  F _f;
};

}  // namespace

TEST(Solver, FindsCrossingAndTouchingRoots) {
  // (x - 1)²·(x - 2)·(x - 2.001): touches at 1, crosses twice within a thousandth.
  const Function f([](double x) { return (x - 1) * (x - 1) * (x - 2) * (x - 2.001); });
  QORRawColldouble roots;
  // At 1 the function touches zero without changing its sign, so a search for changes of sign
  // alone would miss that root. It is also less sharp: 1e-6 beside it the value is only about
  // 1e-12, hence the wider tolerance. Between 2 and 2.001 the function dips by just 2.5e-7. The
  // collection counts from 1.
  ASSERT_EQ(SolveFunctionX(&f, 0.037, 3, 0, 0, roots), 3);
  EXPECT_NEAR(roots[1], 1, 1e-6);
  EXPECT_NEAR(roots[2], 2, 1e-9);
  EXPECT_NEAR(roots[3], 2.001, 1e-9);
}

TEST(Solver, MaximaLieInsideAndAConstantHasNone) {
  const Function wave([](double x) { return std::sin(x); });
  const Function constant([](double) { return 4.0; });
  QORRawColldouble at, values;
  ASSERT_EQ(MaximizeFunctionX(&wave, 0, 10, 0, 0, at, values), 2);  // pi/2 and 5 pi/2 = 7.85; the next is 14.1
  EXPECT_NEAR(at[2], 5 * QORPIBY2, 1e-6);
  EXPECT_NEAR(values[2], 1, 1e-12);
  // Each point is as high as the next, and none of them counts as a maximum.
  EXPECT_EQ(MaximizeFunctionX(&constant, 0, 10, 0, 0, at, values), 0);
}

TEST(Quintic, TakesPlaceSlopeAndBendAtBothEnds) {
  // x⁵ on [0, 2]: 32, slope 5·16 = 80, bend 20·8 = 160.
  const QORMathQuinticX f(0, 0, 0, 32, 80, 160, 2);
  EXPECT_NEAR(f.Eval(1.5), std::pow(1.5, 5), 1e-12);
  EXPECT_NEAR(f.EvalThirdDeriv(1), 60, 1e-10);
}

TEST(CubicInterpolation, IsNaturalAndSmooth) {
  QORMathSetOfPointsND x(1), y(1);
  for (double at : {0.0, 1.0, 2.5, 4.0}) {
    const double value = at * at;
    x.AddPoint(&at);
    y.AddPoint(&value);
  }
  const std::unique_ptr<QORMathFunctionX> f(QORMathFunctionX::CreateCubicInterpolation(x, y));
  EXPECT_NEAR(f->Eval(2.5), 6.25, 1e-12);
  // Natural means no bend at the ends, although the samples come from x², whose bend is 2
  // throughout. Only the samples themselves are met exactly.
  EXPECT_NEAR(f->EvalSecondDeriv(0), 0, 1e-12);
  // The sample at 1 joins two cubic pieces; slope and bend are compared just before and just after
  // it.
  EXPECT_NEAR(f->EvalFirstDeriv(1 - 1e-9), f->EvalFirstDeriv(1 + 1e-9), 1e-6);
  EXPECT_NEAR(f->EvalSecondDeriv(1 - 1e-9), f->EvalSecondDeriv(1 + 1e-9), 1e-6);
  // Sorted and then reversed, the abscissas fall from 4 to 0, and no function is made.
  x.Sort(0);
  x.AutoInvert();
  EXPECT_EQ(QORMathFunctionX::CreateCubicInterpolation(x, y), nullptr);  // abscissas must increase
}

namespace {

/// A circle of radius 10, by its points alone.
class Circle : public QORMathVectorialFunctionX {
 public:
  Circle() : QORMathVectorialFunctionX(nullptr, 2) {}
  using QORMathVectorialFunctionX::Eval;
  // An override hides the other forms of Eval in the base class, which the using line brings back.
  void Eval(double t, double* oValue) override { oValue[0] = 10 * std::cos(t), oValue[1] = 10 * std::sin(t); }
};

/// How far the quintic spline through samples of a curve leaves it, in the worst piece.
class Spread : public QORMathExplicitInterpol {
 public:
  using QORMathExplicitInterpol::QORMathExplicitInterpol;
  // Measured in the middle of each piece between two neighbouring samples. The result is a square,
  // and 0 when there are fewer than two samples.
  double Worst() const {
    double worst = 0;
    for (int i = 0; i + 1 < GetParameters().GetNumberOfPoints(); i++)
      worst = std::max(worst, GetSquareDeviation(i, GetParameters().GetCoordinates()[i],
                                                 GetParameters().GetCoordinates()[i + 1], 0.5));
    return worst;
  }
};

}  // namespace

TEST(Sampling, KeepsSagAndSteps) {
  Circle circle;
  QORMathSetOfPointsND points(2), params(1);
  // The numbers are the largest sag, the least step and the largest step.
  const QORMathAttrRepartition spread(0.1, 1e-4, 0.2);
  const QORMathAttrList options(&spread);
  circle.Sample(0, 2, points, params, &options);
  EXPECT_EQ(circle.GetDiagnostic(), 0);
  EXPECT_EQ(params.GetNumberOfPoints(), 11);  // the step of 0.2 decides: its sag is 10·(1 - cos 0.1) = 0.05
  // Without a largest step the sag alone decides: 10·(1 - cos(h / 2)) reaches 0.001 at a step h of
  // about 0.028, so the range of 2 needs at least 71 pieces.
  const QORMathAttrRepartition fine(0.001, 1e-4, QORMathInfinite);
  const QORMathAttrList fineOptions(&fine);
  circle.Sample(0, 2, points, params, &fineOptions);
  const double* t = params.GetCoordinates();
  // Both ends have to be hit exactly, without any rounding from adding up steps.
  EXPECT_EQ(t[0], 0);
  EXPECT_EQ(t[params.GetNumberOfPoints() - 1], 2);
  for (int i = 1; i < params.GetNumberOfPoints(); i++) {
    ASSERT_GT(t[i], t[i - 1]);
    EXPECT_LE(10 * (1 - std::cos((t[i] - t[i - 1]) / 2)), 0.001);
  }
  // Steps of at least 1 leave a sag of 10·(1 - cos 0.5) = 1.2, far above 0.001.
  const QORMathAttrRepartition tooCoarse(0.001, 1, QORMathInfinite);
  const QORMathAttrList coarseOptions(&tooCoarse);
  circle.Sample(0, 2, points, params, &coarseOptions);
  EXPECT_NE(circle.GetDiagnostic(), 0);  // the least step does not allow the sag
  // Works without options too, and clears the diagnostic of the failed run before.
  circle.Sample(0, 2, points, params);
  EXPECT_EQ(circle.GetDiagnostic(), 0);
}

namespace {

/// Calm first, then a sharp wave.
class Wave : public QORMathVectorialFunctionX {
 public:
  Wave() : QORMathVectorialFunctionX(nullptr, 2) {}
  using QORMathVectorialFunctionX::Eval;
  // At t = 7 and 9 the wave is already down to e⁻⁴ = 0.018, so of samples at whole numbers only
  // the one at 8 shows it.
  void Eval(double t, double* oValue) override { oValue[0] = t, oValue[1] = std::exp(-4 * (t - 8) * (t - 8)); }
};

}  // namespace

TEST(ExplicitInterpolation, MovesSamplesToWhereTheyAreNeeded) {
  Wave wave;
  QORMathSetOfPointsND params(1);
  for (int i = 0; i <= 10; i++) {
    const double t = i;
    params.AddPoint(&t);
  }
  // The two differ in their tolerance alone. 1e-30 cannot be met, so the samples keep being moved;
  // 1e30 is met at once, so they can stay where they are.
  Spread moved(nullptr, 2, &wave, 1e-30, QORGetDefaultTolerance()),
      still(nullptr, 2, &wave, 1e30, QORGetDefaultTolerance());
  for (Spread* spread : {&moved, &still}) {
    // No samples may be added and no parameters chosen anew, or the two results could not be
    // compared with 11 samples each.
    spread->SetInsertion(false);
    spread->SetBestParametrisation(false);
  }
  EXPECT_EQ(still.Run(params), 0);
  EXPECT_EQ(moved.Run(params), 1);  // nothing meets that tolerance, but the samples are the best found
  ASSERT_EQ(moved.GetParameters().GetNumberOfPoints(), 11);
  const double* t = moved.GetParameters().GetCoordinates();
  EXPECT_EQ(t[0], 0);
  EXPECT_EQ(t[10], 10);
  for (int i = 1; i <= 10; i++) EXPECT_GT(t[i], t[i - 1]);
  // Worst gives squares, so a hundredth means a tenth of the distance.
  EXPECT_LT(moved.Worst(), still.Worst() / 100);

  Spread filled(nullptr, 2, &wave, 1e-6, QORGetDefaultTolerance());
  EXPECT_EQ(filled.Run(params), 0);  // with insertion the tolerance is reached
}

namespace {

/// (u, v) → (u + v², v + 1).
class Bend : public QORVUXTransfo2D {
 public:
  Bend() : QORVUXTransfo2D(nullptr) {}
  // Order 1 sets the image of the point, order 2 the image of the vector (du, dv) there. For order
  // 2 the slope 2v of the square enters, so the result depends on the place as well.
  int Eval(double u, double v, int iOrder, double du, double dv, double& x, double& y, double& dx,
           double& dy) override {
    if (iOrder == 1) x = u + v * v, y = v + 1;
    if (iOrder == 2) dx = du + 2 * v * dv, dy = dv;
    return 0;
  }
  int SetPlane(QORMathPlane*) override { return 0; }
  int GetPlane(QORMathPlane*&) override { return 0; }
  int SetSupport(QORBody*) override { return 0; }
  int GetSupport(QORBody*&) override { return 0; }
};

}  // namespace

TEST(Transformation2D, TheWayBackIsSolved) {
  Bend bend;
  double x = 0, y = 0, dx = 0, dy = 0;
  // Bend tells only the way forward, so the way back must be found by solving.
  ASSERT_EQ(bend.ReverseEvalPoint(14, 4, x, y), 0);  // 5 + 3² and 3 + 1
  EXPECT_NEAR(x, 5, 1e-8);
  EXPECT_NEAR(y, 3, 1e-8);
  // 2 is the order and (7, 1) the vector to take back. Its answer needs v = 3, which has to be
  // solved for first: 7 - 2·3·1 = 1.
  ASSERT_EQ(bend.ReverseEval(14, 4, 2, 7, 1, x, y, dx, dy), 0);  // 1 + 2·3·1 and 1
  EXPECT_NEAR(dx, 1, 1e-7);
  EXPECT_NEAR(dy, 1, 1e-7);
}

TEST(Numerics, PointToTriangle) {
  const QORMathPoint a(0, 0, 0), b(4, 0, 0), c(0, 4, 0);
  struct Case {
    QORMathPoint point;
    double square;
    int location;
  };
  // The location tells which part of the triangle is nearest: 0 the inside, 1 to 3 the sides ab,
  // bc and ca, 4 to 6 the corners a, b and c. For (6, -1, 0) it is corner b, with 2² + 1² = 5.
  const Case cases[] = {{{1, 1, 2}, 4, 0},    {{2, -3, 0}, 9, 1}, {{3, 3, 0}, 2, 2}, {{-1, 2, 0}, 1, 3},
                        {{-3, -4, 0}, 25, 4}, {{6, -1, 0}, 5, 5}, {{0, 5, 0}, 1, 6}};
  const QORPolyPointTriangleDistance tool(1e-9, 1e-9);
  for (const Case& test : cases) {
    QORPolyPointDistance result;
    ASSERT_TRUE(tool.Run(test.point, a, b, c, result));
    EXPECT_NEAR(result.SquareDistance, test.square, 1e-12) << test.location;
    EXPECT_EQ(result.Location, test.location);
  }
  QORPolyPointDistance none;
  // The three corners lie on one line. The call fails, with 7 as the location.
  EXPECT_FALSE(tool.Run(a, a, b, QORMathPoint(8, 0, 0), none));  // no triangle
  EXPECT_EQ(none.Location, 7);
}

TEST(Numerics, PlaneThroughNoisyPoints) {
  QORListValQORMathPoint points;
  // z = 2 ± 0.1, the signs in a pattern without slope.
  for (int i = 0; i < 4; i++) points.Append({i & 1 ? 10.0 : 0.0, i & 2 ? 10.0 : 0.0, i == 0 || i == 3 ? 2.1 : 1.9});
  QORMathPlane plane;
  ASSERT_TRUE(QORPolyFitPlaneToPointsOper::Fit(points, plane));
  // The normal may point to either side, hence the absolute value.
  EXPECT_NEAR(std::abs(plane.GetNormal().GetZ()), 1, 1e-12);
  EXPECT_NEAR(plane.DistanceTo({3, 3, 2}), 0, 1e-12);
  // Points on one line lie in many planes, so none is chosen.
  QORListValQORMathPoint line;
  for (double t : {0.0, 1.0, 5.0}) line.Append({t, 2 * t, 3 * t});
  EXPECT_FALSE(QORPolyFitPlaneToPointsOper::Fit(line, plane));
}

TEST(Numerics, VoxelTreeWithHugeCounts) {
  int objects[3];
  // A million cells along each axis would be 10¹⁸ in all, more than any memory holds, so the tree
  // cannot set them up in advance.
  QORPolyVoxelTree* tree =
      CreatePolyVoxelTree(QORMathBox({0, 0, 0}, {1000, 1000, 1000}), 8, 1000000, 1000000, 1000000, 2, 1);
  tree->Insert(&objects[0], {1, 1, 1});
  tree->Insert(&objects[1], {500, 500, 500});
  tree->Insert(&objects[2], {1.5, 1, 1});
  // The first object is put in twice, and both places lie in the box that is searched. It has to
  // be found once only. The objects serve by their addresses alone; their values are never read.
  tree->Insert(&objects[0], {1.6, 1, 1});
  QORListPtrVUXVoidP found;
  tree->GetObjects(QORMathBox({0, 0, 0}, {2, 2, 2}), found);
  ASSERT_EQ(found.Size(), 2);
  EXPECT_EQ(found[1], &objects[0]);
  EXPECT_EQ(found[2], &objects[2]);
  RemovePolyVoxelTree(tree);
}

namespace {

template <class F>
struct Field : QORMathFunctionXY {
  explicit Field(F iF) : f(iF) {}
  double Eval(double u, double v) const override { return f(u, v); }
  F f;
};

/// A circle of radius 5 that is run twice as fast as its parameter says.
struct FastCircle : QORMathVectorialFunctionX {
  FastCircle() : QORMathVectorialFunctionX(nullptr, 2) {}
  using QORMathVectorialFunctionX::Eval;
  void Eval(double t, double* oValue) override { oValue[0] = 5 * std::cos(2 * t), oValue[1] = 5 * std::sin(2 * t); }
};

}  // namespace

TEST(Functions, TellTheirSlopesByThemselves) {
  // u²v + 3v²: 2v, 2u and 6.
  const Field f([](double u, double v) { return u * u * v + 3 * v * v; });
  double uu, uv, vv;
  // At u = 2 and v = 5 that makes 10, 4 and 6.
  f.EvalSecondDeriv(2, 5, uu, uv, vv);
  EXPECT_NEAR(uu, 10, 1e-4);
  EXPECT_NEAR(uv, 4, 1e-4);
  EXPECT_NEAR(vv, 6, 1e-4);

  // A parabola over the x axis, which it leaves by t²: the square grows by 4t³.
  const Function x([](double t) { return t; });
  const Function y([](double t) { return t * t; });
  const Function none([](double) { return 0.; });
  // The line is the whole x axis, so its origin at x = 7 makes no difference. At t = 3 the curve
  // is 9 away and the square is 81.
  const QORFunctionSquareDistLnCrv square(nullptr, &x, &y, &none, QORMathPoint(7, 0, 0), QORMathDirection(1, 0, 0));
  EXPECT_NEAR(square.Eval(3), 81, 1e-12);
  EXPECT_NEAR(square.EvalFirstDeriv(3), 4 * 27, 1e-4);
}

TEST(Functions, ASurfaceHasNormalsButNotWhereItComesToAPoint) {
  // A cone that opens upwards: x = v cos u, y = v sin u, z = v.
  const Field x([](double u, double v) { return v * std::cos(u); });
  const Field y([](double u, double v) { return v * std::sin(u); });
  const Field z([](double, double v) { return v; });
  QORMathNormal normal(QORGetDefaultTolerance());
  normal.SetFunctions(&x, &y, &z);
  QORMathVector out;
  // At (0, 2) the derivatives are (0, 2, 0) by u and (1, 0, 1) by v. Their cross product (2, 0,
  // -2) points outwards and down. At v = 0 the derivative by u vanishes, and with it the normal.
  ASSERT_TRUE(normal.Eval(0, 2, out));
  EXPECT_NEAR(out[0], M_SQRT1_2, 1e-6);
  EXPECT_NEAR(out[2], -M_SQRT1_2, 1e-6);
  EXPECT_FALSE(normal.Eval(0, 0, out));
}

TEST(Sampling, ACurveTellsItsDirectionAndBend) {
  FastCircle circle;
  double tangent[2], squareCurvature = 0;
  // The parameter pi/4 is a quarter of the circle because of the double speed. The velocity there
  // has length 10, but the tangent comes with length 1.
  ASSERT_EQ(circle.EvalTangent(M_PI / 4, tangent), 1);  // at the top
  EXPECT_NEAR(tangent[0], -1, 1e-6);
  EXPECT_NEAR(tangent[1], 0, 1e-6);
  // A chord of 2 leaves the arc by 1/10 about the middle; that is 2/5 of a turn in radians, 1/5 in the parameter.
  EXPECT_NEAR(circle.EvalStepWithSquareCurvature(1, 0.1, squareCurvature), 0.2, 1e-4);
  // The curvature of 1/5 belongs to the shape and does not grow with the speed.
  EXPECT_NEAR(squareCurvature, 1. / 25, 1e-4);
}

TEST(Numerics, PointToSegmentInAnyDimension) {
  const double from[] = {0, 0, 0, 0}, to[] = {0, 0, 4, 0}, beside[] = {0, 3, 1, 0}, beyond[] = {0, 0, 9, 0},
               on[] = {0, 0, 2.5, 0};
  double foot[4];
  // True only for a point that lies on the segment itself. The foot is set in the other cases too,
  // and beyond an end it is that end: 9 becomes 4.
  EXPECT_FALSE(QORProjectPointOnSegmentND(beside, from, to, 4, QORGetDefaultTolerance(), foot));
  EXPECT_EQ(foot[2], 1);
  EXPECT_EQ(foot[1], 0);
  EXPECT_FALSE(QORProjectPointOnSegmentND(beyond, from, to, 4, QORGetDefaultTolerance(), foot));
  EXPECT_EQ(foot[2], 4);
  EXPECT_TRUE(QORProjectPointOnSegmentND(on, from, to, 4, QORGetDefaultTolerance(), foot));
}
