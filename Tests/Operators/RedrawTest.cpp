#include "Operators/Redraw.h"

#include <gtest/gtest.h>

#include <memory>

#include "Support/Measures.h"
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
    const bool isUpper = from[1] > 0 && to[1] > 0;
    places.edges.push_back(isUpper ? QORNewPlaces::Edge{edge, {from, QORMathPoint(9.5, 0.05, 0), to}}
                                   : QORNewPlaces::Edge{edge, {from, to}});
  }
  const std::unique_ptr<QORTopOperator> redraw(QORCreateTopRedrawnBody(&factory, {}, strip, places, 1e-4));
  redraw->Run();
  ASSERT_TRUE(redraw->GetResult());
  EXPECT_TRUE(Measures::IsValid(redraw->GetResult()));
  EXPECT_NEAR(Measures::Area(redraw->GetResult()), 3 - 0.25 * 10 / 2, 1e-6);
}

TEST(Redraw, BorderMayTouchItself) {
  // A triangular opening of 5.95 hangs at the corner where the lower side steps down.
  QORGeoFactory factory;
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
    places.edges.push_back({cell->CastToEdge(), {from, to}});
  }
  const std::unique_ptr<QORTopOperator> redraw(QORCreateTopRedrawnBody(&factory, {}, sheet, places, 1e-4));
  redraw->Run();
  ASSERT_TRUE(redraw->GetResult());
  EXPECT_TRUE(Measures::IsValid(redraw->GetResult()));
  EXPECT_NEAR(Measures::Area(redraw->GetResult()), 200 + 5 * 14.5 - 5.95, 1e-6);
}

}  // namespace
