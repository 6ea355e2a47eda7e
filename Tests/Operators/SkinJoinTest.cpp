// Skins that are grown, bridged and joined where they meet.
#include "Operators/SkinJoin.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <memory>

#include "Operators/Split.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"

namespace {

using Point = QORMathPoint;
using Vector = QORMathVector;

// Argument for one Grow call. The edge is looked up by a point on the skin as it was built, before
// anything is joined, so the point must lie on the original border and not on the grown one.
struct Growth {
  int skin;  // from 0
  Point onEdge;
  double length;
};
// Argument for one Bridge call. The two points belong to skins 0 and 1 in that order, and the one
// continuity is handed over for both ends.
struct Bridge {
  Point onEdges[2];  // of skins 0 and 1
  int continuity;
};
// One row of the table: how to build the skins, what to ask of the join, then what the result must
// measure. The rows use either growths or bridges, and the one not used stays empty.
struct Place {
  const char* name;
  // A function and not ready bodies, because the rows are built before any factory exists; each
  // run calls it with its own.
  std::function<std::vector<QORBody*>(QORGeoFactory*)> skins;
  std::vector<Growth> growths;
  std::vector<Bridge> bridges;
  // Of the whole result, so surplus that is not cut off shows up here as well as a gap. A leaning
  // wall gains length along its slope: with the direction (15, 0, 20) it needs 1.25 to come down
  // by 1, hence 21 * 1.25 * 60 in its row.
  double area;
  // A rib may cut the face it stands on: the one that ends inside expects 3 faces, two from the
  // plate and the rib itself, but just 1 seam. With two crossing ribs it is 4 parts of the plate
  // and 4 of the ribs.
  int faces, seams;
  double tolerance = 1e-4;
};

// Each array holds a corner and the two sides that start there. The list is captured by value,
// since the function is called long after the argument is gone.
std::function<std::vector<QORBody*>(QORGeoFactory*)> Plates(std::vector<std::array<Vector, 3>> iPlates) {
  return [iPlates](QORGeoFactory* factory) {
    std::vector<QORBody*> plates;
    for (auto& [corner, u, v] : iPlates) plates.push_back(Shapes::Plate(factory, Point() + corner, u, v));
    return plates;
  };
}

// Each arm runs from radius 1 to radius 20, so a growth by 1 brings it to the z axis and makes it
// 20 * 30. All three then share one seam there.
std::vector<QORBody*> ThreeArms(QORGeoFactory* iFactory) {  // 120° apart, 1 from their common line
  std::vector<QORBody*> arms;
  for (int i = 0; i < 3; i++) {
    const double x = std::cos(i * 2 * M_PI / 3), y = std::sin(i * 2 * M_PI / 3);
    arms.push_back(Shapes::Plate(iFactory, {x, y, 0}, {19 * x, 19 * y, 0}, {0, 0, 30}));
  }
  return arms;
}

// The tube has radius 19 and the wall begins at x = 21, so the gap is 2. The wall, 30 long,
// becomes 32 long, although its growth of 4 would lead it into the tube.
std::vector<QORBody*> WallBesideTube(QORGeoFactory* iFactory) {
  return {Shapes::TurnedSheet(iFactory, {{19, 0, 0}, {19, 0, 50}}, {0, 0, 1}, 2 * M_PI),
          Shapes::Plate(iFactory, {21, 0, 0}, {30, 0, 0}, {0, 0, 50})};
}

// A plate 40 wide up to x = 46, and another one in its plane.
std::function<std::vector<QORBody*>(QORGeoFactory*)> WidePlateAnd(std::array<Vector, 3> iNext) {
  // With a next plate that starts at x = 54 the gap is 8 and its middle x = 50, which gives 50 *
  // 40 + 50 * 20 when both grow far enough.
  return Plates({{{{0, 0, 0}, {46, 0, 0}, {0, 40, 0}}}, iNext});
}

// 90 degrees of a tube 40 high, and 20 degrees farther the same 20 high.
std::vector<QORBody*> SectorsOfATube(QORGeoFactory* iFactory) {
  // The second sector starts at 110 degrees. The gap is an arc of 20 * pi / 9, about 6.98, so
  // growths of 6 from both sides overlap; each should end at 100 degrees, which makes both sectors
  // 100 degrees wide.
  const double x = 20 * std::cos(11 * M_PI / 18), y = 20 * std::sin(11 * M_PI / 18);
  return {Shapes::TurnedSheet(iFactory, {{20, 0, 0}, {20, 0, 40}}, {0, 0, 1}, M_PI_2),
          Shapes::TurnedSheet(iFactory, {{x, y, 10}, {x, y, 30}}, {0, 0, 1}, M_PI_2)};
}

// The sine of 120 degrees, for the points on the second and third arm. It must stand before the
// table, whose initialisation reads it.
const double kHalfRoot = std::sqrt(0.75);
// The areas are written so that the final sizes can be read from them. In the first row the floor
// starts at x = 2 and grows back to the wall at x = 1, so it is 49 long; the wall starts at z = 2
// and comes down to z = 1, so it is 29 high. Both growths are 3 where 1 is enough, so the rest has
// to be dropped.
const Place kPlaces[] = {
    {"corner",
     Plates({{{{2, 0, 1}, {48, 0, 0}, {0, 40, 0}}}, {{{1, 0, 2}, {0, 40, 0}, {0, 0, 28}}}}),
     {{0, {2, 20, 1}, 3}, {1, {1, 20, 2}, 3}},
     {},
     49 * 40 + 29 * 40,
     2,
     1},
    {"corner where both lie beyond each other",
     Plates({{{{0, 0, 1}, {50, 0, 0}, {0, 40, 0}}}, {{{1, 0, 0}, {0, 40, 0}, {0, 0, 30}}}}),
     {{0, {0, 20, 1}, 3}, {1, {1, 20, 0}, 3}},
     {},
     49 * 40 + 29 * 40,
     2,
     1},
    {"trough of plates that all lie beyond each other",
     Plates({{{{0, 0, 1}, {50, 0, 0}, {0, 40, 0}}},
             {{{1, 0, 0}, {0, 40, 0}, {0, 0, 30}}},
             {{{49, 0, 0}, {0, 40, 0}, {0, 0, 30}}},
             {{{0, 1, 0}, {50, 0, 0}, {0, 0, 30}}}}),
     {{0, {0, 20, 1}, 3},
      {0, {50, 20, 1}, 3},
      {0, {25, 0, 1}, 3},
      {1, {1, 20, 0}, 3},
      {1, {1, 0, 15}, 3},
      {2, {49, 20, 0}, 3},
      {2, {49, 0, 15}, 3},
      {3, {25, 1, 0}, 3},
      {3, {0, 1, 15}, 3},
      {3, {50, 1, 15}, 3}},
     {},
     48 * 39 + 2 * 29 * 39 + 48 * 29,
     4,
     5},
    {"collar through a ring whose hole is too small",
     [](QORGeoFactory* factory) -> std::vector<QORBody*> {
       // The ring begins at radius 6, inside the tube of radius 7, and the tube begins at z = 0,
       // below the ring at z = 1. Both must lose what lies beyond the other: the ring keeps radius
       // 7 to 30, the tube a height of 19. The return type is spelled out because a braced list
       // alone gives a lambda none.
       return {Shapes::TurnedSheet(factory, {{6, 0, 1}, {30, 0, 1}}, {0, 0, 1}, 2 * M_PI),
               Shapes::TurnedSheet(factory, {{7, 0, 0}, {7, 0, 20}}, {0, 0, 1}, 2 * M_PI)};
     },
     {{0, {0, 6, 1}, 7}, {0, {0, -6, 1}, 7}, {1, {0, 7, 0}, 7}, {1, {0, -7, 0}, 7}},
     {},
     (30 * 30 - 7 * 7) * M_PI + 14 * M_PI * 19,
     3,
     2},
    {"rib right across",
     Plates({{{{0, 0, 0}, {100, 0, 0}, {0, 40, 0}}}, {{{50, 0, 1}, {0, 40, 0}, {0, 0, 19}}}}),
     {{1, {50, 20, 1}, 2}},
     {},
     100 * 40 + 20 * 40,
     3,
     1},
    {"rib that ends inside",
     Plates({{{{0, 0, 0}, {100, 0, 0}, {0, 60, 0}}}, {{{30, 30, 1}, {40, 0, 0}, {0, 0, 20}}}}),
     {{1, {50, 30, 1}, 2}},
     {},
     100 * 60 + 21 * 40,
     3,
     1},
    {"rib from the border that ends inside",
     Plates({{{{0, 0, 0}, {100, 0, 0}, {0, 60, 0}}}, {{{0, 30, 1}, {40, 0, 0}, {0, 0, 20}}}}),
     {{1, {20, 30, 1}, 2}},
     {},
     100 * 60 + 21 * 40,
     3,
     1},
    {"ribs that cross inside",
     Plates({{{{0, 0, 0}, {100, 0, 0}, {0, 60, 0}}},
             {{{20, 30, 1}, {60, 0, 0}, {0, 0, 20}}},
             {{{50, 10, 1}, {0, 40, 0}, {0, 0, 20}}}}),
     {{1, {35, 30, 1}, 2}, {2, {50, 20, 1}, 2}},
     {},
     100 * 60 + 21 * 60 + 21 * 40,
     8,
     5},
    {"four arms",
     Plates({{{{22, 0, 20}, {20, 0, 0}, {0, 30, 0}}},
             {{{0, 0, 20}, {20, 0, 0}, {0, 30, 0}}},
             {{{21, 0, 0}, {0, 30, 0}, {0, 0, 19}}},
             {{{21, 0, 21}, {0, 30, 0}, {0, 0, 19}}}}),
     {{0, {22, 15, 20}, 3}, {1, {20, 15, 20}, 3}, {2, {21, 15, 19}, 3}, {3, {21, 15, 21}, 3}},
     {},
     42 * 30 + 40 * 30,
     4,
     1},
    {"three arms",
     ThreeArms,
     {{0, {1, 0, 15}, 3}, {1, {-0.5, kHalfRoot, 15}, 3}, {2, {-0.5, -kHalfRoot, 15}, 3}},
     {},
     3 * 20 * 30,
     3,
     1},
    {"open box",
     Plates({{{{2, 2, 1}, {96, 0, 0}, {0, 56, 0}}},
             {{{1, 2, 2}, {0, 56, 0}, {0, 0, 38}}},
             {{{99, 2, 2}, {0, 56, 0}, {0, 0, 38}}},
             {{{2, 1, 2}, {96, 0, 0}, {0, 0, 38}}},
             {{{2, 59, 2}, {96, 0, 0}, {0, 0, 38}}}}),
     {{0, {50, 2, 1}, 2.5},
      {0, {50, 58, 1}, 2.5},
      {0, {2, 30, 1}, 2.5},
      {0, {98, 30, 1}, 2.5},
      {1, {1, 30, 2}, 2.5},
      {1, {1, 2, 20}, 2.5},
      {1, {1, 58, 20}, 2.5},
      {2, {99, 30, 2}, 2.5},
      {2, {99, 2, 20}, 2.5},
      {2, {99, 58, 20}, 2.5},
      {3, {50, 1, 2}, 2.5},
      {3, {2, 1, 20}, 2.5},
      {3, {98, 1, 20}, 2.5},
      {4, {50, 59, 2}, 2.5},
      {4, {2, 59, 20}, 2.5},
      {4, {98, 59, 20}, 2.5}},
     {},
     98 * 58 + 2 * 39 * (98 + 58),
     5,
     8},
    {"step",
     Plates({{{{0, 0, 0}, {40, 0, 0}, {0, 30, 0}}}, {{{60, 0, 15}, {40, 0, 0}, {0, 30, 0}}}}),
     {},
     {{{{40, 15, 0}, {60, 15, 15}}, 0}},
     2 * 40 * 30 + 25 * 30,
     3,
     0},
    // The sections leave and arrive level: longer than the straight way of 25, shorter than two sides of 20 and 15.
    {"smooth step",
     Plates({{{{0, 0, 0}, {40, 0, 0}, {0, 30, 0}}}, {{{60, 0, 15}, {40, 0, 0}, {0, 30, 0}}}}),
     {},
     {{{{40, 15, 0}, {60, 15, 15}}, 1}},
     2 * 40 * 30 + 30 * 30,
     3,
     0,
     4.9 * 30},
    {"wall that leans",
     Plates({{{{0, 0, 1}, {100, 0, 0}, {0, 60, 0}}}, {{{50.75, 0, 2}, {0, 60, 0}, {15, 0, 20}}}}),
     {{1, {50.75, 30, 2}, 3}},
     {},
     100 * 60 + 21 * 1.25 * 60,
     3,
     1},
    // Walls of different width in one surface: each keeps its own up to the middle of the gap.
    {"narrower plate in line",
     WidePlateAnd({{{54, 10, 0}, {46, 0, 0}, {0, 20, 0}}}),
     {{0, {46, 20, 0}, 10}, {1, {54, 20, 0}, 10}},
     {},
     50 * 40 + 50 * 20,
     1,
     0},
    {"narrower plate in line, where the wide one does not come to the middle",
     WidePlateAnd({{{54, 10, 0}, {46, 0, 0}, {0, 20, 0}}}),
     {{0, {46, 20, 0}, 3}, {1, {54, 20, 0}, 6}},
     {},
     49 * 40 + 51 * 20,
     1,
     0},
    {"narrower plate in line that stays",
     WidePlateAnd({{{54, 10, 0}, {46, 0, 0}, {0, 20, 0}}}),
     {{0, {46, 20, 0}, 10}},
     {},
     54 * 40 + 46 * 20,
     1,
     0},
    {"narrower plate that touches the wide one",
     WidePlateAnd({{{46, 10, 0}, {46, 0, 0}, {0, 20, 0}}}),
     {{0, {46, 20, 0}, 3}, {1, {46, 20, 0}, 3}},
     {},
     46 * 40 + 46 * 20,
     1,
     0},
    {"displaced plate in line",
     WidePlateAnd({{{54, 30, 0}, {46, 0, 0}, {0, 40, 0}}}),
     {{0, {46, 20, 0}, 10}, {1, {54, 50, 0}, 10}},
     {},
     50 * 40 + 50 * 40,
     1,
     0},
    {"inclined plate that stays",  // its border, led on, runs from (49, 0) to (53, 40)
     WidePlateAnd({{{50, 10, 0}, {40, -4, 0}, {2, 20, 0}}}),
     {{0, {46, 20, 0}, 10}},
     {},
     51 * 40 + (40 * 20 + 4 * 2),
     1,
     0},
    {"inclined plate whose border, led on, comes to the wide one at (46, 6)",
     WidePlateAnd({{{49, 10, 0}, {40, -30, 0}, {24, 32, 0}}}),
     {{0, {46, 20, 0}, 30}},
     {},
     46 * 40 + 34 * 25.5 / 2 + 50 * 40,
     1,
     0},
    {"sectors of a tube",
     SectorsOfATube,
     {{0, {0, 20, 20}, 6}, {1, {20 * std::cos(11 * M_PI / 18), 20 * std::sin(11 * M_PI / 18), 20}, 6}},
     {},
     20 * 5 * M_PI / 9 * (40 + 20),
     1,
     0},
    {"corner with a narrower plate in line behind",
     Plates({{{{2, 0, 0}, {40, 0, 0}, {0, 40, 0}}},
             {{{0.5, 0, 2}, {0, 40, 0}, {0, 0, 20}}},
             {{{-2, 10, 0}, {-10, 0, 0}, {0, 20, 0}}}}),
     {{0, {2, 20, 0}, 3}, {1, {0.5, 20, 2}, 3}, {2, {-2, 20, 0}, 3}},
     {},
     41.5 * 40 + 22 * 40 + 12.5 * 20,
     3,
     3},
    {"wall on a tube", WallBesideTube, {{1, {21, 0, 25}, 4}}, {}, 2 * M_PI * 19 * 50 + 32 * 50, 3, 1, 1e-3},
};

// Runs every row through the same steps: build the skins, order the growths and bridges, run, then
// compare the measures of the body and the answers of the operator.
TEST(SkinJoin, JoinsAllKindsOfPlaces) {
  for (const Place& place : kPlaces) {
    // Names the row in a failure message; without it a failure could come from any of them.
    SCOPED_TRACE(place.name);
    // A new run for each row, so that the journal checked at the end tells of this row's skins
    // alone.
    OneRun run;
    const std::vector<QORBody*> skins = place.skins(&run.factory);
    QORListPtrQORBody list;
    for (QORBody* skin : skins) list.Append(skin);
    // Wraps a single edge in a list, the form that Grow and Bridge take. It searches the input
    // skin, not the result.
    auto edgeAt = [&](int skin, const Point& point) {
      QORListPtrQOREdge edges;
      edges.Append(Shapes::EdgeAt(skins[skin], point));
      return edges;
    };
    // It is asked for seams and shares after the run, so it has to be alive still when Result
    // returns.
    auto* const join = new QORSkinJoin(&run.factory, run.data, list);
    for (const Growth& growth : place.growths) join->Grow(edgeAt(growth.skin, growth.onEdge), growth.length);
    for (const Bridge& bridge : place.bridges)
      join->Bridge(
          {{edgeAt(0, bridge.onEdges[0]), bridge.continuity}, {edgeAt(1, bridge.onEdges[1]), bridge.continuity}});
    QORBody* const joined = run.Result(join);
    // A null result ends the whole test here, rows that follow included, since the checks below
    // need the body.
    ASSERT_TRUE(joined);
    EXPECT_NEAR(Measures::Area(joined), place.area, place.tolerance);
    // One domain means that all skins hang together; the area alone could be right for pieces that
    // merely touch.
    EXPECT_EQ(joined->GetNbDomains(), 1);
    QORListPtrQORCell faces;
    // Cells of dimension 2 are the faces.
    joined->GetCells(2, faces);
    EXPECT_EQ(faces.Size(), place.faces);
    // Skins that continue each other in one surface expect 0 seams and a single face. Bridges
    // expect 0 too, with the new face counted among the faces.
    EXPECT_EQ(join->GetSeams().Size(), place.seams);
    // Two for each bridge, one on either side of it, and none where skins just grow.
    EXPECT_EQ(join->GetLateral().Size(), 2 * int(place.bridges.size()));
    EXPECT_EQ(join->GetLeft().Size(), 0);
    // The share does not tell how much of the length was used: a growth of 3 that stops after 1
    // still has to give 1. It is asked with the edges of the input skins.
    for (const Growth& growth : place.growths)
      EXPECT_NEAR(join->GetShare(Shapes::EdgeAt(skins[growth.skin], growth.onEdge)), 1, 1e-6);
    EXPECT_TRUE(JournalIsComplete(skins, joined, &run.journal));
  }
}

// Both bodies are bare outlines, so the run has to fail, and with a text that says why.
TEST(SkinJoin, BodiesWithoutFacesAreNamed) {
  OneRun run;
  QORListPtrQORBody skins;
  skins.Append(Shapes::Rectangle(&run.factory, 10, 10));
  skins.Append(Shapes::Circle(&run.factory, 3));
  QORSkinJoin join(&run.factory, run.data, skins);
  // Turns the thrown error into a value. It is null if nothing was thrown, hence the check before
  // the text is read.
  const auto error = QORTry([&] { join.Run(); });
  ASSERT_TRUE(error);
  EXPECT_NE(std::string(error->GetMessageText().CastToCharPtr()).find("no faces"), std::string::npos);
}

// Two borders that meet in a corner: the wall before one is too far for it, though not for the other's length.
TEST(SkinJoin, EachBorderGrowsByItsOwnLength) {
  OneRun run;
  QORBody* const plate = Shapes::Plate(&run.factory, {0, 0, 0}, {40, 0, 0}, {0, 30, 0});
  QORListPtrQORBody skins;
  skins.Append(plate);
  skins.Append(Shapes::Plate(&run.factory, {45, 0, -5}, {0, 30, 0}, {0, 0, 10}));
  skins.Append(Shapes::Plate(&run.factory, {0, 40, -5}, {40, 0, 0}, {0, 0, 10}));
  auto* const join = new QORSkinJoin(&run.factory, run.data, skins);
  const Point sides[] = {{40, 15, 0}, {20, 30, 0}};
  // The wall before x = 40 stands at x = 45, 5 away, and 2 does not reach it. The wall before y =
  // 30 stands at y = 40, 10 away, and 11 does. If the greater length counted for both, the near
  // wall would be reached too.
  const double lengths[] = {2, 11};
  for (int i : {0, 1}) {
    QORListPtrQOREdge edge;
    edge.Append(Shapes::EdgeAt(plate, sides[i]));
    // One call for each side, as a call has one length for all edges in its list.
    join->Grow(edge, lengths[i]);
  }
  QORBody* const joined = run.Result(join);
  ASSERT_TRUE(joined);
  // The plate with the wall it reached, and the other wall by itself.
  EXPECT_EQ(joined->GetNbDomains(), 2);
  EXPECT_EQ(join->GetShare(Shapes::EdgeAt(plate, sides[0])), 0);
  EXPECT_NEAR(join->GetShare(Shapes::EdgeAt(plate, sides[1])), 1, 1e-6);
  // The plate grows from 30 to 40 in y and keeps its 40 in x: a border that reaches nothing adds
  // no strip of 2 either. The walls keep 30 * 10 and 40 * 10.
  EXPECT_NEAR(Measures::Area(joined), 40 * 40 + 30 * 10 + 40 * 10, 1e-3);
}

// Its sides could grow by more than the way that is left between them.
TEST(SkinJoin, SidesOfAnOpenTubeCloseItOnce) {
  // The open half is an arc of 20 * pi, about 62.8. Either side could cross it alone with 70, so a
  // second layer would show as an area above that of one full tube.
  OneRun run;
  QORBody* const half = Shapes::TurnedSheet(&run.factory, {{20, 0, 0}, {20, 0, 50}}, {0, 0, 1}, M_PI);
  QORListPtrQORBody skins;
  skins.Append(half);
  QORListPtrQOREdge sides;
  // Both sides go into one list and so grow in the same call.
  for (double x : {20, -20}) sides.Append(Shapes::EdgeAt(half, {x, 0, 25}));
  auto* const join = new QORSkinJoin(&run.factory, run.data, skins);
  join->Grow(sides, 70);
  QORBody* const tube = run.Result(join);
  ASSERT_TRUE(tube);
  EXPECT_NEAR(Measures::Area(tube), 2 * M_PI * 20 * 50, 1e-3);
  EXPECT_TRUE(JournalIsComplete({half}, tube, &run.journal));
}

// Their last common edge lies at the begin of the surface for one of them, at its end for the other.
TEST(SkinJoin, PartsOfOneSurfaceCloseATube) {
  for (const int count : {2, 3, 4}) {
    SCOPED_TRACE(count);
    OneRun run;
    QORListPtrQORBody skins;
    for (QORBody* sector : Shapes::TubeInSectors(&run.factory, count)) skins.Append(sector);
    // No Grow is called: the sectors already touch, and the join has to find their common edges by
    // itself.
    QORBody* const tube = run.Result(new QORSkinJoin(&run.factory, run.data, skins));
    ASSERT_TRUE(tube);
    EXPECT_EQ(tube->GetNbDomains(), 1);
    // The same 2 for each count, so 3 or 4 sectors have to be merged into fewer faces.
    EXPECT_EQ(tube->GetFaces().Size(), 2);  // no face closes on itself
    EXPECT_TRUE(Measures::IsValid(tube));
    EXPECT_NEAR(Measures::Area(tube), 2 * M_PI * 20 * 10, 1e-6);
  }
}

// An arm nearly as wide as the tube round which it ends. No strip of even width has room between its horns.
TEST(SkinJoin, ABorderBentInwardsReachesWhatItStandsRound) {
  // The cutter of radius 10 takes the end off the plate and leaves an arc round the tube of radius
  // 9, a gap of 1. At y = 9.9 the arc has come back to x = 1.41, so the horns reach almost to the
  // middle of the tube.
  OneRun run;
  QORBody* const plate = Shapes::Plate(&run.factory, {0, -9.9, 10}, {40, 0, 0}, {0, 19.8, 0});
  QORBody* const cutter = Shapes::TurnedSheet(&run.factory, {{10, 0, 0}, {10, 0, 20}}, {0, 0, 1}, 2 * M_PI);
  std::unique_ptr<QORTopOperator> split(QORCreateTopSplitShell(&run.factory, {}, plate, cutter, 1));
  split->Run();
  QORListPtrQORBody skins;
  skins.Append(split->GetResult());
  skins.Append(Shapes::TurnedSheet(&run.factory, {{9, 0, 0}, {9, 0, 20}}, {0, 0, 1}, 2 * M_PI));
  QORListPtrQOREdge end;
  // The list counts from 1, so skins[1] is the cut plate. Both points lie on the arc, as 8 * 8 + 6
  // * 6 = 100, one on each of its two edges.
  for (double y : {-6, 6}) end.Append(Shapes::EdgeAt(skins[1], {8, y, 10}));  // the seam of the cutter is between
  auto* const join = new QORSkinJoin(&run.factory, run.data, skins);
  join->Grow(end, 2);
  QORBody* const joined = run.Result(join);
  ASSERT_TRUE(joined);
  EXPECT_EQ(joined->GetNbDomains(), 1);
  // Half the angle of the arc, where 10 * sin(half) = 9.9; about 1.43, or 82 degrees.
  const double half = std::asin(0.99);
  // The plate less what the cutter took: for x above 0, the part of the disc of radius 10 between
  // y = -9.9 and 9.9. That is two triangles, together 9.9 * sqrt(1.99), and a sector of 100 *
  // half.
  const double arm = 40 * 19.8 - 9.9 * std::sqrt(100 - 9.9 * 9.9) - 100 * half;
  // The tube stays whole. The growth adds the piece of a ring between radius 9 and 10 over the
  // angle 2 * half, which is (100 - 81) * half, about 27.2.
  EXPECT_NEAR(Measures::Area(joined), 2 * M_PI * 9 * 20 + arm + (100 - 81) * half, 1e-3);
}

}  // namespace
