#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <memory>
#include <set>
#include <sstream>
#include <string>
#include <vector>

#include "Base/Trace.h"
#include "Geometry/Surfaces.h"
#include "Operators/Fillet.h"
#include "Support/Combined.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"
#include "Topology/Queries.h"

namespace {

using Factory = QORGeoFactory;
enum { kUnite = 1, kCommon = 2, kCut = 3 };

// A plate 40 x 30 with its top at 0, and on it or in it what stands over this outline.
using Outline = std::vector<std::array<double, 2>>;
QORBody* Plate(Factory* iFactory, const Outline& iOutline, double iHeight) {
  std::vector<QORMathPoint> points;
  for (const auto& [x, y] : iOutline) points.emplace_back(x, y, std::min(iHeight, 0.));
  return Shapes::Combined(iFactory, iHeight > 0 ? kUnite : kCut, Shapes::Box(iFactory, 40, 30, 10, {-10, -10, -10}),
                          Shapes::Bar(iFactory, points, {0, 0, std::abs(iHeight)}));
}

// All but those on the border and on the lower side of the plate.
QORListPtrQOREdge EdgesWithin(QORBody* iBody) {
  QORListPtrQOREdge edges;
  for (QOREdge* edge : iBody->GetEdges()) {
    QORMathPoint middle;
    QORTopTools::EvalMiddle(edge, middle);
    const auto isInside = [](double at, double low, double high) { return at > low + 0.1 && at < high - 0.1; };
    if (isInside(middle.GetX(), -10, 30) && isInside(middle.GetY(), -10, 20) && middle.GetZ() > -5) edges.Append(edge);
  }
  return edges;
}

QORListPtrQOREdge SharpEdgesOf(QORBody* iBody) {
  QORListPtrQOREdge sharp;
  for (QOREdge* edge : iBody->GetEdges()) {
    QORListPtrQORFace sides;
    QORTopSharpness sharpness;
    TopologicalBasic::GetBnddFaces(edge, iBody, sides);
    if (TopologicalBasic::GetGlobalSharpness(nullptr, edge, sides[1], sides[2], sharpness) == 1) sharp.Append(edge);
  }
  return sharp;
}

struct Rounded {
  QORVUXJournalList journal{0};
  QORBody* body = nullptr;
  std::unique_ptr<QORTopOpInError> warning;
};

void Fillet(Rounded& ioResult, QORBody* iBody, const QORListPtrQOREdge& iEdges, double iRadius) {
  QORDynFilletRadius radius(iRadius);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(iEdges, radii, 0, {});
  const std::unique_ptr<QORDynAdvancedFillet> fillet(
      QORCreateDynAdvancedFillet(iBody->GetFactory(), QORTopData(0, &ioResult.journal), iBody));
  fillet->SetMultiRibbonSafeMode(true);
  fillet->Append(&ribbon);
  fillet->Run();
  ioResult.body = fillet->GetResult();
  ioResult.warning.reset(fillet->GetWarning());
}

// All new faces must have the radius.
int CountStrips(QORBody* iBody, double iRadius) {
  int strips = 0;
  for (QORFace* face : iBody->GetFaces()) {
    const auto* surface = dynamic_cast<const QORFilletSurface*>(face->GetSurface());
    if (!surface) continue;
    EXPECT_NEAR(surface->GetRadius(), iRadius, 1e-6);
    strips++;
  }
  return strips;
}

// What a corner of the outline that stands out loses. Its upright edge goes over the whole height; then two arcs run
// round it that meet halfway up, and as the lower one lies further out, it adds more than the upper one takes away.
double CornerLoss(double iHeight, double iRadius) {
  const double height = iHeight / iRadius, wide = std::sqrt(4 - std::pow(2 - height, 2)) / 2;
  const double area = wide - (wide * std::sqrt(1 - wide * wide) + std::asin(wide)) / 2;
  const double moment = wide * area - wide * wide / 2 + (1 - std::pow(1 - wide * wide, 1.5)) / 3;
  return ((1 - M_PI / 4) * height - M_PI * moment) * std::pow(iRadius, 3);
}

}  // namespace

// Walls lower than the fillets above and below them: both touch each other, and along straight walls one adds what the
// other one takes away. So only the corners count.
TEST(FilletLow, BothFilletsMeetOnAllWallsOfAnOutline) {
  const Outline pad{{0, 0}, {20, 0}, {20, 10}, {0, 10}};
  const struct {
    const char* name;
    Outline outline;
    double height, radius, corners;  // that stand out, without those that turn back
    double chamfer = 0;              // what a chamfer has taken of them before
  } cases[] = {
      {"pad", pad, 1, 1, 4},
      {"pad and a smaller radius", pad, 1, 0.7, 4},
      {"pocket", pad, -1, 1, -4},
      {"letter", {{0, 0}, {20, 0}, {20, 4}, {8, 4}, {8, 10}, {0, 10}}, 1.9, 1, 4},
      // The chamfer is so narrow that the ball passes it: the corner is round as if it were sharp.
      {"chamfer", {{0, 0}, {19.7, 0}, {20, 0.3}, {20, 10}, {0, 10}}, 1, 1, 4, 0.3 * 0.3 / 2},
      // The outline jumps by less than the fillets of both upright edges need.
      {"jump", {{0, 0}, {6, 0}, {6, 0.7}, {12, 0.7}, {12, 8}, {0, 8}}, 1, 1, 4},
      // What is cut away reaches the border of the plate.
      {"open outline", {{-11, -11}, {0, -11}, {0, 10}, {20, 10}, {20, -11}, {31, -11}, {31, 21}, {-11, 21}}, -1, 1, 2},
      {"straight step", {{20, -11}, {31, -11}, {31, 21}, {20, 21}}, -1, 1, 0},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.name);
    Factory factory;
    QORBody* const solid = Plate(&factory, one.outline, one.height);
    Rounded result;
    Fillet(result, solid, EdgesWithin(solid), one.radius);
    ASSERT_TRUE(result.body);
    EXPECT_FALSE(result.warning);
    EXPECT_TRUE(Measures::IsValid(result.body));
    EXPECT_NEAR(Measures::Volume(result.body) - Measures::Volume(solid),
                one.chamfer - one.corners * CornerLoss(std::abs(one.height), one.radius), 1e-4);
    EXPECT_TRUE(JournalIsComplete({solid}, result.body, &result.journal));
  }
}

// Shafts and bores with a shoulder that is rounded with a radius of 1 above and below it: in each section both arcs
// form an S and meet in the middle of the shoulder. The halves of a cylinder begin where its axis system says: those
// above and below need not begin side by side.
TEST(FilletLow, BothFilletsMeetOnAShoulderAllRound) {
  const struct {
    const char* name;
    bool isBore;
    double thin, wide, turn;  // the smaller radius, what the shoulder adds, and where the smaller cylinder begins
    int strips;
  } cases[] = {{"shaft", false, 5, 0.8, 0, 4},
               {"bore", true, 5, 0.8, 0, 4},
               {"turned shaft", false, 5, 0.8, 1, 8},
               {"as wide as both fillets", false, 5, 2, 0, 4},
               {"bore hardly wider than the ball", true, 1.3, 1.5, 1, 8}};
  for (const auto& one : cases) {
    SCOPED_TRACE(one.name);
    Factory factory;
    const double thick = one.thin + one.wide;
    QORBody* const upper =
        Shapes::Moved(&factory, Shapes::Cylinder(&factory, one.thin, 20), {0, 0, 0}, {0, 0, 1}, one.turn);
    QORBody* solid = Shapes::Combined(&factory, kUnite, Shapes::Cylinder(&factory, thick, 10), upper);
    if (one.isBore) solid = Shapes::Combined(&factory, kCut, Shapes::Box(&factory, 20, 20, 20, {-10, -10, 0}), solid);
    QORListPtrQOREdge edges;
    for (QOREdge* edge : solid->GetEdges()) {
      QORMathPoint middle;
      QORTopTools::EvalMiddle(edge, middle);
      if (std::abs(middle.GetZ() - 10) < 1e-6 && std::hypot(middle.GetX(), middle.GetY()) < 8) edges.Append(edge);
    }
    Rounded result;
    Fillet(result, solid, edges, 1);
    ASSERT_TRUE(result.body);
    EXPECT_FALSE(result.warning);
    EXPECT_TRUE(Measures::IsValid(result.body));
    EXPECT_EQ(CountStrips(result.body, 1), one.strips);
    // How far each arc reaches along the axis, and the solid under it, turned round the axis at the distance of its
    // centre.
    const double reach = std::sqrt(4 - std::pow(2 - one.wide, 2)) / 2;
    const double area = (reach * std::sqrt(1 - reach * reach) + std::asin(reach)) / 2;
    const auto turned = [&](double centre, double sign) {
      return M_PI * (centre * centre * reach + sign * 2 * centre * area + reach - std::pow(reach, 3) / 3);
    };
    const double before = M_PI * reach * (thick * thick + one.thin * one.thin);
    const double change = turned(thick - 1, 1) + turned(one.thin + 1, -1) - before;
    EXPECT_NEAR(Measures::Volume(result.body) - Measures::Volume(solid), one.isBore ? -change : change, 1e-4);
    EXPECT_TRUE(JournalIsComplete({solid}, result.body, &result.journal));
  }
}

// A pad of 20 x 10 on a shaft of radius 30, 1 higher than it, with a top that bends in the same way: every new face has
// the whole radius.
TEST(FilletLow, GroundAndTopMayBend) {
  Factory factory;
  const auto shaft = [&](double radius) {
    QORBody* const turned =
        Shapes::Moved(&factory, Shapes::Cylinder(&factory, radius, 40), {0, 0, 0}, {0, 0, 1}, M_PI / 2);
    return Shapes::Moved(&factory, turned, {0, 0, 0}, {0, 1, 0}, M_PI / 2);
  };
  QORBody* const column = Shapes::Box(&factory, 20, 10, 60, {10, -5, 0});
  QORBody* const solid =
      Shapes::Combined(&factory, kUnite, shaft(30), Shapes::Combined(&factory, kCommon, shaft(31), column));
  QORListPtrQOREdge edges;
  for (QOREdge* edge : solid->GetEdges()) {
    QORMathPoint middle;
    QORTopTools::EvalMiddle(edge, middle);
    if (middle.GetZ() > 25 && middle.GetX() > 1 && middle.GetX() < 39) edges.Append(edge);
  }
  Rounded result;
  Fillet(result, solid, edges, 1);
  ASSERT_TRUE(result.body);
  EXPECT_FALSE(result.warning);
  EXPECT_TRUE(Measures::IsValid(result.body));
  EXPECT_EQ(CountStrips(result.body, 1), 2 * (4 + 4));  // one above and one below along each wall and each corner
}

// Walls that lean by 20 degrees, just 0.4 high: the upright fillets are shorter than the way by which the plate and the
// top cut them askew.
TEST(FilletLow, WallsMayLeanMuch) {
  Factory factory;
  const double in = 0.4 * std::tan(M_PI / 9);
  QORBody* const along =
      Shapes::Bar(&factory, {{0, -5, 0}, {20, -5, 0}, {20 - in, -5, 0.4}, {in, -5, 0.4}}, {0, 20, 0});
  QORBody* const across =
      Shapes::Bar(&factory, {{-5, 0, 0}, {-5, 10, 0}, {-5, 10 - in, 0.4}, {-5, in, 0.4}}, {30, 0, 0});
  QORBody* const solid = Shapes::Combined(&factory, kUnite, Shapes::Box(&factory, 40, 30, 10, {-10, -10, -10}),
                                          Shapes::Combined(&factory, kCommon, along, across));
  Rounded result;
  Fillet(result, solid, EdgesWithin(solid), 1);
  ASSERT_TRUE(result.body);
  EXPECT_FALSE(result.warning);
  EXPECT_TRUE(Measures::IsValid(result.body));
  EXPECT_EQ(CountStrips(result.body, 1), 2 * (4 + 4));
  EXPECT_TRUE(JournalIsComplete({solid}, result.body, &result.journal));
}

// A letter L with strokes of 1.2, half as high or deep as the ball: where it meets the plate there is room for a ball,
// and what that leaves ends at the bottom of the groove or on top of the rib. A horizontal cut through it shows the
// outline, moved outwards. Within the L the ball turns if the upright edge is asked for, and always where it passes a
// chamfer without touching it.
TEST(FilletLow, OneBallTakesWallsThatAreLowerThanItself) {
  const Outline letter{{0, 0}, {10, 0}, {10, 1.2}, {1.2, 1.2}, {1.2, 10}, {0, 10}};
  const Outline chamfered{{0, 0}, {10, 0}, {10, 1.2}, {1.6, 1.2}, {1.2, 1.6}, {1.2, 10}, {0, 10}};
  const double height = 0.5, low = 1 - height, around = 40, corners = 5 - 1;
  // The ball is half as wide as s at each height, and so the outline moves by 1 - s: the sums of s and its square.
  const double sum = M_PI / 4 - (low * std::sqrt(1 - low * low) + std::asin(low)) / 2;
  const double squares = height - (1 - std::pow(low, 3)) / 3;
  const double sharp = around * (height - sum) + corners * (height - 2 * sum + squares);
  const double turned = sharp + (1 - M_PI / 4) * squares;
  const struct {
    const char* name;
    Outline outline;
    bool withCorner;
    double change;
    int strips;
  } cases[] = {{"sharp corner", letter, false, sharp, 6},
               {"round corner", letter, true, turned, 7},
               {"chamfer", chamfered, false, turned - 0.4 * 0.4 / 2 * height, 7}};
  for (const bool isGroove : {true, false})
    for (const auto& one : cases) {
      SCOPED_TRACE(std::string(isGroove ? "groove, " : "rib, ") + one.name);
      Factory factory;
      QORBody* const solid = Plate(&factory, one.outline, isGroove ? -height : height);
      QORListPtrQOREdge edges;
      for (QOREdge* edge : EdgesWithin(solid)) {
        QORMathPoint middle;
        QORTopTools::EvalMiddle(edge, middle);
        const bool isCorner = std::abs(middle.GetX() - 1.2) + std::abs(middle.GetY() - 1.2) < 1e-6;
        if (std::abs(middle.GetZ()) < 1e-6 || (one.withCorner && isCorner)) edges.Append(edge);
      }
      ASSERT_EQ(edges.Size(), int(one.outline.size()) + one.withCorner);
      Rounded result;
      Fillet(result, solid, edges, 1);
      ASSERT_TRUE(result.body);
      EXPECT_FALSE(result.warning);
      EXPECT_TRUE(Measures::IsValid(result.body));
      EXPECT_NEAR(std::abs(Measures::Volume(result.body) - Measures::Volume(solid)), one.change, 1e-5);
      EXPECT_EQ(CountStrips(result.body, 1), one.strips);
      EXPECT_TRUE(JournalIsComplete({solid}, result.body, &result.journal));
    }
}

// Bores in a plate, or posts on it, 1.9 from each other: fillets of 1 round them cross between them and meet in an edge
// half way. Where their halves begin in line, so do the fillets.
TEST(FilletLow, FilletsRoundNeighboursMeetOverTheFaceBetween) {
  constexpr double kRadius = 3, kGap = 1.9;
  // How deep the fillet cuts at a distance from the rim, up to there and all round.
  const auto turned = [](double to) {
    constexpr int kSteps = 400;
    double area = 0;
    for (int i = 0; i < kSteps; i++) {
      const double at = to * (i + 0.5) / kSteps;
      area += (1 - std::sqrt(1 - std::pow(1 - at, 2))) * (kRadius + at) * to / kSteps;
    }
    return area;
  };
  // What lies on its own side of the line half way to the neighbour.
  const double half = kRadius + kGap / 2, angle = std::acos(half / (kRadius + 1));
  double beyond = 0;
  constexpr int kSteps = 400;
  for (int i = 0; i < kSteps; i++) {
    const double at = angle * (i + 0.5) / kSteps;
    beyond += (turned(1) - turned(half / std::cos(at) - kRadius)) * 2 * angle / kSteps;
  }
  for (const bool isPost : {false, true})
    for (const int count : {2, 3})
      for (const double turn : {0., 1.}) {
        SCOPED_TRACE(std::string(isPost ? "posts " : "bores ") + std::to_string(count) + (turn > 0 ? ", turned" : ""));
        Factory factory;
        QORBody* solid = Shapes::Box(&factory, 40, 30, 6, {-10, -10, -6});
        for (int i = 0; i < count; i++) {
          const QORMathPoint base(i * (2 * kRadius + kGap), 0, isPost ? -3 : -10);
          QORBody* const round =
              Shapes::Moved(&factory, Shapes::Cylinder(&factory, kRadius, 20, base), base, {0, 0, 1}, turn);
          solid = Shapes::Combined(&factory, isPost ? kUnite : kCut, solid, round);
        }
        QORListPtrQOREdge edges;
        for (QOREdge* edge : EdgesWithin(solid)) {
          QORMathPoint middle;
          QORTopTools::EvalMiddle(edge, middle);
          if (std::abs(middle.GetZ()) < 1e-6) edges.Append(edge);
        }
        ASSERT_EQ(edges.Size(), 2 * count);
        Rounded result;
        Fillet(result, solid, edges, 1);
        ASSERT_TRUE(result.body);
        EXPECT_FALSE(result.warning);
        EXPECT_TRUE(Measures::IsValid(result.body));
        EXPECT_EQ(CountStrips(result.body, 1), 2 * count);
        EXPECT_NEAR(std::abs(Measures::Volume(result.body) - Measures::Volume(solid)),
                    count * 2 * M_PI * turned(1) - 2 * (count - 1) * beyond, 1e-3);
        EXPECT_TRUE(JournalIsComplete({solid}, result.body, &result.journal));
      }
}

// A bore of radius 3 that begins 1.5 beside a wall: a ball of radius 1 in the notch at the foot of the wall comes down
// on the round rim and goes up again. Where it is lowest, its centre lies 2 above that of the rim's fillet.
TEST(FilletLow, ABallComesDownOnTheRimBesideAWall) {
  constexpr double kGap = 1.5;
  for (const double turn : {0., 1., M_PI}) {
    SCOPED_TRACE(turn);
    Factory factory;
    QORBody* const step = Shapes::Combined(&factory, kUnite, Shapes::Box(&factory, 30, 30, 6, {0, -10, -6}),
                                           Shapes::Box(&factory, 10, 30, 12, {-10, -10, -6}));
    const QORMathPoint base(kGap + 3, 5, -10);
    QORBody* const solid = Shapes::Combined(
        &factory, kCut, step, Shapes::Moved(&factory, Shapes::Cylinder(&factory, 3, 20, base), base, {0, 0, 1}, turn));
    QORListPtrQOREdge edges;
    for (QOREdge* edge : solid->GetEdges()) {
      QORMathPoint middle;
      QORTopTools::EvalMiddle(edge, middle);
      if (std::abs(middle.GetZ()) < 1e-6 && middle.GetX() > -1 && middle.GetX() < 10 && middle.GetY() > -9 &&
          middle.GetY() < 19)
        edges.Append(edge);
    }
    ASSERT_EQ(edges.Size(), 3);
    Rounded result;
    Fillet(result, solid, edges, 1);
    ASSERT_TRUE(result.body);
    EXPECT_FALSE(result.warning);
    EXPECT_TRUE(Measures::IsValid(result.body));
    EXPECT_GE(CountStrips(result.body, 1), 5);
    const double height = std::sqrt(4 - std::pow(2 - kGap, 2)) - 1, down = std::sqrt(0.5);
    EXPECT_LT(Measures::Distance(result.body, {1 - down, 5, height - down}), 1e-5);
    EXPECT_LT(Measures::Distance(result.body, {1 - down, 15, 1 - down}), 1e-5);
    EXPECT_TRUE(JournalIsComplete({solid}, result.body, &result.journal));
  }
}

// A round boss over the end of a bar rises 1.5 above it: in the notch on top one ball comes to rest on the fillet of
// the other, and on either side of the bar it has room. Whichever is first touches the wall, and their centres are 2
// apart.
TEST(FilletLow, RimAndFootOfAStepMeetWhereItIsTooLow) {
  for (const double turn : {0., 1., M_PI}) {  // seams in line with the bar, and beside it
    SCOPED_TRACE(turn);
    Factory factory;
    const QORMathPoint base(60, 0, -4);
    QORBody* const boss = Shapes::Moved(&factory, Shapes::Cylinder(&factory, 12, 13.5, base), base, {0, 0, 1}, turn);
    QORBody* const solid = Shapes::Combined(&factory, kUnite, Shapes::Box(&factory, 60, 10, 8, {0, -5, 0}), boss);
    QORListPtrQOREdge edges;
    for (QOREdge* edge : solid->GetEdges()) edges.Append(edge);
    Rounded result;
    Fillet(result, solid, edges, 1);
    ASSERT_TRUE(result.body);
    EXPECT_FALSE(result.warning);
    EXPECT_TRUE(Measures::IsValid(result.body));
    const double apart = std::sqrt(4 - 0.25), down = std::sqrt(0.5);
    const auto offWith = [&](double notch) {
      return std::max(Measures::Distance(result.body, {notch + down, 0, 9 - down}),
                      Measures::Distance(result.body, {notch + apart - down, 0, 8.5 + down}));
    };
    EXPECT_LT(std::min(offWith(47), offWith(49 - apart)), 1e-5);
    EXPECT_TRUE(JournalIsComplete({solid}, result.body, &result.journal));
  }
}

// A ledge 0.3 below a plate whose end is cut off askew, 0.1 beside the step. Its fillets reach 0.36 from that: the
// lower one ends in both faces there.
TEST(FilletLow, AStepEndsInAllFacesBesideIt) {
  Factory factory;
  const std::vector<QORMathPoint> outline{{0, 0, 0}, {20, 0, 0}, {20, 6.1, 0}, {16.1, 10, 0}, {0, 10, 0}};
  QORBody* const solid = Shapes::Combined(&factory, kCut, Shapes::Bar(&factory, outline, {0, 0, 5}),
                                          Shapes::Box(&factory, 22, 5, 1, {-1, 6, 4.7}));
  QORListPtrQOREdge edges;
  for (QOREdge* edge : solid->GetEdges()) {
    QORMathPoint middle;
    QORTopTools::EvalMiddle(edge, middle);
    if (middle.DistanceTo({10, 6, 4.85}) < 0.2) edges.Append(edge);
  }
  ASSERT_EQ(edges.Size(), 2);
  Rounded result;
  Fillet(result, solid, edges, 0.5);
  ASSERT_TRUE(result.body);
  EXPECT_FALSE(result.warning);
  EXPECT_TRUE(Measures::IsValid(result.body));
  EXPECT_EQ(CountStrips(result.body, 0.5), 2);
  const double centre = 6 + std::sqrt(1 - 0.7 * 0.7) / 2;
  for (const double x : {10., 19.9}) {
    const QORMathPoint onStrip(x, 6.15, 5.2 - std::sqrt(0.25 - std::pow(centre - 6.15, 2)));
    EXPECT_LT(Measures::Distance(result.body, onStrip), 1e-6) << x;
  }
  EXPECT_TRUE(JournalIsComplete({solid}, result.body, &result.journal));
}

// A rib 0.5 high all along a plate: both ends of the plate lie there in two parts. What the lower fillet of a step
// adds, the upper one has taken away.
TEST(FilletLow, ARibMayBeFlushWithThePlate) {
  Factory factory;
  QORBody* const solid = Plate(&factory, {{0, -10}, {10, -10}, {10, 20}, {0, 20}}, 0.5);
  const QORListPtrQOREdge edges = EdgesWithin(solid);
  ASSERT_EQ(edges.Size(), 4);
  Rounded result;
  Fillet(result, solid, edges, 1);
  ASSERT_TRUE(result.body);
  EXPECT_FALSE(result.warning);
  EXPECT_TRUE(Measures::IsValid(result.body));
  EXPECT_EQ(CountStrips(result.body, 1), 4);
  EXPECT_NEAR(Measures::Volume(result.body), 40 * 30 * 10 + 10 * 30 * 0.5, 1e-4);
  EXPECT_TRUE(JournalIsComplete({solid}, result.body, &result.journal));
}

// A wall 1.4 thick with a lip on its rim, 0.6 wide and 0.3 high. Both balls at the lip lie so far inwards that the
// fillet of its outer edge has room, too, and so far outwards that the inner one of the wall has.
TEST(FilletLow, ALipLeavesRoomForTheEdgesBesideIt) {
  Factory factory;
  const std::vector<QORMathPoint> profile{{0, 0, 0},      {0, 1.4, 0},  {0, 1.4, 11.7},
                                          {0, 0.6, 11.7}, {0, 0.6, 12}, {0, 0, 12}};
  QORBody* const solid = Shapes::Bar(&factory, profile, {20, 0, 0});
  QORListPtrQOREdge edges;
  for (QOREdge* edge : solid->GetEdges()) {
    QORMathPoint middle;
    QORTopTools::EvalMiddle(edge, middle);
    if (std::abs(middle.GetX() - 10) < 1 && middle.GetZ() > 11) edges.Append(edge);
  }
  ASSERT_EQ(edges.Size(), 4);
  constexpr double kRadius = 0.36;
  Rounded result;
  Fillet(result, solid, edges, kRadius);
  ASSERT_TRUE(result.body);
  EXPECT_FALSE(result.warning);
  EXPECT_TRUE(Measures::IsValid(result.body));
  EXPECT_EQ(CountStrips(result.body, kRadius), 4);
  const double in = kRadius * (1 - std::sqrt(0.5));
  EXPECT_LT(Measures::Distance(result.body, {10, in, 12 - in}), 1e-6);
  EXPECT_LT(Measures::Distance(result.body, {10, 1.4 - in, 11.7 - in}), 1e-6);
}

// A groove in the form of a C, with a tongue of 1 between its strokes: there the ball has no room. All other walls get
// their fillets, which end at the sides of the tongue.
TEST(FilletLow, OneBallTakesThoseWallsThatLeaveItRoom) {
  Factory factory;
  const double height = 0.5, low = 1 - height, around = 10 + 3.4 + 10 + 1.2 + 1.2, corners = 4;
  QORBody* const solid =
      Plate(&factory, {{0, 0}, {10, 0}, {10, 1.2}, {1.2, 1.2}, {1.2, 2.2}, {10, 2.2}, {10, 3.4}, {0, 3.4}}, -height);
  QORListPtrQOREdge rim;
  for (QOREdge* edge : EdgesWithin(solid)) {
    QORMathPoint middle;
    QORTopTools::EvalMiddle(edge, middle);
    if (std::abs(middle.GetZ()) < 1e-6) rim.Append(edge);
  }
  Rounded result;
  Fillet(result, solid, rim, 1);
  ASSERT_TRUE(result.body);
  EXPECT_TRUE(Measures::IsValid(result.body));
  EXPECT_EQ(CountStrips(result.body, 1), 5);
  // As above, the outline moves by 1 - s at each height.
  const double sum = M_PI / 4 - (low * std::sqrt(1 - low * low) + std::asin(low)) / 2;
  const double squares = height - (1 - std::pow(low, 3)) / 3;
  EXPECT_NEAR(Measures::Volume(solid) - Measures::Volume(result.body),
              around * (height - sum) + corners * (height - 2 * sum + squares), 1e-5);
  EXPECT_TRUE(JournalIsComplete({solid}, result.body, &result.journal));
}

// A slot with round ends, 1.5 beside a groove: only its far side has room. There the outline goes on smoothly, so the
// fillet ends in flat faces.
TEST(FilletLow, OneBallStopsWhereTheOutlineGoesOnWithoutRoom) {
  Factory factory;
  const double height = 0.5, low = 1 - height;
  QORBody* solid = Shapes::Box(&factory, 30, 20, 5, {-10, -10, -5});
  solid = Shapes::Combined(&factory, kCut, solid, Shapes::Box(&factory, 10, 2.4, 2, {0, -1.2, -height}));
  for (const double x : {0., 10.})
    solid = Shapes::Combined(&factory, kCut, solid, Shapes::Cylinder(&factory, 1.2, 2, {x, 0, -height}));
  solid = Shapes::Combined(&factory, kCut, solid, Shapes::Box(&factory, 40, 2, 2, {-15, 2.7, -height}));
  QORListPtrQOREdge rim;
  for (QOREdge* edge : solid->GetEdges()) {
    QORMathPoint middle;
    QORTopTools::EvalMiddle(edge, middle);
    if (std::abs(middle.GetZ()) < 1e-6 && std::abs(middle.GetY()) < 1.3 && std::abs(middle.GetX() - 5) < 7)
      rim.Append(edge);
  }
  Rounded result;
  Fillet(result, solid, rim, 1);
  ASSERT_TRUE(result.body);
  EXPECT_TRUE(Measures::IsValid(result.body));
  EXPECT_EQ(CountStrips(result.body, 1), 1);
  const double sum = M_PI / 4 - (low * std::sqrt(1 - low * low) + std::asin(low)) / 2;
  EXPECT_NEAR(Measures::Volume(solid) - Measures::Volume(result.body), 10 * (height - sum), 1e-5);
  EXPECT_TRUE(JournalIsComplete({solid}, result.body, &result.journal));
}

// A stroke of 1.6: at each end there is room for one upright fillet of radius 1. The other edge is named with the
// reason.
TEST(FilletLow, TellsWhichUprightEdgesHaveNoRoom) {
  Factory factory;
  QORBody* const solid = Plate(&factory, {{0, 0}, {12, 0}, {12, 1.6}, {0, 1.6}}, 1);
  Rounded result;
  Fillet(result, solid, EdgesWithin(solid), 1);
  ASSERT_TRUE(result.warning);
  EXPECT_TRUE(Measures::IsValid(result.body));
  std::set<double> named;  // by their places
  QORListPtrQORVUXDiagnosis diagnoses;
  result.warning->GetDiagnosisList(diagnoses);
  for (QORVUXDiagnosis* diagnosis : diagnoses) {
    const std::string reason = diagnosis->GetMessageText().CastToCharPtr();
    QORListPtrQORBody places, context;
    diagnosis->GetLocation(places, context);
    for (QORBody* place : places)
      for (QOREdge* edge : place->GetEdges()) {
        QORMathPoint middle;
        QORTopTools::EvalMiddle(edge, middle);
        if (std::abs(middle.GetZ() - 0.5) > 1e-6) continue;
        EXPECT_EQ(reason, "there is no room for two fillets between this edge and the next one");
        named.insert(middle.GetX() + middle.GetY());
      }
    diagnosis->Release();
  }
  EXPECT_EQ(named.size(), 2u);
}

// What stands a little proud of a housing, or lies in it, round corners of that. All edges get their radius. Where it
// is as high everywhere, one fillet adds along straight walls what the other one takes away, and at a corner about the
// height over the square on the radius is at stake: so the housing loses what it would lose alone.
TEST(FilletLow, AStepMayGoRoundCorners) {
  constexpr double kRadius = 0.3;
  const std::vector<QORMathPoint> corner{{0, 0, 0}, {10, 0, 0}, {10, 0, 5}, {3, 0, 5}, {3, 0, 10}, {0, 0, 10}};
  using Maker = std::function<QORBody*(Factory*, double low, double side)>;
  const auto box = [](Factory* factory) { return Shapes::Box(factory, 10, 8, 5); };
  const auto inner = [&](Factory* factory) { return Shapes::Bar(factory, corner, {0, 8, 0}); };
  const struct {
    const char* name;
    std::function<QORBody*(Factory*)> housing;
    Maker whole;
    int corners;
  } cases[] = {
      {"lead", box,
       [&](Factory* factory, double low, double side) {
         return Shapes::Combined(factory, kUnite, box(factory),
                                 Shapes::Box(factory, 3 + side, 2, 2 + low, {7, 3, -low}));
       },
       6},
      {"recess", box,
       [&](Factory* factory, double low, double side) {
         QORBody* const rest = Shapes::Box(factory, 3 - side, 2, 2 - low, {7, 3, low});
         return Shapes::Combined(factory, kCut, box(factory),
                                 Shapes::Combined(factory, kCut, Shapes::Box(factory, 4, 2, 3, {7, 3, -1}), rest));
       },
       6},
      {"lead in an inner corner", inner,
       [&](Factory* factory, double low, double side) {
         const std::vector<QORMathPoint> outline{{2, 3, 4},        {6, 3, 4}, {6, 3, 5 + low}, {3 + side, 3, 5 + low},
                                                 {3 + side, 3, 8}, {2, 3, 8}};
         return Shapes::Combined(factory, kUnite, inner(factory), Shapes::Bar(factory, outline, {0, 2, 0}));
       },
       6},
      {"band all round", box,
       [&](Factory* factory, double low, double side) {
         return Shapes::Combined(factory, kUnite, box(factory),
                                 Shapes::Box(factory, 10 + 2 * side, 2, 5 + 2 * low, {-side, 3, -low}));
       },
       8},
      {"strap over three sides", box,
       [&](Factory* factory, double low, double side) {
         return Shapes::Combined(factory, kUnite, box(factory),
                                 Shapes::Box(factory, 10 + 2 * side, 2, 5 + low, {-side, 3, 0}));
       },
       8},
      {"groove over three sides", box,
       [&](Factory* factory, double low, double side) {
         QORBody* const rest = Shapes::Box(factory, 10 - 2 * side, 2, 6 - low, {side, 3, -1});
         return Shapes::Combined(factory, kCut, box(factory),
                                 Shapes::Combined(factory, kCut, Shapes::Box(factory, 12, 2, 7, {-1, 3, -1}), rest));
       },
       8},
  };
  for (const auto& one : cases)
    for (const auto& [low, side] : {std::array{0.1, 0.1}, {0.01, 0.01}, {0.2, 0.1}}) {
      SCOPED_TRACE(std::string(one.name) + " " + std::to_string(low));
      Factory factory;
      const auto changeOf = [&](QORBody* solid) {
        Rounded result;
        Fillet(result, solid, solid->GetEdges(), kRadius);
        EXPECT_FALSE(result.warning);
        EXPECT_TRUE(Measures::IsValid(result.body));
        EXPECT_GT(CountStrips(result.body, kRadius), 0);
        EXPECT_TRUE(JournalIsComplete({solid}, result.body, &result.journal));
        return Measures::Volume(result.body) - Measures::Volume(solid);
      };
      const double change = changeOf(one.whole(&factory, low, side));
      if (low != side) continue;
      EXPECT_NEAR(change, changeOf(one.housing(&factory)), 1.5 * one.corners * low * kRadius * kRadius);
    }
}

// A cap over the end of a bar, 0.3 higher than that all round. Its sides are a hundred times as long as the rounds of
// its corners: where one ball passes into such a round was taken for a place before the corner.
TEST(FilletLow, AWideCapIsRoundAtItsCorners) {
  for (const double radius : {0.22, 0.24, 0.29}) {
    SCOPED_TRACE(radius);
    Factory factory;
    QORBody* const solid = Shapes::Combined(&factory, kUnite, Shapes::Box(&factory, 20, 24, 24),
                                            Shapes::Box(&factory, 6, 24.6, 24.6, {0, -.3, -.3}));
    Rounded result;
    Fillet(result, solid, solid->GetEdges(), radius);
    EXPECT_FALSE(result.warning);
    EXPECT_TRUE(Measures::IsValid(result.body));
    EXPECT_TRUE(JournalIsComplete({solid}, result.body, &result.journal));
    EXPECT_GT(CountStrips(result.body, radius), 0);
    EXPECT_EQ(SharpEdgesOf(result.body).Size(), 0);
  }
}

// A ledge round a housing, with leads level with it: one ball lies against the housing as if the ledge were wide
// enough, the other one against the rim and the strip of the first, so that their centres are 0.6 apart. Beside the
// leads it comes down to them.
TEST(FilletLow, LeadsMayInterruptALedge) {
  const struct {
    double width, lean;
    int leads;
  } cases[] = {{0.4, 0, 1}, {0.2, 0, 1}, {0.4, 0.2, 1}, {0.4, 0.2, 2}, {0.2, 0.1, 2}};
  for (const auto& [width, lean, leads] : cases) {
    SCOPED_TRACE(std::to_string(width) + " " + std::to_string(lean) + " " + std::to_string(leads));
    Factory factory;
    const auto side = [&](double length) {
      const double top = width + 3 * lean;
      return std::vector<std::array<double, 2>>{{width, 2}, {length - width, 2}, {length - width, 3}, {length - top, 6},
                                                {top, 6},   {width, 3}};
    };
    std::vector<QORMathPoint> along, across;
    for (const auto& [at, height] : side(10)) along.emplace_back(at, 0, height);
    for (const auto& [at, height] : side(8)) across.emplace_back(0, at, height);
    QORBody* const upper = Shapes::Combined(&factory, kCommon, Shapes::Bar(&factory, along, {0, 8, 0}),
                                            Shapes::Bar(&factory, across, {10, 0, 0}));
    QORBody* solid = Shapes::Combined(&factory, kUnite, Shapes::Box(&factory, 10, 8, 3), upper);
    for (int i = 0; i < leads; i++)
      solid = Shapes::Combined(&factory, kUnite, solid, Shapes::Box(&factory, 5, 1.6, 1, {9, 1 + 3. * i, 2}));
    Rounded result;
    Fillet(result, solid, solid->GetEdges(), 0.3);
    EXPECT_FALSE(result.warning);
    EXPECT_TRUE(Measures::IsValid(result.body));
    EXPECT_GT(CountStrips(result.body, 0.3), 0);
    EXPECT_TRUE(JournalIsComplete({solid}, result.body, &result.journal));
    if (lean > 0) continue;
    const double down = 0.3 * std::sqrt(0.5), low = 3.3 - std::sqrt(0.6 * 0.6 - std::pow(0.6 - width, 2));
    EXPECT_LT(Measures::Distance(result.body, {5, width - 0.3 + down, 3.3 - down}), 1e-5);
    EXPECT_LT(Measures::Distance(result.body, {5, 0.3 - down, low + down}), 1e-5);
  }
}

// A pad that stands out by 0.2 round a corner of the block, whose own edge is to stay sharp there: its two sides are
// L-shaped, and too low for a ball of radius 0.5. That is the reason for all edges beside them, also where a fillet of
// the pad's other walls has met them before.
TEST(FilletLow, TellsWhySidesOfAPadRoundACornerStaySharp) {
  Factory factory;
  QORBody* const solid = Shapes::Combined(&factory, kUnite, Shapes::Box(&factory, 20, 20, 10),
                                          Shapes::Box(&factory, 4, 8.2, 4.2, {8, -0.2, -0.2}));
  QORListPtrQOREdge edges;
  for (QOREdge* edge : solid->GetEdges()) {
    QORMathPoint middle;
    QORTopTools::EvalMiddle(edge, middle);
    if (middle.GetY() > -0.15 || middle.GetZ() > -0.15) edges.Append(edge);
  }
  ASSERT_EQ(edges.Size(), solid->GetEdges().Size() - 1);
  Rounded result;
  Fillet(result, solid, edges, 0.5);
  ASSERT_TRUE(result.warning);
  EXPECT_TRUE(Measures::IsValid(result.body));
  std::set<std::string> reasons;
  QORListPtrQORVUXDiagnosis diagnoses;
  result.warning->GetDiagnosisList(diagnoses);
  for (QORVUXDiagnosis* diagnosis : diagnoses) {
    reasons.insert(diagnosis->GetMessageText().CastToCharPtr());
    diagnosis->Release();
  }
  EXPECT_EQ(reasons, std::set<std::string>{"the radius is too large for the faces beside this edge"});
}

// A lead lies in the top of a housing, stands out of that by less than the fillets need, and ends there. Round its end
// the lower ball lies against the housing and against its walls as if they were higher, the upper one against the top
// of the lead and the strip of the first: their centres are 2 r apart.
TEST(FilletLow, ALeadMayEndInAHousing) {
  constexpr double kRadius = 2;
  for (const double height : {0.3, 1., 1.5}) {
    SCOPED_TRACE(height);
    Factory factory;
    QORBody* const solid = Shapes::Combined(&factory, kUnite, Shapes::Box(&factory, 60, 40, 10, {-30, -20, -10}),
                                            Shapes::Box(&factory, 10, 35, 8, {-5, -35, height - 8}));
    Rounded result;
    Fillet(result, solid, solid->GetEdges(), kRadius);
    EXPECT_FALSE(result.warning);
    EXPECT_TRUE(Measures::IsValid(result.body));
    EXPECT_GT(CountStrips(result.body, kRadius), 0);
    EXPECT_TRUE(JournalIsComplete({solid}, result.body, &result.journal));
    // Out of the wall and up, the half of each arc: between its ground and the place where both touch.
    const double drop = 2 * kRadius - height, apart = std::sqrt(4 * kRadius * kRadius - drop * drop);
    const double share = kRadius / std::hypot(apart, drop + 2 * kRadius);
    const double out = share * apart, up = share * (drop + 2 * kRadius);
    for (const auto& [away, above] :
         {std::pair(kRadius - out, kRadius - up), std::pair(kRadius - apart + out, height - kRadius + up)}) {
      EXPECT_LT(Measures::Distance(result.body, {5 + away, -8, above}), 1e-5);
      EXPECT_LT(Measures::Distance(result.body, {0, away, above}), 1e-5);
    }
  }
}

// A lead stands out of its housing by a little less than two radii, and reaches below it. A hundred times smaller, as
// in the smallest packages of all, it gets the same fillets.
TEST(FilletLow, LeadsMayBeTiny) {
  constexpr double kRadius = 0.52;
  for (const double unit : {1., 0.01}) {
    SCOPED_TRACE(unit);
    Factory factory;
    const auto box = [&](double x, double y, double z, const QORMathPoint& corner) {
      return Shapes::Box(&factory, x * unit, y * unit, z * unit,
                         {corner.GetX() * unit, corner.GetY() * unit, corner.GetZ() * unit});
    };
    QORBody* const solid = Shapes::Combined(&factory, kUnite, box(40, 60, 33, {1, -15, 2}), box(25, 30, 20, {0, 0, 0}));
    Rounded result;
    Fillet(result, solid, solid->GetEdges(), kRadius * unit);
    EXPECT_FALSE(result.warning);
    EXPECT_TRUE(Measures::IsValid(result.body));
    EXPECT_EQ(SharpEdgesOf(result.body).Size(), 0);
  }
}

// A low pad on another one that is flush with its ground, and a little beside it: where their sides are in line, the
// border on the ground goes straight on from the pad's corner. Like any pad it loses next to nothing but its corners.
TEST(FilletLow, APadMayLieBesideAnotherOne) {
  for (const double aside : {0., 2.5}) {
    SCOPED_TRACE(aside);
    Factory factory;
    const auto inlay = [&] { return Shapes::Box(&factory, 15, 8, 3, {0, 0, -3}); };
    QORBody* const plate = Shapes::Combined(
        &factory, kUnite, Shapes::Combined(&factory, kCut, Shapes::Box(&factory, 40, 30, 10, {-10, -10, -10}), inlay()),
        inlay());
    QORBody* const solid = Shapes::Combined(&factory, kUnite, plate, Shapes::Box(&factory, 15, 8, 0.3, {-aside, 0, 0}));
    Rounded result;
    Fillet(result, solid, EdgesWithin(solid), 2);
    EXPECT_FALSE(result.warning);
    EXPECT_TRUE(Measures::IsValid(result.body));
    EXPECT_TRUE(JournalIsComplete({solid}, result.body, &result.journal));
    EXPECT_NEAR(Measures::Volume(solid) - Measures::Volume(result.body), 4 * CornerLoss(0.3, 2), 1e-4);
  }
}

// Each edge has an account in the ledger: all of a box get their radius, and the two upright edges of the stroke above
// that have no room are told with the reason.
TEST(FilletLow, ALedgerTellsWhatWasTriedWithEachEdge) {
  Factory factory;
  QORBody* const box = Shapes::Box(&factory, 10, 10, 10);
  QORBody* const stroke = Plate(&factory, {{0, 0}, {12, 0}, {12, 1.6}, {0, 1.6}}, 1);
  QORVUXOutput text(QORUnicodeString(), 3);
  QORVUXOutput* const former = QORVUXOutput::SetCurrent(&text);
  const auto accountsOf = [&](QORBody* solid, const QORListPtrQOREdge& edges) {
    const size_t before = std::string(text.Get()).size();
    Rounded result;
    Fillet(result, solid, edges, 1);
    std::istringstream lines(std::string(text.Get()).substr(before));
    std::vector<std::string> accounts;
    for (std::string line; std::getline(lines, line);)
      if (line.starts_with("edge at"))
        accounts.push_back(line);
      else if (!accounts.empty())  // the heading comes first
        accounts.back() += line;
    return accounts;
  };
  const auto count = [](const std::vector<std::string>& accounts, const char* words) {
    return std::ranges::count_if(accounts, [&](const std::string& one) { return one.find(words) != one.npos; });
  };
  EXPECT_TRUE(accountsOf(box, box->GetEdges()).empty());  // nobody has asked for it
  setenv("QORFilletLedger", "1", 1);
  const std::vector<std::string> round = accountsOf(box, box->GetEdges());
  const std::vector<std::string> crowded = accountsOf(stroke, EdgesWithin(stroke));
  unsetenv("QORFilletLedger");
  QORVUXOutput::SetCurrent(former);
  EXPECT_EQ(round.size(), 12u);
  EXPECT_EQ(count(round, "radius 1"), 12);
  EXPECT_EQ(count(round, ": round"), 12);
  EXPECT_EQ(crowded.size(), 12u);
  EXPECT_GE(count(crowded, "there is no room for two fillets between this edge and the next one (FilletLow.cpp:"), 2);
}

// Two plates on each other, one of them turned: their edges cross, and where a ridge runs on as a notch no strip can
// end. A patch leads from one to the other.
TEST(FilletLow, PatchesCloseCornersInWhichPlatesCross) {
  for (const double degrees : {30., 60.}) {
    SCOPED_TRACE(degrees);
    Factory factory;
    QORBody* const upper = Shapes::Moved(&factory, Shapes::Box(&factory, 20, 20, 5, {-10, -10, 0}), {0, 0, 0},
                                         {0, 0, 1}, degrees * M_PI / 180);
    QORBody* const solid = Shapes::Combined(&factory, kUnite, Shapes::Box(&factory, 20, 20, 5, {-10, -10, -5}), upper);
    QORListPtrQOREdge edges;
    for (QOREdge* edge : solid->GetEdges()) {
      QORMathPoint middle;
      QORTopTools::EvalMiddle(edge, middle);
      if (std::abs(middle.GetZ()) < 1e-6) edges.Append(edge);
    }
    ASSERT_EQ(edges.Size(), 24);
    Rounded result;
    Fillet(result, solid, edges, 0.4);
    ASSERT_TRUE(result.body);
    EXPECT_FALSE(result.warning);
    EXPECT_TRUE(Measures::IsValid(result.body));
    EXPECT_TRUE(Measures::CanBeMeshed(result.body, 0.04));
    EXPECT_EQ(CountStrips(result.body, 0.4), 24);
    EXPECT_TRUE(JournalIsComplete({solid}, result.body, &result.journal));
  }
}

// V-shaped grooves that cross just on a side of their plate: two floors, the ridge between them and both outlines on
// the side meet in one point.
TEST(FilletLow, PatchesCloseCornersInWhichGroovesCross) {
  Factory factory;
  QORBody* solid = Shapes::Box(&factory, 10, 16, 5, {0, -8, -5});
  for (const double turn : {-0.6, 0.6}) {
    QORBody* const groove = Shapes::Bar(&factory, {{-1.2, -20, 0.2}, {0, -20, -1.2}, {1.2, -20, 0.2}}, {0, 40, 0});
    solid = Shapes::Combined(&factory, kCut, solid, Shapes::Moved(&factory, groove, {0, 0, 0}, {0, 0, 1}, turn));
  }
  QORListPtrQOREdge edges;
  for (QOREdge* edge : solid->GetEdges()) {
    QORMathPoint middle;
    QORTopTools::EvalMiddle(edge, middle);
    if (middle.GetZ() < -0.1 && middle.GetZ() > -2 && std::abs(middle.GetY()) < 7) edges.Append(edge);
  }
  ASSERT_EQ(edges.Size(), 5);
  Rounded result;
  Fillet(result, solid, edges, 0.4);
  ASSERT_TRUE(result.body);
  EXPECT_FALSE(result.warning);
  EXPECT_TRUE(Measures::IsValid(result.body));
  EXPECT_TRUE(Measures::CanBeMeshed(result.body, 0.04));
  EXPECT_EQ(CountStrips(result.body, 0.4), 5);
  EXPECT_TRUE(JournalIsComplete({solid}, result.body, &result.journal));
}

// A ramp that rises smoothly from a plate is cut off beside a straight line: the step there begins in a point, where
// ridge and notch touch. Where it is lower than the ball, the strip ends on the plate below.
TEST(FilletLow, AStepMayFadeOut) {
  Factory factory;
  constexpr double kBend = 100, kSlope = 0.3, kRadius = 0.1, kLength = 30;
  QORBody* const bar =
      Shapes::Bar(&factory, {{0, 0, 0}, {0, kLength, kSlope * kLength}, {0, kLength, 20}, {0, 0, 20}}, {5, 0, 0});
  QORBody* const ramp = Shapes::Combined(&factory, kCut, bar, Shapes::Cylinder(&factory, kBend, 60, {kBend, 0, -20}));
  QORBody* const body = Shapes::Combined(&factory, kUnite, Shapes::Box(&factory, 1, 40, 30, {-1, -10, -10}), ramp);
  QORListPtrQOREdge ridge;
  for (QOREdge* edge : body->GetEdges()) {
    QORMathPoint middle;
    QORTopTools::EvalMiddle(edge, middle);
    if (middle.GetX() > 0.1 && middle.GetY() < kLength - 1 && middle.GetZ() < 8) ridge.Append(edge);
  }
  ASSERT_EQ(ridge.Size(), 1);
  Rounded rounded;
  Fillet(rounded, body, ridge, kRadius);
  ASSERT_TRUE(rounded.body);
  EXPECT_TRUE(rounded.body->IsSound());
  EXPECT_EQ(CountStrips(rounded.body, kRadius), 1);
  // Across the ridge a corner between two tangents goes, as far down as the step reaches.
  double loss = 0;
  constexpr int kSteps = 3000;
  for (int i = 0; i < kSteps; i++) {
    const double along = kLength * (i + 0.5) / kSteps, rise = along / std::sqrt(kBend * kBend - along * along);
    const double height = kBend - std::sqrt(kBend * kBend - along * along);
    const double turn = std::acos(-rise * kSlope / std::sqrt((1 + rise * rise) * (1 + kSlope * kSlope)));
    const double left = std::max(0., 1 - height / kRadius);  // of the radius, below the step
    const double share =
        (1 - left - M_PI / 4 + (left * std::sqrt(1 - left * left) + std::asin(left)) / 2) / (1 - M_PI / 4);
    loss += share * kRadius * kRadius * (std::tan(turn / 2) - turn / 2) * std::sqrt(1 + kSlope * kSlope + rise * rise) *
            kLength / kSteps;
  }
  EXPECT_NEAR(Measures::Volume(body) - Measures::Volume(rounded.body), loss, 0.005 * loss);
}

// A letter L engraved by two cuts: seams lie within its floor and its walls. They go with the fillets, where the caller
// lets them, but for those round a part of the floor that he wants to keep.
TEST(FilletLow, SeamsOfKeptFacesStay) {
  for (const bool isKept : {false, true}) {
    SCOPED_TRACE(isKept);
    Factory factory;
    const auto strokeOf = [&](double x, double y) { return Shapes::Box(&factory, x, y, 1.5, {5, 5, 3.5}); };
    QORBody* const plate = Shapes::Combined(&factory, kCut, Shapes::Box(&factory, 20, 20, 5), strokeOf(4, 10));
    QORBody* const body = Shapes::Combined(&factory, kCut, plate, strokeOf(10, 4));
    const std::array floors{Shapes::FaceAt(body, {7, 12, 3.5}), Shapes::FaceAt(body, {13, 7, 3.5})};
    ASSERT_NE(floors[0], floors[1]);
    QORListPtrQORCell kept;
    if (isKept) kept.Append(floors[0]);
    QORDynFilletRadius radius(1);
    QORListPtrQORDynFilletRadius radii;
    radii.Append(&radius);
    QORDynEdgeFilletRibbon ribbon(SharpEdgesOf(body), radii, 0, {});
    QORVUXJournalList journal(0);
    const std::unique_ptr<QORDynAdvancedFillet> fillet(
        QORCreateDynAdvancedFillet(&factory, QORTopData(0, &journal), body));
    fillet->SetMultiRibbonSafeMode(true);
    fillet->SetRemovesSeams(kept);
    fillet->Append(&ribbon);
    fillet->Run();
    QORBody* const rounded = fillet->GetResult();
    EXPECT_TRUE(rounded->IsSound());
    EXPECT_TRUE(JournalIsComplete({body}, rounded, &journal));
    std::array<std::set<QORGeometry*>, 2> images;
    for (const size_t i : {0, 1}) {
      QORListPtrQORGeometry lasts;
      journal.FindLasts(floors[i], lasts);
      for (QORGeometry* last : lasts)
        if (auto* const face = dynamic_cast<QORFace*>(last);
            face && !dynamic_cast<QORFilletSurface*>(face->GetSurface()))
          images[i].insert(face);
    }
    EXPECT_EQ(images[0] == images[1], !isKept);
  }
}

// A ball of 0.5 passes a step of 0.1 and ends on the floor below, 0.2 behind the notch. That line was no notch before.
TEST(FilletLow, ALineElsewhereReplacesNoNotch) {
  Factory factory;
  QORBody* const body =
      Shapes::Bar(&factory, {{0, 0, 0}, {10, 0, 0}, {10, 0, 4}, {5, 0, 4}, {5, 0, 4.1}, {0, 0, 4.1}}, {0, 10, 0});
  QORListPtrQOREdge ridge;
  ridge.Append(Shapes::EdgeAt(body, {5, 5, 4.1}));
  Rounded rounded;
  Fillet(rounded, body, ridge, 0.5);
  ASSERT_TRUE(rounded.body);
  EXPECT_EQ(CountStrips(rounded.body, 0.5), 1);
  EXPECT_TRUE(Shapes::EdgeAt(rounded.body, {4.8, 5, 4}));
  EXPECT_TRUE(JournalIsComplete({body}, rounded.body, &rounded.journal));
  QORListPtrQORGeometry lasts;
  rounded.journal.FindLasts(Shapes::EdgeAt(body, {5, 5, 4}), lasts);
  EXPECT_EQ(lasts.Size(), 0);
}

// Where the next wall of the step turns away, the strip ends in a flat face. The edge between both walls bounds it now.
TEST(FilletLow, TheEdgeBesideAFlatEndStays) {
  Factory factory;
  QORBody* const body = Plate(&factory, {{0, 0}, {10, 0}, {10, 5}, {8, 12}, {0, 12}}, 0.1);
  QORListPtrQOREdge ridge;
  ridge.Append(Shapes::EdgeAt(body, {10, 2.5, 0.1}));
  Rounded rounded;
  Fillet(rounded, body, ridge, 0.5);
  ASSERT_TRUE(rounded.body);
  EXPECT_EQ(CountStrips(rounded.body, 0.5), 1);
  EXPECT_EQ(Shapes::EdgeAt(rounded.body, {10, 5, 0.05}), Shapes::EdgeAt(body, {10, 5, 0.05}));
  EXPECT_TRUE(JournalIsComplete({body}, rounded.body, &rounded.journal));
}
