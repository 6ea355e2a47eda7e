#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <filesystem>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "Maths/Boxes.h"
#include "Operators/Fillet.h"
#include "Operators/Middle.h"
#include "Operators/Simplify.h"
#include "Support/Combined.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Parts.h"
#include "Support/RoundedBox.h"
#include "Support/Shapes.h"
#include "Support/ThinParts.h"
#include "Topology/Queries.h"

namespace {

// As a file gives it: what lies in one surface is one face.
QORBody* Whole(QORGeoFactory* factory, QORBody* united) {
  QORTopSimplify whole(factory, QORTopData(), united);
  whole.Run();
  return whole.GetResult();
}

// The room in a box whose walls are 2 thick: two half turns shift it by (2, 2, 2).
QORBody* Within(QORGeoFactory* factory, QORBody* room) {
  for (const double at : {0., 1.}) room = Shapes::Moved(factory, room, {at, at, at}, QORMathVector(1, -1, 0), M_PI);
  return room;
}

// In one piece, sound, and with its history.
void ExpectMiddle(OneRun& run, QORBody* solid, double area, int faces = 0) {
  QORTopMiddle middle(&run.factory, run.data, solid);
  middle.Run();
  QORBody* const result = middle.GetResult();
  ASSERT_TRUE(result);
  EXPECT_NEAR(Measures::Area(result), area, 1e-3);
  if (faces) {
    EXPECT_EQ(result->GetFaces().Size(), faces);
  }
  EXPECT_EQ(result->GetNbDomains(), 1);
  EXPECT_TRUE(Measures::IsValid(result));
  EXPECT_TRUE(JournalIsComplete({solid}, result, &run.journal));
}

// 50 wide, 60 long, 20 high and 2 thick. Inside, its walls meet the floor in a radius of 3.2.
QORBody* ChannelWithRoundFeet(QORGeoFactory* factory) {
  constexpr double kRadius = 3.2, kLow = 2 + kRadius;
  QORBody* inside = Shapes::Box(factory, 46, 62, 20, {2, -1, kLow});
  inside = Shapes::Combined(factory, 1, inside, Shapes::Box(factory, 46 - 2 * kRadius, 62, kRadius + 1, {kLow, -1, 2}));
  for (const double x : {kLow, 50 - kLow}) {
    QORBody* const upright = Shapes::Cylinder(factory, kRadius, 62, {x, -1, kLow});
    QORBody* const round = Shapes::Moved(factory, upright, {x, -1, kLow}, QORMathVector(1, 0, 0), -std::acos(-1.) / 2);
    inside = Shapes::Combined(factory, 1, inside, round);
  }
  return Shapes::Combined(factory, 3, Shapes::Box(factory, 50, 60, 20), Whole(factory, inside));
}

}  // namespace

// A tongue in a plate 2 thick, as a lance leaves it. On one face it is 3 wide at its foot and 1 at its tip; its sides
// lean towards each other, and cross in the midst halfway along it. A second one is the other way up, so that neither
// face of the plate is without: each of them tells of one tongue only.
TEST(MiddleBorders, AreCutCleanWhereTheyCross) {
  OneRun run;
  QORBody* plate = Shapes::Box(&run.factory, 40, 14, 2);
  for (const auto& [x, wide, narrow] : {std::tuple{4., 2., 0.}, {24., 0., 2.}}) {  // heights
    QORBody* tongue = Shapes::Bar(
        &run.factory, {{x + 4, 2, wide}, {x + 7, 2, wide}, {x + 6, 8, wide}, {x + 5, 8, wide}}, {0, 0, narrow - wide});
    for (const double side : {-1., 1.}) {
      const double middle = x + 5.5;
      tongue = Shapes::Combined(&run.factory, 3, tongue,
                                Shapes::Bar(&run.factory,
                                            {{middle + side * 9, 2, wide},
                                             {middle + side * 1.5, 2, wide},
                                             {middle + side * 0.5, 8, wide},
                                             {middle + side * 9, 8, wide}},
                                            {-2 * side, 0, narrow - wide}));
    }
    plate = Shapes::Combined(&run.factory, 3, plate, Shapes::Box(&run.factory, 11, 10, 2, {x, 2, 0}));
    plate = Shapes::Combined(&run.factory, 1, plate, tongue);
  }
  QORBody* const whole = Whole(&run.factory, plate);  // the tongues go on in the plate's faces
  QORTopMiddle middle(&run.factory, run.data, whole);
  middle.Run();
  EXPECT_NEAR(Measures::Area(middle.GetResult()), 40 * 14 - 2 * 11 * 10 + 1 * 3 / 2., 1e-3);
  EXPECT_EQ(middle.GetResult()->GetNbDomains(), 1);
  EXPECT_TRUE(Measures::IsValid(middle.GetResult()));
}

// Two pockets of a block leave a wall 14 thick beside one, one of 20 beside the other, and a floor of 22 between them.
// Each comes out of the block where the other one's wall is: there the middles ended at each other, and a sixth of the
// walls had none. Now each goes on to the corner at (10, 7, 55), where all three meet.
TEST(MiddleBorders, MeetInTheCornerBetweenTwoPockets) {
  OneRun run;
  QORBody* const low = Shapes::Box(&run.factory, 57, 20, 45, {-1, 14, -1});
  QORBody* const high = Shapes::Box(&run.factory, 20, 33, 35, {20, -1, 66});
  QORBody* const block = Shapes::Combined(
      &run.factory, 3, Shapes::Combined(&run.factory, 3, Shapes::Box(&run.factory, 100, 100, 100), low), high);
  QORTopMiddle middle(&run.factory, run.data, block);
  middle.Run();
  const double floor = 30 * 25, besideLow = 56 * 44 + 40 * 11, besideHigh = 32 * (34 + 11);
  EXPECT_NEAR(Measures::Area(middle.GetResult()), floor + besideLow + besideHigh, 1e-3);
  EXPECT_EQ(middle.GetResult()->GetFaces().Size(), 3);
  EXPECT_EQ(middle.GetResult()->GetNbDomains(), 1);
  EXPECT_NEAR(Measures::Distance(middle.GetResult(), {10, 7, 55}), 0, 1e-6);
  EXPECT_TRUE(Measures::IsValid(middle.GetResult()));
  EXPECT_TRUE(JournalIsComplete({block}, middle.GetResult(), &run.journal));
}

// Two cells, 3 wide and 5 high, between webs 0.5 thick. A bevel of 1 x 1 leads from each web to the ceiling, which is
// 0.75 thick: all three webs ended 1.375 before its middle, and that in the midst between them.
TEST(MiddleBorders, GoOnBehindTheBevelsOfACeiling) {
  OneRun run;
  QORBody* part = Shapes::Box(&run.factory, 7.5, 6.25, 8);
  for (const double left : {0.5, 4.})
    part = Shapes::Combined(&run.factory, 3, part,
                            Shapes::Bar(&run.factory,
                                        {{left, 0.5, -1},
                                         {left + 3, 0.5, -1},
                                         {left + 3, 4.5, -1},
                                         {left + 2, 5.5, -1},
                                         {left + 1, 5.5, -1},
                                         {left, 4.5, -1}},
                                        {0, 0, 10}));
  const double webs = 3 * (5.875 - 0.25), floorAndCeiling = 2 * 7;
  ExpectMiddle(run, Whole(&run.factory, part), (webs + floorAndCeiling) * 8);
}

// A row of five cells, 3 wide, between webs of 2.08. On both sides of each a bead of 0.75 x 0.9 stands below the
// ceiling, which is 0.75 thick: behind the beads the end walls, 1.04 thick, ended 2 below its middle, and it ended
// before theirs. In each cell a round rib leads to the plate behind them all: what meets them ended in the matter. The
// only borders are those at the open ends of the cells.
TEST(MiddleBorders, MeetInACornerBehindABead) {
  OneRun run;
  const double cells = 5, pitch = 5.08, wide = 3;
  QORBody* solid = Shapes::Box(&run.factory, cells * pitch, 7.25, 7.6);
  for (int i = 0; i < cells; i++) {
    const double left = 1.04 + i * pitch, right = left + wide;
    QORBody* const cell = Shapes::Bar(&run.factory,
                                      {{left, 0.5, -1},
                                       {right, 0.5, -1},
                                       {right, 4.8, -1},
                                       {right - 0.75, 4.8, -1},
                                       {right - 0.75, 5.7, -1},
                                       {right - 0.25, 5.7, -1},
                                       {right, 6.5, -1},
                                       {left, 6.5, -1},
                                       {left + 0.25, 5.7, -1},
                                       {left + 0.75, 5.7, -1},
                                       {left + 0.75, 4.8, -1},
                                       {left, 4.8, -1}},
                                      {0, 0, 7.6});
    QORBody* const arch = Shapes::Cylinder(&run.factory, 1.133, 12, {left + wide / 2, -0.033, -2});  // in its floor
    solid = Shapes::Combined(&run.factory, 3, solid, Shapes::Combined(&run.factory, 3, cell, arch));
  }
  QORBody* const whole = Whole(&run.factory, solid);
  QORTopMiddle middle(&run.factory, run.data, whole);
  middle.Run();
  for (const double x : {0.52, cells * pitch - 0.52})
    for (const double y : {5.8, 7.25 - 0.375}) EXPECT_NEAR(Measures::Distance(middle.GetResult(), {x, y, 1}), 0, 1e-6);
  QORListPtrQOREdge borders;
  QORTopTools::GetBorderEdges(middle.GetResult()->GetFaces(), borders);
  EXPECT_GT(borders.Size(), 0);
  for (QOREdge* border : borders) EXPECT_NEAR(Measures::Middle(border).GetZ(), 0, 1e-3);
  EXPECT_EQ(middle.GetResult()->GetNbDomains(), 1);
  EXPECT_TRUE(Measures::IsValid(middle.GetResult()));
  EXPECT_TRUE(JournalIsComplete({whole}, middle.GetResult(), &run.journal));
}

// A fin 1 thick on an upright wall of 40 x 30 x 2. Its end is rounded by 2 and comes to the wall at a right angle. The
// circle would meet the middle of the wall farther down: the fin goes straight on to it.
TEST(MiddleBorders, GoStraightOnFromARounding) {
  OneRun run;
  QORBody* fin = Shapes::Box(&run.factory, 6, 15, 1, {2, -5, 14.5});
  fin = Shapes::Combined(&run.factory, 3, fin, Shapes::Box(&run.factory, 2, 4, 3, {2, -6, 14}));
  fin = Shapes::Combined(&run.factory, 3, fin, Shapes::Cylinder(&run.factory, 2, 3, {2, -2, 14}));
  QORBody* const solid = Shapes::Combined(&run.factory, 1, Shapes::Box(&run.factory, 2, 40, 30, {0, -20, 0}), fin);
  ExpectMiddle(run, solid, 40 * 30 + 6 * 15 - 2 * 3 - M_PI + 1 * 10);
}

// A can, with a gap below its rim, on a plate 0.5 thick whose corners are 0.2 higher. A lead below the plate, 0.15
// thick and 1 wide, comes out on either side. Both hung in the air, and so did strips in the corners, which are lower
// than thick.
TEST(MiddleBorders, JoinALeadToThePlateOnIt) {
  OneRun run;
  const double side = 8.3, corner = 4.2, plateEnd = side / 2, lead = 3.5, out = 1.35;
  QORBody* solid =
      Shapes::Combined(&run.factory, 3, Shapes::Box(&run.factory, side, side, 0.7, {-plateEnd, -plateEnd, 0}),
                       Shapes::Cylinder(&run.factory, corner, 1, {0, 0, 0.5}));
  for (QORBody* const part :
       {Shapes::Cylinder(&run.factory, 3.4, 3, {0, 0, 0.4}), Shapes::Cylinder(&run.factory, 4, 6, {0, 0, 1.1}),
        Shapes::Box(&run.factory, lead, 1, 0.15, {-plateEnd - out, -0.5, -0.15}),
        Shapes::Box(&run.factory, lead, 1, 0.15, {plateEnd + out - lead, -0.5, -0.15})})
    solid = Shapes::Combined(&run.factory, 1, solid, part);
  QORTopMiddle middle(&run.factory, run.data, solid);
  middle.Run();
  const double atCorners = 0.1 * 4 * corner * (M_PI / 2 - 2 * std::acos(plateEnd / corner));  // steps of 0.1
  const double atLeads = 2 * (0.25 + 0.075 * (2 * (lead - out) + 1));  // up to the plate, and round what lies on them
  // the steps up to the plate get a little wider on their way
  EXPECT_NEAR(Measures::Area(middle.GetResult()), side * side + 2 * out + atCorners + atLeads, 0.1);
  EXPECT_EQ(middle.GetResult()->GetNbDomains(), 1);
  EXPECT_TRUE(Measures::IsValid(middle.GetResult()));
  EXPECT_TRUE(JournalIsComplete({solid}, middle.GetResult(), &run.journal));
}

// A plate 60 x 40 x 2 with a rib across it, and a window 20 x 6 in the plate below the rib. Over the window the rib
// ends at z = 2, beside it in the middle of the plate, at z = 1. From one to the other its border ran askew, through
// the matter of the plate.
TEST(MiddleBorders, GoUprightBesideAWindowBelowARib) {
  OneRun run;
  QORBody* const plate = Shapes::Combined(&run.factory, 3, Shapes::Box(&run.factory, 60, 40, 2),
                                          Shapes::Box(&run.factory, 20, 6, 4, {20, 17, -1}));
  QORBody* const solid = Shapes::Combined(&run.factory, 1, plate, Shapes::Box(&run.factory, 2, 40, 18, {29, 0, 2}));
  ExpectMiddle(run, Whole(&run.factory, solid), 60 * 40 - 20 * 6 + 40 * 19 - 6 * 1);
}

// A plate 40 x 30 x 2 with a wall below one end and a rib on it. The rib ends flush with the outside of that wall: both
// lie on one face, and the rib's middle ended at that of the wall, before its end.
TEST(MiddleBorders, OfARibGoOnToItsFlushEnd) {
  OneRun run;
  QORBody* solid = Shapes::Combined(&run.factory, 1, Shapes::Box(&run.factory, 40, 30, 2),
                                    Shapes::Box(&run.factory, 40, 2, 12, {0, 28, -10}));
  solid = Shapes::Combined(&run.factory, 1, solid, Shapes::Box(&run.factory, 2, 30, 9, {19, 0, 1}));
  ExpectMiddle(run, Whole(&run.factory, solid), 40 * 29 + 40 * 11 + 30 * 9);
}

// Latches flush with the side of a block, 1 thick, with a bump of 0.5 from 5.5 to 7.9 high: the middle steps out where
// the slope below the bump ends, and comes back along that above. It went out, back and out again.
TEST(MiddleBorders, GoOverTheBumpOfALatchOnce) {
  OneRun run;
  QORBody* const whole = Shapes::BlockWithLatches(&run.factory);
  QORTopMiddle middle(&run.factory, run.data, whole);
  middle.Run();
  // Above the bump it is as far from the back as from the slope, which would meet that 9.7 high.
  const double lean = std::atan(0.5 / 0.9) / 2, low = 9.7 - 0.75 / std::tan(lean), high = 9.7 - 0.5 / std::tan(lean);
  const double way = (6 - 3.2) + 0.25 + (low - 6) + (high - low) / std::cos(lean) + (11.7 - high);
  EXPECT_NEAR(Measures::Area(middle.GetResult()), 2 * 5 * way, 1e-3);
}

// Two clips of one tube lean out of a low base on a body. On one side their matter begins later than on the other, and
// round as they are they ended 0.12 above the base.
TEST(MiddleBorders, OfABentClipGoOnToTheBodyBelow) {
  OneRun run;
  constexpr double kIn = 3, kOut = 3.3, kBase = -2;
  const auto halfWidth = [](double radius) { return std::sqrt(radius * radius - kBase * kBase); };
  QORBody* const tube = Shapes::Combined(&run.factory, 3, Shapes::Cylinder(&run.factory, kOut, 4, {0, 0, -2}),
                                         Shapes::Cylinder(&run.factory, kIn, 6, {0, 0, -3}));
  QORBody* part = Shapes::Combined(&run.factory, 3,
                                   Shapes::Moved(&run.factory, tube, {}, QORMathVector(0, 1, 0), std::acos(-1.) / 2),
                                   Shapes::Box(&run.factory, 10, 10, 10, {-5, -5, 1}));
  for (QORBody* const below :
       {Shapes::Box(&run.factory, 20, 20, 10, {-10, -10, kBase - 10.3}),
        Shapes::Box(&run.factory, 4, 2 * halfWidth(kOut), 1.3, {-2, -halfWidth(kOut), kBase - 1.3})})
    part = Shapes::Combined(&run.factory, 1, part, below);
  QORTopMiddle middle(&run.factory, run.data, part);
  middle.Run();
  const double radius = (kIn + kOut) / 2;
  for (const double side : {-1, 1})
    EXPECT_NEAR(Measures::Distance(middle.GetResult(), {0, side * halfWidth(radius), kBase}), 0, 1e-4);
  // They may go on into the base for a part of their thickness.
  const double area = 2 * 4 * radius * (std::asin(-kBase / radius) + std::asin(1 / radius));
  EXPECT_NEAR(Measures::Area(middle.GetResult()), area, 2 * 4 * 0.1);
}

// Plates that end in a slope of 1:3: one lying, and two that lean against each other as a roof and are cut off level.
// The rim faces one side of its plate from their common edge on, and was a wall of its own, that tapers to nothing.
TEST(MiddleBorders, GoStraightOnToASlantedRim) {
  for (const auto& [outline, length, faces] : {
           std::tuple{std::vector<QORMathPoint>{{0, 0, 0}, {40, 0, 0}, {46, 0, 2}, {6, 0, 2}}, 40., 1},
           {{{0, 0, 0}, {6, 0, 0}, {30, 0, 8}, {54, 0, 0}, {60, 0, 0}, {30, 0, 10}}, 2 * std::hypot(27, 9), 2},
       }) {
    OneRun run;
    QORBody* const solid = Shapes::Bar(&run.factory, outline, {0, 30, 0});
    QORTopMiddle middle(&run.factory, run.data, solid);
    middle.Run();
    EXPECT_NEAR(Measures::Area(middle.GetResult()), 30 * length, 1e-3);
    EXPECT_EQ(middle.GetResult()->GetFaces().Size(), faces);
    EXPECT_TRUE(Measures::IsValid(middle.GetResult()));
    EXPECT_TRUE(JournalIsComplete({solid}, middle.GetResult(), &run.journal));
  }
}

// A plate 400 x 300 x 6 whose end leans by 0.5, with a pocket in it over a floor of 1.5. The middle went on to the foot
// of the end, a quarter of a millimetre out of the part.
TEST(MiddleBorders, OfAPlateWithAPocketEndInItsSlantedRim) {
  OneRun run;
  QORBody* const plate = Shapes::Bar(&run.factory, {{0, 0, 0}, {400, 0, 0}, {399.5, 0, 6}, {0, 0, 6}}, {0, 300, 0});
  ExpectMiddle(run, Shapes::Combined(&run.factory, 3, plate, Shapes::Box(&run.factory, 20, 16, 9, {40, 20, 1.5})),
               399.75 * 300 + 2 * (20 + 16) * 2.25, 6);
}

// A tunnel leaves a roof of 1 between two blocks, and a bore from below a floor of 1 under the tunnel. Because the two
// are apart, the roof was led on 4 deep into both blocks, where it met nothing.
TEST(MiddleBorders, EndInALumpWhereThereIsNothingToMeet) {
  OneRun run;
  QORBody* const tunnel = Shapes::Box(&run.factory, 16, 32, 12, {-8, -1, -8});
  QORBody* const bore = Shapes::Cylinder(&run.factory, 5, 18, {0, 12, -27});
  QORBody* const block = Shapes::Box(&run.factory, 40, 30, 25, {-20, 0, -20});
  QORTopMiddle middle(&run.factory, run.data,
                      Shapes::Combined(&run.factory, 3, Shapes::Combined(&run.factory, 3, block, tunnel), bore));
  middle.Run();
  EXPECT_NEAR(Measures::Area(middle.GetResult()), 16 * 30 + M_PI * 5 * 5, 1e-3);
}

// Two ribs part a plate 2 thick into four cells; pockets from above or below leave less than that in some of them, and
// their floors on other levels. Below the ribs these ended beside each other, or the ribs above the lower one. Now only
// the rims of the plate and the tops of the ribs are free, and seen from above each place has one floor.
TEST(MiddleBorders, OfFloorsOnSeveralLevelsMeetBelowTheirRibs) {
  using Floor = std::pair<double, double>;  // from, to
  constexpr Floor kWhole{0, 2}, kHigh{0.5, 2}, kHigher{0.8, 2}, kLow{0, 1.2};
  for (const auto& floors : {std::array{kWhole, kHigh, kHigh, kWhole}, {kHigher, kLow, kLow, kWhole}}) {
    OneRun run;
    QORBody* part = Shapes::Box(&run.factory, 20, 20, 2);
    part = Shapes::Combined(&run.factory, 1, part, Shapes::Box(&run.factory, 1, 20, 8, {9.5, 0, 0}));
    part = Shapes::Combined(&run.factory, 1, part, Shapes::Box(&run.factory, 20, 1, 8, {0, 9.5, 0}));
    const auto cornerOf = [](size_t cell, double z) {
      return QORMathPoint(cell % 2 ? 10.5 : -1, cell / 2 ? 10.5 : -1, z);
    };
    for (size_t i = 0; i < floors.size(); i++) {
      const auto [from, to] = floors[i];
      if (from > 0)
        part =
            Shapes::Combined(&run.factory, 3, part, Shapes::Box(&run.factory, 10.5, 10.5, 1 + from, cornerOf(i, -1)));
      if (to < 2)
        part = Shapes::Combined(&run.factory, 3, part, Shapes::Box(&run.factory, 10.5, 10.5, 2 - to, cornerOf(i, to)));
    }
    QORBody* const whole = Whole(&run.factory, part);
    QORTopMiddle middle(&run.factory, run.data, whole);
    middle.Run();
    EXPECT_EQ(middle.GetResult()->GetNbDomains(), 1);
    for (size_t i = 0; i < floors.size(); i++) {
      const QORMathPoint midst(i % 2 ? 15 : 5, i / 2 ? 15 : 5, (floors[i].first + floors[i].second) / 2);
      EXPECT_NEAR(Measures::Distance(middle.GetResult(), midst), 0, 1e-6);
    }
    const auto isLevel = [](QORFace* face) {
      QORListPtrQOREdge edges;
      QORTopTools::GetBorderEdges(face, edges);
      const double height = Measures::Middle(face).GetZ();
      return std::ranges::all_of(
          edges, [&](QOREdge* edge) { return std::abs(Measures::Middle(edge).GetZ() - height) < 1e-6; });
    };
    double seenFromAbove = 0;
    for (QORFace* face : middle.GetResult()->GetFaces()) seenFromAbove += isLevel(face) ? Measures::Area(face) : 0;
    EXPECT_NEAR(seenFromAbove, 20 * 20, 1e-3);
    QORListPtrQOREdge borders;
    QORTopTools::GetBorderEdges(middle.GetResult()->GetFaces(), borders);
    for (QOREdge* border : borders) {
      const QORMathPoint place = Measures::Middle(border);
      const double toRim =
          std::min({place.GetX(), 20 - place.GetX(), place.GetY(), 20 - place.GetY(), 8 - place.GetZ()});
      EXPECT_NEAR(toRim, 0, 1e-6) << place.GetX() << ' ' << place.GetY() << ' ' << place.GetZ();
    }
  }
}

// Both side walls of this housing have a rounded ridge along x inside, at a height of 35. Below
// and above it the middle was in two pieces, with a slit between them; for their common one leaves the part at a
// slanted rim, before it is cut there.
TEST(MiddleBorders, LeaveNoSlitBelowARidge) {
  const std::vector<std::string> parts = Parts::List();
  const std::filesystem::path housing =
      parts.empty() ? "" : std::filesystem::path(parts[0]).parent_path() / "../more-parts/printed30.stp";
  if (!std::filesystem::exists(housing)) GTEST_SKIP() << "no parts here";
  OneRun run;
  QORTopMiddle middle(&run.factory, run.data, Parts::Read(&run.factory, housing));
  middle.Run();
  for (const double side : {-1., 1.}) EXPECT_LT(Measures::Distance(middle.GetResult(), {-2, side * 14.1, 35}), 0.1);
  QORListPtrQOREdge borders;
  QORTopTools::GetBorderEdges(middle.GetResult()->GetFaces(), borders);
  for (QOREdge* border : borders) {
    const QORMathPoint place = Measures::Middle(border);
    const bool isInWall = std::abs(place.GetX() + 2) < 5 && std::abs(place.GetZ() - 35) < 3;
    EXPECT_FALSE(isInWall && std::abs(place.GetY()) > 13);
  }
}

// Three leads 1 thick stand out of the midst of a body whose sides are broken in three. The border of its middle went
// out to where a lead bends down.
TEST(MiddleBorders, OfABodyKeepToItsRimBetweenLeads) {
  OneRun run;
  constexpr double kAxis = 21, kHigh = 1.7, kWide = 2;
  QORBody* body = Shapes::Bar(
      &run.factory,
      {{0.5, 0, 0}, {19.5, 0, 0}, {20, 0, 2}, {20, 0, 4}, {19.5, 0, 6}, {0.5, 0, 6}, {0, 0, 4}, {0, 0, 2}}, {0, 12, 0});
  for (const double y : {1, 5, 9}) {
    const auto turned = [&](double radius) {
      const QORMathPoint foot(kAxis, y, kHigh);
      QORBody* const upright = Shapes::Cylinder(&run.factory, radius, kWide, foot);
      return Shapes::Moved(&run.factory, upright, foot, QORMathVector(1, 0, 0), -std::acos(-1.) / 2);
    };
    QORBody* const ring = Shapes::Combined(&run.factory, 3, turned(1.8), turned(0.8));
    QORBody* const bend =
        Shapes::Combined(&run.factory, 2, ring, Shapes::Box(&run.factory, 5, 20, 5, {kAxis, 0, kHigh}));
    for (QORBody* const part : {Shapes::Box(&run.factory, kAxis - 19.9, kWide, 1, {19.9, y, kHigh + 0.8}), bend,
                                Shapes::Box(&run.factory, 1, kWide, 4 + kHigh, {kAxis + 0.8, y, -4})})
      body = Shapes::Combined(&run.factory, 1, body, part);
  }
  QORTopMiddle middle(&run.factory, run.data, body);
  middle.Run();
  EXPECT_NEAR(Measures::Area(middle.GetResult()), 20 * 12 + 3 * kWide * (1 + 1.3 * M_PI / 2 + 4 + kHigh), 1e-3);
  EXPECT_EQ(middle.GetResult()->GetNbDomains(), 1);
  EXPECT_TRUE(Measures::IsValid(middle.GetResult()));
}

// A tube 2 thick that gets wider over a shoulder. Between the two cylinders it is too low for a wall of its own, and
// their middles were left in two pieces.
TEST(MiddleBorders, OfATubeGoOnOverALowShoulder) {
  for (const double step : {1.2, 2.2}) {
    OneRun run;
    const auto tube = [&](double inner, double low, double high) {
      return Shapes::Combined(&run.factory, 3, Shapes::Cylinder(&run.factory, inner + 2, high - low, {0, 0, low}),
                              Shapes::Cylinder(&run.factory, inner, high - low + 2, {0, 0, low - 1}));
    };
    QORBody* const ring = Shapes::Combined(&run.factory, 3, Shapes::Cylinder(&run.factory, 12 + step, 2, {0, 0, 29}),
                                           Shapes::Cylinder(&run.factory, 10, 4, {0, 0, 28}));
    QORBody* const steps = Shapes::Combined(&run.factory, 1, tube(10, 0, 31), tube(10 + step, 29, 60));
    const double wide = 11 + step;
    ExpectMiddle(run, Whole(&run.factory, Shapes::Combined(&run.factory, 1, steps, ring)),
                 M_PI * (2 * 30 * (11 + wide) + wide * wide - 11 * 11));
  }
}

// Tabs 2 thick stand on a plate, their outside flush with its rims. The plate went on in front of them up to its rim,
// parted by lines along each tab. Now they meet in a corner, and it is one face.
TEST(MiddleBorders, OfAPlateMeetFlushTabsInACorner) {
  OneRun run;
  QORBody* plate = Shapes::Box(&run.factory, 60, 40, 2);
  for (QORBody* const tab :
       {Shapes::Box(&run.factory, 12, 2, 15, {10, 0, 0}), Shapes::Box(&run.factory, 20, 2, 9, {30, 0, 0}),
        Shapes::Box(&run.factory, 2, 16, 10, {58, 12, 0})})
    plate = Shapes::Combined(&run.factory, 1, plate, tab);
  const double notches = (12 + 20 + 16) * 1;
  ExpectMiddle(run, Whole(&run.factory, plate), 60 * 40 - notches + 12 * 14 + 20 * 8 + 16 * 9, 4);
}

// Of the wall at the right end of this plate, a rib hides the end of its foot. So the rim of the plate counted as a
// part of that wall, and the middle of the rib ended above that of the plate.
TEST(MiddleBorders, OfARibReachThePlateBesideAFlushWall) {
  OneRun run;
  QORBody* part = Shapes::Box(&run.factory, 60, 40, 4);
  for (QORBody* const wall :
       {Shapes::Box(&run.factory, 4, 20.7, 24, {56, 10, 0}), Shapes::Box(&run.factory, 60, 2, 16, {0, 29, 0}),
        Shapes::Box(&run.factory, 20, 3, 30, {20, 0, 0})})
    part = Shapes::Combined(&run.factory, 1, part, wall);
  const double plate = 60 * 40 - 20 * 1.5 - 20 * 2, end = 20 * 22 + 0.7 * 8;  // the rib is lower than the end wall
  ExpectMiddle(run, Whole(&run.factory, part), plate + end + 58 * 14 + 20 * 28);
}

// A channel 2 thick whose feet are rounded inside with a radius of 3.2. The matter gets thicker there, and its walls
// and floor were bent towards it, in waves all along them.
TEST(MiddleBorders, AreStraightBesideARoundedFoot) {
  OneRun run;
  ExpectMiddle(run, ChannelWithRoundFeet(&run.factory), (48 + 2 * 19) * 60, 3);
}

// A box 2 thick, its upright edges rounded with 5 and those below with 4. Of two ribs in it the higher one has a
// notch for the other, and both sides of that come to lie in the other's middle. There and back along one line the
// border was unsound, and the rib ended beside all others.
TEST(MiddleBorders, CloseTheNotchOfALowerRib) {
  OneRun run;
  QORBody* const inside = Within(&run.factory, Shapes::RoundedBox(&run.factory, 3, 0, 2, {76, 46, 30}));
  QORBody* part = Shapes::Combined(&run.factory, 3, Shapes::RoundedBox(&run.factory, 5, 0, 4, {80, 50, 20}), inside);
  for (QORBody* const rib :
       {Shapes::Box(&run.factory, 78, 1.4, 13, {1, 24.3, 1}), Shapes::Box(&run.factory, 1.4, 48, 10, {39.3, 1, 1})})
    part = Shapes::Combined(&run.factory, 1, part, rib);
  constexpr double kUpright = 4, kBelow = 3, kRing = kUpright - kBelow;  // radii in the midst
  const double corner = 1 - M_PI / 4;                                    // that a radius of 1 cuts off
  const double floor = (78 - 2 * kBelow) * (48 - 2 * kBelow) - 4 * corner * kRing * kRing,
               rounds =
                   2 * (78 + 48 - 4 * kUpright) * M_PI / 2 * kBelow + 2 * M_PI * kBelow * (kRing * M_PI / 2 + kBelow),
               walls = (2 * (78 + 48) - 8 * corner * kUpright) * (19 - kBelow),
               ribs = 78 * 13 + 48 * 10 - 4 * corner * kBelow * kBelow;
  // Each rib parts the other one, the floor, and two walls with the round below. Four corners are round, and their
  // feet.
  ExpectMiddle(run, Whole(&run.factory, part), floor + rounds + walls + ribs, 4 + 4 + 4 * 2 * 2 + 2 * 4);
}

// One wall of a plate crosses a lower and thicker one, and a flange stands on the rim. Strips that close the slits of
// the first two lay across each other, and on the plate, without a joint.
TEST(MiddleBorders, OfCrossingWallsAreJoined) {
  OneRun run;
  QORBody* part = Shapes::Box(&run.factory, 96, 39, 3.75);
  for (QORBody* const wall :
       {Shapes::Box(&run.factory, 2, 39, 43, {25, 0, 0}), Shapes::Box(&run.factory, 96, 4, 28, {0, 32, 0}),
        Shapes::Box(&run.factory, 2, 23, 17, {94, 8, 0})})
    part = Shapes::Combined(&run.factory, 1, part, wall);
  QORTopMiddle middle(&run.factory, run.data, Whole(&run.factory, part));
  middle.Run();
  const double half = 3.75 / 2, plate = 96 * 39 - 23 * 1;
  EXPECT_NEAR(Measures::Area(middle.GetResult()), plate + 39 * (43 - half) + 96 * (28 - half) + 23 * (17 - half), 1e-3);
  EXPECT_TRUE(Measures::IsValid(middle.GetResult()));
  QORListPtrQOREdge borders;
  QORTopTools::GetBorderEdges(middle.GetResult()->GetFaces(), borders);
  for (QOREdge* border : borders) {
    const QORMathPoint place = Measures::Middle(border);
    const bool isInCrossing = std::abs(place.GetX() - 26) < 2.1 && std::abs(place.GetY() - 34) < 2.1;
    EXPECT_FALSE(isInCrossing && place.GetZ() < 27) << place.GetX() << " " << place.GetY() << " " << place.GetZ();
  }
}

// A screw post has grown into the side of a wall: its bore is whole, and tells of the whole tube. From its outside came
// an arc, with both ends in the matter. Beside a lump, not all of the part being walls, nothing else closed it.
TEST(MiddleBorders, OfAPostCloseBesideAWall) {
  OneRun run;
  QORBody* part = Shapes::Box(&run.factory, 150, 80, 2);
  for (QORBody* const more :
       {Shapes::Box(&run.factory, 150, 2, 14, {0, 19, 0}), Shapes::Cylinder(&run.factory, 4, 11, {30, 16, 1}),
        Shapes::Box(&run.factory, 18, 18, 16, {100, 50, 1})})
    part = Shapes::Combined(&run.factory, 1, part, more);
  part = Shapes::Combined(&run.factory, 3, part, Shapes::Cylinder(&run.factory, 2, 12, {30, 16, 2}));
  ExpectMiddle(run, Whole(&run.factory, part), 150 * 80 + 150 * 13 + 2 * M_PI * 3 * 11);
}

// The same where the middles of tube and wall all but touch: half of the tube lies in the lump between them, and went
// as if it led beyond the wall.
TEST(MiddleBorders, OfAPostCloseWhereItTouchesAWall) {
  OneRun run;
  QORBody* part = Shapes::Box(&run.factory, 150, 80, 1.6);
  for (QORBody* const more :
       {Shapes::Box(&run.factory, 150, 1, 7.7, {0, 19.5, 0}), Shapes::Cylinder(&run.factory, 4.2, 6.7, {30, 16.4, 1}),
        Shapes::Box(&run.factory, 18, 18, 16, {100, 50, 1})})
    part = Shapes::Combined(&run.factory, 1, part, more);
  part = Shapes::Combined(&run.factory, 3, part, Shapes::Cylinder(&run.factory, 2.9, 12, {30, 16.4, 1.6}));
  QORTopMiddle middle(&run.factory, run.data, Whole(&run.factory, part));
  middle.Run();
  constexpr double kRadius = 3.55;
  for (const double turn : {0.3, 1., 2., 2.8, 4., 5.})
    EXPECT_LT(
        Measures::Distance(middle.GetResult(), {30 + kRadius * std::cos(turn), 16.4 + kRadius * std::sin(turn), 5}),
        0.01)
        << turn;
}

// Open box, 2 thick. Of its walls only the outer half goes up to the rim, as a lip for the lid: too little for that
// side to tell of it, and four strips were added with gaps in the corners.
TEST(MiddleBorders, GoOnInTheLipOfABox) {
  OneRun run;
  QORBody* part = Shapes::Box(&run.factory, 60, 40, 20);
  for (QORBody* const room :
       {Shapes::Box(&run.factory, 56, 36, 20, {2, 2, 2}), Shapes::Box(&run.factory, 58, 38, 5, {1, 1, 18.5})})
    part = Shapes::Combined(&run.factory, 3, part, room);
  const double ledge = 59 * 39 - 58 * 38, lip = 2 * (59 + 39) * 1.5;
  ExpectMiddle(run, part, 58 * 38 + 2 * (58 + 38) * 17.5 + ledge + lip);
}

// Open box, 2 thick, with round corners. A screw post fills one of them: between its bore and the back of the corner
// the matter is as thick as both walls nearly are, and counted as a wall, in folds.
TEST(MiddleBorders, OfARoundCornerGoOnBehindAPost) {
  OneRun run;
  QORBody* const room = Within(&run.factory, Shapes::RoundedBox(&run.factory, 3, 0, 0, {56, 36, 20}));
  QORBody* part = Shapes::Combined(&run.factory, 3, Shapes::RoundedBox(&run.factory, 5, 0, 0, {60, 40, 20}), room);
  part = Shapes::Combined(&run.factory, 1, part, Shapes::Cylinder(&run.factory, 3.2, 11, {4.6, 4.6, 1}));
  part = Shapes::Combined(&run.factory, 3, part, Shapes::Cylinder(&run.factory, 1.6, 12, {4.6, 4.6, 2}));
  const double floor = 58 * 38 - (4 - M_PI) * 4 * 4, around = 2 * (58 + 38) - 8 * 4 + 2 * M_PI * 4;
  ExpectMiddle(run, Whole(&run.factory, part), floor + around * 19 + 2 * M_PI * 2.4 * 11);
}

// A nozzle ring, cut beside its axis: its sides meet in a sharp edge there, which the middle nearly touches. Its corner
// was sought where the three surfaces cross, a third of the part away, and no middle was left.
TEST(MiddleBorders, HoldTheirCornersWhereSidesMeetInASharpEdge) {
  const std::vector<std::string> parts = Parts::List();
  const auto ring = std::ranges::find_if(parts, [](const std::string& path) { return path.ends_with("127460.stp"); });
  if (ring == parts.end()) GTEST_SKIP() << "no parts here";
  OneRun run;
  QORBody* const cut = Shapes::Combined(&run.factory, 2, Parts::Read(&run.factory, *ring),
                                        Shapes::Box(&run.factory, 100, 200, 200, {-102, -100, -100}));
  QORTopMiddle middle(&run.factory, run.data, cut);
  middle.SetStoodUp(true);
  middle.Run();
  ASSERT_TRUE(middle.GetResult());
  EXPECT_EQ(middle.GetResult()->GetNbDomains(), 1);
  EXPECT_TRUE(Measures::IsValid(middle.GetResult()));
  EXPECT_TRUE(JournalIsComplete({cut}, middle.GetResult(), &run.journal));
}

// An arm 60 x 22 x 4 that runs into a hub, flush with it below. The foot of the hub and the upper edges of the arm
// beside it are rounded: there the foot ends half a millimetre before the end of the arm, and below no line told where
// the hub begins. Its tube had ended halfway up the arm.
TEST(MiddleBorders, OfAHubWithARoundedFootReachDownToItsRim) {
  OneRun run;
  QORBody* const hub = Shapes::Cylinder(&run.factory, 10, 24, {60, 0, 0});
  QORBody* const arm = Shapes::Box(&run.factory, 60, 22, 4, {0, -11, 0});
  QORBody* const sharp = Whole(&run.factory, Shapes::Combined(&run.factory, 1, arm, hub));
  QORListPtrQOREdge feet;
  for (QOREdge* edge : sharp->GetEdges()) {
    QORMathBox box;
    edge->GetBox(box);
    if (box.GetLow()[0] > 45 && std::abs(box.GetLow()[2] - 4) < 1e-3 && std::abs(box.GetHigh()[2] - 4) < 1e-3)
      feet.Append(edge);
  }
  QORDynFilletRadius radius(0.5);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(feet, radii, 1, {});
  const std::unique_ptr<QORDynAdvancedFillet> fillet(QORCreateDynAdvancedFillet(&run.factory, QORTopData(), sharp));
  fillet->Append(&ribbon);
  fillet->Run();
  QORBody* const part =
      Shapes::Combined(&run.factory, 3, fillet->GetResult(), Shapes::Cylinder(&run.factory, 6.5, 26, {60, 0, -1}));
  constexpr double kMiddle = 8.25;
  ExpectMiddle(run, Whole(&run.factory, part), 60 * 22 - M_PI / 2 * kMiddle * kMiddle + 2 * M_PI * kMiddle * 24);
}
