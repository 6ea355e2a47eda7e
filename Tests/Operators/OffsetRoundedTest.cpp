// Boxes whose edges are rounded by different radii: what every housing looks like.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>

#include "Operators/Assemble.h"
#include "Operators/Offset.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/RoundedBox.h"
#include "Support/Shapes.h"
#include "Support/TurnedAndMilled.h"

namespace {

constexpr double kPi = M_PI, kSize[] = {40, 30, 20}, kHole = 3, kBoss = 3, kBossHeight = 5;

struct RoundedCase {
  const char* name;
  Shapes::Rounds rounds;
  bool hasHole = false, hasBoss = false;  // through its middle, and on its top
};

double FallOf(double iRadius, double iFromEdge) {
  return iFromEdge < iRadius ? iRadius - std::sqrt(iFromEdge * (2 * iRadius - iFromEdge)) : 0;
}

// What two rounds take away over a square corner, within the third one.
double LostInCorner(double iAlongX, double iAlongY, double iUpright, double iSide) {
  constexpr int kSteps = 400;
  double lost = 0;
  for (int i = 0; i < kSteps; i++)
    for (int j = 0; j < kSteps; j++) {
      const double x = iSide * (i + 0.5) / kSteps, y = iSide * (j + 0.5) / kSteps;
      if (x < iUpright && y < iUpright && std::hypot(iUpright - x, iUpright - y) > iUpright) continue;
      lost += std::max(FallOf(iAlongX, y), FallOf(iAlongY, x));
    }
  return lost * std::pow(iSide / kSteps, 2);
}

struct Expected {
  double volume, corners;  // the patches in the corners take away up to so much more
};

// After all faces have moved out by this way. A round that is used up leaves a sharp edge.
Expected VolumeAfter(const RoundedCase& iCase, double iWay) {
  const auto moved = [&](double radius) { return radius > 0 ? std::max(0., radius + iWay) : 0; };
  const double x = kSize[0] + 2 * iWay, y = kSize[1] + 2 * iWay, z = kSize[2] + 2 * iWay, gap = 1 - kPi / 4;
  const double upright = moved(iCase.rounds.upright), bottom = moved(iCase.rounds.bottom);
  Expected expected{x * y * z - (iCase.rounds.hasSharpEdge ? 3 : 4) * gap * upright * upright * z, 0};
  for (const auto& [alongX, alongY] :
       {std::pair(moved(iCase.rounds.alongX), moved(iCase.rounds.alongY)), std::pair(bottom, bottom)}) {
    const double side = std::max({alongX, alongY, upright});
    if (std::max(alongX, alongY) == 0) continue;
    expected.volume -= 2 * gap * (alongX * alongX * (x - 2 * side) + alongY * alongY * (y - 2 * side));
    for (int corner = 0; corner < 4; corner++)
      expected.volume -= LostInCorner(alongX, alongY, corner == 0 && iCase.rounds.hasSharpEdge ? 0 : upright, side);
    expected.corners += 4 * (2 - std::sqrt(2) - kPi / 6) * std::pow(side, 3);  // a ball in place of three cylinders
  }
  if (iCase.hasHole) expected.volume -= kPi * std::pow(std::max(0., kHole - iWay), 2) * z;
  if (iCase.hasBoss) expected.volume += kPi * std::pow(kBoss + iWay, 2) * kBossHeight;
  return expected;
}

class RoundedBox : public testing::TestWithParam<RoundedCase> {};

TEST_P(RoundedBox, MovesByAnyDistance) {
  QORGeoFactory factory;
  QORBody* solid = Shapes::RoundedBox(&factory, GetParam().rounds);
  const auto combine = [&](int how, QORBody* other) {
    const std::unique_ptr<QORTopOperator> both(QORPGMCreateDynBoolean(&factory, QORTopData(), how, solid, other));
    both->Run();
    solid = both->GetResult();
  };
  if (GetParam().hasHole) combine(3, Shapes::Cylinder(&factory, kHole, 30, {20, 15, -5}));
  if (GetParam().hasBoss) combine(1, Shapes::Cylinder(&factory, kBoss, 10 + kBossHeight, {12, 12, 10}));
  for (const double way : {0.02, 1., 3., -0.5, -1., -1.5, -2.5}) {
    SCOPED_TRACE(way);
    QORVUXJournalList journal(0);
    QORThickPlus offset(QORTopData(0, &journal), solid, -way);
    offset.SetLocalRegularization(1);
    offset.Run();
    QORBody* const result = offset.GetResult();
    ASSERT_TRUE(result);
    EXPECT_TRUE(Measures::IsValid(result));
    EXPECT_TRUE(JournalIsComplete({solid}, result, &journal));
    const Expected expected = VolumeAfter(GetParam(), way);
    EXPECT_LT(Measures::Volume(result), expected.volume + 1e-6 * expected.volume);
    EXPECT_GT(Measures::Volume(result), expected.volume - expected.corners - 1e-6 * expected.volume);
  }
}

INSTANTIATE_TEST_SUITE_P(All, RoundedBox,
                         testing::Values(RoundedCase{"SmallUpright", {2, 2, 1}}, RoundedCase{"SmallTop", {1, 1, 2}},
                                         RoundedCase{"ThreeRadii", {1, 2, 3}},
                                         RoundedCase{"ThreeRadiiAllRound", {2, 3, 1, 1}},
                                         RoundedCase{"OneSharpEdge", {2, 2, 1, 0, true}},
                                         RoundedCase{"WithHoleAndBoss", {2, 2, 1}, true, true}),
                         [](const auto& info) { return std::string(info.param.name); });

// Corners of 60 and 108 degrees: the block grows into one that is larger from the start, with larger rounds. Only the
// patches in its corners differ a little.
TEST(RoundedPrism, GrowsAtCornersThatAreNotSquare) {
  constexpr double kInner = 15, kHeight = 12, kUpright = 1, kUpper = 2;
  QORGeoFactory factory;
  for (const int corners : {3, 5})
    for (const double way : {0.5, 2.4}) {
      SCOPED_TRACE(testing::Message() << corners << " corners by " << way);
      QORBody* const prism = Shapes::RoundedPrism(&factory, corners, kInner, 0, kHeight, kUpright, kUpper);
      QORVUXJournalList journal(0);
      QORThickPlus offset(QORTopData(0, &journal), prism, -way);
      offset.Run();
      QORBody* const result = offset.GetResult();
      ASSERT_TRUE(result);
      EXPECT_TRUE(Measures::IsValid(result));
      EXPECT_TRUE(JournalIsComplete({prism}, result, &journal));
      const double expected = Measures::Volume(
          Shapes::RoundedPrism(&factory, corners, kInner + way, -way, kHeight + way, kUpright + way, kUpper + way));
      EXPECT_NEAR(Measures::Volume(result), expected, 3e-4 * expected);
    }
}

// The rim of a pocket is rounded wider than its inner corner. Once the growth uses that one up, the rim ends in a tip
// over the corner, and below it the walls are sharp.
TEST(RoundedNotch, GrowsBeyondItsInnerCorner) {
  constexpr double kUpright = 1, kUpper = 2, kCentre = 16, kTop = 12;
  constexpr int kSteps = 20000;
  QORGeoFactory factory;
  QORBody* const block = Shapes::BlockWithRoundedNotch(&factory, kUpright, kUpper);
  for (const double way : {0.5, 1.2, 2.5}) {
    SCOPED_TRACE(way);
    QORVUXJournalList journal(0);
    QORThickPlus offset(QORTopData(0, &journal), block, -way);
    offset.SetLocalRegularization(1);
    offset.Run();
    QORBody* const result = offset.GetResult();
    ASSERT_TRUE(result);
    EXPECT_TRUE(Measures::IsValid(result));
    EXPECT_TRUE(JournalIsComplete({block}, result, &journal));
    // At each height the notch is a quarter plane from the centre of its corner on, wider by what is left of the
    // radius.
    const double x = 40 + way - kCentre, y = 30 + way - kCentre, rim = kUpper + way;
    double notch = 0;
    for (int i = 0; i < kSteps; i++) {
      const double height = (kTop + 2 * way) * (i + 0.5) / kSteps, fromTop = kTop + 2 * way - height;
      const double left = kUpright - way + FallOf(rim, fromTop);
      notch += (x + left) * (y + left) - (left > 0 ? (1 - kPi / 4) * left * left : 0);
    }
    notch *= (kTop + 2 * way) / kSteps;
    const double expected = (40 + 2 * way) * (30 + 2 * way) * (kTop + 2 * way) - notch;
    EXPECT_NEAR(Measures::Volume(result), expected, 1e-5 * expected);
  }
}

// Of three rounds that meet in a skew corner one is used up. Of the patch between them first a side goes, then all.
TEST(RoundedCorner, LosesItsPatchWithOneOfItsRounds) {
  QORGeoFactory factory;
  for (const double way : {1.2, 1.5, 1.8, 2.5}) {
    SCOPED_TRACE(way);
    const double left = 3 - way;
    QORThickPlus offset(QORTopData(), Shapes::SkewBlockWithRoundedCorner(&factory), way);
    offset.SetLocalRegularization(1);
    offset.Run();
    ASSERT_TRUE(Measures::IsValid(offset.GetResult()));
    // Its leaning sides look along (-300, 60, 40) and (15, 0, -2).
    const double steep = std::hypot(300, 60, 40), lean = std::hypot(1, 2. / 15);
    const double width = 20 - 2 * way, height = 15 - 2 * way;
    const double sharp = (30 - 4 / 2. - way * (steep / 300 + lean)) * width * height;
    const auto roundOf = [&](double iCosine, double iLength) {  // what it takes from a sharp edge
      const double half = std::acos(iCosine) / 2;
      return left * left * (std::tan(half) - half) * iLength;
    };
    const double rounds = roundOf(-40 / steep, width * std::hypot(1, 0.2)) + roundOf(-60 / steep, height * lean);
    EXPECT_NEAR(Measures::Volume(offset.GetResult()), sharp - rounds, 0.25 * left * left * left);  // they cross there
  }
}

QORBody* Grown(QORBody* iSolid, double iWay) {
  QORVUXJournalList journal(0);
  QORThickPlus offset(QORTopData(0, &journal), iSolid, -iWay);
  offset.SetLocalRegularization(1);
  offset.Run();
  EXPECT_TRUE(Measures::IsValid(offset.GetResult()));
  EXPECT_TRUE(JournalIsComplete({iSolid}, offset.GetResult(), &journal));
  return offset.GetResult();
}

// At its narrow end the round is a hundredth as wide as it is long and less, and not far beyond it there is none.
TEST(WideningRound, GrowsFromASmallRadius) {
  constexpr double kGap = 1 - kPi / 4, kWidest = 3;
  for (const double narrow : {0.1, 0.05, 0.02})
    for (const double way : {0.1, 0.3, 1.}) {
      SCOPED_TRACE(testing::Message() << narrow << " by " << way);
      QORGeoFactory factory;
      QORBody* const box = Shapes::BoxWithWideningRound(&factory, narrow, kWidest);
      // The radius grows alike from both ends, so that its mean is known; that of its square is told by the volume.
      const double squares = (10 * 20 * 30 - Measures::Volume(box)) / kGap;
      const double ends = way * (std::pow(narrow + way, 2) + std::pow(kWidest + way, 2));
      const double lost = kGap * (squares + way * 30 * (narrow + kWidest) + way * way * 30 + ends);
      const double sharp = (10 + 2 * way) * (20 + 2 * way) * (30 + 2 * way);
      EXPECT_NEAR(Measures::Volume(Grown(box, way)), sharp - lost, 0.01 * lost);
    }
}

// The radius of such a round, as OCCT lets it grow along the edge.
double WidthAt(double iShare, double iFrom, double iTo) {
  const double rest = 1 - iShare;
  return iFrom +
         (iTo - iFrom) * (3. / 7 * rest * rest * iShare + 18. / 7 * rest * iShare * iShare + iShare * iShare * iShare);
}

double SumOfSquares(double iFrom, double iTo, double iWay) {
  constexpr int kSteps = 3000;
  const double least = std::max(0., -iWay), height = 30 - 2 * least;
  double sum = 0;
  for (int i = 0; i < kSteps; i++) {
    const double at = least + height * (i + 0.5) / kSteps;
    sum += std::pow(std::max(0., WidthAt(at / 30, iFrom, iTo) + iWay), 2) * height / kSteps;
  }
  return sum;
}

// It begins in a point, which opens to an arc, or as narrow as makes no difference.
TEST(WideningRound, GrowsFromNoRadius) {
  constexpr double kGap = 1 - kPi / 4, kWidest = 3;
  for (const double narrow : {0., 0.001, 0.01})
    for (const double way : {0.07, 0.2}) {
      SCOPED_TRACE(testing::Message() << narrow << " by " << way);
      QORGeoFactory factory;
      QORBody* const box = Shapes::BoxWithWideningRound(&factory, narrow, kWidest);
      ASSERT_NEAR(10 * 20 * 30 - Measures::Volume(box), kGap * SumOfSquares(narrow, kWidest, 0), 1e-3);
      QORBody* const grown = Grown(box, way);
      EXPECT_EQ(grown->GetFaces().Size(), 7);
      const double ends = way * (std::pow(narrow + way, 2) + std::pow(kWidest + way, 2));
      const double lost = kGap * (SumOfSquares(narrow, kWidest, way) + ends);
      EXPECT_NEAR(Measures::Volume(grown), (10 + 2 * way) * (20 + 2 * way) * (30 + 2 * way) - lost, 3e-3 * lost);
    }
}

// Where the round is narrower than the way a sharp edge is left of it.
TEST(WideningRound, ShrinksBeyondItsNarrowEnd) {
  constexpr double kGap = 1 - kPi / 4, kWidest = 3;
  for (const double narrow : {0., 0.01, 0.1})
    for (const double way : {0.15, 0.4}) {
      SCOPED_TRACE(testing::Message() << narrow << " by " << way);
      QORGeoFactory factory;
      QORBody* const shrunk = Grown(Shapes::BoxWithWideningRound(&factory, narrow, kWidest), -way);
      EXPECT_EQ(shrunk->GetFaces().Size(), 7);
      const double lost = kGap * SumOfSquares(narrow, kWidest, -way);
      EXPECT_NEAR(Measures::Volume(shrunk), (10 - 2 * way) * (20 - 2 * way) * (30 - 2 * way) - lost, 0.01 * lost);
    }
}

// Two of them meet in a mitre, and each leaves a sharp edge at its own end. What a solid loses is the way times the
// mean of its areas on that way. They fall with the way as those of a box do, by -8 (10 + 20 + 30) + 24 way.
TEST(WideningRound, ShrinksBesideAnother) {
  for (const double narrow : {0., 0.01, 0.05})
    for (const double way : {0.07, 0.15, 0.3}) {
      SCOPED_TRACE(testing::Message() << narrow << " by " << way);
      QORGeoFactory factory;
      QORBody* const box = Shapes::BoxWithWideningRounds(&factory, narrow, 3);
      const double rounds = 10 * 20 * 30 - Measures::Volume(box);
      QORBody* const shrunk = Grown(box, -way);
      EXPECT_EQ(shrunk->GetFaces().Size(), 8);
      const double ends = 0.5 * (Measures::Area(box) + Measures::Area(shrunk));
      EXPECT_NEAR(Measures::Volume(box) - Measures::Volume(shrunk), way * ends - 2 * std::pow(way, 3), 2e-3 * rounds);
    }
}

// The walls of the arm touch the bottom of the boss where its round begins. Once they have moved out they pass beside
// that: the arm ends below the round, where it began before.
TEST(RoundedBoss, GrowsWithAnArmAsWideAsItsBottom) {
  constexpr int kSteps = 20000;
  for (const double way : {0.2, 1.}) {
    SCOPED_TRACE(way);
    QORGeoFactory factory;
    const double wall = 12 + way, round = 3 + way;
    const auto halfWithin = [&](double radius) {  // of a disc, between the walls
      if (radius <= wall) return kPi / 2 * radius * radius;
      return wall * std::sqrt(radius * radius - wall * wall) + radius * radius * std::asin(wall / radius);
    };
    double common = halfWithin(15 + way) * (5 + way), boss = kPi * std::pow(15 + way, 2) * (17 + way);
    for (int i = 0; i < kSteps; i++) {
      const double radius = 12 + std::sqrt(std::pow(round, 2) - std::pow(round * (1 - (i + 0.5) / kSteps), 2));
      common += halfWithin(radius) * round / kSteps;
      boss += kPi * radius * radius * round / kSteps;
    }
    const double expected = boss + (40 + way) * 2 * wall * (8 + 2 * way) - common;
    EXPECT_NEAR(Measures::Volume(Grown(Shapes::LeverWithRoundedBoss(&factory), way)), expected, 0.01);
  }
}

// Moved farther than the round is wide at its point, its side there misses the foot of the boss by more than that. It
// grows as one that touches the foot exactly.
TEST(RoundedBoss, GrowsWithARoundThatLeansOffItsFoot) {
  for (const double way : {0.3, 1.}) {
    QORGeoFactory factory;
    const double exact = Measures::Volume(Grown(Shapes::PlateBesideBoss(&factory, 0), way));
    for (const double lean : {0.5, -0.5, 2., -2.}) {
      SCOPED_TRACE(testing::Message() << lean << " by " << way);
      EXPECT_NEAR(Measures::Volume(Grown(Shapes::PlateBesideBoss(&factory, lean), way)), exact, 0.03);
    }
  }
}

// The round ends at the edge of the step, a little before it comes to the bottom, and goes on straight from there.
TEST(RoundedPocket, GrowsBesideAStep) {
  constexpr double kCorner = 3.5, kGap = 1 - kPi / 4;
  for (const double strip : {2.95, 2.98})
    for (const double way : {0.5, 1.}) {
      SCOPED_TRACE(testing::Message() << strip << " by " << way);
      QORGeoFactory factory;
      const double height = 20 + 2 * way, corner = kCorner - way, round = 3 + way;
      const double pocket = ((30 - 2 * way) * (15 - 2 * way) - 4 * kGap * corner * corner) * height;
      // What the round takes away is a triangle with a hollow side, led round the pocket.
      const double middle = (10 - 3 * kPi) / (12 * kGap) * round;  // from the wall
      const double rim = kGap * round * round * (90 - 8 * kCorner + 2 * kPi * (corner + middle));
      const double expected =
          (50 + 2 * way) * (40 + 2 * way) * height - pocket - (50 + 2 * way) * (15 - strip) * 6 - rim;
      const double straight = (3 - strip) / 3 * std::pow(way + 3 - strip, 2) * 30;  // above the bottom, at most
      EXPECT_NEAR(Measures::Volume(Grown(Shapes::BlockWithRoundBesideStep(&factory, strip), way)), expected, straight);
    }
}

// Two halves of a cylinder, a top and a bottom are left.
TEST(GroovedShaft, GrowsToOneCylinder) {
  QORGeoFactory factory;
  QORBody* const shaft = Grown(Shapes::ShaftWithGroove(&factory), 0.7);
  EXPECT_NEAR(Measures::Volume(shaft), kPi * std::pow(10.7, 2) * 31.4, 1e-6);
  EXPECT_EQ(shaft->GetFaces().Size(), 4);
}

}  // namespace
