#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <memory>
#include <vector>

#include "Operators/Fillet.h"
#include "Support/Combined.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/PlateWithRoundCorner.h"
#include "Support/Polyhedra.h"
#include "Support/Shapes.h"
#include "Topology/BodyBuilding.h"

// What lies at the end of an edge, or beyond a face that is too low for the ball, cuts its fillet off.
namespace {

const double pi = std::acos(-1.);
const double spandrel = 1 - pi / 4;  // what a ball of radius 1 takes from a square edge, by length

// Rounds the edges with radius 1.
void ExpectRound(QORBody* body, const QORListPtrQOREdge& edges, double volume, double play = 1e-5) {
  QORVUXJournalList journal(0);
  QORDynFilletRadius radius(1);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(edges, radii, 0, {});
  const std::unique_ptr<QORDynAdvancedFillet> fillet(
      QORCreateDynAdvancedFillet(body->GetFactory(), QORTopData(nullptr, &journal), body));
  fillet->Append(&ribbon);
  fillet->Run();  // throws where an edge stays sharp
  ASSERT_TRUE(fillet->GetResult());
  EXPECT_TRUE(Measures::IsValid(fillet->GetResult()));
  EXPECT_NEAR(Measures::Volume(fillet->GetResult()), volume, play);
  EXPECT_TRUE(JournalIsComplete({body}, fillet->GetResult(), &journal));
}

// The fillet runs on to the far sides of the post, and the edges below these grow by its radius. They have other points
// where their places on the top are.
TEST(FilletEnds, EdgesMayRunUnevenlyOnTheirFaces) {
  QORGeoFactory factory;
  QORBody* const box = Shapes::BoxWithUnevenTop(&factory);
  QORListPtrQOREdge edges;
  edges.Append(Shapes::EdgeAt(box, {5, 4, 10}));
  ExpectRound(box, edges, 1008 + 2 * spandrel);
}

// Nothing lies across the end of the edge: a flat wall stands there, just where the top and the side are parted.
TEST(FilletEnds, AWallMayStandOnAnEdge) {
  QORGeoFactory factory;
  QORBody* const bar = Shapes::SplitBar(&factory);
  QORListPtrQOREdge edges;
  edges.Append(Shapes::EdgeAt(bar, {5, 0, 10}));
  ExpectRound(bar, edges, 2000 - 10 * spandrel);
}

// A step in a plate slopes, and is lower than the radius at one side. The edges there run out along the ends of the
// strips beside them, for no face lies across.
TEST(FilletEnds, StripsRunOnAlongTheEndsOfOthers) {
  QORGeoFactory factory;
  QORBody* const plate = Shapes::Polyhedron(&factory,
                                            {{0, 0, 0},
                                             {20, 0, 0},
                                             {20, 20, 0},
                                             {0, 20, 0},
                                             {0, 20, 10},
                                             {20, 20, 10},
                                             {20, 8, 10},
                                             {0, 8, 10},
                                             {0, 8, 9.75},
                                             {0, 0, 9.75},
                                             {20, 0, 4.75},
                                             {20, 8, 4.75}},
                                            {{{0, 3, 2, 1}},
                                             {{3, 4, 5, 2}},
                                             {{7, 6, 5, 4}},
                                             {{8, 11, 6, 7}},
                                             {{9, 10, 11, 8}},
                                             {{0, 1, 10, 9}},
                                             {{0, 9, 8, 7, 4, 3}},
                                             {{1, 2, 5, 6, 11, 10}}});
  QORListPtrQOREdge edges;
  QORListPtrQORCell cells;
  plate->GetCells(1, cells);
  for (QORCell* cell : cells) edges.Append(cell->CastToEdge());
  ASSERT_EQ(edges.Size(), 18);
  // Ridges of 220 in all and a notch of 20; in each of the 12 corners up to a fifth of a cube is counted twice.
  ExpectRound(plate, edges, 3560 - 200 * spandrel, 2.4);
}

// Half the head of a screw in a hole of its own radius, 10: it is round from the edge on, with a radius of 4, and the
// other half of the hole has its floor where both touch. The flat side of the head only touches the wall there, until
// the fillet between wall and head ends between both. Its ball lies 4 above the floor, as 3, 4 and 5 are the sides of a
// triangle. In the mirror image the chain runs the other way round, and that face lies on its other side.
TEST(FilletEnds, MayLieOnAFaceThatOnlyTouchesTheOneBesideTheEdge) {
  enum { kUnite = 1, kCommon, kSubtract };
  QORGeoFactory factory;
  QORBody* const round =
      Shapes::Combined(&factory, kUnite, Shapes::Torus(&factory, 6, 4), Shapes::Cylinder(&factory, 6, 4));
  QORBody* const head = Shapes::Combined(&factory, kCommon, round, Shapes::Box(&factory, 20, 40, 20, {-20, -20, -10}));
  QORBody* const hole = Shapes::Combined(&factory, kSubtract, Shapes::Cylinder(&factory, 10, 9), head);
  QORBody* const block = Shapes::Combined(&factory, kSubtract, Shapes::Cylinder(&factory, 14, 14, {0, 0, -5}), hole);
  // Half a turn of the trapezoid between the wall and the middles of both rounds, less their sectors.
  const double ofHead = std::atan2(4, 3), ofBall = pi - ofHead;
  const auto momentOf = [](double radius, double from, double to, double middle) {
    return radius * radius * (to - from) / 2 * middle + std::pow(radius, 3) / 3 * (std::sin(to) - std::sin(from));
  };
  const double trapezoid = (4 * 10 * 10 - (std::pow(9, 3) - std::pow(6, 3)) * 4 / 9) / 2;
  const double filled = pi * (trapezoid - momentOf(4, 0, ofHead, 6) - momentOf(1, -ofBall, 0, 9));
  for (const double side : {1., -1.}) {
    SCOPED_TRACE(side);
    QORTransfoManager copies({{{side, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {0, 0, 0}}, &factory);
    copies.Add(block);
    copies.Run();
    auto* const body = static_cast<QORBody*>(copies.ReadImage(block));
    QORListPtrQOREdge edges;
    for (const double y : {-7., 7.}) edges.Append(Shapes::EdgeAt(body, {-7 * side, y, 0}));  // round walls: two halves
    ExpectRound(body, edges, Measures::Volume(body) + filled);
  }
}

// Half a cylinder, its flat side leaning by 15 degrees, as it is and turned half round. There its rim begins where the
// surface of the fillet is closed: one end of the strip had come a whole turn off, and the edge stayed sharp.
TEST(FilletEnds, AStripMayBeginWhereItsSurfaceIsClosed) {
  enum { kSubtract = 3 };
  QORGeoFactory factory;
  const double lean = std::tan(pi / 12);
  QORBody* const half = Shapes::Combined(
      &factory, kSubtract, Shapes::Cylinder(&factory, 10, 10),
      Shapes::Bar(&factory, {{-20, -2 * lean, 12}, {-20, 12 * lean, -2}, {-20, 20, -2}, {-20, 20, 12}}, {40, 0, 0}));
  const double x = 6 * .37, y = 6 * 1.1;  // the last digits tell on which side of that it begins
  const double ring = pi * (4 * spandrel * 10 - 8 * (5. / 6 - pi / 4));  // less what its ends lack or have more
  for (const double turn : {0., pi}) {
    const double cosine = std::cos(turn), sine = std::sin(turn);
    QORTransfoManager copies({{{cosine, sine, 0}, {-sine, cosine, 0}, {0, 0, 1}}, {x, y, 0}}, &factory);
    copies.Add(half);
    copies.Run();
    auto* const body = static_cast<QORBody*>(copies.ReadImage(half));
    QORListPtrQOREdge edges;
    edges.Append(Shapes::EdgeAt(body, {x + 10 * sine, y - 10 * cosine, 10}));
    QORDynFilletRadius radius(2);
    QORListPtrQORDynFilletRadius radii;
    radii.Append(&radius);
    QORDynEdgeFilletRibbon ribbon(edges, radii, 0, {});
    const std::unique_ptr<QORDynAdvancedFillet> fillet(QORCreateDynAdvancedFillet(&factory, QORTopData(), body));
    fillet->Append(&ribbon);
    fillet->Run();  // throws where an edge stays sharp
    EXPECT_TRUE(Measures::IsValid(fillet->GetResult()));
    EXPECT_NEAR(Measures::Volume(body) - Measures::Volume(fillet->GetResult()), ring, 0.02 * ring);
  }
}

// What no ball of radius 1 reaches between a floor and a wall where a bore of radius 10 touches the wall, at 6 from its
// middle and less: under the lowest of them, over the floor.
double FilledBesideBore() {
  constexpr double bore = 10, wall = bore - 1;  // its radius, and how far off the ball's centre stays
  const double leaves = std::sqrt(bore * bore - wall * wall);
  const auto heightOf = [&](double along) {
    return along < leaves ? std::sqrt(1 - std::pow(bore - std::hypot(along, wall), 2)) : 1;
  };
  constexpr int count = 100;
  double filled = 0;
  for (int i = 0; i < count; i++)
    for (int k = 0; k < count; k++) {
      const double x = 6 * (i + 0.5) / count, fromWall = (k + 0.5) / count;
      if (std::hypot(x, bore - fromWall) < bore) continue;
      double lowest = 1;
      for (double along = std::max(0., x - 1); along < x + 1; along += 0.005) {
        const double depth = 1 - std::pow(x - along, 2) - std::pow(fromWall - 1, 2);
        if (depth > 0) lowest = std::min(lowest, heightOf(along) - std::sqrt(depth));
      }
      filled += std::max(lowest, 0.) * 6 / (count * count);
    }
  return filled;
}

// A bore as wide as the slot that it lies in: beside it the floor narrows to nothing. There the ball leaves the floor
// and leans on the rim of the bore, until it lies flat against the wall where both touch. In a wider slot the floor
// goes on from one side of that point to the other, round the bore. Where the bore has a seam, the ball leans on two
// edges in turn.
TEST(FilletEnds, TheBallLeansOnABoreThatTouchesTheWall) {
  constexpr double bore = 10;
  struct Case {
    const char* what;
    double far;   // side of the slot
    double seam;  // of the bore: its angle
  };
  for (const Case& one : {Case{"as wide as the slot", 10, 0}, Case{"at one side of it", 14, 0},
                          Case{"with seams beside the walls", 10, -80 * pi / 180}}) {
    SCOPED_TRACE(one.what);
    enum { kCut = 3 };
    QORGeoFactory factory;
    QORBody* const slot = Shapes::Bar(&factory,
                                      {{-20, -15, 0},
                                       {-20, 20, 0},
                                       {-20, 20, 20},
                                       {-20, one.far, 20},
                                       {-20, one.far, 10},
                                       {-20, -10, 10},
                                       {-20, -10, 20},
                                       {-20, -15, 20}},
                                      {40, 0, 0});
    QORBody* const tool =
        Shapes::Moved(&factory, Shapes::Cylinder(&factory, bore, 30, {0, 0, -5}), {}, {0, 0, 1}, one.seam);
    QORBody* const body = Shapes::Combined(&factory, kCut, slot, tool);
    const double before = Measures::Volume(body);
    ASSERT_NEAR(before, 40 * (35 * 20 - (10 + one.far) * 10) - 1000 * pi, 1e-3);
    QORListPtrQOREdge edges;
    for (const double side : {-10, 10})
      if (side < 0 || one.far == bore)
        for (const double end : {-15, 15}) edges.Append(Shapes::EdgeAt(body, {end, side, 10}));
    ExpectRound(body, edges, before + edges.Size() * (FilledBesideBore() + 14 * spandrel), 0.01);
  }
}

// A boss stands 0.3 from a wall, less than its foot needs. The fillet under the wall ends before the boss, and what is
// left of the edge behind it becomes round as well.
TEST(FilletEnds, AFilletGoesOnBehindABoss) {
  enum { kUnite = 1 };
  QORGeoFactory factory;
  QORBody* const wall =
      Shapes::Bar(&factory, {{0, 0, 0}, {0, 40, 0}, {0, 40, 8}, {0, 5, 8}, {0, 5, 30}, {0, 0, 30}}, {60, 0, 0});
  QORBody* const body = Shapes::Combined(&factory, kUnite, wall, Shapes::Cylinder(&factory, 4, 10, {30, 9.3, 7}));
  QORListPtrQOREdge edges, sharp;
  for (QOREdge* edge : body->GetEdges()) edges.Append(edge);
  QORDynFilletRadius radius(1);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(edges, radii, 0, {});
  const std::unique_ptr<QORDynAdvancedFillet> fillet(QORCreateDynAdvancedFillet(&factory, QORTopData(), body));
  fillet->SetFullRounds();
  fillet->SetMultiRibbonSafeMode(true);
  fillet->Append(&ribbon);
  fillet->Run();
  fillet->GetSharpEdges(sharp);
  EXPECT_EQ(sharp.Size(), 0);
  ASSERT_TRUE(fillet->GetResult());
  EXPECT_TRUE(Measures::IsValid(fillet->GetResult()));
  const double off = 1 - std::sqrt(0.5);  // of the strip's middle, from both faces
  for (const double along : {12., 48.}) EXPECT_TRUE(Shapes::FaceAt(fillet->GetResult(), {along, 5 + off, 8 + off}));
}

// The same inside out: a round boss on a rib of its width. Two other edges meet the ridge in its far corner; they must
// not cost it the place where it ends at the boss.
TEST(FilletEnds, TheRidgeOfARibEndsBesideABossOfItsWidth) {
  enum { kUnite = 1 };
  QORGeoFactory factory;
  QORBody* const rib = Shapes::Bar(&factory,
                                   {{-20, -20, 0},
                                    {-20, 20, 0},
                                    {-20, 20, 5},
                                    {-20, 10, 5},
                                    {-20, 10, 12},
                                    {-20, -10, 12},
                                    {-20, -10, 5},
                                    {-20, -20, 5}},
                                   {40, 0, 0});
  QORBody* const body = Shapes::Combined(&factory, kUnite, rib, Shapes::Cylinder(&factory, 10, 17, {0, 0, 2}));
  QORListPtrQOREdge edges;
  for (const QORMathPoint& place : {QORMathPoint(10, -10, 12), QORMathPoint(20, -10, 8), QORMathPoint(20, 0, 12)})
    edges.Append(Shapes::EdgeAt(body, place));
  const double corner = 1 - pi / 6;
  ExpectRound(body, edges, Measures::Volume(body) - FilledBesideBore() - (13 + 6 + 19) * spandrel - corner, 0.01);
}

// The same between walls with a draft: where they touch the bore its rim is still sharp, and goes on on the other side.
TEST(FilletEnds, TheRimOfABoreGoesOnPastAWallWithADraft) {
  enum { kCut = 3 };
  QORGeoFactory factory;
  QORBody* const slot = Shapes::Bar(&factory,
                                    {{-20, -15, 0},
                                     {-20, 15, 0},
                                     {-20, 15, 20},
                                     {-20, 12, 20},
                                     {-20, 10, 10},
                                     {-20, -10, 10},
                                     {-20, -12, 20},
                                     {-20, -15, 20}},
                                    {40, 0, 0});
  QORBody* const bore = Shapes::Cylinder(&factory, 10, 30, {0, 0, -5});  // turned, with seams beside the walls
  QORBody* const body =
      Shapes::Combined(&factory, kCut, slot, Shapes::Moved(&factory, bore, {}, {0, 0, 1}, 7 * pi / 18));
  QORListPtrQOREdge edges;
  for (const double x : {-1, 1})
    for (const double y : {-1, 1}) edges.Append(Shapes::EdgeAt(body, {15 * x, 10 * y, 10}));
  for (const double angle : {0, 80, 180, 260})  // degrees
    edges.Append(Shapes::EdgeAt(body, {10 * std::cos(angle * pi / 180), 10 * std::sin(angle * pi / 180), 10}));
  // No more is filled than along whole walls, and no more cut off than along a rim with a floor all round.
  const double turn = std::atan2(10, 2), filled = 80 * (std::tan(turn / 2) - turn / 2);
  const double cut = 2 * pi * 11 * spandrel;
  ExpectRound(body, edges, Measures::Volume(body) + (filled - cut) / 2, (filled + cut) / 2);
}

// A step 1.5 high, 10 long. A bar that lies across its foot, or a hole, leaves the ball only 0.5 to roll on in its
// middle: there the fillet ends on the bar or on the walls of the hole.
TEST(FilletEnds, RunsOverFacesThatAreTooLowInPlaces) {
  enum { kUnite = 1, kCut = 3 };
  const auto step = [](QORGeoFactory* factory) {
    return Shapes::Bar(factory, {{-5, 0, -5}, {5, 0, -5}, {5, 0, 0}, {0, 0, 0}, {0, 0, 1.5}, {-5, 0, 1.5}}, {0, 10, 0});
  };
  const auto roof = [](QORGeoFactory* factory) {
    return Shapes::Bar(factory, {{0, 3.5, 0}, {0, 6.5, 0}, {0, 5, 1}}, {5, 0, 0});
  };
  const auto bar = [](QORGeoFactory* factory) { return Shapes::Box(factory, 5, 2, 1, {0, 4, 0}); };
  const auto hole = [](QORGeoFactory* factory) { return Shapes::Box(factory, 9, 2, 2, {-7, 4, -1}); };
  // Between the heights 0.5 and 1 the strip would take 1 - sqrt(1 - (z - 0.5)²) from the bar.
  const double depth = 0.5 - (std::sqrt(3) / 8 + pi / 12);
  const double moment = 0.125 - (1 - std::sqrt(27) / 8) / 3;  // the same times z - 0.5
  struct Case {
    const char* name;
    int type;
    std::function<QORBody*(QORGeoFactory*)> other;
    double stays;
  };
  for (const Case& one : {Case{"roof", kUnite, roof, 3 * (0.5 * depth - moment)}, Case{"bar", kUnite, bar, 2 * depth},
                          Case{"hole", kCut, hole, 2 * depth}}) {
    SCOPED_TRACE(one.name);
    QORGeoFactory factory;
    QORBody* const body = Shapes::Combined(&factory, one.type, step(&factory), one.other(&factory));
    QORListPtrQOREdge edges;
    edges.Append(Shapes::EdgeAt(body, {0, 5, 1.5}));
    ExpectRound(body, edges, Measures::Volume(body) - 10 * spandrel + one.stays);
  }
}

// The straight side of a plate is rounded, the round corner behind it stays sharp: there the fillet runs on straight,
// until the wall has bent away from below it. A first piece of that wall, however short, is no end for it.
TEST(FilletEnds, MayLieFarBeyondAShortPieceOfAnArc) {
  double beyond = 0;  // what it takes from the corner
  constexpr int kParts = 2000;
  for (int i = 0; i < kParts; i++) {
    const double x = std::sqrt(5) * (i + 0.5) / kParts, left = 1 - (3 - std::sqrt(9 - x * x));
    beyond += std::sqrt(5) / kParts * (left - (left * std::sqrt(1 - left * left) + std::asin(left)) / 2);
  }
  for (const double angle : {0.8, 0.1, 0.01, 0.002}) {
    SCOPED_TRACE(angle);
    QORGeoFactory factory;
    QORBody* const plate = Shapes::PlateWithRoundCorner(&factory, angle);
    QORListPtrQOREdge edges;
    edges.Append(Shapes::EdgeAt(plate, {5, 0, 5}));
    ExpectRound(plate, edges, Measures::Volume(plate) - 10 * spandrel - beyond, 1e-4);
  }
}

// Teeth in a row, their ends on low walls. Between a notch and a ridge 0.004 are left of the flank: a ridge laid before
// the notch beside it would leave that a place too low to end at.
TEST(FilletEnds, NotchesBetweenTeethGoFirst) {
  constexpr int kTeeth = 4;
  constexpr double kLength = 10, kCrest = 2, kFloor = 0.5, kDepth = 1.003, kPitch = kCrest + 2 * kDepth;
  for (const bool fromLeft : {true, false}) {
    SCOPED_TRACE(fromLeft);
    QORGeoFactory factory;
    constexpr double kWidth = kTeeth * kPitch + kCrest, kTop = kFloor + kDepth;
    std::vector<QORMathPoint> profile{{0, 0, -3}, {0, 0, kTop}}, places;
    for (int i = 0; i <= kTeeth; i++) {
      const double x = i * kPitch, flank = kDepth / 2;
      for (const double y : {0., kLength}) places.push_back({x + kCrest / 2, y, kTop});
      if (i == kTeeth) break;
      const double notch = x + kCrest + kDepth;
      for (const QORMathPoint& point :
           {QORMathPoint(x + kCrest, 0, kTop), QORMathPoint(notch, 0, kFloor), QORMathPoint(x + kPitch, 0, kTop)}) {
        profile.push_back(point);
        places.push_back(point + QORMathVector(0, kLength / 2, 0));
      }
      for (const double y : {0., kLength})
        for (const double side : {-flank, flank}) places.push_back({notch + side, y, kFloor + flank});
    }
    profile.insert(profile.end(), {{kWidth, 0, kTop}, {kWidth, 0, -3}});
    QORBody* const body = Shapes::Combined(&factory, 1, Shapes::Bar(&factory, profile, {0, kLength, 0}),
                                           Shapes::Box(&factory, kWidth, kLength + 10, 3, {0, -5, -3}));
    std::ranges::stable_sort(
        places, [&](const QORMathPoint& a, const QORMathPoint& b) { return fromLeft ? a[0] < b[0] : a[0] > b[0]; });
    QORListPtrQOREdge edges;
    for (const QORMathPoint& place : places) edges.Append(Shapes::EdgeAt(body, place));
    // Ridges turn by 45 degrees, notches by 90. Round them, the way along the ends is shorter, and bends as much to one
    // side as to the other. Between the teeth the ball just reaches the foot of the wall.
    const double ridge = std::tan(pi / 8) - pi / 8;
    const double way = (kTeeth + 1) * kCrest + 2 * kTeeth * (kDepth * std::sqrt(2) - 2 * ridge - spandrel);
    const double change = kLength * kTeeth * (spandrel - 2 * ridge) - 2 * way * spandrel;
    ExpectRound(body, edges, Measures::Volume(body) + change, 1e-3);
  }
}

// A block stands across a plate, flush with its sides, and its upright edges have been rounded before, by less. Round
// them the ball leaves the plate before it comes to the end of the edge, where it runs in line with the plate's border.
TEST(FilletEnds, TheFootOfAFlushBlockEndsPastItsTightUprights) {
  constexpr double tight = 0.2;
  QORGeoFactory factory;
  QORBody* const sharp =
      Shapes::Bar(&factory, {{0, 0, 0}, {0, 0, 5}, {20, 0, 5}, {20, 0, 10}, {30, 0, 10}, {30, 0, 0}}, {0, 20, 0});
  QORDynFilletRadius radius(tight);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORListPtrQOREdge uprights;
  for (const double y : {0., 20.}) uprights.Append(Shapes::EdgeAt(sharp, {20, y, 7}));
  QORDynEdgeFilletRibbon ribbon(uprights, radii, 0, {});
  const std::unique_ptr<QORDynAdvancedFillet> fillet(QORCreateDynAdvancedFillet(&factory, QORTopData(), sharp));
  fillet->Append(&ribbon);
  fillet->Run();
  QORBody* const body = fillet->GetResult();
  ASSERT_TRUE(body);

  QORListPtrQOREdge edges;
  const double off = tight * (1 - std::sqrt(0.5));
  for (const QORMathPoint& place :
       {QORMathPoint(20, 10, 5), QORMathPoint(20 + off, off, 5), QORMathPoint(20 + off, 20 - off, 5)})
    edges.Append(Shapes::EdgeAt(body, place));
  // At each height what is added reaches equally far from the block: between two arcs, up to the side of the plate.
  double beside = 0;
  constexpr int count = 1000;
  for (int i = 0; i < count; i++) {
    const double depth = 1 - (i + 0.5) / count, reach = tight + 1 - std::sqrt(1 - depth * depth);
    const double sector = tight * std::sqrt(reach * reach - tight * tight) + reach * reach * std::asin(tight / reach);
    beside += (sector / 2 - pi / 4 * tight * tight) / count;
  }
  ExpectRound(body, edges, Measures::Volume(body) + (20 - 2 * tight) * spandrel + 2 * beside, 1e-4);
}

}  // namespace
