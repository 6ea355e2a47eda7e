#include <gtest/gtest.h>

#include "Maths/Boxes.h"
#include "Maths/PointSets.h"

static QORMathSetOfPointsND Set(int iDimension, std::initializer_list<double> iCoords) {
  QORMathSetOfPointsND set(iDimension);
  for (const double* p = iCoords.begin(); p != iCoords.end(); p += iDimension) set.AddPoint(p);
  return set;
}

static std::vector<double> CoordsOf(const QORMathSetOfPointsND& iSet) {
  return {iSet.GetCoordinates(), iSet.GetCoordinates() + iSet.GetNumberOfPoints() * iSet.GetDimension()};
}

TEST(PointSet, EditsKeepVectorsWithTheirPoints) {
  QORMathSetOfPointsNDTwoTangents set(2);
  for (double x : {3.0, 1.0, 2.0, 0.0}) {
    const double point[2] = {x, -x};
    set.AddPoint(point);
    set.SetVector(set.GetNumberOfPoints() - 1, QORMathVector(10 * x, 0, 0));
  }
  set.Sort(0);
  QORMathSetOfLongs removed;  // positions of the state before: 0 and 2
  removed.Add(2);
  removed.Add(0);
  set.RemovePoints(removed);
  set.AutoInvert();
  EXPECT_EQ(CoordsOf(set), (std::vector<double>{3, -3, 1, -1}));
  QORMathVector vector;
  set.GetVector(1, vector);
  EXPECT_EQ(vector.GetX(), 10);
}

TEST(PointSet, WalksAndGrows) {
  QORMathSetOfPointsND set(1);
  const double five = 5;
  set.ReplacePoint(&five, 2);  // beyond the end
  EXPECT_EQ(CoordsOf(set), (std::vector<double>{0, 0, 5}));
  double sum = 0, value;
  set.SetCursor();
  do {
    set.GetPoint(&value);
    sum += value;
  } while (set.Next());
  EXPECT_EQ(sum, 5);
}

TEST(PointSet, RepeatedPointsGoButTheLastStays) {
  QORMathSetOfPointsND set = Set(1, {0, 0.1, 5, 9.9, 10});
  set.RemoveMultiplePoints(0.5);
  EXPECT_EQ(CoordsOf(set), (std::vector<double>{0, 5, 10}));
}

TEST(PointSet, SimplifyTellsWhatItKept) {
  QORMathSetOfPointsND set = Set(2, {0, 0, 1, 0.01, 2, 0, 3, 2, 4, 4.005, 5, 6});
  QORMathSetOfLongs kept;
  set.Simplify(0.05, &kept);
  ASSERT_EQ(kept.GetNumber(), 3);  // the corner at (2, 0) and both ends
  EXPECT_EQ(kept[1], 2);
  EXPECT_EQ(CoordsOf(set), (std::vector<double>{0, 0, 2, 0, 5, 6}));
}

TEST(PointSet, CirclesAndLines) {
  const int xyz[3] = {0, 1, 2}, xy[2] = {0, 1};
  const QORTolerance& tolerance = QORGetDefaultTolerance();
  QORMathSetOfPointsND circle(3), helix(3);
  for (int i = 0; i < 7; i++) {
    // In the plane x = z: 5·(cos/√2, sin, cos/√2).
    circle.AddPoint(QORMathPoint(5 * std::cos(i) / QORSQRT2, 5 * std::sin(i), 5 * std::cos(i) / QORSQRT2));
    helix.AddPoint(QORMathPoint(5 * std::cos(i), 5 * std::sin(i), 0.01 * i));
  }
  EXPECT_TRUE(circle.FindCircle(xyz, 0, 0, tolerance));
  EXPECT_FALSE(helix.FindCircle(xyz, 0, 0, tolerance));
  const QORMathSetOfPointsND line = Set(3, {0, 0, 0, 1, 1, 5, 3, 3, 1});
  EXPECT_FALSE(line.IsLinear(3, xyz, tolerance));
  EXPECT_TRUE(line.IsLinear(2, xy, tolerance));
}

TEST(PointSet, NearestPointIsTheFirstOfATie) {
  const QORMathSetOfPointsND set = Set(2, {5, 0, 1, 0, -1, 0});
  const double origin[2] = {0, 0};
  double distance = 0;
  EXPECT_EQ(set.DistanceMin(origin, QORGetDefaultTolerance(), distance), 1);
  EXPECT_EQ(distance, 1);
}
