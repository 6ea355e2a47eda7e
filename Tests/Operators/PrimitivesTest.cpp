// Bodies made from points, curves and surfaces.
#include "Operators/Primitives.h"

#include <gtest/gtest.h>

#include <cmath>
#include <memory>

#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"

namespace {

QORBody* Point(QORGeoFactory& iFactory, const QORMathPoint& iPoint) {
  return QORCreateVertex(&iFactory, QORTopData(), iPoint);
}

}  // namespace

TEST(Primitives, AVertexOutlivesThePointThatItStandsOn) {
  QORGeoFactory factory;
  QORPoint* point = factory.CreatePoint(1, 2, 3);
  std::unique_ptr<QORVertexOperator> maker(QORCreateTopVertex(&factory, QORTopData(), point));
  maker->Run();
  factory.Remove(point);
  QORMathPoint place;
  ASSERT_EQ(maker->GetVertex()->GetMathPoint(place), 0);
  EXPECT_EQ(place[2], 3);
}

// What was done with one went on for ever.
TEST(Primitives, NoVertexStandsNowhere) {
  QORGeoFactory factory;
  for (const double wrong : {std::nan(""), HUGE_VAL}) EXPECT_TRUE(QORTry([&] { Point(factory, {1, wrong, 3}); }));
}

TEST(Primitives, AWireTakesItsCurvesInOrder) {
  QORGeoFactory factory;
  QORMathPoint corners[] = {{0, 0, 0}, {10, 0, 0}, {10, 10, 0}};
  // The second line runs against the wire.
  QORCurve* curves[] = {factory.CreateLine(corners[0], corners[1]), factory.CreateLine(corners[2], corners[1]),
                        factory.CreateLine(corners[2], corners[0])};
  short directions[] = {1, -1, 1};
  for (bool told : {true, false}) {
    std::unique_ptr<QORTopWire> maker(told ? QORCreateTopWire(&factory, QORTopData(), 3, curves, 0, directions)
                                           : QORCreateTopOldWire(&factory, QORTopData(), 3, curves, 0));
    maker->Run();
    QORWire* wire = maker->GetWire();
    EXPECT_TRUE(wire->IsClosed());
    EXPECT_NEAR(Measures::Length(wire), 20 + 10 * M_SQRT2, 1e-9);
    short orientation = 0;
    EXPECT_EQ(wire->GetEdge(2, &orientation)->GetCurve()->GetReferenceCurve(), curves[1]);
    EXPECT_EQ(orientation, -1);
  }
  // Without the diagonal's neighbour there is a gap.
  QORCurve* apart[] = {curves[0], factory.CreateLine(QORMathPoint(10, 1, 0), corners[2])};
  std::unique_ptr<QORTopWire> maker(QORCreateTopWire(&factory, QORTopData(), 2, apart, 0, 0));
  EXPECT_THROW(maker->Run(), QORError*);
}

TEST(Primitives, FacesOnSurfaces) {
  QORGeoFactory factory;
  QORPlane* plane = factory.CreatePlane(QORMathPoint(), QORMathVector(1, 0, 0), QORMathVector(0, 1, 0));
  QORSurLimits limits(plane->CreateParam(-2, 1), plane->CreateParam(3, 4));
  EXPECT_NEAR(Measures::Area(QORCreateSkin(&factory, QORTopData(), plane, limits)), 5 * 3, 1e-9);
  // A whole cylinder, radius 5: its parameters are lengths too.
  QORCylinder* cylinder = factory.CreateCylinder(QORMathAxis(), 5, 0, 7, 0, 2 * M_PI);
  QORBody* tube = QORCreateSkin(&factory, QORTopData(), cylinder, QORSurLimits());
  EXPECT_NEAR(Measures::Area(tube), 2 * M_PI * 5 * 7, 1e-6);
  EXPECT_NEAR(Measures::Area(QORCreateCircularBody(&factory, {1, 1, 0}, plane, 2, QORTopData())), 4 * M_PI, 1e-9);

  // Inside a contour of curves on the surface: a right triangle.
  QORPCurve* borders[] = {factory.CreatePLine(plane, plane->CreateParam(0, 0), plane->CreateParam(4, 0)),
                          factory.CreatePLine(plane, plane->CreateParam(4, 0), plane->CreateParam(0, 3)),
                          factory.CreatePLine(plane, plane->CreateParam(0, 3), plane->CreateParam(0, 0))};
  for (const bool isOlder : {false, true}) {  // that form is told at once where the face is to go
    QORBody* const target = factory.CreateBody();
    const std::unique_ptr<QORSkinOperator> triangle(
        isOlder ? new QORSkinOperator(&factory, target, 0, nullptr, 3, borders, 0, 0)
                : new QORSkinOperator(&factory, QORTopData(), 3, borders, 0, 0));
    if (!isOlder) triangle->SetFreezeMode(0), triangle->SetResultInTargetBody(target);
    triangle->Run();
    EXPECT_EQ(triangle->GetResult(), target);
    EXPECT_EQ(target->GetNbDomains(), 1);
    EXPECT_NEAR(Measures::Area(target), 6, 1e-9);
  }
}

TEST(Primitives, ACuboidInAnyPosition) {
  QORGeoFactory factory;
  // Right- and left-handed corners give the same solid, matter inside.
  QORMathPoint o(1, 1, 1), a(1, 4, 1), b(1, 1, 3), c(6, 1, 1);
  for (bool swap : {false, true}) {
    QORSolidCuboid cuboid(&factory, QORTopData(), o, swap ? b : a, swap ? a : b, c);
    cuboid.Run();
    EXPECT_NEAR(Measures::Volume(cuboid.GetResult()), 3 * 2 * 5, 1e-9);
  }
  QORSolidCuboid flat(&factory, QORTopData(), o, a, b, {1, 2, 2});
  EXPECT_THROW(flat.Run(), QORError*);
  QORSolidCuboid moved(&factory, QORTopData(), {0, 0, 0.5}, a, b, c);  // one corner alone: it would be skewed
  EXPECT_THROW(moved.Run(), QORError*);
}

TEST(Primitives, LinesFromPoints) {
  QORGeoFactory factory;
  QORBody *from = Point(factory, {1, 0, 0}), *to = Point(factory, {1, 3, 4});
  QORBody* box = Shapes::Box(&factory, 10, 10, 10);
  QORVUXJournalList journal;
  QORTopData data(nullptr, &journal);
  std::unique_ptr<QORTopOperator> line(QORCreateTopLineOperatorFromPoints(&factory, data, from, to));
  line->Run();
  EXPECT_NEAR(Measures::Length(line->GetResult()), 5, 1e-9);
  EXPECT_TRUE(JournalIsComplete({from, to}, line->GetResult(), &journal));

  // The oriented normal points into the box.
  QORBody* above = Point(factory, {5, 5, 12});
  line.reset(QORCreateTopLineOperatorNormalToShell(&factory, QORTopData(), above, box, 4));
  line->Run();
  EXPECT_NEAR(Measures::Distance(line->GetResult(), {5, 5, 8}), 0, 1e-9);
  line.reset(QORCreateTopLineOperatorNormalToShell(&factory, QORTopData(), Point(factory, {12, 12, 12}), box, 4));
  line->Run();
  EXPECT_FALSE(line->GetResult());
}

TEST(Primitives, ASplineLeavesAsItIsTold) {
  QORGeoFactory factory;
  QORBody* points[] = {Point(factory, {1, 1, 0}), Point(factory, {5, 4, 0}), Point(factory, {9, 1, 0})};
  QORMathVector tangents[] = {{0, 1, 0}, {0, 0, 0}, {0, -1, 0}};
  int kinds[] = {1, 0, 2};
  QORBody* plate = Shapes::Rectangle(&factory, 10, 10);
  for (QORBody* support : {static_cast<QORBody*>(nullptr), plate}) {
    std::unique_ptr<QORTopSplineOperator> spline(
        QORCreateTopSplineOperator(&factory, QORTopData(), 3, points, tangents, 0, kinds));
    if (support) spline->SetSupport(support);
    spline->Run();
    ASSERT_TRUE(spline->GetResult());
    QORVertex *start, *end;
    QORMathVector first, last;
    spline->GetResult()->GetDomain(1)->CastToWire()->GetExtremities(start, end, &first, &last);
    EXPECT_NEAR(first[1], 1, 1e-6);
    EXPECT_NEAR(last[1], -1, 1e-6);
    EXPECT_NEAR(Measures::Distance(spline->GetResult(), {5, 4, 0}), 0, 1e-6);
  }
}

TEST(Primitives, AFaceOnASplineWithoutWeights) {
  QORGeoFactory factory;
  QORBody* tube = Shapes::Cylinder(&factory, 10, 20);
  QORFace* wall = Shapes::FaceAt(tube, {0, 10, 10});
  QORBody* alone = factory.CreateBody();
  QORDomain* shell = alone->CreateDomain(2);
  shell->AddCell(wall);
  alone->AddDomain(shell);
  alone->Complete();
  QORVUXJournalList journal;
  std::unique_ptr<QORTopSurToNurbsSurOperator> convert(
      QORCreateTopSurToNurbsSurOperator(&factory, QORTopData(nullptr, &journal), alone, wall));
  EXPECT_EQ(convert->SetTolerance(1e-3), 0);
  convert->Run();
  ASSERT_TRUE(convert->GetResult());
  EXPECT_NEAR(Measures::Area(convert->GetResult()), Measures::Area(wall), .1);
  auto* spline = dynamic_cast<QORNupbsSurface*>(Shapes::FaceAt(convert->GetResult(), {0, 10, 10})->GetSurface());
  ASSERT_TRUE(spline);
  EXPECT_FALSE(spline->IsRational());
  EXPECT_TRUE(JournalIsComplete({alone}, convert->GetResult(), &journal));
}

TEST(Primitives, APlaneSquareToAWire) {
  QORGeoFactory factory;
  QORBody* line = Shapes::Polyline(&factory, {{0, 0, 0}, {0, 0, 10}});
  QORBody* plane = QORIBasicBodyFactory(&factory).CreatePlane(QORTopData(), 5, 1, Point(factory, {0, 0, 4}), line);
  ASSERT_TRUE(plane);
  EXPECT_NEAR(Measures::Distance(plane, {500, -300, 4}), 0, 1e-9);
}

TEST(Primitives, ALineInADirectionAndAnEdgeOnItsCurve) {
  QORGeoFactory factory;
  QORBody* from = Point(factory, {1, 2, 3});
  std::unique_ptr<QORTopOperator> line(
      QORCreateTopLineFromDirection(&factory, QORTopData(), from, QORMathDirection(0, 1, 0), 5));
  line->Run();
  QORBody* wire = line->GetResult();
  ASSERT_TRUE(wire);
  EXPECT_NEAR(Measures::Distance(wire, {1, 7, 3}), 0, 1e-9);
  EXPECT_NEAR(Measures::Length(wire), 5, 1e-9);

  QORBody* circle = Shapes::Circle(&factory, 4);
  QOREdgeOperator edge(&factory, QORTopData(), Shapes::EdgeAt(circle, {4, 0, 0})->GetCurve());
  edge.Run();
  ASSERT_TRUE(edge.GetResult());
  EXPECT_NEAR(Measures::Distance(edge.GetResult(), {0, 0, 0}), 4, 1e-9);
}
