/*
 * Checks an operator that redraws the edges of a flat body through given points. Each test builds
 * a sheet, lists for its edges the points from start vertex to end vertex, runs the operator and
 * compares the area of the result with one worked out by hand. The list and the plane it points to
 * must be ready before the operator is created, and the plane has to outlive the run.
 */
#include "Operators/Redraw.h"

#include <gtest/gtest.h>

#include <cmath>
#include <memory>

#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"

namespace {

TEST(Redraw, NarrowFaceWithFewPointsStaysWhole) {
  // A smooth curve through the three points of the upper edge would swing far below the lower one.
  QORGeoFactory factory;
  QORBody* const strip = Shapes::Plate(&factory, {}, {10, 0, 0}, {0, 0.3, 0});
  const QORMathPlane plane({}, QORMathI, QORMathJ);
  QORNewPlaces places;
  places.plane = &plane;
  QORListPtrQORCell edges;
  strip->GetCells(1, edges);
  for (QORCell* cell : edges) {
    QOREdge* const edge = cell->CastToEdge();
    QORMathPoint from, to;
    edge->GetStartVertex()->GetMathPoint(from), edge->GetEndVertex()->GetMathPoint(to);
    // Only the upper edge has both ends above y = 0; the two short sides have one end on the lower
    // edge.
    const bool isUpper = from[1] > 0 && to[1] > 0;
    // The points follow the direction of the edge, from its start to its end. The single inner
    // point fits either direction.
    places.edges.push_back(isUpper ? QORNewPlaces::Edge{edge, {from, QORMathPoint(9.5, 0.05, 0), to}}
                                   : QORNewPlaces::Edge{edge, {from, to}});
  }
  const std::unique_ptr<QORTopOperator> redraw(QORCreateTopRedrawnBody(&factory, {}, strip, places, 1e-4));
  redraw->Run();
  ASSERT_TRUE(redraw->GetResult());
  EXPECT_TRUE(Measures::IsValid(redraw->GetResult()));
  // The strip has 10 * 0.3 = 3. The inner point lies 0.25 below the upper edge and cuts off a
  // triangle of 10 * 0.25 / 2 = 1.25, which leaves 1.75 if the edge runs straight between its
  // points.
  EXPECT_NEAR(Measures::Area(redraw->GetResult()), 3 - 0.25 * 10 / 2, 1e-6);
}

TEST(Redraw, BorderMayTouchItself) {
  // A triangular opening of 5.95 hangs at the corner where the lower side steps down.
  QORGeoFactory factory;
  // The border passes (5, 0) twice: once on the way into the triangle and once on the way out of
  // it.
  QORBody* const sheet = Shapes::FlatFace(
      &factory,
      {{0, 10, 0}, {0, 0, 0}, {5, 0, 0}, {6, 3, 0}, {9, 0.1, 0}, {5, 0, 0}, {6, -5, 0}, {20, -5, 0}, {20, 10, 0}});
  const QORMathPlane plane({}, QORMathI, QORMathJ);
  QORNewPlaces places;
  places.plane = &plane;
  QORListPtrQORCell edges;
  sheet->GetCells(1, edges);
  for (QORCell* cell : edges) {
    QORMathPoint from, to;
    cell->CastToEdge()->GetStartVertex()->GetMathPoint(from), cell->CastToEdge()->GetEndVertex()->GetMathPoint(to);
    // With nothing but its own ends, each edge is redrawn where it already is, so the area must
    // stay the same.
    places.edges.push_back({cell->CastToEdge(), {from, to}});
  }
  const std::unique_ptr<QORTopOperator> redraw(QORCreateTopRedrawnBody(&factory, {}, sheet, places, 1e-4));
  redraw->Run();
  ASSERT_TRUE(redraw->GetResult());
  EXPECT_TRUE(Measures::IsValid(redraw->GetResult()));
  // Above y = 0 lie 20 * 10 = 200. Below, the sheet is 15 wide at the top and 14 at the bottom,
  // 14.5 on average over a height of 5. Less the triangle, this makes 266.55.
  EXPECT_NEAR(Measures::Area(redraw->GetResult()), 200 + 5 * 14.5 - 5.95, 1e-6);
}

// Drawings of others have edges that no curve can follow. Their ends are one vertex then.
TEST(Redraw, EdgesThatAreNextToNothingGo) {
  OneRun run;
  // The second and third corners are 2e-7 apart, far less than the tolerance of 1e-4 given to the
  // operator.
  QORBody* const sheet =
      Shapes::FlatFace(&run.factory, {{0, 0, 0}, {10, 0, 0}, {10, 2e-7, 0}, {10, 10, 0}, {0, 10, 0}});
  const QORMathPlane plane({}, QORMathI, QORMathJ);
  QORNewPlaces places;
  places.plane = &plane;
  for (QOREdge* edge : sheet->GetEdges()) {
    QORMathPoint from, to;
    edge->GetStartVertex()->GetMathPoint(from), edge->GetEndVertex()->GetMathPoint(to);
    places.edges.push_back({edge, {from, to}});
  }
  // Makes sure that the tiny edge is there before the run; otherwise the four edges at the end
  // would prove nothing.
  ASSERT_EQ(places.edges.size(), 5);
  const std::unique_ptr<QORTopOperator> redraw(QORCreateTopRedrawnBody(&run.factory, run.data, sheet, places, 1e-4));
  redraw->Run();
  ASSERT_TRUE(redraw->GetResult());
  EXPECT_TRUE(Measures::IsValid(redraw->GetResult()));
  EXPECT_EQ(redraw->GetResult()->GetEdges().Size(), 4);
  // Moving a corner by 2e-7 along a side of 10 changes the area by about 1e-6, well within this
  // tolerance.
  EXPECT_NEAR(Measures::Area(redraw->GetResult()), 100, 1e-4);
  EXPECT_TRUE(JournalIsComplete({sheet}, redraw->GetResult(), &run.journal));
}

// An arc through its points, or the sides of the polygon between them: half of a regular one with 12 sides.
TEST(Redraw, ChainsLeadStraightFromPointToPoint) {
  QORGeoFactory factory;
  QORBody* const half = Shapes::FlatFace(&factory, {{1, 0, 0}, {0, 1, 0}, {-1, 0, 0}});
  const QORMathPlane plane({}, QORMathI, QORMathJ);
  for (const bool areChains : {false, true}) {
    QORNewPlaces places;
    places.plane = &plane, places.areChains = areChains;
    for (QOREdge* edge : half->GetEdges()) {
      QORMathPoint from, to;
      edge->GetStartVertex()->GetMathPoint(from), edge->GetEndVertex()->GetMathPoint(to);
      places.edges.push_back({edge, {from, to}});
      // The diameter has both ends at y = 0 and stays a straight edge with two points.
      if (from[1] == to[1]) continue;
      // Each of the other two edges spans a quarter turn. If it runs clockwise, way is negative
      // and the points still come in order.
      const double start = std::atan2(from[1], from[0]), way = std::atan2(to[1], to[0]) - start;
      std::vector<QORMathPoint>& points = places.edges.back().points;
      // Inserting before the last point keeps the end vertex last. The edge from 0 to 90 degrees
      // gets points at 30 and 60.
      for (int i = 1; i < 3; i++)
        points.insert(points.end() - 1, QORMathPoint(std::cos(start + way * i / 3), std::sin(start + way * i / 3), 0));
      const QORMathPoint middle(std::cos(start + way / 2), std::sin(start + way / 2), 0);
      // Goes between the two inner points, at 45 degrees in the same example. In a chain it would
      // be one more corner and change the polygon.
      if (!areChains) points.insert(points.begin() + 2, middle);
    }
    const std::unique_ptr<QORTopOperator> redraw(QORCreateTopRedrawnBody(&factory, {}, half, places, 1e-6));
    redraw->Run();
    // Six triangles with two sides of 1 and 30 degrees between them have sin(30) / 2 = 0.25 each,
    // 1.5 together. The half disc has about 1.571, so the tolerance tells the two apart.
    EXPECT_NEAR(Measures::Area(redraw->GetResult()), areChains ? 3 * std::sin(QORPI / 6) : QORPI / 2, 1e-6);
  }
}

}  // namespace
