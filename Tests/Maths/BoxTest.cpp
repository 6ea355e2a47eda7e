/*
 * Checks boxes along the axes, boxes that are fitted to a cloud of points in any position, and the
 * distance between clouds of such boxes. The fitted ones go through BoxOf, mostly with the corners
 * of Cube after they were stretched, marked or turned. What counts is that a box follows its
 * shape: moving the points or reversing their order may change neither its extents nor, where the
 * shape has no symmetry, the numbers of its corners.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "Base/Error.h"
#include "Maths/Boxes.h"
#include "Maths/LinePlaneFrame.h"

TEST(Box, EmptyHasNoLimitsAndShrinksAway) {
  QORMathBox box;
  EXPECT_EQ(box.Volume(), 0);
  try {
    box.GetLow();
    FAIL() << "an empty box has no limits";
  } catch (QORError* error) {
    error->Flush();
  }
  box.AddBox(QORMathBox({0, 0, 0}, {1, 2, 3}));
  // Each side moves by 0.4, so a length grows by 0.8: 1, 2 and 3 become 1.8, 2.8 and 3.8. Moving
  // back by 1 takes 2 from each, and 1.8 - 2 is negative, so one length is enough to leave the box
  // empty.
  box.Inflate(0.4);
  EXPECT_NEAR(box.Volume(), 1.8 * 2.8 * 3.8, 1e-12);
  box.Inflate(-1);
  EXPECT_TRUE(box.IsEmpty());
}

TEST(Box, Distances) {
  const QORMathBox box({0, 0, 0}, {1, 1, 1});
  // 3 beyond the box in x, 4 in y and within its range in z, which adds nothing.
  EXPECT_DOUBLE_EQ(box.SquareDistanceTo(QORMathPoint(4, 5, 0.5)), 9 + 16);
  EXPECT_DOUBLE_EQ(box.SquareDistanceTo(QORMathBox({-1, -1, 3}, {0, 0, 4})), 4);
  // A gap of 0.05 is closed by the tolerance of 0.1 but not without one.
  EXPECT_TRUE(box.IsIntersecting(QORMathBox({1.05, 0, 0}, {2, 1, 1}), 0.1));
  EXPECT_FALSE(box.IsIntersecting(QORMathBox({1.05, 0, 0}, {2, 1, 1})));
}

namespace {

// Where symmetric is set, several boxes fit equally well, so only the extents can be compared.
struct Cloud {
  const char* what;
  std::vector<QORMathPoint> points;
  bool symmetric = false;
};

std::vector<QORMathPoint> Cube(double iSide) {
  std::vector<QORMathPoint> corners;
  // The bits of i choose the sides: 1 for x, 2 for y, 4 for z, so corner 5 is (iSide, 0, iSide).
  // The tests below pick corners by these numbers.
  for (int i = 0; i < 8; i++) corners.push_back({i & 1 ? iSide : 0, i & 2 ? iSide : 0, i & 4 ? iSide : 0});
  return corners;
}

QORMathOBB BoxOf(const std::vector<QORMathPoint>& iPoints) {
  QORListValQORMathPoint list;
  for (const QORMathPoint& point : iPoints) list.Append(point);
  QORMathOBB box;
  EXPECT_EQ(box.DefineElements(list), 0);
  return box;
}

}  // namespace

TEST(OrientedBox, CongruentShapesGetBoxesThatCorrespond) {
  Cloud bracket{"L-bracket: three different moments",
                {{0, 0, 0}, {9, 0, 0}, {9, 2, 0}, {2, 2, 0}, {2, 5, 0}, {0, 5, 0}}};
  // A second layer at z = 1. The limit of 6 is fixed, so the loop reads only the first layer while
  // the vector grows.
  for (int i = 0; i < 6; i++) bracket.points.push_back(bracket.points[i] + QORMathVector(0, 0, 1));
  // The marks make a triangle with equal sides round the axis, so the moments across it stay equal.
  Cloud bar{"square bar with three marks near one end: two equal moments", Cube(2)};
  for (QORMathPoint& corner : bar.points) corner = {corner[0] * 10, corner[1] - 1, corner[2] - 1};
  // The marks lie at x = 15 on a bar from 0 to 20, so its two ends differ. At 0.5 from the axis
  // they stay inside the bar and do not enlarge its box.
  for (double angle : {0.3, 0.3 + 2 * QORPI / 3, 0.3 + 4 * QORPI / 3})
    bar.points.push_back({15, 0.5 * std::cos(angle), 0.5 * std::sin(angle)});
  Cloud cube{"cube with four corners marked: three equal moments", Cube(2)};
  // These corners are now counted twice. Their numbers have an even count of bits, so no two of
  // them share an edge.
  for (int corner : {0, 3, 5, 6}) cube.points.push_back(cube.points[corner]);  // a tetrahedron
  cube.symmetric = true;

  // A turn about a skew axis, a half turn that reverses x and y, and a third of a turn about the
  // diagonal that passes x, y and z on in a circle.
  const QORMathTransformation turns[] = {
      {QORMathLine({1, 2, 3}, QORMathVector(1, 2, -1)), 1.234},
      {QORMathLine({0, 0, 0}, QORMathVector(0, 0, 1)), QORPI},
      {QORMathLine({5, 0, 0}, QORMathVector(1, 1, 1)), 2 * QORPI / 3},
  };
  for (const Cloud& cloud : {bracket, bar, cube}) {
    const QORMathOBB box = BoxOf(cloud.points);
    for (const QORMathTransformation& turn : turns) {
      std::vector<QORMathPoint> turned;
      for (const QORMathPoint& point : cloud.points) turned.push_back(turn * point);
      std::reverse(turned.begin(), turned.end());  // nor does the order count
      const QORMathOBB other = BoxOf(turned);
      EXPECT_LT((other.GetExtents() - box.GetExtents()).Norm(), 1e-6) << cloud.what;
      if (cloud.symmetric) continue;  // several boxes correspond
      QORMathPoint corners[8], others[8];
      box.GetCorners(corners);
      other.GetCorners(others);
      // Compared number by number: corner i of the turned box must be the turned corner i, not
      // just any corner in the same place.
      for (int i = 0; i < 8; i++) EXPECT_LT(others[i].DistanceTo(turn * corners[i]), 1e-6) << cloud.what << i;
    }
  }
}

TEST(OrientedBox, AtTheSidesOfACube) {
  // All moments of second and third order are equal or zero here.
  const QORMathTransformation turn(QORMathLine({0, 0, 0}, QORMathVector(1, 2, 3)), 0.7);
  std::vector<QORMathPoint> corners = Cube(4);
  for (QORMathPoint& corner : corners) corner = turn * corner;
  const QORMathOBB box = BoxOf(corners);
  // A cube is at least 4 wide in each direction, and exactly 4 only across its faces. Extents of 4
  // thus prove that the box lies along the sides.
  for (int i = 0; i < 3; i++) EXPECT_NEAR(box.GetExtents()[i], 4, 1e-6);
}

TEST(OrientedBox, CornersAreNumberedAlongTheAxes) {
  std::vector<QORMathPoint> points;
  for (const QORMathPoint& corner : Cube(1)) points.push_back({corner[0] * 6, corner[1] * 3, corner[2]});
  QORMathPoint corners[8];
  BoxOf(points).GetCorners(corners);
  // The bits of a corner's number work as in Cube, here with the axes from the longest to the
  // shortest.
  EXPECT_NEAR(corners[1].DistanceTo(corners[0]), 6, 1e-9);
  EXPECT_NEAR(corners[2].DistanceTo(corners[0]), 3, 1e-9);
  EXPECT_NEAR(corners[4].DistanceTo(corners[0]), 1, 1e-9);
  EXPECT_NEAR(corners[7].DistanceTo(corners[0]), std::sqrt(46), 1e-9);  // 36 + 9 + 1
}

TEST(OrientedBox, CloudDistanceIsNeverTooLarge) {
  // Two unit cubes, the second turned by 45 degrees about z with its centre at x = 3: its edge reaches to 3 - √2/2.
  QORMathOBBCloud first, second;
  first.Add(BoxOf(Cube(1)));
  std::vector<QORMathPoint> turned;
  const QORMathTransformation turn(QORMathLine({0, 0, 0}, QORMathVector(0, 0, 1)), QORPIBY4);
  for (const QORMathPoint& corner : Cube(1))
    turned.push_back(turn * (corner - QORMathVector(0.5, 0.5, 0)) + QORMathVector(3, 0.5, 0));
  second.Add(BoxOf(turned));
  // The first cube ends at x = 1, so the gap is 3 - 0.707 - 1 = 1.293. The result may fall short
  // of this by up to a tenth, but must not exceed it.
  const double gap = std::sqrt(first.SquareDistanceTo(second)), exact = 2 - QORINVSQRT2;
  EXPECT_LE(gap, exact + 1e-9);
  EXPECT_GT(gap, 0.9 * exact);
}

// A box of 4 x 2 x 1 in a row of points that is turned by 45 degrees.
TEST(OrientedBox, DistancesCountFromItsOwnSides) {
  std::vector<QORMathPoint> points;
  const QORMathVector along(M_SQRT1_2, M_SQRT1_2, 0), across(-M_SQRT1_2, M_SQRT1_2, 0), up(0, 0, 1);
  for (int i = 0; i < 8; i++)
    points.push_back(QORMathPoint() + along * (i & 1 ? 4 : 0) + across * (i & 2 ? 2 : 0) + up * (i & 4 ? 1 : 0));
  const QORMathOBB box = BoxOf(points);
  // From here the box reaches 2 along, 1 across and 0.5 up. So 1.9 is inside in one direction and
  // outside in the other, which a box along x and y would not tell apart.
  const QORMathPoint middle = QORMathPoint() + along * 2 + across + up * 0.5;
  EXPECT_TRUE(box.IsContaining(middle + along * 1.9));
  EXPECT_FALSE(box.IsContaining(middle + across * 1.9));
  EXPECT_TRUE(box.IsContaining(middle + across * 1.05, 0.1));
  // 4 - 1 = 3 beyond the side across; the next line adds 6 - 2 = 4 along.
  EXPECT_NEAR(box.SquareDistanceTo(middle + across * 4), 9, 1e-9);
  EXPECT_NEAR(box.SquareDistanceTo(middle + across * 4 + along * 6), 9 + 16, 1e-9);
  EXPECT_EQ(box.SquareDistanceTo(middle), 0);
}
