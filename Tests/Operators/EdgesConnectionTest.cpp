// Chains of edges that run along each other.
#include "Operators/EdgesConnection.h"

#include <gtest/gtest.h>

#include <memory>

#include "Support/Measures.h"
#include "Support/Shapes.h"

namespace {

// Builds the operator in one of two setups, with the option values cast from plain integers. With
// iWire false the tests read matching places through GetResult(raw), with iWire true they take a
// body from GetResult(). The caller owns the operator and keeps it in a unique_ptr.
QORTopEdgesConnection* Connection(QORGeoFactory* iFactory, bool iWire) {
  return QORCreateTopEdgesConnection(iFactory, QORTopData(), QORTopEvalEquation::QORTopEvalEquationType(iWire ? 0 : 2),
                                     QORTopEvalQuality::QORTopEvalQualityType(iWire ? 0 : 2),
                                     QORTopEdgesConnectionBuilder::QORTopEdgesConnectionBuilderType(iWire ? 0 : 1));
}

}  // namespace

TEST(EdgesConnection, OnlyStretchesThatFaceEachOtherMatch) {
  QORGeoFactory factory;
  QORBody* line = Shapes::Polyline(&factory, {{0, 0, 0}, {20, 0, 0}});
  struct Case {
    std::vector<QORMathPoint> other;
    double from, to;  // on the line; equal: nothing faces
  };
  for (const Case& test : {
           Case{{{5, 3, 0}, {30, 3, 0}}, 5, 20},             // overlap
           Case{{{30, 3, 0}, {5, 3, 0}}, 5, 20},             // run the other way
           Case{{{4, 0, 0}, {9, 0, 0}, {16, 0, 0}}, 4, 16},  // on each other
           Case{{{21, 3, 0}, {40, 3, 0}}, 0, 0},             // one behind the other
           Case{{{10, 3, 0}, {10, 30, 0}}, 0, 0},            // square to it
       }) {
    std::unique_ptr<QORTopEdgesConnection> connection(Connection(&factory, false));
    EXPECT_EQ(connection->AddEdges(line->GetEdges(), 1), 0);
    EXPECT_EQ(connection->AddEdges(Shapes::Polyline(&factory, test.other)->GetEdges(), 1), 0);
    connection->Run();
    QORTopEdgesConnectionResult* raw = nullptr;
    ASSERT_EQ(connection->GetResult(raw), 0);
    std::unique_ptr<QORTopEdgesConnectionResult> result(raw);
    QORListPtrQORTopEdgesNUpletResult matches;
    result->GetResultList_N_Uplets(matches);
    // Even when nothing faces the line, a result object has to be there, with an empty list. The
    // continue keeps the indexing below away from that list.
    if (test.from == test.to) {
      EXPECT_EQ(matches.Size(), 0);
      continue;
    }
    ASSERT_GT(matches.Size(), 10);
    // Lists count from 1, so these are the first and the last match. They must come in the order
    // of the line, whichever way the other chain runs: the reversed second case still expects 5
    // first and 20 last.
    for (int i : {1, matches.Size()}) {
      QORListPtrQORCurve curves;
      QORListPtrQORCrvParam params;
      matches[i]->GetNUplet(curves, params);
      ASSERT_EQ(curves.Size(), 2);
      // Curves and parameters stand in the order of the AddEdges calls, so entry 1 belongs to the
      // line. The pointers are compared: it has to be the edge's own curve.
      EXPECT_EQ(curves[1], line->GetEdges()[1]->GetCurve());
      QORMathPoint point;
      curves[1]->EvalPoint(*params[1], point);
      EXPECT_NEAR(point[0], i == 1 ? test.from : test.to, 1e-3);
    }
  }
}

TEST(EdgesConnection, AWireThroughTheWeightedMeans) {
  // Lines at the heights 0, 6 and 12 with the weights 1, 1 and 4: the mean lies at (6 + 48) / 6 = 9.
  QORGeoFactory factory;
  std::unique_ptr<QORTopEdgesConnection> connection(Connection(&factory, true));
  double weights[] = {1, 1, 4};
  for (int i = 0; i < 3; i++)
    connection->AddEdges(Shapes::Polyline(&factory, {{0, 0, 6. * i}, {20, 0, 6. * i}})->GetEdges(), weights[i]);
  connection->Run();
  QORBody* wire = connection->GetResult();
  ASSERT_TRUE(wire);
  EXPECT_NEAR(Measures::Length(wire), 20, 1e-6);
  // The plain mean of the heights would be 6, which is 3 away from this point, so ignored weights
  // show up here.
  EXPECT_NEAR(Measures::Distance(wire, {10, 0, 9}), 0, 1e-6);
}

TEST(EdgesConnection, TheMiddleWireKeepsTheCorners) {
  // Between two polylines round one corner, 2 apart: 10 + 1 on either side of it.
  QORGeoFactory factory;
  QORBody* inner = Shapes::Polyline(&factory, {{0, 0, 0}, {10, 0, 0}, {10, 10, 0}});
  QORBody* outer = Shapes::Polyline(&factory, {{0, -2, 0}, {12, -2, 0}, {12, 10, 0}});
  std::unique_ptr<QORMiddleWireOpe> middle(QORCreateMiddleWireOpe(&factory, QORTopData(), inner));
  middle->AppendEdgeSets(inner->GetEdges(), outer->GetEdges());
  middle->Run();
  QORBody* wire = middle->GetResult();
  ASSERT_TRUE(wire);
  // The middle runs from (0, -1) to (11, -1) and on to (11, 10). That makes two straight edges of
  // 11 each, 22 in all; a rounded or cut corner would be shorter and would miss the point (11, -1,
  // 0).
  EXPECT_EQ(wire->GetEdges().Size(), 2);
  EXPECT_NEAR(Measures::Length(wire), 22, 1e-3);
  EXPECT_NEAR(Measures::Distance(wire, {11, -1, 0}), 0, 1e-3);
}
