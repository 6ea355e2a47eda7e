// Walls inclined by ribbons that hang from their neutral lines. Volumes are computed by hand.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>
#include <vector>

#include "Geometry/Surfaces.h"
#include "Operators/Fillet.h"
#include "Operators/HangingWalls.h"
#include "Support/Combined.h"
#include "Support/JournalChecker.h"
#include "Support/LoosePost.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Operators/Mending.h"
#include "Support/Shapes.h"

namespace {

QORListPtrQORFace FacesAt(QORBody* iBody, const std::vector<QORMathPoint>& iPlaces) {
  QORListPtrQORFace faces;
  for (const QORMathPoint& place : iPlaces) faces.Append(Shapes::FaceAt(iBody, place));
  return faces;
}

/// A frustum over rectangles, the second one moved out by a shift all round.
double Frustum(double iX, double iY, double iHeight, double iShift) {
  const double top = iX * iY, foot = (iX + 2 * iShift) * (iY + 2 * iShift);
  const double middle = (iX + iShift) * (iY + iShift);
  return iHeight * (top + 4 * middle + foot) / 6;
}

double Integral(double iFirst, double iLast, const std::function<double(double)>& iFunction, int iSteps = 20000) {
  double sum = 0;
  for (int i = 0; i < iSteps; i++) sum += iFunction(iFirst + (i + .5) * (iLast - iFirst) / iSteps);
  return sum * (iLast - iFirst) / iSteps;
}

QORBody* Rounded(QORGeoFactory* iFactory, QORBody* iBody, const QORMathPoint& iOnEdge, double iRadius) {
  QORListPtrQOREdge edges;
  edges.Append(Shapes::EdgeAt(iBody, iOnEdge));
  QORDynFilletRadius radius(iRadius);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(edges, radii, 1, {});
  QORDynAdvancedFillet fillet(iFactory, QORTopData(), iBody);
  fillet.Append(&ribbon);
  fillet.Run();
  return fillet.GetResult();
}

/// Between a parabola and y = 10/3, moved inwards by a shift.
double ParabolicSection(double iShift) {
  const auto root = [](double t) { return std::sqrt(1 + 4 * t * t); };
  const auto height = [&](double t) { return 10. / 3 - iShift - t * t - iShift / root(t); };
  double low = 0, high = 2;
  for (int i = 0; i < 60; i++) (height((low + high) / 2) > 0 ? low : high) = (low + high) / 2;
  return 2 * Integral(
                 0, low, [&](double t) { return height(t) * (1 - 2 * iShift / std::pow(root(t), 3)); }, 500);
}

/// A block whose top rises from 10 to 15, with its upright edges rounded by 4.
QORBody* ObliqueBlock(QORGeoFactory* iFactory) {
  QORBody* block = Shapes::Bar(iFactory, {{0, 0, 0}, {20, 0, 0}, {20, 0, 15}, {0, 0, 10}}, {0, 20, 0});
  for (const QORMathPoint& place : {QORMathPoint{0, 0, 5}, {20, 0, 5}, {0, 20, 5}, {20, 20, 5}})
    block = Rounded(iFactory, block, place, 4);
  return block;
}

/// What surfaces of one slope add below the border of its top. From each place they go down square to the border, which
/// is a little aside of square to the wall where the border rises.
double BelowObliqueBorder(double iSlope) {
  struct Place {
    double x, y;
    QORMathVector out;
  };
  std::vector<Place> border;
  constexpr int kPieces = 200;
  const QORMathPoint centres[] = {{16, 4, 0}, {16, 16, 0}, {4, 16, 0}, {4, 4, 0}};
  for (int corner = 0; corner < 4; corner++) {
    const double start = (corner - 1) * QORPI / 2;
    const QORMathVector last(std::cos(start + QORPI / 2), std::sin(start + QORPI / 2), 0);
    for (int i = 0; i <= kPieces; i++) {
      const double angle = start + i * QORPI / 2 / kPieces;
      const QORMathVector out(std::cos(angle), std::sin(angle), 0);
      border.push_back({centres[corner].GetX() + 4 * out.GetX(), centres[corner].GetY() + 4 * out.GetY(), out});
    }
    for (int i = 1; i < kPieces; i++)  // along the side that follows
      border.push_back(
          {border.back().x - 12. / kPieces * last.GetY(), border.back().y + 12. / kPieces * last.GetX(), last});
  }
  return Integral(
      0, 15,
      [&](double z) {
        double area = 0, before[4] = {};
        for (size_t i = 0; i <= border.size(); i++) {
          const Place& place = border[i % border.size()];
          const double shift = std::max(0., 10 + place.x / 4 - z) * iSlope;
          const double aside = iSlope * place.out.GetY() / 4, on = std::sqrt(1 - aside * aside);
          const double x = place.x + shift * (on * place.out.GetX() - aside * place.out.GetY());
          const double y = place.y + shift * (on * place.out.GetY() + aside * place.out.GetX());
          if (i) area += (before[0] * y - x * before[1] - before[2] * place.y + place.x * before[3]) / 2;
          before[0] = x, before[1] = y, before[2] = place.x, before[3] = place.y;
        }
        return area;
      },
      1500);
}

/// Level sections of blocks that end at several heights, each with the inclined walls that hang from its own top. The
/// first two begin in a corner of the part.
double SteppedBar(double iSlope) {
  return Integral(0, 10,
                  [&](double z) {
                    const double high = (20 - z) * iSlope, low = (10 - z) * iSlope;
                    return std::pow(20 + 2 * high, 2) + (20 + low - high) * (20 + 2 * low);
                  }) +
         Integral(10, 20, [&](double z) { return std::pow(20 + 2 * (20 - z) * iSlope, 2); });
}

struct Case {
  const char* name;
  QORBody* (*create)(QORGeoFactory*);
  std::vector<QORMathPoint> walls;
  double degrees;
  bool adds;
  int faces;
  double volume;
};

}  // namespace

TEST(HangingWalls, InclinesWalls) {
  const auto slope = [](double iDegrees) { return std::tan(iDegrees * QORPI / 180); };
  const std::vector<QORMathPoint> sides = {{0, 30, 20}, {100, 30, 20}, {50, 0, 20}, {50, 60, 20}};
  const Case cases[] = {
      {"box, matter added below its top", [](QORGeoFactory* f) { return Shapes::Box(f, 100, 60, 40); }, sides, 5, true,
       6, Frustum(100, 60, 40, 40 * slope(5))},
      {"box, matter taken away above its foot", [](QORGeoFactory* f) { return Shapes::Box(f, 100, 60, 40); }, sides, 5,
       false, 6, Frustum(100, 60, 40, -40 * slope(5))},
      // One wall alone ends at its neighbours.
      {"one wall of a box",
       [](QORGeoFactory* f) { return Shapes::Box(f, 100, 60, 40); },
       {{100, 30, 20}},
       5,
       true,
       6,
       240000 + 60 * 40 * 40 * slope(5) / 2},
      {"pad on a plate",
       [](QORGeoFactory* f) {
         return Shapes::Combined(f, 1, Shapes::Box(f, 100, 80, 10), Shapes::Box(f, 60, 40, 20, {20, 20, 10}));
       },
       {{20, 40, 20}, {80, 40, 20}, {50, 20, 20}, {50, 60, 20}},
       5,
       true,
       11,
       80000 + Frustum(60, 40, 20, 20 * slope(5))},
      // The hole keeps its bore of 6 through the wedge before the wall.
      {"wall with a hole",
       [](QORGeoFactory* f) {
         QORBody* const bar = Shapes::Moved(f, Shapes::Cylinder(f, 3, 20, {-10, 10, 0}), {}, {0, 1, 0}, QORPI / 2);
         return Shapes::Combined(f, 3, Shapes::Box(f, 20, 20, 20), bar);
       },
       {{20, 2, 2}},
       3,
       true,
       8,
       8000 - 9 * QORPI * 20 + slope(3) * (20 * 20 * 20 / 2 - 9 * QORPI * 10)},
      // Two ribs 1 apart and 20 high: 5.715 below their tops their walls meet, and no gap is left.
      {"ribs that run into each other",
       [](QORGeoFactory* f) {
         return Shapes::Bar(f,
                            {{0, 0, 0},
                             {20, 0, 0},
                             {20, 0, 2},
                             {14, 0, 2},
                             {14, 0, 22},
                             {10, 0, 22},
                             {10, 0, 2},
                             {9, 0, 2},
                             {9, 0, 22},
                             {5, 0, 22},
                             {5, 0, 2},
                             {0, 0, 2}},
                            {0, 40, 0});
       },
       {{9, 20, 12}, {10, 20, 12}},
       5,
       true,
       13,
       40 * (40 + 160 + 20 - .25 / slope(5))},
      // Four outward corners more than inward ones: each adds a square to the level section, each inward one takes it.
      {"angle, corners of both kinds",
       [](QORGeoFactory* f) {
         return Shapes::Bar(f, {{0, 0, 0}, {30, 0, 0}, {30, 10, 0}, {10, 10, 0}, {10, 30, 0}, {0, 30, 0}}, {0, 0, 20});
       },
       {{15, 0, 9}, {30, 5, 9}, {20, 10, 9}, {10, 20, 9}, {5, 30, 9}, {0, 15, 9}},
       5,
       true,
       8,
       500 * 20 + 120 * slope(5) * 200 + 4 * slope(5) * slope(5) * 8000 / 3},
      // Below 0.4 the round at its foot is inclined enough and stays.
      {"boss with a round at its foot",
       [](QORGeoFactory* f) {
         return Rounded(f,
                        Shapes::Combined(f, 1, Shapes::Box(f, 30, 30, 5, {-15, -15, -5}), Shapes::Cylinder(f, 6, 10)),
                        {6, 0, 0}, 2);
       },
       {{6, 0, 6}, {-6, 0, 6}, {0, 6, 6}, {0, -6, 6}},
       5,
       true,
       11,
       4500 + QORPI * Integral(0, 10,
                               [&](double z) {
                                 const double round = z < 2 ? 8 - std::sqrt(4 - (z - 2) * (z - 2)) : 6;
                                 return std::pow(std::max(round, 6 + (10 - z) * slope(5)), 2);
                               })},
      {"free-form hole",
       Shapes::BoxWithParabolicHole,
       {{0, 0, 5}, {0, 10. / 3, 5}},
       2,
       true,
       8,
       640 - Integral(
                 0, 10, [&](double depth) { return ParabolicSection(depth * slope(2)); }, 500)},
      // Both tops keep their borders. Below the lower one the higher part shows as a ledge.
      {"bar with a step in its top",
       [](QORGeoFactory* f) {
         return Shapes::Bar(f, {{0, 0, 0}, {40, 0, 0}, {40, 0, 10}, {20, 0, 10}, {20, 0, 20}, {0, 0, 20}}, {0, 20, 0});
       },
       {{0, 10, 5}, {10, 0, 5}, {10, 20, 5}, {40, 10, 5}, {20, 10, 15}},
       5,
       true,
       10,
       SteppedBar(slope(5))},
      {"block with a low corner",
       [](QORGeoFactory* f) {
         return Shapes::Combined(f, 3, Shapes::Box(f, 50, 50, 30), Shapes::Box(f, 40, 40, 30, {20, 20, 10}));
       },
       {{0, 10, 5}, {10, 0, 5}, {10, 50, 5}, {50, 10, 5}, {20, 40, 20}, {40, 20, 20}},
       2,
       true,
       11,
       Integral(0, 30,
                [&](double z) {
                  const double high = (30 - z) * slope(2);
                  return 2 * (50 + 2 * high) * (20 + 2 * high) - std::pow(20 + 2 * high, 2);
                }) +
           Integral(0, 10, [&](double) { return std::pow(30 - 20 * slope(2), 2); })},
      {"block with an oblique top and round edges",
       ObliqueBlock,
       {{10, 0, 5},
        {20, 10, 5},
        {10, 20, 5},
        {0, 10, 5},
        {1.172, 1.172, 5},
        {18.828, 1.172, 5},
        {18.828, 18.828, 5},
        {1.172, 18.828, 5}},
       5,
       true,
       10,
       12.5 * (400 - 16 * (4 - QORPI)) + BelowObliqueBorder(slope(5))},
  };
  for (const Case& one : cases) {
    SCOPED_TRACE(one.name);
    QORGeoFactory factory;
    QORVUXJournalList journal;
    QORBody* const part = one.create(&factory);
    QORHangingWalls inclined(&factory, QORTopData(nullptr, &journal), part, FacesAt(part, one.walls), {0, 0, 1},
                             one.degrees, one.adds);
    inclined.Run();
    ASSERT_TRUE(inclined.GetResult());
    EXPECT_TRUE(inclined.GetLeft().empty());
    QORListPtrQORCell faces;
    inclined.GetResult()->GetCells(2, faces);
    EXPECT_EQ(faces.Size(), one.faces);
    EXPECT_NEAR(Measures::Volume(inclined.GetResult()), one.volume, 1e-6 * one.volume);
    EXPECT_TRUE(Measures::IsValid(inclined.GetResult()));
    EXPECT_TRUE(JournalIsComplete({part}, inclined.GetResult(), &journal));
  }
}

TEST(HangingWalls, LeavesRoundsWhereTheyAreInclinedEnough) {
  // A wall of a box 20 x 20 x 20 hangs from a round of radius 4. Its ribbon touches the round at the angle.
  const double angle = 6 * QORPI / 180, slope = std::tan(angle), below = 16, offset = 4 * (1 / std::cos(angle) - 1);
  QORGeoFactory factory;
  QORBody* const box = Shapes::Box(&factory, 20, 20, 20);
  QORBody* const rounded = Rounded(&factory, box, {20, 10, 20}, 4);
  QORHangingWalls inclined(&factory, QORTopData(), rounded, FacesAt(rounded, {{20, 10, 5}}), {0, 0, 1}, 6, true);
  inclined.Run();
  ASSERT_TRUE(inclined.GetResult());
  const double section = below * (offset + below * slope / 2) + 16 * (slope - angle) / 2;
  EXPECT_NEAR(Measures::Volume(inclined.GetResult()), Measures::Volume(rounded) + 20 * section, 1e-3);
  EXPECT_TRUE(Measures::IsValid(inclined.GetResult()));
}

TEST(HangingWalls, HangsFromWhereRoundBodiesAreInclinedEnough) {
  // Centres 4 above a plate. From the reflect line to the plate matter is added, under the bodies, too.
  const double angle = 3 * QORPI / 180, radius = 8, above = 4;
  const double rise = radius * std::sin(angle), height = above + rise, top = radius * std::cos(angle);
  const double foot = top + height * std::tan(angle);
  const auto section = [&](double t) {  // of a circle, up to a height over its centre
    return (t * std::sqrt(radius * radius - t * t) + radius * radius * std::asin(t / radius)) / 2;
  };
  const auto segment = [&](double t) { return QORPI * (radius * radius * t - t * t * t / 3); };  // of a ball
  const struct {
    const char* name;
    bool isBall;
    double added;
  } cases[] = {
      {"rod lying across the pull", false, 2 * 30 * (height * (top + foot) / 2 - section(rise) + section(-above))},
      {"ball", true, QORPI * height * (top * top + top * foot + foot * foot) / 3 - segment(rise) + segment(-above)},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.name);
    QORGeoFactory factory;
    QORVUXJournalList journal;
    QORBody* const body = one.isBall ? Shapes::Sphere(&factory, radius, {0, 0, above})
                                     : Shapes::Moved(&factory, Shapes::Cylinder(&factory, radius, 30, {0, 0, -15}), {},
                                                     {0, 1, 0}, QORPI / 2);
    QORBody* const plate = Shapes::Box(&factory, 60, 60, 10, {-30, -30, one.isBall ? -10 : -10 - above});
    QORBody* const part = Shapes::Combined(&factory, 1, plate, body);
    QORListPtrQORCell faces;
    part->GetCells(2, faces);
    QORListPtrQORFace round;
    for (QORCell* face : faces)
      if (!dynamic_cast<QORPlane*>(face->CastToFace()->GetSurface())) round.Append(face->CastToFace());
    QORHangingWalls inclined(&factory, QORTopData(nullptr, &journal), part, round, {0, 0, 1}, 3, true);
    inclined.Run();
    ASSERT_TRUE(inclined.GetResult());
    EXPECT_TRUE(inclined.GetLeft().empty());
    EXPECT_NEAR(Measures::Volume(inclined.GetResult()), Measures::Volume(part) + one.added, 1e-2);
    EXPECT_TRUE(Measures::IsValid(inclined.GetResult()));
    EXPECT_TRUE(JournalIsComplete({part}, inclined.GetResult(), &journal));
  }
}

TEST(HangingWalls, TellsOfWallsThatStay) {
  // A hole of radius 1 in a plate 40 thick: at 3 degrees its walls would meet before they end.
  QORGeoFactory factory;
  QORBody* const bore = Shapes::Cylinder(&factory, 1, 40, {10, 10, 0});
  QORBody* const part = Shapes::Combined(&factory, 3, Shapes::Box(&factory, 20, 20, 40), bore);
  QORHangingWalls inclined(&factory, QORTopData(), part, FacesAt(part, {{10, 11, 20}, {10, 9, 20}, {20, 10, 20}}),
                           {0, 0, 1}, 3, true);
  inclined.Run();
  ASSERT_TRUE(inclined.GetResult());
  ASSERT_EQ(inclined.GetLeft().size(), 2);
  for (const QORDraftRefusal& left : inclined.GetLeft()) {
    EXPECT_TRUE(part->Contains(left.wall));
    EXPECT_FALSE(left.why.empty());
  }
}

// All of this wedge lies over its lower side, and would go with it.
TEST(HangingWalls, TellsWhereNothingWouldBeLeft) {
  QORGeoFactory factory;
  QORBody* const wedge = Shapes::Bar(&factory, {{0, 0, 0}, {4, 0, 5}, {0, 0, 5}}, {0, 2, 0});
  QORHangingWalls inclined(&factory, QORTopData(), wedge, FacesAt(wedge, {{2, 1, 2.5}}), {0, 0, 1}, 4, false);
  inclined.Run();
  EXPECT_FALSE(inclined.GetResult());
  EXPECT_EQ(inclined.GetLeft().size(), 1);
}

/// A block on a sharp keel: each of its sides hangs over the keel, with half of the block.
TEST(HangingWalls, TakesNoHalfOfAPartAway) {
  QORGeoFactory factory;
  QORBody* const part = Shapes::Bar(&factory, {{0, 0, 0}, {4, 0, 5}, {4, 0, 20}, {-4, 0, 20}, {-4, 0, 5}}, {0, 2, 0});
  QORHangingWalls inclined(&factory, QORTopData(), part, FacesAt(part, {{2, 1, 2.5}, {-2, 1, 2.5}}), {0, 0, 1}, 4,
                           false);
  inclined.Run();
  EXPECT_FALSE(inclined.GetResult());
  EXPECT_EQ(inclined.GetLeft().size(), 2u);
}

// As edges that a cut finds on ribbons get their curves there.
TEST(HangingWalls, ACurveWithASharpBendIsFollowedOnItsSurface) {
  const PrintOfEllipse print(4, .05);
  for (const auto& [angle, u, v] : print.places)
    ASSERT_LT(std::hypot(10 * u - 5 - 4 * std::cos(angle), 10 * v - 5 - .05 * std::sin(angle)), 1e-5) << angle;
  EXPECT_LT(print.count, 100u);
}

/// Without time for ribbons a flat wall gets a wedge, which runs into the fillet at its foot without a slit.
TEST(HangingWalls, AWedgeOnAWallWithAFilletAtItsFoot) {
  QORGeoFactory factory;
  QORBody* const block = Shapes::Box(&factory, 30, 20, 10);
  QORBody* const ground = Shapes::Box(&factory, 50, 40, 5, {-10, -10, -5});
  QORBody* const part = Rounded(&factory, Shapes::Combined(&factory, 1, ground, block), {30, 10, 0}, 2);
  QORHangingWalls hanging(&factory, QORTopData(), part, FacesAt(part, {{30, 10, 6}}), {0, 0, 1}, 3, true);
  hanging.SetBudget(0);  // for ribbons
  hanging.Run();
  ASSERT_TRUE(hanging.GetResult());
  EXPECT_EQ(hanging.GetLeft().size(), 0u);
  EXPECT_TRUE(Measures::IsValid(hanging.GetResult()));
  // Between the old skin and the inclined plane, down to where this leaves the fillet.
  const double slope = std::tan(3 * QORPI / 180);
  const double area = Integral(0, 10, [&](double z) {
    const double fillet = z < 2 ? 2 - std::sqrt(4 - (2 - z) * (2 - z)) : 0;
    return std::max(0., (10 - z) * slope - fillet);
  });
  EXPECT_NEAR(Measures::Volume(hanging.GetResult()) - Measures::Volume(part), 20 * area, 1e-3);
}

/// What lies beside the wall leans away from it at its foot and at one side. The wedge reaches on over both, and round
/// the corner between them.
TEST(HangingWalls, AWedgeReachesOverAllThatLeansAwayBesideIt) {
  QORGeoFactory factory;
  const auto with = [&](QORBody* one, QORBody* other) { return Shapes::Combined(&factory, 1, one, other); };
  QORBody* part = with(Shapes::Box(&factory, 50, 40, 5, {-10, -10, -5}), Shapes::Box(&factory, 30, 20, 10));
  part = with(part, Shapes::Bar(&factory, {{29, 0, 0}, {33, 0, 0}, {30, 0, 3}, {29, 0, 3}}, {0, 20, 0}));
  part = with(part, Shapes::Bar(&factory, {{29, 17, 0}, {30, 17, 0}, {33, 20, 0}, {29, 20, 0}}, {0, 0, 10}));
  QORHangingWalls hanging(&factory, QORTopData(), part, FacesAt(part, {{30, 8, 6}}), {0, 0, 1}, 3, true);
  hanging.SetBudget(0);  // for ribbons
  hanging.Run();
  ASSERT_TRUE(hanging.GetResult());
  EXPECT_EQ(hanging.GetLeft().size(), 0u);
  EXPECT_TRUE(Measures::IsValid(hanging.GetResult()));
  const double slope = std::tan(3 * QORPI / 180);
  const double volume = Integral(0, 10, [&](double z) {
    const double out = (10 - z) * slope, foot = std::min(out, std::max(0., 3 - z));
    return 17 * (out - foot) + (out * out - foot * foot) / 2;
  });
  EXPECT_NEAR(Measures::Volume(hanging.GetResult()) - Measures::Volume(part), volume, 1e-3);
}

/// The upper border of a wall lies at 10, and rises to 10.5 at one end. Hung from there all of it would move by 0.026.
TEST(HangingWalls, AWedgeKeepsALongBorderBesideASmallTip) {
  QORGeoFactory factory;
  QORBody* const part = Shapes::Bar(
      &factory, {{0, 0, 0}, {100, 0, 0}, {100, 0, 10.5}, {99.5, 0, 10.5}, {99, 0, 10}, {0, 0, 10}}, {0, 20, 0});
  QORHangingWalls hanging(&factory, QORTopData(), part, FacesAt(part, {{50, 0, 5}}), {0, 0, 1}, 3, true);
  hanging.SetBudget(0);  // for ribbons
  hanging.Run();
  ASSERT_TRUE(hanging.GetResult());
  EXPECT_EQ(hanging.GetLeft().size(), 0u);
  EXPECT_TRUE(Measures::IsValid(hanging.GetResult()));
  const double added = 100 * 10 * 10 * std::tan(3 * QORPI / 180) / 2;
  EXPECT_NEAR(Measures::Volume(hanging.GetResult()) - Measures::Volume(part), added, 1e-3);
}

/// Two sides of a block end at 10, and the corner between them, rounded by 5, goes on to 12: it leans from there, and
/// stands out from both sides by 2 tan 3° = 0.105.
TEST(HangingWalls, WedgesBesideAHigherCornerKeepTheirBorders) {
  QORGeoFactory factory;
  QORBody* part = Rounded(&factory, Shapes::Box(&factory, 60, 40, 12), {0, 0, 6}, 5);
  part = Shapes::Combined(&factory, 3, part, Shapes::Box(&factory, 55, 40, 2, {5, 0, 10}));
  part = Shapes::Combined(&factory, 3, part, Shapes::Box(&factory, 5, 35, 2, {0, 5, 10}));
  const double aside = 5 - 5 * std::sqrt(.5);
  QORHangingWalls hanging(&factory, QORTopData(), part, FacesAt(part, {{30, 0, 5}, {0, 20, 5}, {aside, aside, 5}}),
                          {0, 0, 1}, 3, true);
  hanging.SetBudget(0);  // for ribbons
  hanging.Run();
  ASSERT_TRUE(hanging.GetResult());
  EXPECT_EQ(hanging.GetLeft().size(), 0u);
  EXPECT_TRUE(Measures::IsValid(hanging.GetResult()));
  const double slope = std::tan(3 * QORPI / 180), sides = (55 + 35) * 10 * 10 * slope / 2;
  const double corner = QORPI / 4 * (2 * 5 * 12 * 12 * slope / 2 + 12 * 12 * 12 * slope * slope / 3);
  EXPECT_NEAR(Measures::Volume(hanging.GetResult()) - Measures::Volume(part), sides + corner, 1e-3);
}

/// The end of a lying rod hangs from its crown, wherever the edges of its rim begin.
TEST(HangingWalls, AWedgeOnARoundEndHangsFromItsCrown) {
  for (const QORMathDirection& pulling : {QORMathDirection(1, 0, 0), QORMathDirection(0, 1, 0)}) {
    QORGeoFactory factory;
    QORBody* const rod = Shapes::Cylinder(&factory, 5, 20);
    QORHangingWalls hanging(&factory, QORTopData(), rod, FacesAt(rod, {{0, 0, 20}}), pulling, 3, true);
    hanging.SetBudget(0);  // for ribbons
    hanging.Run();
    ASSERT_TRUE(hanging.GetResult());
    // On average over the end it is as thick as in the middle.
    EXPECT_NEAR(Measures::Volume(hanging.GetResult()) - Measures::Volume(rod),
                QORPI * 25 * 5 * std::tan(3 * QORPI / 180), 1e-3);
  }
}

/// All of a wall that ends at two heights hangs from the upper one: the lower border stands out by then.
TEST(HangingWalls, AWedgeOnAWallOfTwoHeightsHasALedge) {
  QORGeoFactory factory;
  QORBody* const part =
      Shapes::Bar(&factory, {{0, 0, 0}, {40, 0, 0}, {40, 0, 10}, {20, 0, 10}, {20, 0, 20}, {0, 0, 20}}, {0, 30, 0});
  QORHangingWalls hanging(&factory, QORTopData(), part, FacesAt(part, {{10, 0, 5}}), {0, 0, 1}, 3, true);
  hanging.SetBudget(0);  // for ribbons
  hanging.Run();
  ASSERT_TRUE(hanging.GetResult());
  EXPECT_TRUE(Measures::IsValid(hanging.GetResult()));
  const double slope = std::tan(3 * QORPI / 180), ledge = 10 * slope, little = .001;
  EXPECT_NEAR(Measures::Volume(hanging.GetResult()) - Measures::Volume(part),
              20 * 20 * (20 * slope) / 2 + 20 * 10 * (ledge + 20 * slope) / 2, 1e-3);
  EXPECT_EQ(
      Measures::AreInside(hanging.GetResult(), {{30, little - ledge, 10 - little}, {30, -ledge / 2, 10 + little}}),
      std::vector<bool>({true, false}));
}

/// Nor is one left out that leans already, but by less than the angle. The ground beside it, a leaning cylinder, falls
/// away from it, and both meet in an ellipse.
TEST(HangingWalls, AWedgeOnALeaningWallOverARoundGround) {
  constexpr double kHeight = 10, kRadius = 50, kWidth = 20, kFalls = 20 * QORPI / 180;
  QORGeoFactory factory;
  const double lean = std::tan(2 * QORPI / 180), slope = std::tan(3 * QORPI / 180);
  QORBody* const block = Shapes::Bar(
      &factory, {{-30, 0, -20}, {20 * lean, 0, -20}, {-kHeight * lean, 0, kHeight}, {-30, 0, kHeight}}, {0, kWidth, 0});
  QORBody* const ground =
      Shapes::Moved(&factory, Shapes::Cylinder(&factory, kRadius, 100, {0, kWidth / 2, -kRadius - 50}),
                    {0, kWidth / 2, -kRadius}, {0, 1, 0}, QORPI / 2 + kFalls);
  QORBody* const part = Shapes::Combined(&factory, 1, ground, block);
  QORHangingWalls hanging(&factory, QORTopData(), part, FacesAt(part, {{-5 * lean, kWidth / 2, 5}}), {0, 0, 1}, 3,
                          true);
  hanging.SetBudget(0);  // for ribbons
  hanging.Run();
  ASSERT_TRUE(hanging.GetResult());
  EXPECT_EQ(hanging.GetLeft().size(), 0u);
  EXPECT_TRUE(Measures::IsValid(hanging.GetResult()));
  const double volume = Integral(
      0, kWidth,
      [&](double y) {
        const double round = std::sqrt(kRadius * kRadius - std::pow(y - kWidth / 2, 2));
        return Integral(
            -kRadius / 5, kHeight,
            [&](double z) {
              const double top = -kHeight * lean, wall = -z * lean, out = top + (kHeight - z) * slope;
              // Where the ground is as high as this.
              const double skin = (round - (z + kRadius) * std::cos(kFalls)) / std::sin(kFalls);
              return std::max(0., out - std::max(wall, skin));
            },
            500);
      },
      500);
  EXPECT_NEAR(Measures::Volume(hanging.GetResult()) - Measures::Volume(part), volume, 1e-3 * volume);
}

/// Walls that lean away from a parting line half way up both hang from the upper end, in one plane: the wedge of the
/// upper one alone would end in the air, as an undercut.
TEST(HangingWalls, WedgesOnBothSidesOfAPartingLine) {
  constexpr double kWidth = 30;
  const double lean = std::tan(QORPI / 180), slope = std::tan(3 * QORPI / 180), end = 20 - 5 * lean;
  QORGeoFactory factory;
  QORBody* const part =
      Shapes::Bar(&factory, {{0, 0, 0}, {end, 0, 0}, {20, 0, 5}, {end, 0, 10}, {0, 0, 10}}, {0, kWidth, 0});
  const double inside = 20 - 2.5 * lean;
  QORHangingWalls hanging(&factory, QORTopData(), part,
                          FacesAt(part, {{inside, kWidth / 2, 7.5}, {inside, kWidth / 2, 2.5}}), {0, 0, 1}, 3, true);
  hanging.SetBudget(0);  // for ribbons
  hanging.Run();
  ASSERT_TRUE(hanging.GetResult());
  EXPECT_EQ(hanging.GetLeft().size(), 0u);
  EXPECT_TRUE(Measures::IsValid(hanging.GetResult()));
  // A triangle 10 high before one of the parting line's.
  EXPECT_NEAR(Measures::Volume(hanging.GetResult()) - Measures::Volume(part), kWidth * (50 * slope - 25 * lean), 1e-3);
}

/// So does a round one, here of a cone that hangs over by a degree: each half of its side gets a wedge of its own.
TEST(HangingWalls, AWedgeOnARoundWallThatHangsOver) {
  constexpr double kTop = 10, kHeight = 20;
  QORGeoFactory factory;
  QORBody* const part = Shapes::Cone(&factory, kTop - kHeight * std::tan(QORPI / 180), kTop, kHeight);
  QORListPtrQORFace sides;
  for (QORFace* face : part->GetFaces())
    if (dynamic_cast<QORCone*>(face->GetSurface())) sides.Append(face);
  QORHangingWalls hanging(&factory, QORTopData(), part, sides, {0, 0, 1}, 3, true);
  hanging.SetBudget(0);  // for ribbons
  hanging.Run();
  ASSERT_TRUE(hanging.GetResult());
  EXPECT_EQ(hanging.GetLeft().size(), 0u);
  EXPECT_TRUE(Measures::IsValid(hanging.GetResult()));
  const double foot = kTop + kHeight * std::tan(3 * QORPI / 180);
  EXPECT_NEAR(Measures::Volume(hanging.GetResult()), QORPI * kHeight / 3 * (kTop * kTop + kTop * foot + foot * foot),
              1e-3);
}

/// Beside the rims of studs that grow out of it no strips are needed, however many there are.
TEST(HangingWalls, AWedgeOnARoundWallWithManyStuds) {
  constexpr double kRadius = 20, kHalf = 5;
  constexpr int kStuds = 8;
  QORGeoFactory factory;
  QORBody* part = Shapes::Cylinder(&factory, kRadius, 2 * kHalf, {0, 0, -kHalf});
  QORBody* const stud =
      Shapes::Moved(&factory, Shapes::Turned(&factory, {{0, 0, 15}, {3, 0, 15}, {3, 0, 18}, {1, 0, 22}, {0, 0, 22}}),
                    {}, {0, 1, 0}, QORPI / 2);
  for (int i = 0; i < kStuds; i++)
    part = Shapes::Combined(&factory, 1, part,
                            Shapes::Moved(&factory, stud, {}, {0, 0, 1}, 2 * QORPI * (i + .5) / kStuds));
  QORHangingWalls hanging(&factory, QORTopData(), part, FacesAt(part, {{kRadius, 0, 0}}), {0, 0, 1}, 3, true);
  hanging.SetBudget(0);  // for ribbons
  hanging.Run();
  ASSERT_TRUE(hanging.GetResult());
  EXPECT_EQ(hanging.GetLeft().size(), 0u);
  EXPECT_TRUE(Measures::IsValid(hanging.GetResult()));
  EXPECT_LT(Measures::Distance(hanging.GetResult(), {kRadius + kHalf * std::tan(3 * QORPI / 180), 0, 0}), 1e-6);
}

/// Real files have edges that end a little beside their vertices, and so do the sides of a wedge on them.
TEST(HangingWalls, AWedgeOnARoundWallWhoseEdgesEndBesideTheirVertices) {
  constexpr double kRadius = 10, kHeight = 20, kGap = .01;
  QORGeoFactory factory;
  QORBody* const part = Shapes::LoosePost(&factory, kRadius, kHeight, kGap);
  QORHangingWalls hanging(&factory, QORTopData(), part, FacesAt(part, {{0, kRadius, kHeight / 2}}), {0, 0, 1}, 3, true);
  hanging.SetBudget(0);  // for ribbons
  hanging.Run();
  ASSERT_TRUE(hanging.GetResult());
  EXPECT_EQ(hanging.GetLeft().size(), 0u);
  EXPECT_TRUE(Measures::IsValid(hanging.GetResult()));
  const double foot = kRadius + kHeight * std::tan(3 * QORPI / 180);
  EXPECT_NEAR(Measures::Volume(hanging.GetResult()),
              QORPI * kHeight / 6 * (kRadius * kRadius + kRadius * foot + foot * foot), 2 * kGap * kRadius * kHeight);
}
