// Faces and edges in pieces become whole again.
#include "Operators/Simplify.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>

#include "Maths/Boxes.h"
#include "Operators/Assemble.h"
#include "Operators/SkinExtrapolation.h"
#include "Operators/Split.h"
#include "Support/AsSplines.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"
#include "Support/WavyBorder.h"

namespace {

using Counts = std::array<int, 3>;  // faces, edges, vertices

Counts CountsOf(QORBody* iBody) {
  int vertices, edges, faces, volumes;
  iBody->GetNbCells(vertices, edges, faces, volumes);
  return {faces, edges, vertices};
}

QORBody* Fused(OneRun& ioRun, QORBody* iOne, QORBody* iOther) {
  return ioRun.Result(QORPGMCreateDynBoolean(&ioRun.factory, QORTopData(), 1, iOne, iOther));
}

/// Cut by three planes near its middle, and the pieces fused again: faces and edges stay in pieces.
QORBody* InPieces(OneRun& ioRun, QORBody* iSolid) {
  QORMathBox box;
  iSolid->GetBox(box);
  const QORMathPoint middle = box.GetBoxCenter() + (box.GetHigh() - box.GetLow()) * 0.01;
  const double size = box.GetDiagonal();
  const QORMathVector x(size, 0, 0), y(0, size, 0), z(0, 0, size);
  for (const auto& [u, v] : {std::pair(x, y), {y, z}, {z, x}}) {
    QORBody* plate = Shapes::Plate(&ioRun.factory, middle - u - v, u * 2, v * 2);
    QORBody* halves[2];
    for (const bool behind : {true, false}) {
      auto* split = QORCreateSplitBySkin(&ioRun.factory, QORTopData(), iSolid, plate);
      split->SetKeepBehind(behind);
      halves[behind] = ioRun.Result(split);
    }
    iSolid = Fused(ioRun, halves[0], halves[1]);
  }
  return iSolid;
}

QORBody* Simple(OneRun& ioRun, QORBody* iBody) {
  QORVUXJournalList journal;
  QORBody* simple = ioRun.Result(QORCreateTopSimplify(&ioRun.factory, QORTopData(nullptr, &journal), iBody));
  EXPECT_TRUE(JournalIsComplete({iBody}, simple, &journal));
  EXPECT_TRUE(Measures::IsValid(simple));
  return simple;
}

}  // namespace

// The halves of a closed face stay halves; a ball has two, a ring has four quarters.
TEST(Simplify, PiecesOfRoundFacesFindBackToTheirHalves) {
  OneRun run;
  struct Case {
    const char* name;
    QORBody* solid;
    Counts counts;
    double volume;
  };
  const Case cases[] = {{"cylinder", Shapes::Cylinder(&run.factory, 5, 10), {4, 6, 4}, 250 * M_PI},
                        {"cone", Shapes::Cone(&run.factory, 6, 0, 10), {3, 4, 3}, 120 * M_PI},
                        {"ball", Shapes::Sphere(&run.factory, 3), {2, 2, 2}, 36 * M_PI},
                        {"ring", Shapes::Torus(&run.factory, 10, 3), {4, 8, 4}, 180 * M_PI * M_PI}};
  for (const Case& expected : cases) {
    SCOPED_TRACE(expected.name);
    QORBody* pieces = InPieces(run, expected.solid);
    EXPECT_GE(CountsOf(pieces)[0], 8);
    QORBody* simple = Simple(run, pieces);
    EXPECT_EQ(CountsOf(simple), expected.counts);
    EXPECT_NEAR(Measures::Volume(simple), expected.volume, 1e-9 * expected.volume);
  }
}

// Two cylinders on each other, the upper one turned: its halves lie on a surface of their own that starts elsewhere.
TEST(Simplify, TheSameSurfaceMadeTwiceIsOne) {
  OneRun run;
  QORBody* upper = Shapes::Moved(&run.factory, Shapes::Cylinder(&run.factory, 5, 10, {0, 0, 10}), {0, 0, 0},
                                 QORMathDirection(0, 0, 1), M_PI / 3);
  QORBody* pin = Fused(run, Shapes::Cylinder(&run.factory, 5, 10), upper);
  EXPECT_EQ(CountsOf(pin)[0], 6);
  QORBody* simple = Simple(run, pin);
  EXPECT_EQ(CountsOf(simple)[0], 4);
  EXPECT_NEAR(Measures::Volume(simple), 500 * M_PI, 1e-9);
}

// The top has a ridge in its middle, lower than the resolution or higher.
TEST(Simplify, FacesWithinTheResolutionAreOne) {
  OneRun run;
  for (const auto& [ridge, faces] : {std::pair(0.0002, 6), {0.002, 7}}) {
    QORBody* bar =
        Shapes::Bar(&run.factory, {{0, 0, 0}, {10, 0, 0}, {10, 0, 10}, {5, 0, 10 + ridge}, {0, 0, 10}}, {0, 10, 0});
    EXPECT_EQ(CountsOf(Simple(run, bar))[0], faces) << ridge;
  }
}

TEST(Simplify, PiecesWithParametersATurnApartBecomeOne) {
  OneRun run;
  QORBody* strip = Shapes::BentStripATurnApart(&run.factory);
  ASSERT_EQ(CountsOf(strip)[0], 2);
  QORBody* simple = Simple(run, strip);
  EXPECT_EQ(CountsOf(simple), (Counts{1, 4, 4}));
  EXPECT_NEAR(Measures::Area(simple), 2 * 1.6 * 3, 1e-6);
}

TEST(Simplify, EdgesFromCoarseFilesStayAsLoose) {
  OneRun run;
  EXPECT_EQ(CountsOf(Simple(run, Shapes::SegmentWithLooseEdge(&run.factory))), (Counts{1, 3, 3}));
}

// As one edge it winds up and down so often that its curve on the surface needs more places than that of one piece.
TEST(Simplify, LongWavyBordersBecomeOneEdge) {
  OneRun run;
  QORBody* const strip = Shapes::StripWithWavyBorder(&run.factory);
  ASSERT_EQ(CountsOf(strip), (Counts{1, 15, 15}));
  QORBody* const simple = Simple(run, strip);
  EXPECT_EQ(CountsOf(simple), (Counts{1, 4, 4}));
  EXPECT_NEAR(Measures::Area(simple), M_PI / 2 * 10 * 5, 1e-4);
}

// The flat side of a flange touches the tower below it: what shows of the flange is a crescent whose ends meet in one
// place. It is a face with a hole that touches its border. With one wire round both OCCT takes it for invalid.
TEST(Simplify, HolesThatTouchTheBorderHaveTheirOwnWires) {
  OneRun run;
  QORBody* const flange =
      run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(), 2, Shapes::Cylinder(&run.factory, 29, 10),
                                        Shapes::Box(&run.factory, 100, 100, 50, {-25, -50, -10})));
  QORBody* const solid = Fused(run, flange, Shapes::Cylinder(&run.factory, 25, 30, {0, 0, -20}));
  const QORMathVector along(20, -110, 0), upwards(-10, 0, 220);
  QORBody* const plate = Shapes::Plate(&run.factory, QORMathPoint(-25, 0, 0) - along - upwards, along * 2, upwards * 2);
  QORBody* halves[2];
  for (const bool behind : {true, false}) {
    auto* const split = QORCreateSplitBySkin(&run.factory, QORTopData(), solid, plate);
    split->SetKeepBehind(behind);
    halves[behind] = run.Result(split);
  }
  QORBody* const simple = Simple(run, Fused(run, halves[0], halves[1]));
  EXPECT_EQ(CountsOf(simple), CountsOf(Simple(run, solid)));
  const double below = 29 * 29 * (M_PI - std::acos(25. / 29)) + 25 * std::sqrt(29 * 29 - 25 * 25) - M_PI * 25 * 25;
  EXPECT_NEAR(Measures::Area(Shapes::FaceAt(simple, {0, 27, 0})), below, 1e-6);
}

TEST(Simplify, OnlyWhatIsAskedFor) {
  OneRun run;
  QORBody* bar = Shapes::SplitBar(&run.factory);  // its four long faces are halves, with an edge between them
  auto* one = QORCreateTopSimplify(&run.factory, QORTopData(), bar);
  QORListPtrQORCell chosen;
  chosen.Append(Shapes::EdgeAt(bar, {10, 5, 10}));
  one->SetCellsToSimplify(chosen);
  EXPECT_EQ(CountsOf(run.Result(one)), (Counts{9, 19, 12}));
  QORBody* simple = Simple(run, bar);
  EXPECT_EQ(CountsOf(simple), (Counts{6, 12, 8}));
  EXPECT_TRUE(simple->Contains(Shapes::FaceAt(bar, {0, 5, 5})));  // its end is as it was
}

// Two blocks side by side with a slot across the joint: on top its edge stands on both sides of the slot.
TEST(Simplify, EdgesBeyondASlotGoToo) {
  OneRun run;
  QORBody* const blocks =
      Fused(run, Shapes::Box(&run.factory, 10, 10, 10), Shapes::Box(&run.factory, 10, 10, 10, {10, 0, 0}));
  QORBody* const slotted = run.Result(
      QORPGMCreateDynBoolean(&run.factory, QORTopData(), 3, blocks, Shapes::Box(&run.factory, 6, 4, 20, {7, 3, -5})));
  ASSERT_EQ(CountsOf(slotted)[0], 14);
  for (const bool remote : {false, true}) {
    auto* const simplify = QORCreateTopSimplify(&run.factory, QORTopData(), slotted);
    QORListPtrQORCell chosen;
    chosen.Append(Shapes::EdgeAt(slotted, {10, 1.5, 10}));
    simplify->SetCellsToSimplify(chosen);
    simplify->SetRemoteEdgesMode(remote);
    EXPECT_EQ(CountsOf(run.Result(simplify))[0], remote ? 13 : 14);
  }
}

TEST(Simplify, RealPartsComeBackFromPieces) {
  for (const std::string& path : Parts::List()) {
    SCOPED_TRACE(path);
    OneRun run;
    QORBody* part = Parts::Read(&run.factory, path);
    QORBody* pieces = InPieces(run, part);
    EXPECT_GT(CountsOf(pieces)[0], CountsOf(part)[0]);
    QORBody* simple = Simple(run, pieces);
    EXPECT_EQ(CountsOf(simple), CountsOf(part));
    QORMathPoint middle = Measures::Middle(part);
    const double volume = Measures::Volume(part, &middle);
    EXPECT_NEAR(Measures::Volume(simple, &middle), volume, 1e-6 * volume);
  }
  if (Parts::List().empty()) GTEST_SKIP() << "no parts here";
}

// An arched sheet has grown at one end, and what it has gained is joined with the sheet as it was: one face then, on
// the longer one of both surfaces or on one that goes on as far.
TEST(Simplify, JoinedFacesKeepToTheirSurface) {
  for (const bool grownFirst : {false, true}) {
    OneRun run;
    QORBody* const sheet = Shapes::AsSplines(
        &run.factory, Shapes::SplineStrip(&run.factory, {{-5, 0, 0}, {0, 0, 5}, {5, 0, 0}}, {0, 4, 0}));
    auto* const growth = QORCreateSkinExtrapol(&run.factory, run.data, sheet);
    QORListPtrQOREdge end;
    end.Append(Shapes::EdgeAt(sheet, {5, 2, 0}));
    growth->Append(end, 1);
    QORBody* const longer = run.Result(growth);
    QORBody* const cutter = Shapes::Plate(&run.factory, {5, -1, -5}, {0, 6, 0}, {0, 0, 10});
    QORBody* const gained =
        run.Result(QORCreateTopSplitShell(&run.factory, run.data, longer, cutter, QORHybKeepPlusPlus));
    EXPECT_NEAR(Measures::Area(gained), 4, 1e-3);
    QORListPtrQORBody parts;
    for (QORBody* part : {grownFirst ? gained : sheet, grownFirst ? sheet : gained}) parts.Append(part);
    QORBody* const both = run.Result(QORCreateTopAssemble(&run.factory, run.data, parts));
    QORBody* const simple = run.Result(QORCreateTopSimplify(&run.factory, run.data, both));
    EXPECT_EQ(simple->GetFaces().Size(), 1);
    EXPECT_TRUE(Measures::KeepToSurfaces(simple));
  }
}
