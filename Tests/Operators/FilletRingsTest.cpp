#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <memory>
#include <vector>

#include "Operators/Fillet.h"
#include "Support/Combined.h"
#include "Support/FittedCurves.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"

namespace {

const double pi = std::acos(-1.);

struct Rimmed {
  QORBody* body;
  std::vector<QORMathPoint> rim;  // on the edges of both borders
};

// A pipe 20 wide and 11 - w high. Its bore opens to a funnel of 45 degrees, which leaves a flat rim as wide as w. If it
// went on, the funnel would meet the outer wall in a sharp edge at a height of 11.
Rimmed Funnel(QORGeoFactory* iFactory, double iWidth, double iTurned) {
  const double top = 11 - iWidth, inner = 10 - iWidth;
  QORBody* const bore = Shapes::Turned(iFactory, {{0, 0, -1}, {5, 0, -1}, {5, 0, 6}, {11, 0, 12}, {0, 0, 12}});
  const double x = -inner * std::sin(iTurned), y = inner * std::cos(iTurned);
  return {Shapes::Combined(iFactory, 3, Shapes::Cylinder(iFactory, 10, top),
                           Shapes::Moved(iFactory, bore, {0, 0, 0}, {0, 0, 1}, iTurned)),
          {{0, 10, top}, {0, -10, top}, {x, y, top}, {-x, -y, top}}};
}

// A tray 30 x 20 and 6 - w high with walls that lean out by 45 degrees inside.
Rimmed Tray(QORGeoFactory* iFactory, double iWidth) {
  const double top = 6 - iWidth;
  QORBody* const along = Shapes::Bar(iFactory, {{4, -5, 2}, {26, -5, 2}, {31, -5, 7}, {-1, -5, 7}}, {0, 30, 0});
  QORBody* const across = Shapes::Bar(iFactory, {{-5, 4, 2}, {-5, 16, 2}, {-5, 21, 7}, {-5, -1, 7}}, {40, 0, 0});
  return {
      Shapes::Combined(iFactory, 3, Shapes::Box(iFactory, 30, 20, top), Shapes::Combined(iFactory, 2, along, across)),
      {{15, 0, top},
       {15, 20, top},
       {0, 10, top},
       {30, 10, top},
       {15, iWidth, top},
       {15, 20 - iWidth, top},
       {iWidth, 10, top},
       {30 - iWidth, 10, top}}};
}

// A pipe with walls of 1.5, up to 10 from its axis and 20 high. An outer chamfer of 45 degrees, 1 wide, leaves a rim of
// 0.5. The edge below the chamfer is to be rounded, too.
Rimmed ChamferedPipe(QORGeoFactory* iFactory) {
  return {Shapes::Turned(iFactory, {{8.5, 0, 0}, {10, 0, 0}, {10, 0, 19}, {9, 0, 20}, {8.5, 0, 20}}),
          {{0, 10, 19}, {0, -10, 19}, {0, 9, 20}, {0, -9, 20}, {0, 8.5, 20}, {0, -8.5, 20}}};
}

// A shaft of radius 10, 12 high, with a chamfer of 0.3 on its end. The halves of its wall meet elsewhere than those of
// the chamfer, by an angle.
Rimmed ChamferedShaft(QORGeoFactory* iFactory, double iTurned) {
  QORBody* const end = Shapes::Turned(iFactory, {{0, 0, 11.7}, {10, 0, 11.7}, {9.7, 0, 12}, {0, 0, 12}});
  QORBody* const shaft = Shapes::Combined(iFactory, 1, Shapes::Cylinder(iFactory, 10, 11.7),
                                          Shapes::Moved(iFactory, end, {0, 0, 0}, {0, 0, 1}, iTurned));
  const auto at = [](double radius, double angle, double height) {
    return QORMathPoint(radius * std::cos(angle), radius * std::sin(angle), height);
  };
  Rimmed all{shaft, {at(9.7, iTurned + pi / 2, 12), at(9.7, iTurned - pi / 2, 12)}};
  for (const double half : {0., pi}) {  // the lower border has the seams of both
    all.rim.push_back(at(10, half + (iTurned + pi) / 2, 11.7));
    if (iTurned > 0) all.rim.push_back(at(10, half + iTurned / 2, 11.7));
  }
  return all;
}

// What a ball of radius 1 takes from a corner with an upright side: the kite to its centre without the sector between
// both sides.
struct Spandrel {
  explicit Spandrel(double angle) {
    const double half = angle / 2, reach = 1 / std::tan(half), sector = pi / 2 - half;
    area = reach - sector;
    const double kite = reach / 2 * (1. / 3 + (1 + reach * std::sin(angle)) / 3);
    moment = kite - sector * (1 - 2 * std::sin(sector) / (3 * sector) * std::sin(half));
  }
  double area, moment;  // each bit by its distance from the upright side
};

QORBody* Round(const Rimmed& iRimmed, double iRadius, QORVUXJournalList& ioJournal) {
  QORDynFilletRadius radius(iRadius);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORListPtrQOREdge edges;
  for (const QORMathPoint& point : iRimmed.rim) edges.AppendUnique(Shapes::EdgeAt(iRimmed.body, point));
  EXPECT_EQ(edges.Size(), int(iRimmed.rim.size()));
  QORDynEdgeFilletRibbon ribbon(edges, radii, 1, {});
  const std::unique_ptr<QORDynAdvancedFillet> fillet(
      QORCreateDynAdvancedFillet(iRimmed.body->GetFactory(), QORTopData(0, &ioJournal), iRimmed.body));
  fillet->Append(&ribbon);
  fillet->Run();
  return fillet->GetResult();
}

// Such a rim is narrower than both fillets; the ball rolls round it and touches only the walls. Mitres, here four of
// them 3 long, are exact to 0.001.
TEST(FilletRings, GiveWayToOneBallBetweenTheWalls) {
  const Spandrel tip(pi / 4), foot(3 * pi / 4);
  const double funnel = pi * (1100 - 150 - 5. / 3 * 175) - 2 * pi * (10 * tip.area - tip.moment);
  const double tray = 3600 - 4. / 6 * (22 * 12 + 4 * 26 * 16 + 600) - (100 * tip.area - 8 * tip.moment);
  const Spandrel square(pi / 2);
  const double shaft = pi * 1200 - 2 * pi * (10 * square.area - square.moment);
  const double r = 0.6, pipe = pi * (19 * (100 - 72.25) + (1000 - 614.125) / 3 - 1.5 * 72.25) -
                               2 * pi * r * r * (8.5 * tip.area + r * tip.moment + 10 * foot.area - r * foot.moment);
  struct {
    const char* name;
    std::function<Rimmed(QORGeoFactory*)> make;
    double radius, volume, error = 1e-4;
  } const cases[] = {
      {"seams side by side", [](QORGeoFactory* factory) { return Funnel(factory, 0.8, 0); }, 1, funnel},
      {"seams apart", [](QORGeoFactory* factory) { return Funnel(factory, 0.8, 0.9); }, 1, funnel},
      {"with corners", [](QORGeoFactory* factory) { return Tray(factory, 0.8); }, 1, tray, 0.012},
      {"beside a chamfer", ChamferedPipe, r, pipe},
      {"chamfer", [](QORGeoFactory* factory) { return ChamferedShaft(factory, 0); }, 1, shaft},
      {"chamfer with seams apart", [](QORGeoFactory* factory) { return ChamferedShaft(factory, 0.9); }, 1, shaft},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.name);
    QORGeoFactory factory;
    const Rimmed rimmed = one.make(&factory);
    QORVUXJournalList journal;
    QORBody* const result = Round(rimmed, one.radius, journal);
    ASSERT_TRUE(result);
    EXPECT_TRUE(Measures::IsValid(result));
    EXPECT_TRUE(JournalIsComplete({rimmed.body}, result, &journal));
    EXPECT_NEAR(Measures::Volume(result), one.volume, one.error);
  }
}

// A post with round sides, cut off askew. Above the cut lies what is left of its flat end, at most 0.2 wide: it runs
// along an arc, a straight edge and another arc, from one tip to the other. The ball passes it as if the cut went on to
// the walls.
TEST(FilletRings, BandsAlongSeveralEdgesMakeNoDifference) {
  std::vector<double> volumes;
  for (const bool hasBand : {false, true}) {
    SCOPED_TRACE(hasBand);
    QORGeoFactory factory;
    QORBody* post = Shapes::Box(&factory, 20, 10, 25, {0, -5, 0});
    for (const double x : {0, 20})
      post = Shapes::Combined(&factory, 1, post, Shapes::Cylinder(&factory, 5, 25, {x, 0, 0}));
    std::vector<QORMathPoint> below{{-6, -6, -1}, {-6, 6, -1}, {-6, 6, 20.6}, {-6, -6, 14.6}};
    if (hasBand) below = {{-6, -6, -1}, {-6, 6, -1}, {-6, 6, 20}, {-6, 4.8, 20}, {-6, -6, 14.6}};
    Rimmed all{Shapes::Combined(&factory, 2, post, Shapes::Bar(&factory, below, {40, 0, 0})), {}};
    for (QOREdge* edge : all.body->GetEdges()) all.rim.push_back(Measures::Middle(edge));
    QORVUXJournalList journal;
    QORBody* const result = Round(all, 1, journal);
    ASSERT_TRUE(result);
    EXPECT_TRUE(Measures::IsValid(result));
    EXPECT_TRUE(JournalIsComplete({all.body}, result, &journal));
    volumes.push_back(Measures::Volume(result));
  }
  EXPECT_NEAR(volumes[0], volumes[1], 1e-4);
}

// A square hole of 3 opens to a funnel of 45 degrees, with a ledge between both.
QORBody* FunnelWithLedge(QORGeoFactory* iFactory, double iLedge) {
  const double foot = 1.5 + iLedge, low = 5 + foot;
  QORBody* const along =
      Shapes::Bar(iFactory, {{-foot, -5, low}, {foot, -5, low}, {4, -5, 9}, {-4, -5, 9}}, {0, 10, 0});
  QORBody* const across =
      Shapes::Bar(iFactory, {{-5, -foot, low}, {-5, foot, low}, {-5, 4, 9}, {-5, -4, 9}}, {10, 0, 0});
  QORBody* const holed = Shapes::Combined(iFactory, 3, Shapes::Box(iFactory, 10, 10, 8, {-5, -5, 0}),
                                          Shapes::Box(iFactory, 3, 3, 8, {-1.5, -1.5, -1}));
  return Shapes::Combined(iFactory, 3, holed, Shapes::Combined(iFactory, 2, along, across));
}

// Rounds it with a ledge of 0.01 and without one, which must make no difference.
void RoundFunnels(const std::function<QORBody*(QORBody*, double ledge, QORVUXJournalList&)>& iRound) {
  std::vector<double> volumes;
  for (const double ledge : {0., 0.01}) {
    SCOPED_TRACE(ledge);
    QORGeoFactory factory;
    QORBody* const body = FunnelWithLedge(&factory, ledge);
    QORVUXJournalList journal;
    QORBody* const result = iRound(body, ledge, journal);
    ASSERT_TRUE(result);
    EXPECT_TRUE(Measures::IsValid(result));
    EXPECT_TRUE(JournalIsComplete({body}, result, &journal));
    volumes.push_back(Measures::Volume(result));
  }
  EXPECT_NEAR(volumes[0], volumes[1], 1e-3);
}

// A ledge of 0.01 is cut away by the ball of the rim below it, and the notches in the corners of the funnel go on in
// those of the hole.
TEST(FilletRings, LedgesInAFunnelMakeNoDifference) {
  RoundFunnels([](QORBody* body, double, QORVUXJournalList& ioJournal) {
    Rimmed all{body, {}};
    for (QOREdge* edge : body->GetEdges()) all.rim.push_back(Measures::Middle(edge));
    return Round(all, 0.8, ioJournal);
  });
}

// The edges of the hole are to have less than those of the funnel: with leave, both borders of the ledge get that. The
// small strips in the corners of the hole end on the large ones.
TEST(FilletRings, LedgesGetTheSmallerOfTwoRadii) {
  RoundFunnels([](QORBody* body, double ledge, QORVUXJournalList& ioJournal) {
    QORListPtrQOREdge small, large;
    for (QOREdge* edge : body->GetEdges()) {
      const QORMathPoint middle = Measures::Middle(edge);
      const bool isOfHole = std::max(std::abs(middle[0]), std::abs(middle[1])) < 1.5 + 1e-6;
      (isOfHole && middle[2] < 6.5 + ledge + 1e-6 ? small : large).Append(edge);
    }
    QORDynFilletRadius less(0.2), more(0.8);
    QORListPtrQORDynFilletRadius ofSmall, ofLarge;
    ofSmall.Append(&less), ofLarge.Append(&more);
    QORDynEdgeFilletRibbon hole(small, ofSmall, 0, {}), funnel(large, ofLarge, 0, {});
    const std::unique_ptr<QORDynAdvancedFillet> fillet(
        QORCreateDynAdvancedFillet(body->GetFactory(), QORTopData(nullptr, &ioJournal), body));
    fillet->SetFullRounds();
    fillet->Append(&hole), fillet->Append(&funnel);
    fillet->Run();  // throws where an edge stays sharp
    return fillet->GetResult();
  });
}

// The notches of the funnel alone: their strips are wider than the ledge, and run over its corners into the hole.
TEST(FilletRings, NotchesRunOverALedge) {
  RoundFunnels([](QORBody* body, double, QORVUXJournalList& ioJournal) {
    Rimmed notches{body, {}};
    for (const double x : {-2.25, 2.25})
      for (const double y : {-2.25, 2.25}) notches.rim.emplace_back(x, y, 7.25);
    return Round(notches, 0.8, ioJournal);
  });
}

// In each corner the upright edge outside, the sloping notch inside and the ball's way round the rim come together.
// Strips that went on to the corners would take as much, but for bits smaller than a cube of the radius.
TEST(FilletRings, AreRoundedWithAllThatMeetsThem) {
  const double r = 0.25, top = 6, notch = 4 * std::sqrt(3.);
  const Spandrel tip(pi / 4), upright(pi / 2), sloping(2 * pi / 3);
  QORGeoFactory factory;
  Rimmed tray = Tray(&factory, 0.8 * r);
  for (const QORMathPoint& corner :
       {QORMathPoint(0, 0, 3), {30, 0, 3}, {30, 20, 3}, {0, 20, 3}, {3, 3, 3}, {27, 3, 3}, {27, 17, 3}, {3, 17, 3}})
    tray.rim.push_back(corner);
  QORVUXJournalList journal;
  QORBody* const result = Round(tray, r, journal);
  ASSERT_TRUE(result);
  EXPECT_TRUE(Measures::IsValid(result));
  EXPECT_TRUE(JournalIsComplete({tray.body}, result, &journal));
  const double whole = 3600 - 4. / 6 * (22 * 12 + 4 * 26 * 16 + 600);
  const double taken =
      r * r * (100 * tip.area - 8 * r * tip.moment + 4 * top * upright.area - 4 * notch * sloping.area);
  EXPECT_NEAR(Measures::Volume(result), whole - taken, 8 * r * r * r);
}

// A slice of a ball of radius 10, from 8 to 5 before its middle. Its smaller end has one round edge without a corner. A
// small ball rolls round the axis and touches the large one on the line through both their middles.
TEST(FilletRings, LeadAllTheWayRoundASliceOfABall) {
  for (const double r : {1., 0.2}) {
    SCOPED_TRACE(r);
    QORGeoFactory factory;
    QORBody* const slice = Shapes::BallSlice(&factory, 10, -8, -5);
    QORVUXJournalList journal;
    QORBody* const result = Round({slice, {{-8, 6, 0}}}, r, journal);
    ASSERT_TRUE(result);
    EXPECT_TRUE(Measures::IsValid(result));
    EXPECT_TRUE(JournalIsComplete({slice}, result, &journal));
    const double before = 8 - r, away = 10 - r, way = std::sqrt(away * away - before * before);
    const double touch = -10 * before / away;
    // Discs as wide as the arc and, from the touch on, as the large ball.
    const auto arc = [&](double x) {
      return (way * way + r * r) * x - x * x * x / 3 + way * (x * std::sqrt(r * r - x * x) + r * r * std::asin(x / r));
    };
    const auto ball = [](double x) { return 100 * x - x * x * x / 3; };
    EXPECT_NEAR(Measures::Volume(result), pi * (arc(touch + before) - arc(-r) + ball(-5) - ball(touch)), 1e-3);
  }
}

// The rim of a post is two arcs that go on in each other, whatever fitted curves do in their last pieces, and its side
// stays sound where a bump in a seam comes to light once that is shorter.
TEST(FilletRings, LeadRoundPostsWithFittedCurves) {
  const std::function<QORBody*(QORGeoFactory*)> makers[] = {
      [](QORGeoFactory* factory) { return Shapes::WithStrayingArcs(factory, Shapes::Cylinder(factory, 5, 8)); },
      Shapes::PostWithHiddenBumps};
  for (const auto& make : makers) {
    SCOPED_TRACE(&make - makers);
    QORGeoFactory factory;
    QORBody* const post = make(&factory);
    QORVUXJournalList journal;
    QORBody* const result = Round({post, {{0, 5, 8}, {0, -5, 8}}}, 1, journal);
    ASSERT_TRUE(result);
    EXPECT_TRUE(Measures::IsValid(result));
    EXPECT_TRUE(JournalIsComplete({post}, result, &journal));
    const Spandrel square(pi / 2);
    EXPECT_NEAR(Measures::Volume(result), pi * 200 - 2 * pi * (5 * square.area - square.moment), 1e-3);
  }
}

// No ball lies quite against both sides where one of them has a faint crease. Here one runs across a hole, whose fillet
// is wider than what is left beside it.
TEST(FilletRings, PassAFaintCrease) {
  std::vector<double> taken;
  for (const auto& make : {+[](QORGeoFactory* factory) { return Shapes::Box(factory, 10, 10, 10); },
                           +[](QORGeoFactory* factory) { return Shapes::BoxWithCreasedTop(factory); }}) {
    QORGeoFactory factory;
    QORBody* const hole = Shapes::Cylinder(&factory, 2, 12, {5, 2.6, -1});
    Rimmed plate{Shapes::Combined(&factory, 3, make(&factory), hole), {}};
    for (QOREdge* edge : plate.body->GetEdges())
      if (const QORMathPoint middle = Measures::Middle(edge); middle[2] > 9.9 && middle[0] > 2 && middle[0] < 8)
        if (middle[1] > 0.1 && middle[1] < 9) plate.rim.push_back(middle);
    QORVUXJournalList journal;
    QORBody* const result = Round(plate, 1, journal);
    ASSERT_TRUE(result);
    EXPECT_TRUE(Measures::IsValid(result));
    EXPECT_TRUE(JournalIsComplete({plate.body}, result, &journal));
    taken.push_back(Measures::Volume(plate.body) - Measures::Volume(result));
  }
  EXPECT_NEAR(taken[0], taken[1], 1e-2);
}

}  // namespace
