#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <ctime>
#include <memory>
#include <vector>

#include "Geometry/Surfaces.h"
#include "Operators/Assemble.h"
#include "Operators/Fillet.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"
#include "Topology/Queries.h"

namespace {

const double pi = std::acos(-1.);

QORBody* Round(QORBody* iBody, const std::vector<QORMathPoint>& iEdges, double iRadius, QORVUXJournalList& ioJournal) {
  QORDynFilletRadius radius(iRadius);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORListPtrQOREdge edges;
  for (const QORMathPoint& point : iEdges) edges.AppendUnique(Shapes::EdgeAt(iBody, point));
  QORDynEdgeFilletRibbon ribbon(edges, radii, 1, {});
  const std::unique_ptr<QORDynAdvancedFillet> fillet(
      QORCreateDynAdvancedFillet(iBody->GetFactory(), QORTopData(0, &ioJournal), iBody));
  fillet->Append(&ribbon);
  fillet->Run();
  return fillet->GetResult();
}

// Each bit that a ball takes from an upright wall and the top lies at a distance from the wall; where that turns, the
// way there is shorter. At both ends of the ellipse the wall bends by radii from 0.97 on: there the ball turns on the
// spot and leaves a skin thinner than a ten-thousandth. The same in a hole with a flat ground, where it adds as much.
TEST(FilletBends, LetTheBallTurn) {
  const double a = 2, b = std::sqrt(0.97 * a), area = 1 - pi / 4, moment = 5. / 6 - pi / 4;
  double length = 0;
  constexpr int kParts = 1000;
  for (int i = 0; i < kParts; i++) {
    const double angle = 2 * pi * i / kParts;
    length += 2 * pi / kParts * std::hypot(a * std::sin(angle), b * std::cos(angle));
  }
  for (const bool isHole : {false, true}) {
    SCOPED_TRACE(isHole);
    QORGeoFactory factory;
    QORBody* body = Shapes::EllipticBar(&factory, a, b, 5);
    if (isHole) {
      const std::unique_ptr<QORTopOperator> cut(
          QORPGMCreateDynBoolean(&factory, QORTopData(), 3, Shapes::Box(&factory, 10, 10, 7, {-5, -5, -2}), body));
      cut->Run();
      body = cut->GetResult();
    }
    QORVUXJournalList journal;
    QORBody* const result = Round(body, {{a, 0, isHole ? 0. : 5.}, {-a, 0, isHole ? 0. : 5.}}, 1, journal);
    ASSERT_TRUE(result);
    EXPECT_TRUE(Measures::IsValid(result));
    EXPECT_TRUE(JournalIsComplete({body}, result, &journal));
    EXPECT_NEAR(std::abs(Measures::Volume(body) - Measures::Volume(result)), area * length - 2 * pi * moment, 1e-4);
  }
}

// A quarter of an elliptic bar. Beyond the ends of its rim the ball is led on straight, and its speed changes at once:
// the strip has to be exact all the same, without as many knots where it is smooth as it needs there.
TEST(FilletBends, KnotsAreDenseAtKinksOnly) {
  const double a = 10, b = 6, area = 1 - pi / 4, moment = 5. / 6 - pi / 4;
  const double ratio = std::pow((a - b) / (a + b), 2);
  const double length = pi / 4 * (a + b) * (1 + ratio / 4 + ratio * ratio / 64 + ratio * ratio * ratio / 256);
  enum { kCommon = 2 };
  QORGeoFactory factory;
  const std::unique_ptr<QORTopOperator> quarter(QORPGMCreateDynBoolean(&factory, QORTopData(), kCommon,
                                                                       Shapes::EllipticBar(&factory, a, b, 5),
                                                                       Shapes::Box(&factory, 20, 20, 20, {0, 0, -5})));
  quarter->Run();
  QORVUXJournalList journal;
  QORBody* const result = Round(quarter->GetResult(), {{0.6 * a, 0.8 * b, 5}}, 1, journal);
  ASSERT_TRUE(result);
  EXPECT_TRUE(Measures::IsValid(result));
  EXPECT_NEAR(Measures::Volume(result), pi / 4 * a * b * 5 - (area * length - pi / 2 * moment), 1e-4);
  std::vector<double> spans;
  for (QORFace* face : result->GetFaces())
    if (auto* const strip = dynamic_cast<QORFilletSurface*>(face->GetSurface())) {
      const QORKnotVector *along, *across;
      dynamic_cast<QORNupbsSurface&>(*strip->GetReferenceSurface()).GetKnotVectors(along, across);
      for (int i = 1; i < along->GetNumberOfKnots(); i++) spans.push_back(along->GetKnot(i + 1) - along->GetKnot(i));
    }
  ASSERT_FALSE(spans.empty());
  EXPECT_GT(std::ranges::max(spans), 10 * std::ranges::min(spans));
}

// Uprights of radius 1.5 at the corners of a block and of a pocket, and a ring of radius 2 round its rim or ground. In
// its corners no ball of 2 lies against the upright, but cut through the middle of a corner the fillet has this radius:
// half way up its arc, points on both sides lie as far from it as from an arc about a centre 0.5 behind the upright's.
TEST(FilletBends, RingsKeepTheirRadiusAtTighterUprights) {
  constexpr double kUpright = 1.5, kRadius = 2, kAway = 0.5;
  for (const bool isPocket : {false, true}) {
    SCOPED_TRACE(isPocket);
    enum { kAdd = 1, kCut = 3 };
    QORGeoFactory factory;
    QORVUXJournalList first, journal;
    QORBody* const block = Shapes::Box(&factory, 30, 20, 10);
    QORBody* const tool = Round(block, {{0, 0, 5}, {30, 0, 5}, {30, 20, 5}, {0, 20, 5}}, kUpright, first);
    const std::unique_ptr<QORTopOperator> combine(
        isPocket ? QORPGMCreateDynBoolean(&factory, QORTopData(), kCut,
                                          Shapes::Box(&factory, 50, 40, 15, {-10, -10, -5}), tool)
                 : QORPGMCreateDynBoolean(&factory, QORTopData(), kAdd,
                                          Shapes::Box(&factory, 50, 40, 5, {-10, -10, -5}), tool));
    combine->Run();
    const double level = isPocket ? 0 : 10;
    QORBody* const result = Round(combine->GetResult(), {{15, 0, level}}, kRadius, journal);
    ASSERT_TRUE(result);
    EXPECT_TRUE(Measures::IsValid(result));
    EXPECT_TRUE(JournalIsComplete({combine->GetResult()}, result, &journal));
    const double half = std::sqrt(0.5), centre = kUpright + (kRadius - kUpright) * half;
    const double way = kRadius + (isPocket ? -kAway : kAway);
    const double height = isPocket ? kRadius - way * half : level - kRadius + way * half;
    const double near = centre - way * half * half;
    for (const double x : {near, 30 - near})
      for (const double y : {near, 20 - near}) EXPECT_NEAR(Measures::Distance(result, {x, y, height}), kAway, 1e-4);
  }
}

// The same round the rim of a block ten times as large. The tolerance is as small as ever, and the cap of a corner has
// to meet the strips beside it all along.
TEST(FilletBends, LargeRingsKeepTheirRadiusAtTighterUprights) {
  constexpr double kUpright = 12, kRadius = 20, kAway = 5;
  QORGeoFactory factory;
  QORVUXJournalList first, journal;
  QORBody* const block = Round(Shapes::Box(&factory, 400, 300, 200),
                               {{0, 0, 100}, {400, 0, 100}, {400, 300, 100}, {0, 300, 100}}, kUpright, first);
  QORBody* const result = Round(block, {{200, 0, 200}}, kRadius, journal);
  ASSERT_TRUE(result);
  EXPECT_TRUE(Measures::IsValid(result));
  const double half = std::sqrt(0.5), centre = kUpright + (kRadius - kUpright) * half, way = kRadius + kAway;
  const double near = centre - way * half * half;
  for (const double x : {near, 400 - near})
    for (const double y : {near, 300 - near})
      EXPECT_NEAR(Measures::Distance(result, {x, y, 200 - kRadius + way * half}), kAway, 1e-3);
}

// A boss and a pocket lower than two radii, with uprights tighter than one. The ball in the tight corners goes round
// first, against the wall; the one on its other side lies against the first fillet, so that the centres of both are two
// radii apart. Seen along a side, and in the middle of a corner.
TEST(FilletBends, BothFilletsOfALowWallGetRoundTightUprights) {
  constexpr double kUpright = 1.2, kRadius = 2, kHeight = 2.5;
  for (const bool isPocket : {false, true}) {
    SCOPED_TRACE(isPocket);
    enum { kAdd = 1, kCut = 3 };
    QORGeoFactory factory;
    QORVUXJournalList first, journal;
    const double bottom = isPocket ? -kHeight : 0, top = bottom + kHeight;
    QORBody* const tool =
        Round(Shapes::Box(&factory, 30, 20, kHeight, {0, 0, bottom}),
              {{0, 0, bottom + 1}, {30, 0, bottom + 1}, {30, 20, bottom + 1}, {0, 20, bottom + 1}}, kUpright, first);
    const std::unique_ptr<QORTopOperator> combine(QORPGMCreateDynBoolean(
        &factory, QORTopData(), isPocket ? kCut : kAdd, Shapes::Box(&factory, 50, 40, 10, {-10, -10, -10}), tool));
    combine->Run();
    QORBody* const half = Round(combine->GetResult(), {{15, 0, isPocket ? bottom : top}}, kRadius, first);
    QORBody* const result = Round(half, {{15, 0, isPocket ? top : bottom}}, kRadius, journal);
    ASSERT_TRUE(result);
    EXPECT_TRUE(Measures::IsValid(result));
    EXPECT_TRUE(JournalIsComplete({half}, result, &journal));
    for (QOREdge* edge : result->GetEdges()) {
      QORListPtrQORFace sides;
      QORTopSharpness sharpness;
      TopologicalBasic::GetBnddFaces(edge, result, sides);
      edge->GetSharpness(QORTopData(), sides[1], sides[2], sharpness);
      const QORMathPoint middle = Measures::Middle(edge);
      if (std::max(std::abs(middle[0] - 15) - 15, std::abs(middle[1] - 10) - 10) < 2 * kRadius) {  // not of the plate
        EXPECT_NE(sharpness.kind, 1) << middle[0] << " " << middle[1] << " " << middle[2];
      }
    }
    const double apart = std::sqrt(4 * kRadius * kRadius - std::pow(2 * kRadius - kHeight, 2)), share = std::sqrt(0.5);
    const double corner = kUpright + (kRadius - kUpright) * share;
    // How far the ball above the wall and the one below it are from the outline, each along x and y.
    const std::array side{isPocket ? kRadius - apart : kRadius, isPocket ? kRadius : kRadius - apart};
    const std::array both{isPocket ? corner - apart * share : corner, isPocket ? corner : corner - apart * share};
    const double out = isPocket ? 1 : -1;  // to where the air is
    EXPECT_NEAR(Measures::Distance(result, {15, side[1], bottom + kRadius}), kRadius, 1e-4);
    EXPECT_NEAR(Measures::Distance(result, {15, side[0] + out * 3 * share, top - kRadius + 3 * share}), 1, 1e-4);
    const double near = both[0] + out * 3 * share * share;
    EXPECT_NEAR(Measures::Distance(result, {near, near, top - kRadius + 3 * share}), 1, 1e-3);
    if (!isPocket) {
      EXPECT_NEAR(Measures::Distance(result, {both[1], both[1], bottom + kRadius}), kRadius, 1e-3);
    }
  }
}

// The round rim of a cap, radius 1, touches the side of a block in a line: the ball fills the crevice between them up
// to where it touches both. In the plane across it, what it adds lies between three centres and the block, without the
// sectors of rim and ball.
TEST(FilletBends, ABallFillsTheCreviceBesideARoundRim) {
  constexpr double kRim = 1, kLength = 5;
  for (const double radius : {0.05, 0.2}) {
    SCOPED_TRACE(radius);
    QORGeoFactory factory;
    QORBody* body = Shapes::Box(&factory, 10, 8, kLength);
    for (QORBody* const part :
         {Shapes::Box(&factory, 3, 7, kLength, {-3, 0, 0}), Shapes::Box(&factory, 2, 8, kLength, {-3, 0, 0}),
          Shapes::Cylinder(&factory, kRim, kLength, {-kRim, 7, 0})}) {
      const std::unique_ptr<QORTopOperator> join(QORPGMCreateDynBoolean(&factory, QORTopData(), 1, body, part));
      join->Run();
      body = join->GetResult();
    }
    QORVUXJournalList journal;
    QORBody* const result = Round(body, {{0, 7, kLength / 2}}, radius, journal);
    ASSERT_TRUE(result);
    EXPECT_TRUE(Measures::IsValid(result));
    EXPECT_TRUE(JournalIsComplete({body}, result, &journal));
    const double up = 2 * std::sqrt(kRim * radius), angle = std::atan2(up, kRim - radius);
    const double area = up * (kRim + radius) / 2 - angle * kRim * kRim / 2 - (pi - angle) * radius * radius / 2;
    EXPECT_NEAR(Measures::Volume(result) - Measures::Volume(body), kLength * area, 1e-4 * kLength * area);
  }
}

// The top of a thin elliptic post has no room for a ball forty times as wide. To see that, the way round it was
// followed for as long as the ball is wide, thousands of times: for minutes, and with gigabytes on worse rings.
TEST(FilletBends, ABallMuchWiderThanARingIsRefusedAtOnce) {
  QORGeoFactory factory;
  QORBody* const post = Shapes::EllipticBar(&factory, 0.2, 0.1, 5);
  QORVUXJournalList journal;
  const std::clock_t start = std::clock();
  try {
    Round(post, {{0, 0.1, 5}, {0, -0.1, 5}}, 4, journal);
    ADD_FAILURE() << "a fillet of radius 4 on a post that is 0.2 wide";
  } catch (QORError* error) {
    delete error;
  }
  EXPECT_LT(double(std::clock() - start) / CLOCKS_PER_SEC, 5);
}

}  // namespace
