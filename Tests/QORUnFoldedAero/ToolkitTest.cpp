/*
 * Checks geometry, topology and journal helpers on small shapes whose answers can be worked out by
 * hand. Every test gets a fresh fixture with its own factory, builds sheets, boxes or polylines
 * there, calls the helpers and compares statuses, points, lengths or journal items. Static helpers
 * take the factory as an argument; those called on the fixture's tools object rely on the factory
 * set in its constructor, and an angle law stored there acts on later calls. A status of 0 can
 * come with a null result and a negative one with a curve, so several tests look at both.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <memory>

#include "Geometry/Curves.h"
#include "Operators/GeneralFuse.h"
#include "Operators/Primitives.h"
#include "QORUnFoldedAeroDataTransfo.h"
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

// GoogleTest builds this anew for each test, so no body or angle law passes from one test to the
// next. The factory pointer leads into run, which is declared first and therefore outlives tools
// on destruction.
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
  // On a line the four values are signed distances from the middle point: 0 - 1 = -1, 0, 3 - 1 =
  // 2, and 2 - 1 = 1 for the extra point.
  ASSERT_EQ(tools.EvalInterpolation({0, 0, 0}, {1, 0, 0}, {3, 0, 0}, &one, center, a, b, c, d), 0);
  EXPECT_EQ(std::vector({a, b, c, d}), std::vector({-1., 0., 2., 1.}));
  // On a circle the values are angles from the middle point, a quarter turn to either side. Their
  // sign depends on which way round the circle is taken, so only the size of a and the balance of
  // a and c are checked. Without an extra point d is not looked at.
  tools.EvalInterpolation({1, 0, 0}, {0, 1, 0}, {-1, 0, 0}, nullptr, center, a, b, c, d);
  EXPECT_LT(center.DistanceTo({0, 0, 0}), 1e-12);
  EXPECT_NEAR(std::abs(a), QORPIBY2, 1e-12);
  EXPECT_NEAR(a + c, 0, 1e-12);
  // From a quarter circle to one twice as large.
  const QORMathPoint from[3] = {{1, 0, 0}, {std::sqrt(0.5), std::sqrt(0.5), 0}, {0, 1, 0}};
  const QORMathPoint to[3] = {{2, 0, 5}, {std::sqrt(2), std::sqrt(2), 5}, {0, 2, 5}};
  QORMathPoint image;
  // The point at 0.3 rad lies between the first two samples. Its image has to keep that angle on
  // the arc of radius 2, at z = 5, rather than fall on a chord.
  tools.InterpolationFunction(from, {std::cos(0.3), std::sin(0.3), 0}, to, image);
  EXPECT_LT(image.DistanceTo({2 * std::cos(0.3), 2 * std::sin(0.3), 5}), 1e-9);
}

// The parabola through three points of a quarter circle leaves it by 5.4 degrees at its end.
TEST_F(Toolkit, CurvesThroughPointsKnowTheirDirection) {
  const double half = std::sqrt(0.5);
  QORMathDirection along;
  ASSERT_EQ(tools.EvalDirectionFromPoints({0, 0, 0}, {1, 0, 0}, {3, 0, 0}, along), 0);
  EXPECT_NEAR(along * QORMathI, 1, 1e-12);
  // The direction is the one at the first point. With parameters 0, 1 and 2 the derivative there
  // is (-3 P0 + 4 P1 - P2) / 2 = (2 half - 1.5, 2 half - 0.5), about (-0.086, 0.914), where the
  // circle itself would go straight along y.
  ASSERT_EQ(tools.EvalDirectionFromPoints({1, 0, 0}, {half, half, 0}, {0, 1, 0}, along), 0);
  EXPECT_NEAR(std::atan2(-along[0], along[1]), std::atan((1.5 - 2 * half) / (2 * half - 0.5)), 1e-9);
}

TEST_F(Toolkit, PointsBetweenTwoOthersHaveAnImage) {
  QORMathSetOfPointsND from(3), to(3);
  for (const double x : {0, 2}) from.AddPoint(QORMathPoint(x, 0, 0)), to.AddPoint(QORMathPoint(0, 2 * x, 5));
  for (const double x : {0., 0.5, 2.}) {
    // The bounds are both input and output, so they have to be set again for every point.
    int low = 0, high = 1;
    QORMathPoint image;
    EXPECT_EQ(tools.FindEquivalentPointByInterpolation(from, to, low, high, {x, 0, 0}, image), 0);
    EXPECT_LT(image.DistanceTo({0, 2 * x, 5}), 1e-9);
    // A point that coincides with a given one closes the bounds onto it; only x = 0.5, which lies
    // between two, leaves them 1 apart.
    EXPECT_EQ(high - low, x == 0.5);
  }
}

TEST_F(Toolkit, BracketsFindTheirInterval) {
  QORMathSetOfPointsND rising(1), falling(1);
  for (const double value : {0., 1., 2., 3.}) rising.AddPoint(&value);
  for (const double value : {3., 2., 1., 0.}) falling.AddPoint(&value);
  int at = -1;
  // 1e-5 and 2.9995 are within the tolerance of 1e-3 of an end and go to the first and last
  // interval. The value 1 lies on a point shared by two intervals and goes to the lower one.
  for (const auto& [value, expected] :
       {std::pair(1e-5, 0), std::pair(2.9995, 2), std::pair(1.5, 1), std::pair(1., 0)}) {
    EXPECT_EQ(Tools::Bracket(rising, 0, value, at, 1e-3), 0);
    EXPECT_EQ(at, expected) << value;
  }
  // 3.5 is beyond the last value by far more than the tolerance, so there is no interval to give.
  EXPECT_LT(Tools::Bracket(rising, 0, 3.5, at, 1e-3), 0);
  // Falling values are searched too: 1.5 lies between 2 and 1, the second pair, which has index 1.
  Tools::Bracket(falling, 0, 1.5, at, 1e-3);
  EXPECT_EQ(at, 1);
}

TEST_F(Toolkit, SmallWaysBackAreFound) {
  // Returns the reported positions, or the single entry -1 if the helper raised an error. That
  // entry replaces whatever was found before the error, so a refusal compares as a plain list.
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
  // The set goes back from 4 to 3.95, just 0.05 against steps of 1, and then moves on to 5. Such a
  // small way back is reported and raises no error.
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
  // The law is stored in tools and takes effect in the next call, so it has to be made after the
  // first measurement. One angle without places serves the whole wire.
  tools.CreateAngleLawOnWire(places, angles, line, {0, 0, 1});
  tools.CreatePtAtLengthFromWire(plate, line, Point({50, 0, 0}), nullptr, Tools::SensStretch, 10, image);
  // The length of 10 still counts square to the line. At 60° the way is 10 / cos 60° = 20 long and
  // shifts x by 10 tan 60° = 17.3, from 50 to 32.7, which is still on the plate.
  EXPECT_LT(Measures::Middle(image).DistanceTo({50 - 10 * std::sqrt(3), 10, 0}), 1e-6);
}

TEST_F(Toolkit, SectionsAndPlanes) {
  QORBody* const box = Shapes::OpenBox(factory);  // 10 x 10 x 10 without its top
  QORBody* plane;
  QORBody* const line = Shapes::Polyline(factory, {{-5, 5, 5}, {15, 5, 5}});
  ASSERT_EQ(Tools::CreatePlaneNrmlToCrvPnt(factory, line, Point({5, 5, 5}), plane, {}), 0);
  QORBody *section, *point;
  ASSERT_EQ(Tools::IntersectPlaneShell(factory, plane, box, section, {}, nullptr, 1), 0);
  // The plane x = 5 cuts the bottom and two walls, 10 each. The open top adds nothing.
  EXPECT_NEAR(Measures::Length(section), 30, 1e-6);
  Tools::IntersectPlaneWire(factory, plane, line, point, {});
  EXPECT_LT(Measures::Middle(point).DistanceTo({5, 5, 5}), 1e-6);

  QORMathPlane found;
  EXPECT_TRUE(QORUnFoldedAeroTopoTools::IsPlane(plane, found));
  EXPECT_FALSE(QORUnFoldedAeroTopoTools::IsPlane(box, found));  // flat faces, but not in one plane
  QORListPtrQORCell borders;
  QORUnFoldedAeroTopoTools::FindBorderCellsFromBody(box, borders);
  // Only the four edges round the open top belong to a single face.
  EXPECT_EQ(borders.Size(), 4);
  // The length has to start at 0 because CalcWireLength adds to what it finds there.
  double length = 0, curvature;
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
  // Fills first, second and kinds, which the interpolation below takes as input, so the order
  // matters. The corner is the index of the point (10, 0), and 25 is close to the length of the
  // path, 10 + 15.7.
  ASSERT_EQ(tools.RecognizeLineAndFixFirstAndSecondDerivatives(points, breaks, first, second, kinds, 25), 0);
  QORCurve* curve;
  ASSERT_EQ(tools.Interpolation(points, first, second, kinds, curve), 0);
  QORCrvLimits limits;
  curve->GetLimits(limits);
  // The straight piece makes up 10 / 25.7 = 0.39 of the length, so a parameter that roughly
  // follows the length is still on it at 0.35.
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
  // The operator writes to the journal while it splits the wire at x = 30, so the journal has to
  // be in its data before the call.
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
  // The one input edge has become two, from 0 to 30 and from 30 to 100, and is named as the origin
  // of both.
  EXPECT_EQ(edges, 2);
}

TEST_F(Toolkit, PointsAlongSectionsStartWhereACutterCrosses) {
  QORBody* const plate = Shapes::Sheet(factory, {0, 0, 0}, {100, 0, 0}, {0, 80, 0});
  QORBody* const line = Shapes::Polyline(factory, {{0, 0, 0}, {100, 0, 0}});
  QORBody* const cutter = Shapes::Polyline(factory, {{0, 20, 0}, {100, 20, 0}});
  QORBody* const origin = Point({30, 0, 0});
  QORMathVector down(0.1, -1, 0);
  struct Case {
    QORBody* cutter;
    QORMathVector* direction;
    double y;  // of the answer; -1: none
  };
  // The section runs along y at x = 30. From the line at its end there is one way to go, so 5
  // leads to y = 5. From y = 20 both ways are open: with down as a hint the answer is 20 - 5 = 15,
  // without one the call is refused.
  for (const Case& expected : {Case{line, nullptr, 5}, Case{cutter, &down, 15}, Case{cutter, nullptr, -1}}) {
    QORBody* point;
    const long answer = Tools::CreatePointOnWireWithVector(factory, plate, expected.cutter, line, origin,
                                                           expected.direction, 5, point, {});
    ASSERT_EQ(answer >= 0, expected.y > 0);
    if (answer < 0) continue;
    EXPECT_LT(Measures::Middle(point).DistanceTo({30, expected.y, 0}), 1e-6);
  }
  // The second case has overwritten down with the unit direction of the section; the part of 0.1
  // along x is gone.
  EXPECT_LT((down - QORMathVector(0, -1, 0)).Norm(), 1e-9);  // the way that was taken

  // Crosses the section at y = 20 and again at y = 40. Two starting points raise an error instead
  // of returning a negative status.
  QORBody* const twice = Shapes::Polyline(factory, {{0, 20, 0}, {60, 20, 0}, {60, 40, 0}, {0, 40, 0}});
  QORBody* point;
  const std::unique_ptr<QORError> error =
      QORTry([&] { Tools::CreatePointOnWireWithVector(factory, plate, twice, line, origin, &down, 5, point, {}); });
  EXPECT_TRUE(error);
}

TEST_F(Toolkit, LengthsRunFromPointsToCrossings) {
  QORBody* const wire = Shapes::Polyline(factory, {{0, 0, 0}, {100, 0, 0}});
  QORBody* const once = Shapes::Polyline(factory, {{30, -5, 0}, {30, 5, 0}});
  QORBody* const twice = Shapes::Polyline(factory, {{30, -5, 0}, {30, 5, 0}, {40, 5, 0}, {40, -5, 0}});
  QORMathVector way;
  double length = 7;
  // The cutter crosses the wire at x = 30 and at x = 40. The call is refused and leaves the length
  // at the 7 it came with.
  EXPECT_LT(Tools::LengthWirePtAlongWire(factory, wire, Point({80, 0, 0}), twice, way, length, {}), 0);
  EXPECT_EQ(length, 7);
  ASSERT_EQ(Tools::LengthWirePtAlongWire(factory, wire, Point({80, 0, 0}), once, way, length, {}), 0);
  // The length is signed along the wire, from the point to the crossing: 30 - 80 = -50. The
  // vector, in contrast, points from the crossing to the point.
  EXPECT_NEAR(length, -50, 1e-6);
  EXPECT_LT((way - QORMathVector(50, 0, 0)).Norm(), 1e-6);
}

TEST_F(Toolkit, FacesUnderWires) {
  QORBody* const box = Shapes::OpenBox(factory);  // 10 x 10 x 10 without its top
  QORBody* const across = Shapes::Polyline(factory, {{0, 5, 0}, {10, 5, 0}});
  QORBody* const above = Shapes::Polyline(factory, {{0, 5, 3}, {10, 5, 3}});
  for (const double x : {0., 4., 10.}) {  // its ends lie on two faces, the wire on one
    QORFace* face;
    QORSurface* surface;
    QORSurParam place;
    // At x = 0 and x = 10 the point lies on an edge of the box and could belong to the bottom or
    // to a wall. The wire decides, since it runs along the bottom only.
    ASSERT_EQ(Tools::EvalPointLyingOnWireLyingOnShell(Point({x, 5, 0}), across, box, face, surface, place), 0);
    EXPECT_EQ(face, Shapes::FaceAt(box, {5, 5, 0}));
    QORMathPoint point;
    surface->EvalPoint(place, point);
    EXPECT_LT(point.DistanceTo({x, 5, 0}), 1e-6);
    // This wire passes through the inside of the box and touches just the walls with its ends, so
    // no face carries it, not even for an end point.
    EXPECT_LT(Tools::EvalPointLyingOnWireLyingOnShell(Point({x, 5, 3}), above, box, face, surface, place), 0);
  }
}

TEST_F(Toolkit, DirectionsTurnWithTheirWire) {
  QORBody* const plate = Shapes::Sheet(factory, {-20, -20, 0}, {40, 0, 0}, {0, 40, 0});
  QORBody* const circle = Shapes::Circle(factory, 4);  // halfway along it: x = -4
  QORMathVector outwards(-2, 0, 0), along(0, 1, 0);
  // The vector given holds at the middle of the wire, where -x points outwards. It is carried to
  // the point of the circle nearest to (0, 9, 0), which is (0, 4, 0), where outwards is +y. The
  // result has length 1, whatever the length of the input.
  ASSERT_EQ(Tools::ReEvaluateMAPVector(circle, circle, plate, Point({0, 9, 0}), outwards), 0);
  EXPECT_LT((outwards - QORMathVector(0, 1, 0)).Norm(), 1e-6);
  // Of a direction that stands out of the shell only the side counts.
  const std::unique_ptr<QORUnFoldedAeroReportLaw> law(
      QORCreateUnFoldedAeroIsotopologicalReportLaw(factory, nullptr, circle, circle));
  QORMathVector slanting(-1, 0, 1), flat(-1, 0, 0);
  // Starts at 1 so that the check below shows that the call has cleared it.
  unsigned char stable = 1;
  Tools::ReEvaluateMAPVector(circle, circle, law.get(), plate, plate, Point({0, 9, 0}), slanting, flat, stable, {});
  EXPECT_FALSE(stable);
  EXPECT_LT((slanting - QORMathVector(0, 1, 0)).Norm(), 1e-6);
}

TEST_F(Toolkit, ShapesOfTheWrongKindAreRefused) {
  QORBody* const line = Shapes::Polyline(factory, {{0, 0, 0}, {50, 0, 0}});
  QORMathVector across(0, 1, 0);
  unsigned char isInShell = 0;
  // Both bodies are wires and no shell is among the arguments, which has to give a negative status
  // and not an error.
  EXPECT_LT(Tools::EvalVectorialProductOnNewPoint(line, line, Point({20, 0, 0}), across, isInShell, {}), 0);
  QORMathPlane plane;
  QORCurve* curve = nullptr;
  EXPECT_FALSE(QORUnFoldedAeroTopoTools::IsPlane(nullptr, plane));
  EXPECT_FALSE(QORUnFoldedAeroTopoTools::GetLineCurve(nullptr, curve));
}

TEST_F(Toolkit, EndsOnBordersStayOnBorders) {
  using Utilities = QORUnFoldedAeroToolkitUtilities;
  QORBody* const start = Shapes::Sheet(factory, {0, 0, 0}, {10, 0, 0}, {0, 10, 0});
  QORBody* const target = Shapes::Sheet(factory, {100, 0, 0}, {10, 0, 0}, {0, 10, 0});
  QORBody* const support = Shapes::Sheet(factory, {90, -10, 0}, {30, 0, 0}, {0, 30, 0});
  QORBody* const wire = Shapes::Polyline(factory, {{0, 5, 0}, {5, 5, 0}});  // only its start lies on the border
  for (const int orientation : {1, -1})
    for (const auto& [beside, expected] : {std::pair(0.0015, 0.), std::pair(0.01, 0.01)}) {
      QORMathSetOfPointsND image(3);
      for (const double x : {beside, 3., 9.9995}) image.AddPoint(QORMathPoint(100 + x, 5, 0));
      // With orientation -1 the points are handed over in reverse. They are changed in place
      // through the pointer in sets, and turning them back afterwards lets the same indices be
      // checked for both orientations.
      if (orientation < 0) image.AutoInvert();
      QORListPtrQORMathSetOfPointsND sets;
      sets.Append(&image);
      QORRawCollint orientations;
      orientations.Append(orientation);
      ASSERT_EQ(
          Utilities::FollowTopologicalInformations(factory, wire, start, target, support, sets, orientations, 1, {}),
          0);
      if (orientation < 0) image.AutoInvert();
      QORMathPoint first, last;
      image.GetPoint(0, first), image.GetPoint(2, last);
      EXPECT_NEAR(first[0], 100 + expected, 1e-6);
      // This end is only 0.0005 from the border x = 110, but the wire ends inside the start sheet,
      // so its image has to stay where it is.
      EXPECT_NEAR(last[0], 109.9995, 1e-9);

      QORBody* point = Point({100 + beside, 5, 0});
      // Applies the same rule to a single vertex; the result is read back from point.
      Utilities::FollowTopologicalInformationsForVertex(factory, Point({0, 5, 0}), point, start, target, support, {});
      EXPECT_NEAR(Measures::Middle(point)[0], 100 + expected, 1e-6);
    }
}

TEST_F(Toolkit, WiresAreJoinedAtTheirEnds) {
  QORBody* straight;
  QORUnFoldedAeroTopoEval::WireDuplication(factory, Shapes::Polyline(factory, {{0, 0, 0}, {10, 0, 0}}), straight, {});
  QORBody* const ring = factory->CreateBody();
  ring->AddDomain(straight->GetDomain(1));
  QORVertex* ends[2];
  straight->GetDomain(1)->CastToWire()->GetExtremities(ends[0], ends[1]);
  // Runs from x = 10 back to 0 and has end vertices of its own at the places of those in ring.
  QORBody* const given = Shapes::Polyline(factory, {{10, 0, 0}, {5, 5, 0}, {0, 0, 0}});
  QORBody* bent = given;
  ASSERT_EQ(
      QORUnFoldedAeroTopoEval::ExtremitiesWireMerger(factory, bent, Tools::CreatePointBodyFromVertex(factory, ends[0]),
                                                     Tools::CreatePointBodyFromVertex(factory, ends[1]), ring, {}),
      0);
  EXPECT_NE(bent, given);
  QORListPtrQORCell vertices;
  ring->GetCells(0, vertices);
  // Two ends shared by both wires and the bend at (5, 5). Without the merging there would be 2 + 3
  // = 5.
  EXPECT_EQ(vertices.Size(), 3);
}

TEST_F(Toolkit, ShellsGrowWhereAWireReachesTheirBorder) {
  QORBody* const plate = Shapes::Sheet(factory, {0, 0, 0}, {30, 0, 0}, {0, 40, 0});
  QORBody* const wire = Shapes::Polyline(factory, {{0, 20, 0}, {30, 20, 0}});
  QORBody* larger;
  // The wire ends on the borders x = 0 and x = 30 and does not reach the other two, so the sheet
  // grows along x only, to 40 by 40.
  ASSERT_EQ(QORUnFoldedAeroTopoTools::ShellExtrapolationImpl(factory, plate, wire, larger, {}), 0);
  EXPECT_NEAR(Measures::Area(larger), (30 + 2 * 5) * 40, 1e-3);  // a tenth of its diagonal at either end
}

TEST_F(Toolkit, JournalsOfCarriedWires) {
  QORBody* const wire = Shapes::Polyline(factory, {{0, 0, 0}, {100, 0, 0}});
  QORBody* const image = Shapes::Polyline(factory, {{0, 0, 9}, {100, 0, 9}});
  QORBody* const support = Shapes::Rectangle(factory, 5, 5);
  const auto list = [](QORGeometry* iObject) { return QORListPtrQORGeometry(&iObject, 1); };
  QORCell *const edge = wire->GetDomain(1)->GetCell(1), *const made = image->GetDomain(1)->GetCell(1);
  QORVUXJournalList journal;
  QORListPtrQORGeometry origins = list(edge);
  // The edge made is reported as coming from both the wire and the support. Formatting has to drop
  // the support, so that one origin is left, and to add items for the two end vertices.
  origins.Append(support->GetDomain(1)->GetCell(1));
  journal.ReportCreation(origins, made);
  QORUnFoldedAeroJournalTools::FormatProjectJournalCx2(wire, support, image, &journal);
  ASSERT_EQ(journal.GetItems().size(), 3);  // the edge and both ends
  for (QORVUXJournalItem* item : journal.GetItems()) {
    EXPECT_EQ(item->GetType(), QORVUXJournal::Modification);
    EXPECT_EQ(item->GetFirstObjs()->Size(), 1);
  }
  EXPECT_EQ(journal.GetItems()[0]->GetFirstObjs()->Locate(edge), 1);

  // Several results in terms of one input; what comes from elsewhere is told without origins.
  QORBody* const other = Point({1, 2, 3});
  QORBody* const results[2] = {image, other};
  ASSERT_EQ(QORUnFoldedAeroJournalTools::FormatJournal(wire, {results, 2}, &journal), 0);
  // The three items from before and one for the separate point, which has no origin in the wire.
  EXPECT_EQ(journal.GetItems().size(), 4);
  QORListPtrQORGeometry firsts;
  journal.FindFirsts(made, firsts);
  EXPECT_EQ(firsts, list(edge));
}

TEST_F(Toolkit, DocumentsFindArraysByTheirKind) {
  QORBaseUnknown* const binder = QORFillDictionary::Create("QORIVUXDomainBinder", "QORKeltArray");
  ASSERT_TRUE(binder);
  EXPECT_STREQ(binder->IsA(), "QORKeltArrayExt");
  // A count of 0 shows that this was the last reference, so the object is released here.
  EXPECT_EQ(binder->Release(), 0);
}

// Statuses that are no failures: there is simply nothing to make.
TEST_F(Toolkit, WhatHasNoAnswerIsNoFailure) {
  QORBody* const sheet = Shapes::Sheet(factory, {0, 0, 0}, {100, 0, 0}, {0, 80, 0});
  QORBody* const line = Shapes::Polyline(factory, {{0, 40, 0}, {100, 40, 0}});
  QORBody* made = nullptr;
  // Halfway along the section both ways are as good.
  EXPECT_EQ(tools.CreatePtAtLengthFromWire(sheet, line, Point({50, 40, 0}), nullptr, Tools::SensStretch, 10, made), 0);
  // The status was 0, so callers have to test the body as well before they use it.
  EXPECT_FALSE(made);
  EXPECT_EQ(Tools::NoProjectionButDistanceMin(factory, Point({50, 40, 0}), Point({1, 2, 3}), made, {}), 0);
  EXPECT_FALSE(made);
  QORMathVector across(0, 1, 0);
  // The wire is straight and no point is given, so the vector has to come back exactly as it was,
  // hence the comparison with 0.
  EXPECT_EQ(Tools::ReEvaluateMAPVector(line, line, sheet, sheet, across), 0);
  EXPECT_EQ((across - QORMathVector(0, 1, 0)).Norm(), 0);

  double length = 1;
  QORUnFoldedAeroToolkitUtilities::CalcWireLength(line, length);
  // The length started at 1, and the wire's 100 were added to it.
  EXPECT_NEAR(length, 101, 1e-9);
}

// A corner of a box that just reaches a plane; then one wire that ends at the plane's origin beside one that passes it.
TEST_F(Toolkit, SectionsOfPointsAndOfWiresThatEndAtThePlane) {
  QORMathPoint place;
  QORBody* const tip = Shapes::Plate(factory, {0, 0, 0}, {10, 10, 0}, {-10, 10, 0});
  QORBody *const touching = Shapes::Plate(factory, {-20, 0, -20}, {40, 0, 0}, {0, 0, 40}), *section = nullptr;
  // The sheet meets the plane y = 0 only in its corner at the origin. With 0 as the last argument
  // such a point gives no section, though the status is still 0; with 1 it gives a body that holds
  // the point.
  EXPECT_EQ(Tools::IntersectPlaneShell(factory, touching, tip, section, {}, nullptr, 0), 0);
  EXPECT_FALSE(section);
  EXPECT_EQ(Tools::IntersectPlaneShell(factory, touching, tip, section, {}, nullptr, 1), 0);
  ASSERT_TRUE(section);
  ASSERT_GE(Tools::GetMathPoint(section, place), 0);
  EXPECT_LT(place.DistanceTo({0, 0, 0}), 1e-3);
}

TEST_F(Toolkit, InnerVerticesAreNotTold) {
  QORBody* const wire = Shapes::Polyline(factory, {{0, 0, 0}, {50, 0, 0}, {100, 0, 0}});
  QORBody* const image = Shapes::Polyline(factory, {{0, 0, 9}, {50, 0, 9}, {100, 0, 9}});
  QORVUXJournalList journal;
  QORListPtrQORCell from, to;
  // Both lists take the vertices first and then the edges, so equal positions in them belong
  // together in the reports below.
  for (const int dimension : {0, 1}) wire->GetCells(dimension, from), image->GetCells(dimension, to);
  ASSERT_EQ(from.Size(), 5);
  const auto list = [](QORGeometry* iObject) { return QORListPtrQORGeometry(&iObject, 1); };
  for (int i = 1; i <= 5; i++) journal.Report(QORVUXJournal::Modification, list(from[i]), list(to[i]));
  ASSERT_EQ(QORUnFoldedAeroJournalTools::FormatJournal(wire, image, &journal), 0);
  // Five changes were reported; the one for the vertex at x = 50, between the two edges, is
  // dropped.
  EXPECT_EQ(journal.GetItems().size(), 4);  // two edges and both ends
}

// Steps of 1 round a corner, but for one of 0.05 before it: of 16 points one may go, of 8 none.
TEST_F(Toolkit, SpikesLeaveASetThatIsInterpolated) {
  for (const int count : {8, 16}) {
    QORMathSetOfPointsNDTwoTangents points(3);
    for (int i = 0; i < 4; i++) points.AddPoint(QORMathPoint(i, 0, 0));
    for (int i = 4; i < count; i++) points.AddPoint(QORMathPoint(3.05, i - 4, 0));
    QORCurve* curve = nullptr;
    unsigned char isReversed = 0;
    QORRawCollint twists;
    double gap = -1;
    ASSERT_EQ(tools.InterpolateSetOfPoints(points, curve, isReversed, twists, gap), 0);
    // The points are removed from the caller's own set, so indices taken before the call may no
    // longer fit.
    EXPECT_EQ(points.GetNumberOfPoints(), count == 16 ? 15 : 8);
    EXPECT_TRUE(curve);
  }
}

// Of radius 10, a point every 30 degrees: the chords lie 10 (1 - cos 15) below the arc. On a plane target it is a
// circle.
TEST_F(Toolkit, InterpolationTellsHowFarItLeavesThePolyline) {
  QORMathSetOfPointsNDTwoTangents points(3), flat(2);
  for (int i = 0; i <= 6; i++)
    points.AddPoint(QORMathPoint(10 * std::cos(i * QORPI / 6), 10 * std::sin(i * QORPI / 6), 0));
  // These are the directions of the circle at its ends, so the curve can follow the arc closely
  // there as well.
  points.SetFirstTangent({0, 1, 0}), points.SetLastTangent({0, -1, 0});
  QORCurve* curve = nullptr;
  unsigned char isReversed = 1;
  QORRawCollint twists;
  double gap = 0;
  const std::unique_ptr<QORPGMUnFoldedAeroDataTransfo> transfer(QORCreateUnFoldedAeroDataTransfo());
  transfer->SetSur_FP(Shapes::Rectangle(factory, 50, 50));
  ASSERT_EQ(tools.InterpolateSetOfPoints(points, curve, isReversed, twists, gap, transfer.get()), 0);
  // This is 0.341, the height of the arc over a chord of 30 degrees.
  EXPECT_NEAR(gap, 10 * (1 - std::cos(QORPI / 12)), 2e-3);
  EXPECT_EQ(twists.Size(), 0);
  // Points with two coordinates are refused.
  EXPECT_LT(tools.InterpolateSetOfPoints(flat, curve, isReversed, twists, gap), 0);
}

TEST_F(Toolkit, EdgesAndCurvesThroughStraightPieces) {
  // 10 along x, then 10 along y: straight on both sides of the corner.
  QORMathSetOfPointsNDTwoTangents points(3);
  for (int i = 0; i <= 5; i++) points.AddPoint(QORMathPoint(2 * i, 0, 0));
  for (int i = 1; i <= 5; i++) points.AddPoint(QORMathPoint(10, 2 * i, 0));
  QORMathSetOfPointsND breaks(1), first(3), second(3), kinds(1);
  const double corner = 5;
  breaks.AddPoint(&corner);
  QORCurve* curve = nullptr;
  EXPECT_LT(tools.NewInterpolateSetOfPoints(points, breaks, curve), 0);  // only the curve tells
  ASSERT_TRUE(curve);
  QORMathPoint point;
  QORCrvLimits limits;
  QORCrvParam param;
  curve->GetLimits(limits);
  param.SetParam(0.2, limits);
  // The first leg is half of the length, so 0.2 lies well before the corner and y has to be 0.
  curve->EvalPoint(param, point);
  EXPECT_NEAR(point[1], 0, 1e-9);

  QORMathSetOfPointsND again(1);
  again.AddPoint(&corner);
  ASSERT_EQ(tools.RecognizeLineAndFixFirstAndSecondDerivatives(points, again, first, second, kinds, 20), 0);
  QOREdge* edge = nullptr;
  // The type of the last argument selects the overload that makes an edge with vertices instead of
  // a bare curve.
  ASSERT_EQ(tools.Interpolation(points, first, second, kinds, edge), 0);
  ASSERT_TRUE(edge);
  edge->GetStartVertex()->GetMathPoint(point);
  EXPECT_LT(point.DistanceTo({0, 0, 0}), 1e-9);
  // The polyline is 10 + 10 long; the tolerance of 1 leaves room for how the curve passes the
  // corner.
  EXPECT_NEAR(edge->GetLength(), 20, 1);
}
