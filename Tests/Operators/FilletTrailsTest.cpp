#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

#include "Operators/Assemble.h"
#include "Operators/Fillet.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"
#include "Topology/Queries.h"

// Where earlier strips have taken the faces beside an edge, or these bend too tightly, the ball finds its own way.
namespace {

const double pi = std::acos(-1.);
enum { kJoin = 1, kCut = 3 };

QORBody* Combine(int iKind, QORBody* iOne, QORBody* iOther) {
  const std::unique_ptr<QORTopOperator> both(
      QORPGMCreateDynBoolean(iOne->GetFactory(), QORTopData(), iKind, iOne, iOther));
  both->Run();
  return both->GetResult();
}

// Throws where an edge stays sharp.
QORBody* RoundEdges(QORBody* iBody, QORListPtrQOREdge iEdges, double iRadius) {
  QORVUXJournalList journal;
  QORDynFilletRadius radius(iRadius);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(iEdges, radii, 0, {});
  const std::unique_ptr<QORDynAdvancedFillet> fillet(
      QORCreateDynAdvancedFillet(iBody->GetFactory(), QORTopData(0, &journal), iBody));
  fillet->Append(&ribbon);
  fillet->Run();
  EXPECT_TRUE(Measures::IsValid(fillet->GetResult()));
  EXPECT_TRUE(JournalIsComplete({iBody}, fillet->GetResult(), &journal));
  return fillet->GetResult();
}

QORBody* Round(QORBody* iBody, const std::vector<QORMathPoint>& iEdges, double iRadius) {
  QORListPtrQOREdge edges;
  for (const QORMathPoint& point : iEdges) edges.AppendUnique(Shapes::EdgeAt(iBody, point));
  return RoundEdges(iBody, edges, iRadius);
}

bool IsSharp(QORBody* iBody, QOREdge* iEdge) {
  QORListPtrQORFace faces;
  QORTopSharpness sharpness;
  TopologicalBasic::GetBnddFaces(iEdge, iBody, faces);
  if (faces.Size() == 2) TopologicalBasic::GetGlobalSharpness(nullptr, iEdge, faces[1], faces[2], sharpness);
  return sharpness.kind == 1;
}

// Sharp edges with their middles near a point.
long CountSharp(QORBody* iBody, const QORMathPoint& iPoint, double iReach) {
  return std::ranges::count_if(iBody->GetEdges(), [&](QOREdge* edge) {
    return IsSharp(iBody, edge) && Measures::Middle(edge).DistanceTo(iPoint) < iReach;
  });
}

// A counterbore of radius 3, 1.5 deep, opens into a slot with a round corner. A deeper bore of radius 1.5 touches its
// wall, so that the ledge narrows to nothing. The ball of the top has 0.5 of the wall left and rolls on the fillet
// below: the centres are 2 apart, and 0.5 in height. That of the notch runs at 2 from the axis.
TEST(FilletTrails, ALedgeNarrowsToNothingUnderALowWall) {
  QORGeoFactory factory;
  QORBody* body = Shapes::Box(&factory, 30, 30, 10, {-15, -15, -10});
  body = Combine(kCut, body, Shapes::Cylinder(&factory, 3, 5, {0, 0, -1.5}));
  body = Combine(kCut, body, Shapes::Cylinder(&factory, 1.5, 10, {1.5, 0, -5}));
  body = Combine(kCut, body, Shapes::Box(&factory, 6, 20, 10, {-3, 0, -5}));
  body = Combine(kCut, body, Shapes::Cylinder(&factory, 1.5, 10, {-3, 1.5, -5}));
  body = Combine(kCut, body, Shapes::Box(&factory, 3, 20, 10, {-4.5, 1.5, -5}));
  const double slant = std::sqrt(0.5);
  const std::vector<QORMathPoint> edges{{-3 * slant, -3 * slant, 0},
                                        {3 * slant, -3 * slant, 0},
                                        {3, 7, 0},
                                        {-4.5, 7, 0},
                                        {-3 - 1.5 * slant, 1.5 - 1.5 * slant, 0},
                                        {-3, 0, -0.75},
                                        {-3 * slant, -3 * slant, -1.5},
                                        {3 * slant, -3 * slant, -1.5},
                                        {1.5 + 1.5 * slant, -1.5 * slant, -1.5},
                                        {1.5 - 1.5 * slant, -1.5 * slant, -1.5},
                                        {-1.5, 0, -1.5},
                                        {0, 0, -3}};
  QORBody* const result = Round(body, edges, 1);
  EXPECT_EQ(CountSharp(result, {0, 0, 0}, 4.5), 0);
  const double rail = 2 + std::sqrt(4 - 0.25);
  const QORMathPoint point{-rail * slant, -rail * slant, 0};
  EXPECT_LT(Measures::Distance(Shapes::EdgeAt(result, point), point), 1e-5);
}

// A boss with a draft stands on the round end of a bar, as wide as that. The ledge ends in two cusps, and between them
// the edge goes on, hardly sharp. There the strip takes the radius times the tangent of half the draft.
TEST(FilletTrails, TheBallPassesTheTipsBesideABossWithADraft) {
  constexpr double kRadius = 0.5;
  for (const double degrees : {0.5, 2.}) {
    SCOPED_TRACE(degrees);
    QORGeoFactory factory;
    const double draft = degrees * pi / 180, slant = 3 * std::sqrt(0.5);
    QORBody* body =
        Combine(kJoin, Shapes::Box(&factory, 6, 10, 5, {-3, -10, -5}), Shapes::Cylinder(&factory, 3, 5, {0, 0, -5}));
    body = Combine(kJoin, body, Shapes::Cone(&factory, 3, 3 - 4 * std::tan(draft), 4));
    QORBody* const result = Round(
        body, {{3, -5, 0}, {-3, -5, 0}, {slant, -slant, 0}, {-slant, -slant, 0}, {slant, slant, 0}, {-slant, slant, 0}},
        kRadius);
    EXPECT_EQ(CountSharp(result, {0, 0, 0}, 4), 0);
    const QORMathPoint point{slant, slant, -kRadius * std::tan(draft / 2)};
    EXPECT_LT(Measures::Distance(Shapes::EdgeAt(result, point), point), 1e-5);
  }
}

// A wedge of 30 degrees with a nose a little tighter than the ball. That comes as far as both sides let it, and turns.
// With the rim of a cone among the edges, not all is plain enough for OCCT.
TEST(FilletTrails, TheBallTurnsInASlenderNose) {
  QORGeoFactory factory;
  const double half = pi / 12, side = 20 * std::tan(half), nose = 0.96;
  QORBody* const wedge = Shapes::Bar(&factory, {{0, 0, 0}, {20, -side, 0}, {20, side, 0}}, {0, 0, 5});
  QORBody* const body =
      Combine(kJoin, Round(wedge, {{0, 0, 2.5}}, nose), Shapes::Cone(&factory, 2.5, 2, 3, {16, 0, 5}));
  QORBody* const result = Round(
      body, {{10, side / 2, 5}, {10, -side / 2, 5}, {nose / std::sin(half) - nose, 0, 5}, {16, 2, 8}, {16, -2, 8}}, 1);
  const QORMathPoint point{1 / std::sin(half), 0, 5};
  EXPECT_LT(Measures::Distance(Shapes::VertexAt(result, point), point), 1e-5);
}

// A sheet, 1 thick, bent round the z axis. One leg is wider than the bend, the other has two lugs that bend outwards.
// A ball can roam along the rim, but leaves the short edges across the sheet no room then: the rim has to go first.
TEST(FilletTrails, ARimThatRoamsGoesFirstWhereOthersStaySharp) {
  constexpr double kRadius = 0.2;
  QORGeoFactory factory;
  const auto bend = [&](const QORMathPoint& axis, double side) {  // a quarter of a tube
    QORBody* const tube = Combine(kCut, Shapes::Cylinder(&factory, 2, 10, axis),
                                  Shapes::Cylinder(&factory, 1, 12, {axis.GetX(), axis.GetY(), -1}));
    QORBody* const half = Combine(kCut, tube, Shapes::Box(&factory, 6, 3, 12, {axis.GetX() - 3, axis.GetY() - 3, -1}));
    return Combine(kCut, half,
                   Shapes::Box(&factory, 3, 6, 12, {axis.GetX() - (side > 0 ? 3 : 0), axis.GetY() - 3, -1}));
  };
  QORBody* body = Combine(kJoin, bend({0, 0, 0}, 1), Shapes::Box(&factory, 10, 1, 20, {-10, 1, -5}));
  body = Combine(kJoin, body, Shapes::Box(&factory, 1, 10, 10, {1, -10, 0}));
  const QORMathDirection x(1, 0, 0);
  QORBody* const lug = Shapes::Moved(&factory, bend({3, 10, 0}, -1), {0, 0, 0}, x, pi / 2);
  QORBody* const other = Shapes::Moved(&factory, lug, {0, -5, 5}, x, pi);
  body = Combine(kJoin, Combine(kJoin, body, lug), other);
  QORListPtrQOREdge edges;
  for (QOREdge* edge : body->GetEdges())
    if (IsSharp(body, edge)) edges.Append(edge);
  const QORMathPoint rail{std::sqrt(2.), std::sqrt(2.), 10 - kRadius};
  EXPECT_LT(Measures::Distance(Shapes::EdgeAt(RoundEdges(body, edges, kRadius), rail), rail), 1e-5);
}

// A ridge of two planes at right angles, rounded by 3, and a hole through it or through its end. On the round face the
// ball has no place beside the hole: there it rolls on the planes. The last hole is wider than the round face, and its
// strip reaches over the edge at the end.
TEST(FilletTrails, TheBallLeavesARoundRidgeBesideAHole) {
  struct Case {
    double hole, place, radius;
  };
  for (const auto& [hole, place, radius] : std::vector<Case>{{2, 0, 0.3}, {2, 0, 1}, {2, 10, 1}, {2.4, 3, 1.2}}) {
    SCOPED_TRACE(testing::Message() << radius << " round " << hole << " at " << place);
    QORGeoFactory factory;
    QORBody* const ridge = Shapes::Bar(&factory, {{-10, 0, -10}, {10, 0, -10}, {0, 0, 0}}, {0, 20, 0});
    QORBody* const body =
        Combine(kCut, Round(ridge, {{0, 10, 0}}, 3), Shapes::Cylinder(&factory, hole, 20, {0, place, -15}));
    const double top = 3 - 3 * std::sqrt(2.), x = 0.96 * hole, y = 0.28 * hole;
    std::vector<QORMathPoint> rim{{0, place + hole, top}};
    if (place > 0) rim.push_back({0, place - hole, top});
    if (hole > 2)
      for (const double side : {-x, x}) rim.insert(rim.end(), {{side, place - y, -x}, {side, place + y, -x}});
    QORBody* const result = Round(body, rim, radius);
    const QORMathPoint rail{hole, place, -hole - radius * (1 + std::sqrt(2.))};
    EXPECT_LT(Measures::Distance(Shapes::EdgeAt(result, rail), rail), 1e-5);
  }
}

}  // namespace
