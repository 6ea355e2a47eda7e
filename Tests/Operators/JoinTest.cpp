// Bodies taken apart, joined, merged and intersected.
#include <gtest/gtest.h>
#include <malloc.h>

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstring>
#include <ctime>
#include <map>

#include "Maths/Boxes.h"
#include "Maths/Tolerance.h"
#include "Operators/Assemble.h"
#include "Operators/Domains.h"
#include "Operators/Fill.h"
#include "Operators/Fillet.h"
#include "Operators/GeneralFuse.h"
#include "Operators/Intersect.h"
#include "Operators/Simplify.h"
#include "Operators/Split.h"
#include "Support/FoundParts.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"
#include "Support/Slowdown.h"
#include "Support/TightElbow.h"
#include "Topology/BodyBuilding.h"
#include "Topology/JournalTools.h"
#include "Topology/Queries.h"

namespace {

QORListPtrQORBody ListOf(const std::vector<QORBody*>& iBodies) {
  QORListPtrQORBody list;
  for (QORBody* body : iBodies) list.Append(body);
  return list;
}

int CountCells(QORBody* iBody, int iDimension) {
  QORListPtrQORCell cells;
  if (iBody) iBody->GetCells(iDimension, cells);
  return cells.Size();
}

/// Every face of a body as a body of its own: the very face, or a copy that shares nothing. Copies may be turned, each
/// another way, so that their places move by up to a distance.
QORListPtrQORBody Exploded(QORGeoFactory* iFactory, QORBody* iBody, bool iCopies, double iMove = 0) {
  QORListPtrQORBody bodies;
  QORListPtrQORCell faces;
  iBody->GetCells(2, faces);
  for (QORCell* face : faces) {
    QORListPtrQORCell one;
    one.Append(face);
    std::unique_ptr<QORExtractCellsOpe> extraction(QORCreateExtractCellsOpe(iFactory, QORTopData(), iBody, one));
    extraction->Run();
    QORBody* body = extraction->GetResult();
    if (iCopies) body = Shapes::Copy(iFactory, body);
    if (iMove > 0) {
      QORMathBox box;
      iBody->GetBox(box);
      const double turn = bodies.Size();  // in radians on a spiral: axes all round
      const QORMathDirection axis(std::cos(turn), std::sin(turn), std::cos(turn / 7));
      body = Shapes::Moved(iFactory, body, box.GetBoxCenter(), axis, 2 * iMove / box.GetDiagonal());
    }
    bodies.Append(body);
  }
  return bodies;
}

}  // namespace

// Removed bodies leave nothing behind, however many there were.
TEST(Join, ALongLivedFactoryKeepsItsSize) {
  QORGeoFactory factory;
  QORBody* bar = Shapes::SplitBar(&factory);
  constexpr int kRuns = 100;
  long least = LONG_MAX, before = 0;  // a thread that starts late takes some memory, once
  for (int i = 1; i <= 10 * kRuns; i++) {
    QORVUXJournalList journal;
    const std::unique_ptr<QORTopOperator> simplify(QORCreateTopSimplify(&factory, QORTopData(nullptr, &journal), bar));
    simplify->Run();
    factory.Remove(simplify->GetResult(), 1);
    if (i % kRuns) continue;
    const long now = long(mallinfo2().uordblks);
    if (i > kRuns) least = std::min(least, now - before);
    before = now;
  }
  EXPECT_LT(least, 100 * kRuns);  // bytes
}

// The border of its bend passes one point twice. Which way it goes on there only the face tells.
TEST(Join, FacesThatTouchThemselvesStaySound) {
  OneRun run;
  QORBody* rod =
      run.Result(QORCreateNewTopAssemble(&run.factory, QORTopData(), ListOf(Shapes::TightElbow(&run.factory))));
  rod = run.Result(QORCreateNewTopAssemble(&run.factory, QORTopData(), Exploded(&run.factory, rod, true)));
  EXPECT_TRUE(Measures::IsValid(rod));
  EXPECT_EQ(rod->GetNbDomains(), 1);
  EXPECT_EQ(CountCells(rod, 2), 7);
}

// A plate is cut by a run for each half, and the halves are joined: each run leaves out what the other one keeps. One
// list over all of them tells what became of the plate, written by the runs themselves or put together from theirs.
TEST(Join, OneJournalOverSeveralRuns) {
  for (const bool isShared : {true, false}) {
    SCOPED_TRACE(isShared);
    QORGeoFactory factory;
    QORVUXJournalList all;
    auto run = [&](auto iMake) {
      auto* const journal = isShared ? &all : new QORVUXJournalList;
      const std::unique_ptr<QORTopOperator> operation(iMake(QORTopData(nullptr, journal)));
      operation->Run();
      if (!isShared) all.InsertJournal(journal);
      return operation->GetResult();
    };
    QORBody* plate = Shapes::Rectangle(&factory, 20, 10);
    QORBody* wall = Shapes::Sheet(&factory, {5, -50, -50}, {0, 100, 0}, {0, 0, 100});
    QORBody* halves[2];
    for (int i : {0, 1})
      halves[i] = run([&](const QORTopData& iData) {
        return QORCreateTopSplitShell(&factory, iData, plate, wall, i ? QORHybKeepMinusPlus : QORHybKeepPlusPlus);
      });
    QORBody* whole = run([&](const QORTopData& iData) {
      return QORCreateTopAssemble(&factory, iData, ListOf({halves[0], halves[1]}));
    });
    ASSERT_TRUE(whole);
    EXPECT_NEAR(Measures::Area(whole), 200, 1e-9);
    QORListPtrQORGeometry lasts;
    all.FindLasts(Shapes::VertexAt(plate, {0, 0, 0}), lasts);
    EXPECT_EQ(lasts.Size(), 1);  // itself
    all.Tass();
    EXPECT_TRUE(JournalIsComplete({plate}, whole, &all, {wall}));
  }
}

TEST(Domains, CellsFindTheirNeighbours) {
  // Two opposite sides of a box are apart; with a side between them they are one shell.
  OneRun run;
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  QORListPtrQORCell cells;
  cells.Append(Shapes::FaceAt(box, {0, 5, 5}));
  cells.Append(Shapes::FaceAt(box, {10, 5, 5}));
  for (int domains : {2, 1}) {
    QORBody* body = run.factory.CreateBody();
    QORListPtrQORDomain made;
    run.Result(QORCreateTopCreateDomains(body, cells, QORRawCollint(), made));
    EXPECT_EQ(made.Size(), domains);
    EXPECT_EQ(body->GetNbDomains(), domains);
    EXPECT_TRUE(body->Contains(cells[1]));
    cells.Append(Shapes::FaceAt(box, {5, 5, 10}));
  }
}

TEST(Domains, EdgesInAnyOrderMakeAClosedWire) {
  OneRun run;
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  QORListPtrQORCell edges;
  for (const QORMathPoint& middle :
       {QORMathPoint(5, 0, 0), QORMathPoint(5, 10, 0), QORMathPoint(0, 5, 0), QORMathPoint(10, 5, 0)})
    edges.Append(Shapes::EdgeAt(box, middle));
  QORBody* body = run.factory.CreateBody();
  QORListPtrQORDomain made;
  run.Result(QORCreateTopCreateDomains(body, edges, QORRawCollint(), made));
  ASSERT_EQ(made.Size(), 1);
  EXPECT_TRUE(made[1]->IsClosed());
}

TEST(Domains, ExtractionSharesCellsAndOpensTheRest) {
  OneRun run;
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  QORListPtrQORCell top;
  top.Append(Shapes::FaceAt(box, {5, 5, 10}));
  QORBody* lid = run.Result(QORCreateExtractCellsOpe(&run.factory, run.data, box, top));
  ASSERT_TRUE(lid);
  EXPECT_TRUE(lid->Contains(top[1]));
  QORVUXJournalList journal;
  QORBody* open = run.Result(QORCreateRemoveFacesInShell(&run.factory, QORTopData(nullptr, &journal), box, top));
  EXPECT_EQ(CountCells(open, 2), 5);
  EXPECT_EQ(open->GetNbDomains(), 1);
  EXPECT_TRUE(JournalIsComplete({box}, open, &journal));
  EXPECT_EQ(QORhvoUtilJournal::SearchReportDeletedFromJournal(top[1], &journal), 1);
  // Its border is that of the lid: one loop of the body's own edges.
  QORBody* border = run.Result(QORCreateTopBoundary(&run.factory, run.data, open));
  ASSERT_TRUE(border);
  EXPECT_EQ(border->GetNbDomains(), 1);
  EXPECT_TRUE(border->Contains(Shapes::EdgeAt(box, {5, 0, 10})));
  EXPECT_FALSE(run.Result(QORCreateTopBoundary(&run.factory, run.data, box)));
}

TEST(Domains, APlateWithAHoleHasTwoBoundaries) {
  OneRun run;
  QORBody* plate = Shapes::RectangleWithHole(&run.factory);
  QORBody* border = run.Result(QORCreateTopBoundary(&run.factory, run.data, plate));
  ASSERT_EQ(border->GetNbDomains(), 2);
  // The plate lies on the left seen against its normal z: counter-clockwise outside.
  QORMathVector turn;
  QORWire* outer = border->GetDomain(1)->CastToWire();
  if (outer->GetNbEdges() != 4) outer = border->GetDomain(2)->CastToWire();
  ASSERT_EQ(outer->GetNbEdges(), 4);
  QORMathPoint corners[3];
  for (int i : {0, 1, 2}) outer->GetVertex(i)->GetMathPoint(corners[i]);
  EXPECT_GT(((corners[1] - corners[0]) ^ (corners[2] - corners[1])).GetZ(), 0);
}

TEST(Assemble, PlatesSideBySide) {
  struct Case {
    const char* name;
    double gap, tolerance, secondLow, secondHigh;
    int edges, images;  // images of the common edge of either plate
  };
  // Beside a plate 10 x 10 another one: as long, or longer and shifted, so that the common border is cut in pieces.
  for (const Case& plates : {Case{"equal", 0, 0, 0, 10, 7, 1}, Case{"shifted", 0, 0, 4, 14, 9, 2},
                             Case{"equal with a gap", 0.05, 0.1, 0, 10, 7, 1}}) {
    SCOPED_TRACE(plates.name);
    OneRun run;
    QORBody* first = Shapes::Plate(&run.factory, {0, 0, 0}, {10, 0, 0}, {0, 10, 0});
    QORBody* second = Shapes::Plate(&run.factory, {10 + plates.gap, plates.secondLow, 0}, {10, 0, 0},
                                    {0, plates.secondHigh - plates.secondLow, 0});
    QORHybAssemble* assemble = QORCreateTopAssemble(&run.factory, run.data, ListOf({first, nullptr, second}));
    if (plates.tolerance > 0) assemble->SetTolerance(plates.tolerance);
    QORBody* both = run.Result(assemble);
    ASSERT_TRUE(both);
    EXPECT_EQ(both->GetNbDomains(), 1);
    EXPECT_EQ(CountCells(both, 1), plates.edges);
    EXPECT_EQ(CountCells(assemble->GetAllMergedEdges(), 1), 1);
    for (QORBody* plate : {first, second}) {
      QORListPtrQOREdge images;
      assemble->GetImageEdgesFromInitialEdge(Shapes::EdgeAt(plate, {10 + plates.gap, 5, 0}), plate, nullptr, images);
      EXPECT_EQ(images.Size(), plates.images);
    }
    EXPECT_TRUE(JournalIsComplete({first, second}, both, &run.journal));
  }
}

TEST(Assemble, ThreePlatesOnOneEdge) {
  OneRun run;
  QORBody* fan = Shapes::ThreeFacesOnOneEdge(&run.factory);
  QORBody* joined = run.Result(QORCreateTopAssemble(&run.factory, run.data, Exploded(&run.factory, fan, true)));
  ASSERT_TRUE(joined);
  EXPECT_EQ(joined->GetNbDomains(), 1);
  EXPECT_EQ(CountCells(joined, 1), 10);  // 3 x 4 less two
}

// Some of the faces that meet there share their edges already, and the longer ones of the upper box are cut in two.
TEST(Assemble, ABoxOnAnotherThatIsOpenOnOneSide) {
  OneRun run;
  QORBody* const lower = Shapes::Box(&run.factory, 10, 20, 10);
  QORBody* const upper = Shapes::Box(&run.factory, 20, 20, 20, {0, 0, 10});
  QORListPtrQORCell sides;
  for (QORFace* face : lower->GetFaces())
    if (face != Shapes::FaceAt(lower, {0, 10, 5})) sides.Append(face);
  QORBody* const open = run.Result(QORCreateExtractCellsOpe(&run.factory, QORTopData(), lower, sides));
  QORBody* const both = run.Result(QORCreateTopAssemble(&run.factory, run.data, ListOf({open, upper})));
  ASSERT_TRUE(both);
  EXPECT_EQ(both->GetNbDomains(), 1);
  EXPECT_EQ(CountCells(both, 1), 12 + 12 + 2 - 3);
  EXPECT_TRUE(JournalIsComplete({open, upper}, both, &run.journal));
}

TEST(Assemble, WiresInAnyOrderAndDirection) {
  OneRun run;
  auto line = [&](const QORMathPoint& from, const QORMathPoint& to) {
    return Shapes::Polyline(&run.factory, {from, to});
  };
  QORMathPoint a(0, 0, 0), b(10, 0, 0), c(10, 10, 0), d(0, 10, 0), nearD(0, 10, 0.0005);
  std::vector<QORBody*> sides{line(a, b), line(c, d), line(a, nearD), line(b, c)};
  QORBody* square = run.Result(QORCreateNewTopAssemble(&run.factory, run.data, ListOf(sides)));
  ASSERT_TRUE(square);
  ASSERT_EQ(square->GetNbDomains(), 1);
  EXPECT_TRUE(square->GetDomain(1)->IsClosed());
  EXPECT_TRUE(JournalIsComplete(sides, square, &run.journal));
}

TEST(Assemble, WhatAFirstBodyHoldsStays) {
  // The plate beside it takes the edge over that was there before.
  OneRun run;
  QORBody* first = Shapes::Plate(&run.factory, {0, 0, 0}, {10, 0, 0}, {0, 10, 0});
  QORBody* second = Shapes::Plate(&run.factory, {10, 0, 0}, {10, 0, 0}, {0, 10, 0});
  QORBody* both = run.Result(QORCreateTopAssemble(&run.factory, run.data, ListOf({first, second})));
  EXPECT_TRUE(both->Contains(Shapes::FaceAt(first, {5, 5, 0})));
  EXPECT_FALSE(both->Contains(Shapes::FaceAt(second, {15, 5, 0})));
  EXPECT_EQ(CountCells(first, 1), 4);
}

TEST(Assemble, RoundBordersThatRunAgainstEachOther) {
  // Half the side of a cylinder, and the same half turned upside down so that it is the other one.
  OneRun run;
  QORBody* cylinder = Shapes::Cylinder(&run.factory, 5, 10);
  QORBody* half = Shapes::Copy(&run.factory, Shapes::FaceAt(cylinder, {0, 5, 5}));
  QORBody* other = Shapes::Moved(&run.factory, half, {0, 0, 5}, QORMathDirection(1, 0, 0), M_PI);
  QORBody* side = run.Result(QORCreateTopAssemble(&run.factory, run.data, ListOf({half, other})));
  ASSERT_EQ(side->GetNbDomains(), 1);
  EXPECT_EQ(CountCells(side, 2), 2);
  EXPECT_EQ(CountCells(side, 1), 6);  // two straight ones, four half circles
  EXPECT_EQ(CountCells(side, 0), 4);
  EXPECT_TRUE(Measures::IsValid(side));
  EXPECT_NEAR(Measures::Area(side), 100 * M_PI, 1e-6);
  EXPECT_TRUE(JournalIsComplete({half, other}, side, &run.journal));
}

// The last common edge lies at the begin of their surface for one of them, at its end for the other.
TEST(Assemble, PartsOfOneSurfaceCloseATube) {
  OneRun run;
  const std::vector<QORBody*> sectors = Shapes::TubeInSectors(&run.factory, 4);
  QORBody* const tube = run.Result(QORCreateTopAssemble(&run.factory, run.data, ListOf(sectors)));
  ASSERT_TRUE(tube);
  EXPECT_TRUE(Measures::IsValid(tube));
  EXPECT_EQ(CountCells(tube, 1), 12);
  for (QORFace* face : tube->GetFaces()) EXPECT_NEAR(Measures::Area(face), 2 * M_PI * 20 * 10 / 4, 1e-6);
  EXPECT_TRUE(JournalIsComplete(sectors, tube, &run.journal));
}

TEST(Assemble, OneFaceInPiecesAmongWholeOnes) {
  // A box whose top comes in two halves: two of its edges lie beside two shorter ones, the others fit.
  OneRun run;
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  QORListPtrQORBody bodies = Exploded(&run.factory, box, true);
  QORFace* top = Shapes::FaceAt(box, {5, 5, 10});
  QORListPtrQORCell faces;
  box->GetCells(2, faces);
  bodies.RemovePosition(faces.Locate(top));
  for (double x : {0, 5}) bodies.Append(Shapes::Plate(&run.factory, {x, 0, 10}, {5, 0, 0}, {0, 10, 0}));
  QORBody* skin = run.Result(QORCreateTopAssemble(&run.factory, run.data, bodies));
  ASSERT_EQ(skin->GetNbDomains(), 1);
  EXPECT_TRUE(skin->GetDomain(1)->IsClosed());
  EXPECT_EQ(CountCells(skin, 2), 7);
  EXPECT_EQ(CountCells(skin, 1), 15);
  EXPECT_EQ(CountCells(skin, 0), 10);
  EXPECT_TRUE(Measures::IsValid(skin));
  EXPECT_TRUE(JournalIsComplete({bodies.begin(), bodies.end()}, skin, &run.journal));
}

// A step lower than the resolution: the borders at its foot and at its top run along each other. What lies exactly in
// one place belongs together first, however low the step is.
TEST(Assemble, ALowStepClosesAgain) {
  for (const double step : {0.0008, 6e-7}) {
    SCOPED_TRACE(step);
    OneRun run;
    QORBody* const bar = Shapes::Bar(
        &run.factory, {{0, 0, 0}, {10, 0, 0}, {10, 0, 5}, {5, 0, 5}, {5, 0, 5 + step}, {0, 0, 5 + step}}, {0, 8, 0});
    QORBody* const shell = run.Result(QORCreateTopAssemble(&run.factory, run.data, Exploded(&run.factory, bar, true)));
    EXPECT_EQ(CountCells(shell, 2), 8);
    EXPECT_EQ(CountCells(shell, 1), 18);
    EXPECT_TRUE(Measures::IsValid(shell));
    QORListPtrQORCell edges;
    shell->GetCells(1, edges);
    for (QORCell* edge : edges) {
      QORListPtrQORFace faces;
      TopologicalBasic::GetBnddFaces(edge->CastToEdge(), shell, faces);
      EXPECT_EQ(faces.Size(), 2);
    }
  }
}

TEST(Assemble, RealPartsFromTheirFaces) {
  struct Case {
    const char* name;
    bool copies;
    double move;
  };
  for (const std::string& part : Parts::List())
    for (const Case& torn : {Case{"same cells", false, 0}, Case{"copies", true, 0}, Case{"moved", true, 0.0004}}) {
      SCOPED_TRACE(part + ", " + torn.name);
      OneRun run;
      QORBody* solid = Parts::Read(&run.factory, part);
      const QORListPtrQORBody faces = Exploded(&run.factory, solid, torn.copies, torn.move);
      QORVUXJournalList journal;
      QORBody* skin = run.Result(QORCreateTopAssemble(&run.factory, QORTopData(nullptr, &journal), faces));
      ASSERT_TRUE(skin);
      ASSERT_EQ(skin->GetNbDomains(), 1);
      EXPECT_TRUE(skin->GetDomain(1)->IsClosed());
      for (int dimension : {0, 1, 2}) EXPECT_EQ(CountCells(skin, dimension), CountCells(solid, dimension));
      EXPECT_TRUE(Measures::IsValid(skin));
      EXPECT_TRUE(JournalIsComplete({faces.begin(), faces.end()}, skin, &journal));
      if (torn.move > 0) continue;
      QORBody* filled = run.Result(QORCreateCloseOperator(&run.factory, QORTopData(), skin));
      QORMathPoint middle = Measures::Middle(solid);
      const double volume = Measures::Volume(solid, &middle);
      EXPECT_NEAR(Measures::Volume(filled, &middle), volume, 1e-6 * volume);
    }
  if (Parts::List().empty()) GTEST_SKIP() << "no parts here";
}

// OCCT makes vertices anew where they lie on the other solid, and with them all that ends there.
TEST(Assemble, WhatOnlyTouchesStaysTheSame) {
  OneRun run;
  const QORMathDirection leaning(1, 2, 3);
  QORBody* plate = Shapes::Moved(&run.factory, Shapes::Box(&run.factory, 20, 20, 10), {0, 0, 0}, leaning, 0.7);
  QORBody* block = Shapes::Moved(&run.factory, Shapes::Box(&run.factory, 5, 5, 5, {5, 5, 10}), {0, 0, 0}, leaning, 0.7);
  QORBody* joined = run.Result(QORPGMCreateDynBoolean(&run.factory, run.data, 1, plate, block));
  ASSERT_TRUE(joined);
  EXPECT_TRUE(JournalIsComplete({plate, block}, joined, &run.journal));
  EXPECT_EQ(joined->GetFaces().Size(), 11);
  int shared = 0;
  for (QORBody* body : {plate, block})
    for (QORFace* face : body->GetFaces()) shared += joined->Contains(face);
  EXPECT_EQ(shared, 10) << "all but the two that lie on each other";
  for (QOREdge* edge : block->GetEdges()) EXPECT_TRUE(joined->Contains(edge));
}

TEST(Assemble, Booleans) {
  // Boxes 10³ that share a corner cube of 5³ = 125.
  OneRun run;
  QORBody* one = Shapes::Box(&run.factory, 10, 10, 10);
  QORBody* other = Shapes::Box(&run.factory, 10, 10, 10, {5, 5, 5});
  const double volumes[] = {1875, 125, 875};
  for (int type : {1, 2, 3}) {
    QORVUXJournalList journal;
    QORBody* result = run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(nullptr, &journal), type, one, other));
    ASSERT_TRUE(result);
    EXPECT_NEAR(Measures::Volume(result), volumes[type - 1], 1e-6);
    EXPECT_TRUE(JournalIsComplete({one, other}, result, &journal));
  }
  QORBody* far = Shapes::Box(&run.factory, 1, 1, 1, {50, 0, 0});
  EXPECT_FALSE(run.Result(QORPGMCreateDynBoolean(&run.factory, run.data, 2, one, far)));
}

TEST(Assemble, BooleansOfSolidsThatTouchOrHoldEachOther) {
  OneRun run;
  QORBody* cube = Shapes::Box(&run.factory, 10, 10, 10);
  QORBody* hollow = Shapes::HollowBox(&run.factory);  // 20³ round a ball of radius 5
  const double ball = 4. / 3 * M_PI * 125, core = 4. / 3 * M_PI * 27;
  struct Case {
    const char* name;
    QORBody *one, *other;
    double volumes[3];  // 0: no result
  };
  for (const Case& expected : {
           Case{"face to face", cube, Shapes::Box(&run.factory, 10, 10, 10, {10, 0, 0}), {2000, 0, 1000}},
           Case{"edge to edge", cube, Shapes::Box(&run.factory, 10, 10, 10, {10, 10, 0}), {2000, 0, 1000}},
           Case{"on five faces", cube, Shapes::Box(&run.factory, 4, 10, 10), {1000, 400, 600}},
           Case{"the same", cube, Shapes::Copy(&run.factory, cube), {1000, 1000, 0}},
           Case{"inside", cube, Shapes::Box(&run.factory, 2, 2, 2, {4, 4, 4}), {1000, 8, 992}},
           Case{"in a void",
                hollow,
                Shapes::Sphere(&run.factory, 3, Measures::Middle(hollow)),
                {8000 - ball + core, 0, 8000 - ball}},
           Case{"beside a void", hollow, Shapes::Box(&run.factory, 2, 2, 2, {1, 1, 1}), {8000 - ball, 8, 7992 - ball}},
       }) {
    SCOPED_TRACE(expected.name);
    for (int type : {1, 2, 3}) {
      QORVUXJournalList journal;
      QORBody* result = run.Result(
          QORPGMCreateDynBoolean(&run.factory, QORTopData(nullptr, &journal), type, expected.one, expected.other));
      EXPECT_NEAR(result ? Measures::Volume(result) : 0, expected.volumes[type - 1], 1e-6) << type;
      if (!result) continue;
      EXPECT_TRUE(Measures::IsValid(result)) << type;
      EXPECT_TRUE(JournalIsComplete({expected.one, expected.other}, result, &journal)) << type;
    }
  }
}

// Their skins do not meet: only places on them tell that one holds the other. Askew, no box of a face is clear of them.
TEST(Assemble, BooleansOfFreeFormSolidsThatHoldEachOtherTakeNoTime) {
  OneRun run;
  const auto combine = [&](int type, QORBody* one, QORBody* other) {
    return run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(), type, one, other));
  };
  QORBody* row = Shapes::BulgedBlock(&run.factory, 5);  // 17 x 17 x 10, and as much again on its right side
  for (const double side : {17.0, 34.0})
    row = combine(1, row, Shapes::Moved(&run.factory, row, {side, 8.5, 0}, QORMathDirection(0, 0, 1), M_PI));
  const auto askew = [&](QORBody* body) {
    return Shapes::Moved(&run.factory, body, {}, QORMathDirection(QORMathVector(1, 2, 3)), 1);
  };
  QORBody *const one = askew(row), *const other = askew(Shapes::Box(&run.factory, 70, 19, 15, {-1, -1, -1}));
  const std::clock_t start = std::clock();
  EXPECT_NEAR(Measures::Volume(combine(1, one, other)), 70 * 19 * 15, 1e-3);
  EXPECT_NEAR(Measures::Volume(combine(2, one, other)), 4 * 17 * 17 * 10, 1e-3);
  EXPECT_FALSE(combine(3, one, other));
  EXPECT_LT(double(std::clock() - start) / CLOCKS_PER_SEC, 2.5 * kSlowdown);
}

TEST(Assemble, BooleansOfRoundSolidsInRegularPositions) {
  // Poles and seams that lie on the other body: intersections lose curves there, and the overlap with them.
  OneRun run;
  QORBody* ball = Shapes::Sphere(&run.factory, 15, {10, 5, 15});
  auto lens = [](double R, double r, double d) {  // what two balls have in common
    return M_PI * std::pow(R + r - d, 2) * (d * d + 2 * d * (r + R) - 3 * (r - R) * (r - R)) / (12 * d);
  };
  struct Case {
    const char* name;
    QORBody *one, *other;
    double common, precision;
  };
  for (const Case& expected : {
           Case{"pole on a ball", ball, Shapes::Sphere(&run.factory, 10, {20, 15, 30}),
                lens(15, 10, std::sqrt(100. + 100 + 225)), 1e-3},
           // Added up from the lenses that they have in common at each height.
           Case{"ball let into the side of a shaft", Shapes::Cylinder(&run.factory, 20, 40),
                Shapes::Sphere(&run.factory, 10, {20, 0, 20}), 1897.004, 0.1},
           // Counted on a grid of 8 million points.
           Case{"rings that meet in two places", Shapes::Torus(&run.factory, 20, 5),
                Shapes::Moved(&run.factory, Shapes::Torus(&run.factory, 20, 10), {7.5, 5, -5},
                              QORMathDirection(-10, 15, 0), M_PI),
                1137.4, 2},
       }) {
    SCOPED_TRACE(expected.name);
    double volumes[4] = {};
    const double one = Measures::Volume(expected.one), other = Measures::Volume(expected.other);
    for (int type : {1, 2, 3}) {
      QORBody* result =
          run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(), type, expected.one, expected.other));
      ASSERT_TRUE(result);
      EXPECT_TRUE(Measures::IsValid(result)) << type;
      volumes[type] = Measures::Volume(result);
    }
    EXPECT_NEAR(volumes[2], expected.common, expected.precision);
    EXPECT_NEAR(volumes[1] + volumes[2], one + other, 1e-4 * one);
    EXPECT_NEAR(volumes[3] + volumes[2], one, 1e-4 * one);
  }
}

// Both are cut into halves that meet at the poles. OCCT finds the quarters between them only where all four cuts are
// true circles.
TEST(Assemble, BooleansOfABallWithItselfTurnedAboutItsPoles) {
  OneRun run;
  QORBody* const ball = Shapes::Sphere(&run.factory, 5);
  QORBody* const turned = Shapes::Moved(&run.factory, ball, {0, 0, 0}, {0, 0, 1}, 0.5);
  for (const int type : {1, 2}) {
    QORBody* const same = run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(), type, ball, turned));
    ASSERT_TRUE(same) << type;
    EXPECT_NEAR(Measures::Volume(same), 500 * M_PI / 3, 1e-6);
  }
  EXPECT_FALSE(run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(), 3, ball, turned)));
}

// Moved by less than the resolution, a copy is the same solid: its skin crosses the first one anywhere and nowhere. A
// little farther off, a refusal is an answer, but never that nothing is common to them.
TEST(Assemble, BooleansOfCopiesThatHardlyMoved) {
  using Make = QORBody* (*)(QORGeoFactory*);
  const std::tuple<const char*, Make, double> solids[] = {
      {"box", [](QORGeoFactory* factory) { return Shapes::Box(factory, 10, 20, 30); }, 6000},
      {"ball", [](QORGeoFactory* factory) { return Shapes::Sphere(factory, 10); }, 4000 * QORPI / 3},
      {"torus", [](QORGeoFactory* factory) { return Shapes::Torus(factory, 10, 3); }, 180 * QORPI * QORPI},
  };
  for (const auto& [name, make, volume] : solids)
    for (const double way : {1e-5, 9e-4, 2e-3})
      for (const int type : {1, 2, 3}) {
        if (way > QORResolution && type != 2) continue;  // which tells all there, and takes seconds
        SCOPED_TRACE(testing::Message() << name << " moved by " << way << ", type " << type);
        OneRun run;
        QORBody* const one = make(&run.factory);
        QORTransfoManager move(QORMathVector(way, 0, 0), &run.factory);
        move.Add(one);
        move.Run();
        auto* const copy = static_cast<QORBody*>(move.ReadImage(one));
        QORBody* result = nullptr;
        const auto error =
            QORTry([&] { result = run.Result(QORPGMCreateDynBoolean(&run.factory, run.data, type, one, copy)); });
        if (error && way > QORResolution) continue;
        ASSERT_FALSE(error);
        EXPECT_NEAR(result ? Measures::Volume(result) : 0, type == 3 ? 0 : volume, way * Measures::Area(one));
        if (way < QORResolution && result) {
          EXPECT_TRUE(JournalIsComplete({one, copy}, result, &run.journal));
        }
      }
}

// A ring and the same one tilted by a hundredth leave each other by 0.01 R sin φ sin θ: 8 · 0.01 R² r are outside the
// other. Their skins cross so flatly that half of the pieces were taken for the wrong ones. A refusal is an answer,
// too.
TEST(Assemble, BooleansOfARingWithItselfTiltedAreNeverWrong) {
  const double volume = 2 * M_PI * M_PI * 20 * 5 * 5, outside = 8 * 0.01 * 20 * 20 * 5;
  for (const auto& [type, expected] : {std::pair(1, volume + outside), {2, volume - outside}, {3, outside}}) {
    OneRun run;
    QORBody* const ring = Shapes::Torus(&run.factory, 20, 5);
    QORBody* const tilted = Shapes::Moved(&run.factory, ring, {0, 0, 0}, {1, 0, 0}, 0.01);
    QORBody* result = nullptr;
    if (QORTry([&] { result = run.Result(QORPGMCreateDynBoolean(&run.factory, run.data, type, ring, tilted)); }))
      continue;
    ASSERT_TRUE(result) << type;
    EXPECT_NEAR(Measures::Volume(result), expected, 0.03 * outside) << type;
  }
}

// The border between two faces of one ring touches the other ring so flatly that they are one for a tenth of a
// millimetre. The section ended before that place and went on behind it, with a vertex as wide as the gap.
TEST(Assemble, SectionsMeetWhereRingsTouchAlongABorder) {
  OneRun run;
  QORBody* const ring = Shapes::Torus(&run.factory, 20, 5);
  QORBody* const upright = Shapes::Moved(
      &run.factory,
      Shapes::Moved(&run.factory, Shapes::Torus(&run.factory, 20, 10), {0, 15, -5}, {1, 0, 0}, M_PI / 2),  // to x = 0
      {2.5, 0, -20}, {0, 1, 0}, M_PI);
  QORBody* const common = run.Result(QORPGMCreateDynBoolean(&run.factory, run.data, 2, ring, upright));
  ASSERT_TRUE(common);
  EXPECT_LE(common->GetTolerance(), 1.1e-3);
  const double volume = Measures::Volume(common);
  QORBody* const rest = run.Result(QORPGMCreateDynBoolean(&run.factory, run.data, 3, ring, upright));
  ASSERT_TRUE(rest);
  EXPECT_NEAR(volume + Measures::Volume(rest), 2 * M_PI * M_PI * 20 * 5 * 5, 0.1);
}

// A thinner ring lies in another one but for seven thousandths at its rim: a volume below 0.01. Each of them seemed to
// hold all of the other: joined, nothing was left of them.
TEST(Assemble, RingsDoNotHoldEachOther) {
  OneRun run;
  QORBody* const ring = Shapes::Torus(&run.factory, 4.6962, 1.526);
  QORBody* const thin = Shapes::Moved(&run.factory, Shapes::Torus(&run.factory, 4.872, 1.1871), {0, -1000, 0},
                                      {0, 0, -1}, 0.17 / 1000);  // by 0.17 along x
  for (const auto& [type, expected] : {std::pair(1, ring), {2, thin}}) {
    QORBody* result = nullptr;
    if (QORTry([&] { result = run.Result(QORPGMCreateDynBoolean(&run.factory, run.data, type, ring, thin)); }))
      continue;  // that is an answer, too
    ASSERT_TRUE(result) << type;
    EXPECT_NEAR(Measures::Volume(result), Measures::Volume(expected), 0.01) << type;
  }
}

// By three micrometres at its outer rim: what one has more than the other is 8 · 0.003 / 25 R² r. Where that is too
// thin to be cut out the refusal says so; it must never be missing without a word.
TEST(Assemble, DifferenceOfARingAndItselfHardlyTiltedTellsWhatItMisses) {
  OneRun run;
  QORBody* const ring = Shapes::Torus(&run.factory, 20, 5);
  QORBody* const tilted = Shapes::Moved(&run.factory, ring, {0, 0, 0}, {1, 0, 0}, 0.003 / 25);
  QORBody* result = nullptr;
  if (const auto error =
          QORTry([&] { result = run.Result(QORPGMCreateDynBoolean(&run.factory, run.data, 3, ring, tilted)); })) {
    EXPECT_TRUE(std::strstr(error->GetMessageText().CastToCharPtr(), "nearly the same"));
  } else {
    ASSERT_TRUE(result);
    EXPECT_NEAR(Measures::Volume(result), 8 * 0.003 / 25 * 20 * 20 * 5, 0.1);
  }
}

// All their borders are the same. What one has more than the other is a thin lens whose faces touch all round.
TEST(Assemble, BooleansOfABlockWithItselfBulged) {
  OneRun run;
  QORBody *const block = Shapes::BulgedBlock(&run.factory, 0), *const bulged = Shapes::BulgedBlock(&run.factory, 2);
  const double volume = 17 * 17 * 10;
  for (const auto& [type, expected] : {std::pair(1, volume + 2), {2, volume - 2}, {3, 2.}}) {
    QORBody* const result = run.Result(QORPGMCreateDynBoolean(&run.factory, run.data, type, bulged, block));
    ASSERT_TRUE(result) << type;
    EXPECT_NEAR(Measures::Volume(result), expected, 1e-3) << type;
  }
}

// The ring touches an edge of the box at (0, -25, 5), from where they part with the fourth power of the distance: for a
// tenth of a millimetre both are one, and OCCT made the vertices there as wide as that.
TEST(Assemble, BooleansOfSolidsThatTouchAnEdgeKeepNarrowVertices) {
  OneRun run;
  QORBody* const ring = Shapes::Torus(&run.factory, 25, 5);
  for (const double before : {2., 10.}) {
    SCOPED_TRACE(before);
    QORBody* const box = Shapes::Box(&run.factory, before + 10, 10, 30, {-before, -25, -25});
    double volume = 0;
    for (const int type : {2, 3}) {
      QORBody* const result = run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(), type, box, ring));
      ASSERT_TRUE(result);
      EXPECT_TRUE(Measures::IsValid(result));
      EXPECT_LE(result->GetTolerance(), QORResolution) << type;
      volume += Measures::Volume(result);
    }
    EXPECT_NEAR(volume, (before + 10) * 10 * 30, 1e-3);
  }
}

// A round bar touches the front of a box 0.003 beside its corner, and reaches a millionth beyond it. The corner is the
// old one again only where the edges that end there do not cross beside it.
TEST(Assemble, BooleansThatTouchBesideACornerAreSound) {
  constexpr double kRadius = 5, kBeside = 0.003;
  OneRun run;
  QORBody* const box = Shapes::Box(&run.factory, 10, 10, 10);
  QORBody* const bar = Shapes::Cylinder(&run.factory, kRadius, 30, {kBeside, kRadius - 1e-6, -5});
  const double common = 10 * (M_PI * kRadius * kRadius / 2 + 2 * kRadius * kBeside);  // half the bar and a little more
  const double volumes[] = {1000 + 30 * M_PI * kRadius * kRadius - common, common, 1000 - common};
  for (const int type : {1, 2, 3}) {
    QORBody* const result = run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(), type, box, bar));
    ASSERT_TRUE(result);
    EXPECT_TRUE(Measures::IsValid(result)) << type;
    EXPECT_NEAR(Measures::Volume(result), volumes[type - 1], 1e-3) << type;
  }
}

// The skin of a round post passes a corner of the box below it by 0.002. The corner is the end of its three edges:
// where it took in the places at which the post crosses two of them, it had moved towards these.
TEST(Assemble, CornersStayWhereSomethingPassesThemBy) {
  constexpr double kRadius = 10, kBeside = 0.002, kAngle = 1.18;  // from the long side of the box
  OneRun run;
  QORBody* const box = Shapes::Box(&run.factory, 15, 10, 10, {-15, 0, -10});
  const double way = kRadius + kBeside;
  QORBody* const post =
      Shapes::Cylinder(&run.factory, kRadius, 15, {-way * std::cos(kAngle), way * std::sin(kAngle), 0});
  QORBody* const result = run.Result(QORPGMCreateDynBoolean(&run.factory, run.data, 1, box, post));
  EXPECT_NEAR(Measures::Volume(result), 1500 + 15 * M_PI * kRadius * kRadius, 1e-2);
  EXPECT_TRUE(Measures::IsValid(result));
  EXPECT_TRUE(JournalIsComplete({box, post}, result, &run.journal));
  EXPECT_LE(Measures::Distance(Shapes::VertexAt(result, {}), QORMathPoint()), QORResolution);
}

// A post with a round foot is cut off at its plate. The halves share the rim in which the round touches the cut: joined
// again, its edges kept vertices that had gone.
TEST(Assemble, APostWithARoundFootGoesBackOntoItsPlate) {
  OneRun run;
  QORBody* const block = Shapes::Box(&run.factory, 20, 20, 4, {0, 0, -4});
  QORBody* const post = Shapes::Cylinder(&run.factory, 3, 5, {10, 10, -1});
  QORBody* const sharp = run.Result(QORPGMCreateDynBoolean(&run.factory, run.data, 1, block, post));
  QORListPtrQOREdge foot;
  foot.Append(Shapes::EdgeAt(sharp, {10, 13, 0}));
  QORDynFilletRadius radius(1);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(foot, radii, 1, {});
  auto* const fillet = QORCreateDynAdvancedFillet(&run.factory, run.data, sharp);
  fillet->Append(&ribbon);
  QORBody *const whole = run.Result(fillet), *const cutter = Shapes::Sheet(&run.factory, {}, {20, 0, 0}, {0, 20, 0});
  QORBody* halves[2];
  for (const bool behind : {false, true}) {
    auto* const split = QORCreateSplitBySkin(&run.factory, run.data, whole, cutter);
    split->SetKeepBehind(behind);
    halves[behind] = run.Result(split);
  }
  QORVUXJournalList journal;
  QORBody* const joined =
      run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(nullptr, &journal), 1, halves[0], halves[1]));
  const double fromEdge = (10 - 3 * M_PI) / (12 - 3 * M_PI);  // of the middle of the section of the round
  EXPECT_NEAR(Measures::Volume(joined), 1600 + 36 * M_PI + (1 - M_PI / 4) * 2 * M_PI * (3 + fromEdge), 1e-6);
  EXPECT_TRUE(Measures::IsValid(joined));
  EXPECT_TRUE(JournalIsComplete({halves[0], halves[1]}, joined, &journal));
}

// A bar through a frustum. The line that parts its round side passes the rim there within hundredths, and between them
// lies a piece as short as that of the curve in which both meet. Without it nothing closed, or a vertex a millimetre
// wide took up its neighbours, and the volumes were wrong without a word.
TEST(Assemble, BooleansWhereAPartingLinePassesBesideARim) {
  OneRun run;
  QORBody* const frustum = Shapes::Cone(&run.factory, 5, 3, 2);
  const double volume = M_PI * 2 / 3 * (25 + 15 + 9), bar = M_PI * 1.7 * 1.7 * 10;
  struct Case {
    QORMathPoint place;
    QORMathDirection axis;
    double angle, common;  // counted on some 10^8 points
  };
  for (const Case& expected :
       {Case{{4.99, 0, 0.01}, {0, -1, 1}, 1.5, 12.752}, Case{{4.9995, 0, 0}, {-4, 0, 3}, 0.8, 14.714},
        Case{{4.997, 0, 0.0032}, {-0.523, -0.75, -0.406}, 2.369, 0.117}}) {
    SCOPED_TRACE(expected.angle);
    const QORMathPoint& place = expected.place;
    QORBody* const upright = Shapes::Cylinder(&run.factory, 1.7, 10, {place[0] - 1.7, place[1], place[2] - 5});
    QORBody* const turned = Shapes::Moved(&run.factory, upright, place, expected.axis, expected.angle);
    const double volumes[] = {volume + bar - expected.common, expected.common, volume - expected.common};
    for (const int type : {1, 2, 3}) {
      QORVUXJournalList journal;
      QORBody* const result =
          run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(nullptr, &journal), type, frustum, turned));
      ASSERT_TRUE(result) << type;
      EXPECT_TRUE(Measures::IsValid(result)) << type;
      EXPECT_NEAR(Measures::Volume(result), volumes[type - 1], 0.01) << type;
      EXPECT_TRUE(JournalIsComplete({frustum, turned}, result, &journal)) << type;
    }
    QORListPtrQORBody bodies;
    bodies.Append(frustum), bodies.Append(turned);
    QORBody* const merged = run.Result(QORCreateGMMultiBodyMergerOpe(&run.factory, run.data, bodies));
    EXPECT_NEAR(Measures::Volume(merged), volumes[0], 0.01) << "what is common is there once";

    QORListPtrQORCell faces;
    turned->GetCells(2, faces);
    QORBody* const skin = run.Result(QORCreateExtractCellsOpe(&run.factory, run.data, turned, faces));
    double halves = 0;
    for (const bool isBehind : {false, true}) {
      const auto split = QORCreateSplitBySkin(&run.factory, run.data, frustum, skin);
      split->SetKeepBehind(isBehind);
      QORBody* const half = run.Result(split);
      ASSERT_TRUE(half);
      halves += Measures::Volume(half);
    }
    EXPECT_NEAR(halves, volume, 0.01);
  }
}

// Two balls share a pole, through which the circle runs where they cross. The intersection missed that circle, and what
// stood out of the large one was lost without a word.
TEST(Assemble, BallsThatMeetAtTheirPolesCross) {
  OneRun run;
  constexpr double kLarge = 5, kSmall = 2.5;
  QORBody* const large = Shapes::Sphere(&run.factory, kLarge);
  QORBody* const within = Shapes::Sphere(&run.factory, kSmall, {0, 0, kLarge - kSmall});
  for (const double angle : {0.8, 1.2}) {
    QORBody* const small = Shapes::Moved(&run.factory, within, {0, 0, kLarge}, {1, 0.3, 0}, angle);
    const double apart = std::hypot(kSmall * std::sin(angle), kLarge - kSmall * std::cos(angle));
    const auto cap = [](double radius, double height) { return M_PI * height * height * (radius - height / 3); };
    const double way = (apart * apart + kLarge * kLarge - kSmall * kSmall) / (2 * apart);  // to the plane of the circle
    const double common = cap(kLarge, kLarge - way) + cap(kSmall, kSmall - (apart - way));
    const double one = 4 * M_PI / 3 * std::pow(kLarge, 3), other = 4 * M_PI / 3 * std::pow(kSmall, 3);
    const double volumes[] = {one + other - common, common, one - common};
    for (const int type : {1, 2, 3}) {
      QORBody* const result = run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(), type, large, small));
      ASSERT_TRUE(result) << angle << ' ' << type;
      EXPECT_TRUE(Measures::IsValid(result)) << angle << ' ' << type;
      EXPECT_NEAR(Measures::Volume(result), volumes[type - 1], 1e-3) << angle << ' ' << type;
    }
  }
}

// Where the seams of a ball and of a cylinder cross near each other, a short arc of their intersection lies between
// them: OCCT gives its chord, 0.036 beside the ball. Bodies whose solids share a wall are cut in another way.
TEST(Assemble, ShortArcsOfIntersectionsAreRoundToo) {
  OneRun run;
  constexpr double kRadius = 19.44;
  QORBody* ball = Shapes::Sphere(&run.factory, kRadius);
  QORBody* const one = Shapes::Box(&run.factory, 5, 5, 5, {40, 0, 0});
  QORBody* const next = Shapes::Box(&run.factory, 5, 5, 5, {45, 0, 0});
  QORBody* const walled = run.Result(QORCreateCompatibleForHJU(&run.factory, run.data, ListOf({ball, one, next})));
  QORBody* drill = Shapes::Moved(&run.factory, Shapes::Cylinder(&run.factory, 15.56, 24.4, {5, -5.1, -2.33}), {},
                                 QORMathDirection(-0.053, -0.386, 0.921), 1.362);
  for (QORBody* const body : {ball, walled}) {
    QORBody* result = run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(), 3, body, drill));
    ASSERT_TRUE(result);
    EXPECT_TRUE(Measures::IsValid(result));
    const auto heightOf = [&](QORCell* cell) {
      QORMathPoint middle;
      cell->GetReferencePoint(middle);
      return middle.DistanceTo({}) - kRadius;
    };
    QORListPtrQORCell faces, edges;
    result->GetCells(2, faces);
    for (QORCell* face : faces)
      if (std::abs(heightOf(face)) < 1e-6) face->GetCells(1, edges);
    EXPECT_GT(edges.Size(), 3);
    for (QORCell* edge : edges) EXPECT_NEAR(heightOf(edge), 0, 1e-5);
  }
}

TEST(Assemble, ASkinReplacesWhatItCutsOff) {
  // A plane cuts the edge x = z = 10 of a box off, 4 from it on both sides: 1000 - 4 * 4 / 2 * 10.
  OneRun run;
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  QORBody* chamfer = Shapes::Plate(&run.factory, {4, -2, 12}, {0, 14, 0}, {8, 0, -8});
  QORListPtrQORFace offered;
  for (const QORMathPoint& place :
       {QORMathPoint(10, 5, 5), QORMathPoint(5, 5, 10), QORMathPoint(5, 0, 5), QORMathPoint(5, 10, 5)})
    offered.Append(Shapes::FaceAt(box, place));
  QORDynTrimSew* sew = QORCreateDynTrimSew(&run.factory, run.data, box);
  sew->SetFacesToTrim(offered, box, nullptr, chamfer, nullptr);
  QORBody* cut = run.Result(sew);
  ASSERT_TRUE(cut);
  EXPECT_NEAR(Measures::Volume(cut), 920, 1e-6);
  EXPECT_EQ(CountCells(cut, 2), 7);
  EXPECT_TRUE(cut->Contains(Shapes::FaceAt(box, {0, 5, 5})));  // untouched
  EXPECT_TRUE(JournalIsComplete({box, chamfer}, cut, &run.journal));

  // A face that may not be cut is named.
  offered.RemovePosition(1);
  sew = QORCreateDynTrimSew(&run.factory, run.data, box);
  sew->SetFacesToTrim(offered, box, nullptr, chamfer, nullptr);
  run.operation.reset(sew);
  QORError* error = VUXTkCompatCtx::Run([&] { sew->Run(); });
  ASSERT_TRUE(dynamic_cast<QORTopOpInError*>(error));
  error->Flush();
}

// The same chamfer, on all sides 0.005 too short to reach the box.
TEST(Assemble, ASkinThatIsToFitIsNotBentToMeet) {
  constexpr double kGap = 0.005;
  for (const bool isExact : {false, true}) {
    OneRun run;
    QORBody* const box = Shapes::Box(&run.factory, 10, 10, 10);
    QORBody* const chamfer = Shapes::Plate(&run.factory, {6 + kGap, kGap, 10 - kGap}, {0, 10 - 2 * kGap, 0},
                                           {4 - 2 * kGap, 0, -4 + 2 * kGap});
    QORDynTrimSew* const sew = QORCreateDynTrimSew(&run.factory, run.data, box);
    sew->SetFacesToTrim(box->GetFaces(), box, nullptr, chamfer, nullptr);
    sew->SetExact(isExact);
    const auto error = QORTry([&] { run.Result(sew); });
    EXPECT_EQ(error != nullptr, isExact);
    if (error) continue;
    EXPECT_NEAR(Measures::Volume(sew->GetResult()), 920, 0.5);
  }
}

TEST(Fuse, CrossingPlatesShareAnEdge) {
  OneRun run;
  QORBody* floor = Shapes::Plate(&run.factory, {0, 0, 0}, {10, 0, 0}, {0, 10, 0});
  QORBody* wall = Shapes::Plate(&run.factory, {5, 0, -5}, {0, 10, 0}, {0, 0, 10});
  QORTopCompatible* fuse = QORCreateCompatibleForVUX(&run.factory, run.data, floor, wall);
  run.operation.reset(fuse);
  fuse->Run();
  ASSERT_EQ(fuse->GetNumberOfResults(), 1);
  fuse->BeginningResult();
  ASSERT_TRUE(fuse->NextResult());
  QORVUXJournalList journal;
  QORBody* cross = fuse->GetResult(&journal);
  EXPECT_EQ(cross->GetNbDomains(), 1);
  EXPECT_EQ(CountCells(cross, 2), 4);
  EXPECT_EQ(CountCells(cross, 1), 13);  // 4 x 4 less 3
  EXPECT_TRUE(JournalIsComplete({floor, wall}, cross, &journal));
}

TEST(Fuse, ASkinDividesAVolume) {
  OneRun run;
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  QORBody* wall = Shapes::Plate(&run.factory, {4, 0, 0}, {0, 10, 0}, {0, 0, 10});
  QORBody* divided = run.Result(QORCreateCompatibleForHJU(&run.factory, run.data, ListOf({box, wall})));
  ASSERT_TRUE(divided);
  EXPECT_EQ(divided->GetNbDomains(), 1);  // they touch
  EXPECT_EQ(CountCells(divided, 3), 2);
  EXPECT_EQ(CountCells(divided, 2), 11);
  EXPECT_NEAR(Measures::Volume(divided), 1000, 1e-6);
  EXPECT_TRUE(JournalIsComplete({box, wall}, divided, &run.journal));
}

TEST(Fuse, ASkinInsideAVolumeIsNoBorderOfIt) {
  OneRun run;
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  QORBody* flake = Shapes::Plate(&run.factory, {4, 3, 3}, {0, 4, 0}, {0, 0, 4});
  QORBody* both = run.Result(QORCreateCompatibleForHJU(&run.factory, run.data, ListOf({box, flake})));
  ASSERT_TRUE(both);
  QORListPtrQORCell volumes;
  both->GetCells(3, volumes);
  ASSERT_EQ(volumes.Size(), 1);
  EXPECT_EQ(volumes[1]->GetNbDomains(), 1);
  EXPECT_EQ(both->GetNbDomains(), 2);
  EXPECT_EQ(both->GetFaces().Size(), 7);
  EXPECT_TRUE(JournalIsComplete({box, flake}, both, &run.journal));
}

TEST(Merger, ARibThatEndsInsideAPlateIsJoinedToIt) {
  OneRun run;
  QORBody* const plate = Shapes::Rectangle(&run.factory, 100, 60);
  QORBody* const rib = Shapes::Plate(&run.factory, {30, 30, 0}, {40, 0, 0}, {0, 0, 20});
  QORBody* const both = run.Result(QORCreateCompatibleForHJU(&run.factory, run.data, ListOf({plate, rib})));
  EXPECT_EQ(both->GetNbDomains(), 1);
  EXPECT_EQ(CountCells(both, 2), 2);
  EXPECT_NEAR(Measures::Area(both), 100 * 60 + 40 * 20, 1e-6);
  // The foot bounds the rib once and the plate on both sides.
  QORListPtrQORCell around;
  Shapes::EdgeAt(both, {50, 30, 0})->GetBoundedCells(both, around);
  EXPECT_EQ(around.Size(), 2);
  EXPECT_TRUE(JournalIsComplete({plate, rib}, both, &run.journal));
}

// The section with a sheet that runs out over the plate's border divides neither of them, and leaves no trace.
TEST(Merger, APlateWithARibKeepsNoOtherSlit) {
  OneRun run;
  QORBody* const plate = Shapes::Rectangle(&run.factory, 100, 60);
  QORBody* const rib = Shapes::Plate(&run.factory, {30, 30, 0}, {40, 0, 0}, {0, 0, 20});
  QORBody* const sheet = Shapes::Plate(&run.factory, {80, 10, -10}, {40, 0, 0}, {0, 0, 20});
  QORBody* const all = run.Result(QORCreateCompatibleForHJU(&run.factory, run.data, ListOf({plate, rib, sheet})));
  EXPECT_EQ(CountCells(all, 2), 3);
  QORListPtrQORCell edges, around;
  all->GetCells(1, edges);
  for (QORCell* edge : edges) EXPECT_GT(Measures::Distance(edge, {90, 10, 0}), 1);
  Shapes::EdgeAt(all, {50, 30, 0})->GetBoundedCells(all, around);
  EXPECT_EQ(around.Size(), 2);
}

// Where the section of a folded skin was lost, its pieces had borders with gaps.
TEST(Merger, AFoldedSkinIsDividedSoundlyOrNotAtAll) {
  OneRun run;
  QORBody* const plane = Shapes::Plate(&run.factory, {-5, -200, -60}, {0, 400, 0}, {0, 0, 80});
  const std::unique_ptr<QORTopOperator> merger(
      QORCreateCompatibleForHJU(&run.factory, run.data, ListOf({Shapes::FoldedSkin(&run.factory), plane})));
  if (const auto error = QORTry([&] { merger->Run(); }))
    EXPECT_STREQ(error->GetShortMessage(), "These faces cannot be divided by the other bodies");
  else
    EXPECT_TRUE(merger->GetResult()->IsSound());
}

TEST(Fuse, LooseFacesEncloseVolumes) {
  OneRun run;
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  QORListPtrQORBody faces = Exploded(&run.factory, box, true);
  QORGMMultiBodyMergerOpe* merger = QORCreateGMMultiBodyMergerOpe(&run.factory, run.data, faces);
  EXPECT_NEAR(Measures::Volume(run.Result(merger)), 1000, 1e-6);
  merger->SetDontCreateVolumesForClosedShells(1);
  merger->Run();
  EXPECT_EQ(CountCells(merger->GetResult(), 3), 0);
  EXPECT_TRUE(merger->GetResult()->GetDomain(1)->IsClosed());
}

TEST(Assemble, WhatBodiesShareIsThereOnce) {
  OneRun run;
  QORBody* const box = Shapes::OpenBox(&run.factory);
  QORListPtrQORCell floor;
  floor.Append(Shapes::FaceAt(box, {5, 5, 0}));
  QORBody* const part = run.Result(QORCreateExtractCellsOpe(&run.factory, run.data, box, floor));
  QORBody* const both = run.Result(QORCreateTopAssemble(&run.factory, run.data, ListOf({box, part})));
  ASSERT_TRUE(both);
  EXPECT_TRUE(Measures::IsValid(both));
  EXPECT_NEAR(Measures::Area(both), 500, 1e-6);
}

TEST(Fuse, ASkinWithinASolidIsNoVoidOfIt) {
  // A sheet stands across the floor of a box, in its matter, and both are one body. Drilled beside it, the solid got a
  // void with a single face. It may stay a skin, or the reason is told.
  OneRun run;
  QORListPtrQORBody both;
  both.Append(Shapes::Box(&run.factory, 10, 10, 10));
  both.Append(Shapes::Sheet(&run.factory, {0, 3, 0}, {10, 0, 0}, {0, 0, 5}));
  QORBody* const mixed = run.Result(QORCreateGMMultiBodyMergerOpe(&run.factory, run.data, both));
  ASSERT_EQ(CountCells(mixed, 3), 1);
  const std::unique_ptr<QORTopOperator> drill(
      QORPGMCreateDynBoolean(&run.factory, QORTopData(), 3, mixed, Shapes::Cylinder(&run.factory, 1, 20, {7, 7, -5})));
  const auto error = QORTry([&] { drill->Run(); });
  if (error) {
    EXPECT_NE(std::string(error->GetShortMessage()).find("holds solids and skins"), std::string::npos);
    return;
  }
  QORListPtrQORCell volumes, faces;
  drill->GetResult()->GetCells(3, volumes);
  ASSERT_EQ(volumes.Size(), 1);
  volumes[1]->GetCells(2, faces);
  for (QORCell* face : faces) EXPECT_FALSE(Measures::Distance(face, {5, 3, 2}) < 1e-6);
}

TEST(Fuse, AnImprintTakesNothingAway) {
  OneRun run;
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  QORBody* wire = Shapes::Polyline(&run.factory, {{3, 0.0004, 10}, {3, 10, 10}});  // ends nearly on the border
  QORBody* marked = run.Result(QORCreateTopDisconnect(&run.factory, run.data, box, wire));
  ASSERT_TRUE(marked);
  EXPECT_EQ(CountCells(marked, 2), 7);
  EXPECT_NEAR(Measures::Volume(marked), 1000, 1e-2);
  EXPECT_TRUE(JournalIsComplete({box}, marked, &run.journal, {wire}));
}

// A ball touches a box in a point, through which a plane runs: that vertex goes on.
TEST(Fuse, AnImprintKeepsThePointWhereBodiesTouch) {
  OneRun run;
  QORBody* const both = run.Result(QORCreateGMMultiBodyMergerOpe(
      &run.factory, QORTopData(),
      ListOf({Shapes::Sphere(&run.factory, 5), Shapes::Box(&run.factory, 20, 20, 20, {5, -10, -10})})));
  QORBody* const plane = Shapes::Plate(&run.factory, {-30, -30, 0}, {60, 0, 0}, {0, 60, 0});
  QORBody* const marked = run.Result(QORCreateTopDisconnect(&run.factory, run.data, both, plane));
  EXPECT_EQ(CountCells(marked, 2), 2 * 2 + 2 + 4 * 2);
  QORListPtrQORGeometry images;
  run.journal.FindLasts(Shapes::VertexAt(both, {5, 0, 0}), images);
  ASSERT_EQ(images.Size(), 1);
  EXPECT_EQ(images[1], Shapes::VertexAt(marked, {5, 0, 0}));
}

// Two lines 0.05 apart on a plate leave a strip between them, which goes when that is no width.
TEST(Fuse, AnImprintMayLeaveNoSlivers) {
  for (const double width : {0., 0.2}) {
    OneRun run;
    QORBody* plate = Shapes::Rectangle(&run.factory, 10, 10);
    for (const double x : {5., 5.05}) {
      QORBody* const line = Shapes::Polyline(&run.factory, {{x, 0, 0}, {x, 10, 0}});
      auto* const imprint = QORCreateTopDisconnect(&run.factory, run.data, plate, line);
      imprint->SetResultCleaning(width > 0, width);
      plate = run.Result(imprint);
      ASSERT_TRUE(plate);
    }
    EXPECT_EQ(CountCells(plate, 2), width > 0 ? 2 : 3);
    EXPECT_NEAR(Measures::Area(plate), 100, 1e-6);
  }
}

TEST(Intersect, EveryKindOfMeeting) {
  OneRun run;
  QORBody* floor = Shapes::Plate(&run.factory, {0, 0, 0}, {10, 0, 0}, {0, 10, 0});
  QORBody* wall = Shapes::Plate(&run.factory, {5, 0, -5}, {0, 10, 0}, {0, 0, 10});  // normal x
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10, {5, 5, -5});
  auto line = [&](const QORMathPoint& from, const QORMathPoint& to) {
    return Shapes::Polyline(&run.factory, {from, to});
  };
  struct Case {
    const char* name;
    QORBody *one, *other;
    int domains, dimension;
    double size;  // area, length or 0
  };
  const Case cases[] = {
      {"plates", floor, wall, 1, 1, 10},
      {"plate and solid", floor, box, 1, 1, 10},  // two sides of 5 inside the plate
      {"overlapping plates", floor, Shapes::Plate(&run.factory, {6, 0, 0}, {10, 0, 0}, {0, 10, 0}), 1, 2, 40},
      {"line through a plate", floor, line({5, 5, -5}, {5, 5, 5}), 1, 0, 0},
      {"lines crossing almost", line({0, 0, 0}, {10, 0, 0}), line({5, -5, 0.0005}, {5, 5, 0.0005}), 1, 0, 0},
      {"lines on each other", line({0, 0, 0}, {10, 0, 0}), line({4, 0, 0}, {14, 0, 0}), 1, 1, 6},
      {"apart", floor, line({5, 5, 1}, {5, 5, 5}), 0, 0, 0},
      {"inside", box, Shapes::Plate(&run.factory, {7, 7, 0}, {1, 0, 0}, {0, 1, 0}), 0, 0, 0},
  };
  for (const Case& expected : cases) {
    SCOPED_TRACE(expected.name);
    QORBody* common = run.Result(QORCreateTopIntersect(&run.factory, run.data, expected.one, expected.other));
    ASSERT_EQ(common != nullptr, expected.domains > 0);
    if (!common) continue;
    EXPECT_EQ(common->GetNbDomains(), expected.domains);
    EXPECT_EQ(common->GetDomain(1)->GetDimension(), expected.dimension);
    if (expected.dimension) {
      double size = expected.dimension == 2 ? Measures::Area(common) : Measures::Length(common);
      EXPECT_NEAR(size, expected.size, 1e-6);
    }
  }
}

TEST(Intersect, TheWireHasTheSidesOfTheSecondBody) {
  // Normals z and x: left of the wire on the floor must be x > 5, so it runs along -y.
  OneRun run;
  QORBody* floor = Shapes::Plate(&run.factory, {0, 0, 0}, {10, 0, 0}, {0, 10, 0});
  QORBody* wall = Shapes::Plate(&run.factory, {5, 0, -5}, {0, 10, 0}, {0, 0, 10});
  QORBody* common = run.Result(QORCreateTopIntersect(&run.factory, run.data, floor, wall));
  QORVertex *start = nullptr, *end = nullptr;
  QORMathPoint from, to;
  common->GetDomain(1)->CastToWire()->GetExtremities(start, end);
  start->GetMathPoint(from);
  end->GetMathPoint(to);
  EXPECT_LT(to.GetY(), from.GetY());
  QORListPtrQORCell carriers;
  QORListPtrQORCell edges;
  common->GetCells(1, edges);
  edges[1]->GetSupports(floor, carriers);
  ASSERT_EQ(carriers.Size(), 1);
  EXPECT_EQ(carriers[1], Shapes::FaceAt(floor, {5, 5, 0}));
}

TEST(Intersect, AShellIsDisconnectedInPlace) {
  OneRun run;
  QORBody* floor = Shapes::Plate(&run.factory, {0, 0, 0}, {10, 0, 0}, {0, 10, 0});
  QORBody* wall = Shapes::Plate(&run.factory, {3, -1, -5}, {0, 12, 0}, {0, 0, 10});  // normal x
  QORBody* copy = run.factory.CreateBody();
  QORDomain* domain = copy->CreateDomain(2);
  domain->AddCell(Shapes::FaceAt(floor, {5, 5, 0}));
  copy->AddDomain(domain);
  QORShell* shell = domain->CastToShell();
  QORTopologicalOperator tools(&run.factory, run.data);
  QORListPtrQORBody common;
  ASSERT_EQ(tools.IntersectShells(shell, wall->GetDomain(1)->CastToShell(), common), 1);
  ASSERT_EQ(tools.DisconnectShell(shell, common[1]), 0);
  QORFaceGroups groups;
  QORRawCollint locations;
  tools.GetDisconnectedShellPartition(groups, locations);
  ASSERT_EQ(groups.size(), 2u);
  EXPECT_EQ(shell->GetNbCells(), 2);
  for (int i : {0, 1}) {
    ASSERT_EQ(groups[i].Size(), 1);
    double area = Measures::Area(groups[i][1]);
    EXPECT_NEAR(area, locations[i + 1] == QORLocationInner ? 70 : 30, 1e-9);  // where the normal points
  }
  tools.CleanDisconnectInfo();
  EXPECT_EQ(shell->GetNbCells(), 2);
}

TEST(SplitSets, ARibbonIsCutAtItsEnds) {
  // Three pieces of 2, 5 and 3 by 10. The middle one touches both cutters.
  OneRun run;
  QORBody* ribbon = Shapes::Plate(&run.factory, {0, 0, 0}, {10, 0, 0}, {0, 10, 0});
  QORBody* first = Shapes::Plate(&run.factory, {2, -1, -5}, {0, 12, 0}, {0, 0, 10});
  QORBody* second = Shapes::Plate(&run.factory, {7, -1, -5}, {0, 12, 0}, {0, 0, 10});
  for (int cutters : {0, 1, 2}) {
    SCOPED_TRACE(cutters);
    QORListPtrQORBody ends;
    if (cutters > 0) ends.Append(first);
    if (cutters > 1) ends.Append(second);
    QORVUXJournalList journal;
    QORListPtrQORAutoBaseSplitFaceSet sets;
    QORListPtrQOREdge cut;
    bool sameNeighbour = false;
    QORBody* result =
        QORAutoBaseSplitUtilities().MultiIntersectAndDisconnect(&journal, ribbon, ends, sets, cut, sameNeighbour);
    ASSERT_TRUE(result);
    EXPECT_EQ(sets.Size(), cutters + 1);
    EXPECT_EQ(cut.Size(), cutters);
    EXPECT_TRUE(JournalIsComplete({ribbon}, result, &journal, {first, second}));
    const double kept[] = {100, 80, 50};
    for (QORAutoBaseSplitFaceSet* set : sets) {
      QORListPtrQORFace faces;
      QORRawCollint orientations;
      set->GetFaceList(faces, orientations);
      ASSERT_EQ(faces.Size(), 1);
      if (set->GetLocation() == QORLocationInner) {
        EXPECT_NEAR(Measures::Area(faces[1]), kept[cutters], 1e-9);
        EXPECT_EQ(set->IsIntersectedBy(first), cutters > 0);
      }
      delete set;
    }
  }
}

TEST(SplitSets, APartingClosesBothSides) {
  OneRun run;
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  QORBody* parting = Shapes::Plate(&run.factory, {-1, -1, 4}, {12, 0, 0}, {0, 12, 0});  // normal z
  QORBody *plus[2], *minus[2], *middle = nullptr;
  QORVUXJournalList* journal = nullptr;
  QORListPtrQOREdge cut;
  QORListPtrQORFace made;
  QORAutoBaseSplitUtilities().AutoFilletPartingSplit(box, parting, plus, minus, middle, journal, cut, made);
  ASSERT_TRUE(plus[0] && plus[1] && minus[0] && minus[1] && middle);
  EXPECT_NEAR(Measures::Area(plus[0]), 100 + 100 + 4 * 60, 1e-9);
  EXPECT_NEAR(Measures::Area(minus[0]), 100 + 100 + 4 * 40, 1e-9);
  for (QORBody* side : {plus[0], plus[1], minus[0], minus[1]}) {
    EXPECT_TRUE(side->GetDomain(1)->IsClosed());
    EXPECT_TRUE(side->Contains(made[1]));
  }
  EXPECT_EQ(cut.Size(), 4);
  EXPECT_NEAR(Measures::Area(middle), 100, 1e-9);
  delete journal;
}

TEST(SplitSets, ASolidAndItsParting) {
  // The parting lies on the top of the lower step and goes on into the solid: a box 10 high beside one 4 high.
  OneRun run;
  QORBody* low = Shapes::Box(&run.factory, 10, 10, 4);
  QORBody* high = Shapes::Box(&run.factory, 10, 10, 10, {10, 0, 0});
  QORBody* step = run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(), 1, low, high));
  QORBody* parting = Shapes::Plate(&run.factory, {-5, -5, 4}, {30, 0, 0}, {0, 20, 0});  // normal z
  QORVUXJournalList journal;
  QORListPtrQORAutoBaseSplitFaceSet ofSolid, ofParting;
  QORListPtrQORFace coinciding;
  QORBody* result =
      QORAutoBaseSplitUtilities().IntersectAndDisconnect(&journal, step, parting, ofSolid, ofParting, coinciding);
  ASSERT_TRUE(result);
  std::map<int, double> solid, cutter;  // location → area
  for (auto [sets, areas] : {std::pair(&ofSolid, &solid), std::pair(&ofParting, &cutter)})
    for (QORAutoBaseSplitFaceSet* set : *sets) {
      QORListPtrQORFace faces;
      QORRawCollint orientations;
      set->GetFaceList(faces, orientations);
      for (QORFace* face : faces) (*areas)[set->GetLocation()] += Measures::Area(face);
      delete set;
    }
  EXPECT_NEAR(solid[10], 100, 1e-6);                                  // top of the lower box
  EXPECT_NEAR(solid[QORLocationInner], 100 + 4 * 60, 1e-6);           // above
  EXPECT_NEAR(solid[QORLocationOuter], 200 + 2 * 80 + 2 * 40, 1e-6);  // below
  EXPECT_NEAR(cutter[0], 100, 1e-6);
  EXPECT_NEAR(cutter[QORLocationInner], 100, 1e-6);  // inside the higher box
  EXPECT_NEAR(cutter[QORLocationOuter], 600 - 200, 1e-6);
  EXPECT_EQ(coinciding.Size(), 2);
}

TEST(Assemble, FilletStripsAreSewnIntoTheirSolid) {
  // Radius 2 along an edge of 10: 4 - pi less for each unit of length at the edge of a box, as much more in the notch
  // of a step. There the strip ends beyond the side faces, which must grow.
  OneRun run;
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  QORBody* step = run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(), 1, Shapes::Box(&run.factory, 10, 10, 4),
                                                    Shapes::Box(&run.factory, 10, 10, 10, {10, 0, 0})));
  step = run.Result(QORCreateTopSimplify(&run.factory, QORTopData(), step));
  struct Case {
    const char* name;
    QORBody* solid;
    QORMathPoint first, second;
    double change;
  };
  for (const Case& expected :
       {Case{"edge", box, {10, 5, 5}, {5, 5, 10}, -1}, Case{"notch", step, {5, 5, 4}, {10, 5, 7}, 1}}) {
    SCOPED_TRACE(expected.name);
    QORDynFilletRadius radius(2);
    QORListPtrQORDynFilletRadius radii;
    radii.Append(&radius);
    QORListPtrQORFace first, second;
    first.Append(Shapes::FaceAt(expected.solid, expected.first));
    second.Append(Shapes::FaceAt(expected.solid, expected.second));
    QORDynFaceFaceFilletRibbon ribbon(first, second, radii);
    auto* fillet = QORCreateDynAdvancedFillet(&run.factory, QORTopData(), expected.solid);
    fillet->Append(&ribbon);
    QORBody* strip = run.Result(fillet);
    ASSERT_TRUE(strip);
    double volume = Measures::Volume(expected.solid);
    // Its normal leaves the ball, which lies in the matter at an edge and outside in a notch. It must point inwards.
    QORBody* skin = run.factory.CreateBody();
    QORShell* shell = strip->GetDomain(1)->CastToShell();
    if (expected.change < 0) {
      QORSurfacicTopoUtilities::InvertShellBody(shell, skin, QORTopData());
    } else {
      skin->AddDomain(shell);
    }
    skin->Complete();
    QORVUXJournalList journal;
    QORBody* rounded = run.Result(QORCreateSewSkin(&run.factory, QORTopData(nullptr, &journal), expected.solid, skin));
    ASSERT_TRUE(rounded);
    EXPECT_NEAR(Measures::Volume(rounded), volume + expected.change * 10 * (4 - M_PI), 1e-4);
    EXPECT_TRUE(JournalIsComplete({expected.solid, skin}, rounded, &journal));
  }
}

TEST(Assemble, OnlySkinsWithABorderAreSewnIntoSolids) {
  OneRun run;
  QORBody* const box = Shapes::Box(&run.factory, 10, 10, 10);
  for (QORBody* skin : {Shapes::Box(&run.factory, 4, 4, 4, {8, 8, 8}), Shapes::Circle(&run.factory, 3)}) {
    const auto error = QORTry([&] { run.Result(QORCreateSewSkin(&run.factory, run.data, box, skin)); });
    ASSERT_TRUE(error);
    EXPECT_NE(std::string(error->GetMessageText().CastToCharPtr()).find("border"), std::string::npos);
  }
}

// A sheet stands through a box, and both are one body. Where the box was cut, too, nothing of it was taken away.
TEST(Assemble, BooleansTellWhereASkinCrossesTheSolidOfItsBody) {
  for (const int type : {2, 3}) {
    OneRun run;
    QORBody* const both = run.factory.CreateBody();
    both->AddDomain(Shapes::Box(&run.factory, 10, 10, 10)->GetDomain(1));
    both->AddDomain(Shapes::Plate(&run.factory, {-5, -5, 5}, {20, 0, 0}, {0, 20, 0})->GetDomain(1));
    both->Complete();
    QORBody* const other = Shapes::Box(&run.factory, 10, 10, 20, {5, 5, 2});
    const auto error = QORTry([&] { run.Result(QORPGMCreateDynBoolean(&run.factory, run.data, type, both, other)); });
    if (error)
      EXPECT_NE(std::string(error->GetMessageText().CastToCharPtr()).find("solids and skins"), std::string::npos);
    else
      EXPECT_NEAR(Measures::Volume(run.operation->GetResult()), type == 2 ? 5 * 5 * 8 : 1000 - 5 * 5 * 8, 1e-6);
  }
}

TEST(Assemble, BooleansTellBodiesOfSolidsAndSkins) {
  OneRun run;
  QORBody* const both = run.factory.CreateBody();
  both->AddDomain(Shapes::Box(&run.factory, 10, 10, 10)->GetDomain(1));
  both->AddDomain(Shapes::Plate(&run.factory, {20, 0, 0}, {10, 0, 0}, {0, 10, 0})->GetDomain(1));
  both->Complete();
  QORBody* const other = Shapes::Box(&run.factory, 10, 10, 10, {5, 5, 5});
  const auto error = QORTry([&] { run.Result(QORPGMCreateDynBoolean(&run.factory, run.data, 1, both, other)); });
  ASSERT_TRUE(error);
  EXPECT_NE(std::string(error->GetMessageText().CastToCharPtr()).find("solids and skins"), std::string::npos);
}
