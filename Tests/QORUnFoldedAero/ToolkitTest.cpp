#include <gtest/gtest.h>

#include <cmath>
#include <memory>

#include "Geometry/Curves.h"
#include "Operators/GeneralFuse.h"
#include "Operators/Primitives.h"
#include "QORUnFoldedAeroMessages.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"
#include "UnFoldedAero/GeomTools.h"
#include "UnFoldedAero/JournalTools.h"
#include "UnFoldedAero/ToolkitUtilities.h"
#include "UnFoldedAero/TopoTools.h"

namespace {

using Tools = QORUnFoldedAeroGeomTools;

struct Toolkit : testing::Test {
  OneRun run;
  QORGeoFactory* factory = &run.factory;
  Tools tools;
  Toolkit() { tools.SetBuildParams(factory, {}); }
  QORBody* Point(const QORMathPoint& iPoint) { return QORCreateVertex(factory, {}, iPoint); }
};

}  // namespace

TEST_F(Toolkit, PointsGoWithTheirNeighbours) {
  QORMathPoint center;
  double a, b, c, d;
  const QORMathPoint one(2, 0, 0);
  ASSERT_EQ(tools.EvalInterpolation({0, 0, 0}, {1, 0, 0}, {3, 0, 0}, &one, center, a, b, c, d), 0);
  EXPECT_EQ(std::vector({a, b, c, d}), std::vector({-1., 0., 2., 1.}));
  tools.EvalInterpolation({1, 0, 0}, {0, 1, 0}, {-1, 0, 0}, nullptr, center, a, b, c, d);
  EXPECT_LT(center.DistanceTo({0, 0, 0}), 1e-12);
  EXPECT_NEAR(std::abs(a), QORPIBY2, 1e-12);
  EXPECT_NEAR(a + c, 0, 1e-12);
  // From a quarter circle to one twice as large.
  const QORMathPoint from[3] = {{1, 0, 0}, {std::sqrt(0.5), std::sqrt(0.5), 0}, {0, 1, 0}};
  const QORMathPoint to[3] = {{2, 0, 5}, {std::sqrt(2), std::sqrt(2), 5}, {0, 2, 5}};
  QORMathPoint image;
  tools.InterpolationFunction(from, {std::cos(0.3), std::sin(0.3), 0}, to, image);
  EXPECT_LT(image.DistanceTo({2 * std::cos(0.3), 2 * std::sin(0.3), 5}), 1e-9);
}

TEST_F(Toolkit, BracketsFindTheirInterval) {
  QORMathSetOfPointsND rising(1), falling(1);
  for (const double value : {0., 1., 2., 3.}) rising.AddPoint(&value);
  for (const double value : {3., 2., 1., 0.}) falling.AddPoint(&value);
  int at = -1;
  for (const auto& [value, expected] :
       {std::pair(1e-5, 0), std::pair(2.9995, 2), std::pair(1.5, 1), std::pair(1., 0)}) {
    EXPECT_EQ(Tools::Bracket(rising, 0, value, at, 1e-3), 0);
    EXPECT_EQ(at, expected) << value;
  }
  EXPECT_LT(Tools::Bracket(rising, 0, 3.5, at, 1e-3), 0);
  Tools::Bracket(falling, 0, 1.5, at, 1e-3);
  EXPECT_EQ(at, 1);
}

TEST_F(Toolkit, SmallWaysBackAreFound) {
  const auto twists = [&](const std::vector<double>& iPlaces) {
    QORMathSetOfPointsND points(3);
    for (const double x : iPlaces) points.AddPoint(QORMathPoint(x, 0, 0));
    QORRawCollint found;
    const std::unique_ptr<QORError> error = QORTry([&] { Tools::IsSetOfPointTwisted(factory, points, found); });
    std::vector<int> positions;
    for (int i = 1; i <= found.Size(); i++) positions.push_back(found[i]);
    if (error) positions = {-1};
    return positions;
  };
  using List = std::vector<int>;
  EXPECT_EQ(twists({0, 1, 2, 3}), List());
  EXPECT_EQ(twists({0, 1, 2, 3, 4, 3.98, 3.95, 5, 6}), (List{4, 5, 6}));
  EXPECT_EQ(twists({0.05, 0, 1, 2, 3}), List{1});
  EXPECT_EQ(twists({0, 1, 2, 3, 2, 1, 4, 5}), List{-1});  // too far back
  EXPECT_EQ(twists({0, 1, 2, 3, 2.5, 2}), List{-1});      // never comes on
}

TEST_F(Toolkit, LengthsAlongSectionsAreCompensated) {
  QORBody* const plate = Shapes::Sheet(factory, {0, 0, 0}, {100, 0, 0}, {0, 80, 0});
  QORBody* const line = Shapes::Polyline(factory, {{0, 0, 0}, {100, 0, 0}});
  QORBody* image;
  ASSERT_EQ(tools.CreatePtAtLengthFromWire(plate, line, Point({30, 0, 0}), nullptr, Tools::SensStretch, 10, image), 0);
  EXPECT_LT(Measures::Middle(image).DistanceTo({30, 10, 0}), 1e-6);
  // Turned by 60° the section is twice as long.
  QORRawColldouble angles, places;
  angles.Append(QORPI / 3);
  tools.CreateAngleLawOnWire(places, angles, line, {0, 0, 1});
  tools.CreatePtAtLengthFromWire(plate, line, Point({50, 0, 0}), nullptr, Tools::SensStretch, 10, image);
  EXPECT_LT(Measures::Middle(image).DistanceTo({50 - 10 * std::sqrt(3), 10, 0}), 1e-6);
}

TEST_F(Toolkit, SectionsAndPlanes) {
  QORBody* const box = Shapes::OpenBox(factory);  // 10 x 10 x 10 without its top
  QORBody* plane;
  QORBody* const line = Shapes::Polyline(factory, {{-5, 5, 5}, {15, 5, 5}});
  ASSERT_EQ(Tools::CreatePlaneNrmlToCrvPnt(factory, line, Point({5, 5, 5}), plane, {}), 0);
  QORBody *section, *point;
  ASSERT_EQ(Tools::IntersectPlaneShell(factory, plane, box, section, {}, nullptr, 1), 0);
  EXPECT_NEAR(Measures::Length(section), 30, 1e-6);
  Tools::IntersectPlaneWire(factory, plane, line, point, {});
  EXPECT_LT(Measures::Middle(point).DistanceTo({5, 5, 5}), 1e-6);

  QORMathPlane found;
  EXPECT_TRUE(QORUnFoldedAeroTopoTools::IsPlane(plane, found));
  EXPECT_FALSE(QORUnFoldedAeroTopoTools::IsPlane(box, found));  // flat faces, but not in one plane
  QORListPtrQORCell borders;
  QORUnFoldedAeroTopoTools::FindBorderCellsFromBody(box, borders);
  EXPECT_EQ(borders.Size(), 4);
  double length, curvature;
  QORUnFoldedAeroToolkitUtilities::CalcWireLength(line, length);
  EXPECT_NEAR(length, 20, 1e-9);
  QORUnFoldedAeroToolkitUtilities::MaxWireCurvature(Shapes::Circle(factory, 4), curvature, {});
  EXPECT_NEAR(curvature, 0.25, 1e-6);
}

TEST_F(Toolkit, StraightPiecesStayStraight) {
  // 10 along x, then round a quarter circle of radius 10.
  QORMathSetOfPointsND points(3), breaks(1), first(3), second(3), kinds(1);
  for (int i = 0; i <= 5; i++) points.AddPoint(QORMathPoint(2 * i, 0, 0));
  for (int i = 1; i <= 5; i++)
    points.AddPoint(QORMathPoint(10 + 10 * std::sin(i * QORPI / 10), 10 - 10 * std::cos(i * QORPI / 10), 0));
  const double corner = 5;
  breaks.AddPoint(&corner);
  ASSERT_EQ(tools.RecognizeLineAndFixFirstAndSecondDerivatives(points, breaks, first, second, kinds, 25), 0);
  QORCurve* curve;
  ASSERT_EQ(tools.Interpolation(points, first, second, kinds, curve), 0);
  QORCrvLimits limits;
  curve->GetLimits(limits);
  for (double share = 0; share < 0.35; share += 0.01) {
    QORCrvParam param;
    param.SetParam(share, limits);
    QORMathPoint point;
    curve->EvalPoint(param, point);
    EXPECT_LT(std::abs(point[1]), 1e-9) << share;
  }
}

TEST_F(Toolkit, JournalsSpeakOfTheInput) {
  QORBody* const wire = Shapes::Polyline(factory, {{0, 0, 0}, {100, 0, 0}});
  QORVUXJournalList journal;
  QORBody* const cut =
      QORTopBooleanOperator(factory, QORTopData(nullptr, &journal)).Compatible(wire, Point({30, 0, 0}));
  ASSERT_EQ(QORUnFoldedAeroJournalTools::FormatJournalByHomogenization(wire, cut, &journal), 0);
  QORCell* const edge = wire->GetDomain(1)->GetCell(1);
  int edges = 0;
  for (QORVUXJournalItem* item : journal.GetItems())
    for (QORGeometry* first : *item->GetFirstObjs()) {
      EXPECT_TRUE(wire->Contains(dynamic_cast<QORCell*>(first)));
      edges += first == edge;
    }
  EXPECT_EQ(edges, 2);
}
