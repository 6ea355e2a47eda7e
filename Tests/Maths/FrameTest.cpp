/*
 * Checks vectors, lines, planes, transformations, matrices and circles with numbers that can be
 * worked out by hand, many of them at the edge of what doubles can hold or where a shape
 * degenerates. Results come back through reference arguments, and the return value tells of
 * success. Its meaning varies: true for a success with planes and inverses, 0 with Invert, a
 * number of common points with pieces of lines.
 */
#include <gtest/gtest.h>

#include "Base/Error.h"
#include "Base/Result.h"
#include "Maths/LinePlaneFrame.h"
#include "Maths/Tolerance.h"

TEST(Vector, AnglesKeepTheirDigitsNearZeroAndPi) {
  const QORMathVector x(1, 0, 0);
  // The arc cosine of a dot product sees nothing below 1e-8.
  EXPECT_NEAR(x.GetAngleTo({1, 1e-9, 0}), 1e-9, 1e-18);
  // Doubles near pi lie about 4e-16 apart, so no more digits can be asked for here than 1e-15.
  EXPECT_NEAR(QORPI - x.GetAngleTo({-1, 1e-9, 0}), 1e-9, 1e-15);
  EXPECT_DOUBLE_EQ(x.AngleTo({0, 0, -5}), 90);  // degrees
}

TEST(Vector, AnglesAboutAnAxisRunFromZeroToBelowAFullTurn) {
  const QORMathVector x(1, 0, 0), z(0, 0, 1);
  EXPECT_NEAR(x.GetAngleTo({0, 2, 0}, z), QORPIBY2, 1e-15);
  // Seen from the other side of the plane the quarter turn becomes three quarters.
  EXPECT_NEAR(x.GetAngleTo({0, 2, 0}, -z), 3 * QORPIBY2, 1e-15);
  // The angle is -1e-20, and adding a full turn to it rounds to exactly a full turn. That value
  // has to be brought back into the range.
  EXPECT_LT(x.GetAngleTo({1, -1e-20, 0}, z), QOR2PI);
}

TEST(Vector, NormalizeNeverFails) {
  // (3e-200)² is far below the smallest double, so a norm from plain squares would be 0. Scaled
  // first, the vector gives 3/5 and 4/5. The zero vector has no direction and becomes the x axis.
  QORMathVector zero, tiny(0, 3e-200, 4e-200), unit(0, 1, 0);
  zero.Normalize();
  tiny.Normalize();  // its squared norm is 0, its direction is not
  unit.Normalize();
  EXPECT_EQ(zero.GetX(), 1);
  EXPECT_NEAR(tiny.GetY(), 0.6, 1e-12);
  EXPECT_NEAR(tiny.GetZ(), 0.8, 1e-12);
  EXPECT_EQ(unit.GetY(), 1);
}

TEST(Constants, InverseTellsOverflowAndForgetsUnderflow) {
  double inverse = 7;
  EXPECT_FALSE(QORMathInverse(0, inverse));
  // 1e-310 is not 0, but its inverse of 1e310 is beyond the largest double. After a failure the
  // argument keeps its old value, here 7.
  EXPECT_FALSE(QORMathInverse(1e-310, inverse));
  EXPECT_EQ(inverse, 7);
  // An inverse that is too small is no failure: it becomes 0.
  EXPECT_TRUE(QORMathInverse(QORdoubleMax, inverse));
  EXPECT_EQ(inverse, 0);
}

TEST(Line, PiecesMeetWithinTheirEndsOnly) {
  const QORMathLine x({0, 0, 0}, QORMathPoint(2, 0, 0));  // t = 0 and 1
  struct Case {
    const char* what;
    QORMathLine other;
    int found;
    double param, otherParam;
  };
  // An overlap counts as 2, and the parameters then give one end of it: x = 1.5 is 0.75 on the
  // first line and 1 on the other.
  const Case cases[] = {
      {"crossing in the middle", {{1, -1, 0}, QORMathPoint(1, 1, 0)}, 1, 0.5, 0.5},
      {"crossing beyond an end", {{3, -1, 0}, QORMathPoint(3, 1, 0)}, 0, 0, 0},
      {"passing above at 0.01", {{1, -1, 0.01}, QORMathPoint(1, 1, 0.01)}, 0, 0, 0},
      {"overlapping from x = 1.5", {{5, 0, 0}, QORMathPoint(1.5, 0, 0)}, 2, 0.75, 1},
      {"touching end to end", {{2, 0, 0}, QORMathPoint(4, 0, 0)}, 1, 1, 0},
      {"parallel beside", {{0, 1, 0}, QORMathPoint(2, 1, 0)}, 0, 0, 0},
  };
  for (const Case& c : cases) {
    // Set to 0 for each case, which is also what the table expects where nothing meets.
    double param = 0, other = 0;
    EXPECT_EQ(x.Intersect(c.other, 0, 1, 0, 1, 1e-3, param, other), c.found) << c.what;
    EXPECT_NEAR(param, c.param, 1e-12) << c.what;
    EXPECT_NEAR(other, c.otherParam, 1e-12) << c.what;
  }
}

TEST(Line, DistanceOfSkewAndParallelLines) {
  const QORMathLine x({0, 0, 0}, QORMathVector(1, 0, 0));
  double t1, t2;
  int found;
  EXPECT_DOUBLE_EQ(x.DistanceTo({{3, 5, 4}, QORMathVector(0, 2, 0)}, t1, t2, found), 4);
  EXPECT_EQ(found, 1);
  EXPECT_DOUBLE_EQ(t1, 3);
  EXPECT_DOUBLE_EQ(t2, -2.5);  // from y = 5 down to 0 in steps of 2
  // The offset of 3 in y and 4 in z gives 5. Parallel lines have a distance but no single pair of
  // nearest points, which found = 0 tells.
  EXPECT_DOUBLE_EQ(x.DistanceTo({{3, 3, 4}, QORMathVector(-7, 0, 0)}, t1, t2, found), 5);
  EXPECT_EQ(found, 0);
}

TEST(Plane, KeepsSkewDirectionsAndRefusesAlignedOnes) {
  QORMathPlane plane({1, 1, 0}, QORMathVector(2, 0, 0), QORMathVector(1, 1, 0));
  double u, v;
  // The parameters count along the two given directions, which are neither of length 1 nor at a
  // right angle. The height of 9 plays no part.
  plane.Project(QORMathPoint(6, 3, 9), u, v);  // (5, 2) = 1.5 · (2, 0) + 2 · (1, 1)
  EXPECT_NEAR(u, 1.5, 1e-12);
  EXPECT_NEAR(v, 2, 1e-12);
  EXPECT_DOUBLE_EQ(plane.SignedDistanceTo({0, 0, -3}), -3);
  // Three points on one line span no plane. The call fails and leaves the plane as it was.
  EXPECT_EQ(plane.Set({0, 0, 0}, QORMathPoint(1, 1, 1), QORMathPoint(3, 3, 3)), E_FAIL);
  EXPECT_EQ(plane.GetOrigin().GetX(), 1);  // unchanged
  plane.Invert(1);
  EXPECT_EQ(plane.GetNormal().GetZ(), -1);
}

TEST(Transformation, TakesOneFrameToAnotherAndBack) {
  // From the model's frame to one at (10, 0, 0) whose I points up and whose J points along -x.
  QORMathTransformation there, back;
  // The axes have lengths 2 and 3, yet only their directions count: the image below is not
  // stretched.
  there.Set(QORMathOIJK, QORMathAxis({10, 0, 0}, {0, 0, 2}, {-3, 0, 0}, {0, -1, 0}));
  const QORMathPoint image = there * QORMathPoint(1, 2, 3);  // (10, 0, 0) + 1·(0,0,1) + 2·(-1,0,0) + 3·(0,-1,0)
  EXPECT_LT(image.DistanceTo({8, -3, 1}), 1e-12);
  ASSERT_EQ(there.Invert(back), 0);
  EXPECT_TRUE((back * there).IsIdentity());
  // A matrix of zeros takes all points to one, so there is no way back.
  EXPECT_NE(QORMathTransformation(QORMath3x3Matrix(0), {1, 2, 3}).Invert(back), 0);
}

TEST(Matrix, EigenVectorsComeInAscendingOrderWithPositiveSense) {
  // (2 1; 1 2) has 1 along (1, -1) and 3 along (1, 1); z has 2.
  int count, valid[3], done;
  double values[3];
  QORMathVector vectors[3];
  QORMath3x3Matrix({2, 1, 0}, {1, 2, 0}, {0, 0, 2}).EigenVectors(count, values, valid, vectors, done);
  ASSERT_TRUE(done);
  for (int i = 0; i < 3; i++) EXPECT_NEAR(values[i], i + 1, 1e-12);
  // An eigenvector is fixed only up to its sign. The sense expected here has a positive first
  // component.
  EXPECT_LT((vectors[0] - QORMathVector(1, -1, 0) * QORINVSQRT2).Norm(), 1e-12);
  EXPECT_LT((vectors[2] - QORMathVector(1, 1, 0) * QORINVSQRT2).Norm(), 1e-12);
}

TEST(Circle, ThroughThreePoints) {
  const QORMathCircleArc2D circle({5, 0}, {0, 5}, {-3, 4});  // 3² + 4² = 5²
  EXPECT_NEAR(circle.GetRadius(), 5, 1e-12);
  EXPECT_NEAR(circle.GetCenter().DistanceTo({0, 0}), 0, 1e-12);
  // The constructor has no return value for a failure, so it raises an error, which is caught by
  // pointer.
  try {
    QORMathCircleArc2D({0, 0}, {1, 1}, {2, 2});
    FAIL() << "points on a line make no circle";
  } catch (QORError* error) {
    error->Flush();
  }
}

// A roof of two planes at 45 degrees, its ridge at x = 3, z = 4.
TEST(Plane, MeetsOthersInLinesAndLinesInPoints) {
  const QORMathPlane rising(QORMathPoint(0, 0, 1), QORMathVector(1, 0, 1), QORMathVector(0, 1, 0)),
      falling(QORMathPoint(7, 0, 0), QORMathVector(1, 0, -1), QORMathVector(0, 2, 0));
  QORMathLine ridge;
  ASSERT_TRUE(rising.Intersect(falling, ridge));
  // The first plane is z = x + 1 and the other z = 7 - x. Where the origin lies along the ridge is
  // left open, so its y is not checked, and neither is the sense of the direction.
  EXPECT_NEAR(ridge.GetOrigin()[0], 3, 1e-12);
  EXPECT_NEAR(ridge.GetOrigin()[2], 4, 1e-12);
  EXPECT_NEAR(std::abs(ridge.GetDirection()[1]), 1, 1e-12);
  // A plane shares more than a line with itself, so there is no answer.
  EXPECT_FALSE(rising.Intersect(rising, ridge));
  double param = 0;
  const QORMathLine upright(QORMathPoint(2, 5, -3), QORMathDirection(0, 0, 1));
  ASSERT_TRUE(rising.Intersect(upright, param));
  EXPECT_NEAR(param, 6, 1e-12);  // at z = 3
  // The y axis runs parallel to this plane and never meets it.
  EXPECT_FALSE(rising.Intersect(QORMathLine(QORMathPoint(), QORMathDirection(0, 1, 0)), param));
}
