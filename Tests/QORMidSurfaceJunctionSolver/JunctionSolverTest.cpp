/*
 * Tests the mid-surface junction solver and its input class on small sheet bodies whose joined
 * area, face count and seams can be worked out by hand. Plates, given as a corner and two side
 * vectors, become the domains of one body, and a point in space picks the edge or face that a
 * connection names. A test fills an input with such connections, appends it to a solver made for
 * that body, runs the solver and measures the result. Tables of cases go through the same steps in
 * loops, while single tests look at failure, interruption, repeated runs, dumps, replay and older
 * records. The last tests deal mainly with the input class: its numbering, and when two inputs
 * count as equal.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <map>
#include <memory>
#include <string>

#include "Base/Configuration.h"
#include "Base/Error.h"
#include "Base/Trace.h"
#include "QORMidSurfaceJunctionSolverOpe.h"
#include "Support/Combined.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OlderRecord.h"
#include "Support/OneRun.h"
#include "Support/Replay.h"
#include "Support/Shapes.h"
#include "Topology/ShapeUtilities.h"

namespace {

using Point = QORMathPoint;
using Input = QORMidSurfaceJunctionInput;

/// Skins as domains of one body, and questions on them.
struct MidSurface {
  // Comes from the factory and is not deleted here, so the factory has to live at least as long as
  // this struct.
  QORBody* body;
  // Takes plates as corner, first side and second side: {2, 0, 1}, {48, 0, 0}, {0, 40, 0} spans x
  // from 2 to 50 and y from 0 to 40 at z = 1. Each plate is first made as a body of its own, whose
  // domain 1 then goes into the common body.
  MidSurface(QORGeoFactory* iFactory, const std::vector<std::array<QORMathVector, 3>>& iPlates)
      : body(iFactory->CreateBody()) {
    for (auto& [corner, u, v] : iPlates) body->AddDomain(Shapes::Plate(iFactory, Point() + corner, u, v)->GetDomain(1));
    // Freezing has to wait until the last domain is added.
    FreezeQORBody(body);
  }
  // For skins that the plate notation cannot express, such as tubes or chamfered faces. Domain 1
  // is all that is taken from a body, so a skin has to hang together in one domain.
  MidSurface(QORGeoFactory* iFactory, const std::vector<QORBody*>& iSkins) : body(iFactory->CreateBody()) {
    for (QORBody* skin : iSkins) body->AddDomain(skin->GetDomain(1));
    FreezeQORBody(body);
  }
  // Puts the edge found at the point into a list, since connections are told their borders as
  // lists. The point should lie inside the edge wanted, away from its ends, where it could belong
  // to a neighbour as well.
  QORListPtrQOREdge EdgeAt(const Point& iPoint) const {
    QORListPtrQOREdge edges;
    edges.Append(Shapes::EdgeAt(body, iPoint));
    return edges;
  }
  QORListPtrQORFace FaceAt(const Point& iPoint) const {
    QORListPtrQORFace faces;
    faces.Append(Shapes::FaceAt(body, iPoint));
    return faces;
  }
};

// Runs the solver through the run before dumping, because the output part of the dump tells of
// results. A solver passed here must not be handed to Result a second time by the caller; its body
// can still be read with GetResult.
std::string DumpOf(OneRun& ioRun, QORMidSurfaceJunctionSolverOpe* iSolver) {
  ioRun.Result(iSolver);
  QORVUXOutput text("", 3);
  iSolver->DumpOutput(text);
  return text.Get();
}

using Plates = std::vector<std::array<QORMathVector, 3>>;
// A floor at z = 1 that begins at x = 2 and a wall at x = 1 that begins at z = 2. Both have to go
// on by 1 to meet in the line x = z = 1, which makes them 49 and 29 long.
const Plates kCorner = {{{{2, 0, 1}, {48, 0, 0}, {0, 40, 0}}}, {{{1, 0, 2}, {0, 40, 0}, {0, 0, 28}}}};
// The wall is moved by 5 along y and covers 5 to 45, against 0 to 40 for the floor. They share y
// from 5 to 40, hence a junction edge of 35.
const Plates kShiftedCorner = {{{{2, 0, 1}, {48, 0, 0}, {0, 40, 0}}}, {{{1, 5, 2}, {0, 40, 0}, {0, 0, 28}}}};
// The rib stands 1 above the plate and is 19 high, so that it measures 20 once it reaches the
// plate.
const Plates kRib = {{{{0, 0, 0}, {100, 0, 0}, {0, 40, 0}}}, {{{50, 0, 1}, {0, 40, 0}, {0, 0, 19}}}};
// The gap runs from x = 49 to 51, with the rib above its middle at x = 50. Closed, the plate is
// 100 long again.
const Plates kRibOverGap = {{{{0, 0, 0}, {49, 0, 0}, {0, 40, 0}}},
                            {{{51, 0, 0}, {49, 0, 0}, {0, 40, 0}}},
                            {{{50, 0, 1}, {0, 40, 0}, {0, 0, 19}}}};
// From the border at x = 40, z = 0 to the one at x = 60, z = 15 it is 20 across and 15 up, so a
// straight surface between them is 25 wide.
const Plates kStep = {{{{0, 0, 0}, {40, 0, 0}, {0, 30, 0}}}, {{{60, 0, 15}, {40, 0, 0}, {0, 30, 0}}}};

// The upper plate begins at x = 20, behind the end of the lower one at x = 40. The borders are 25
// apart as in kStep, but a surface that leaves both plates smoothly would have to turn back.
const Plates kStepBack = {{{{0, 0, 0}, {40, 0, 0}, {0, 30, 0}}}, {{{20, 0, 15}, {40, 0, 0}, {0, 30, 0}}}};

// One border at x = -10, z = 0 faces two at x = 10, z = 5 and z = -5, so no two of the three
// plates lie in one plane.
const Plates kStack = {{{{-40, 0, 0}, {30, 0, 0}, {0, 40, 0}}},
                       {{{10, 0, 5}, {30, 0, 0}, {0, 40, 0}}},
                       {{{10, 0, -5}, {30, 0, 0}, {0, 40, 0}}}};
// A flat plate with a gap from x = 46 to 54, and a third plate that begins 3 above the middle of
// that gap.
const Plates kThirdAtStep = {{{{0, 0, 0}, {46, 0, 0}, {0, 40, 0}}},
                             {{{54, 0, 0}, {46, 0, 0}, {0, 40, 0}}},
                             {{{50, 0, 3}, {30, 0, 0}, {0, 40, 0}}}};
// Floor and wall would meet at x = z = 0 after 2 each. The third plate ends at x = z = -4, which
// is sqrt(32) from that line.
const Plates kThirdAtCorner = {{{{2, 0, 0}, {40, 0, 0}, {0, 40, 0}}},
                               {{{0, 0, 2}, {0, 40, 0}, {0, 0, 20}}},
                               {{{-20, 0, -4}, {16, 0, 0}, {0, 40, 0}}}};
// The wall at x = 60 reaches 10 beyond the plate on both sides in y, so the surface that comes to
// it ends inside the wall.
const Plates kBeforeWall = {{{{0, 0, 0}, {40, 0, 0}, {0, 40, 0}}}, {{{60, -10, -20}, {0, 60, 0}, {0, 0, 40}}}};
// The floor of kCorner cut in two at y = 20, while the wall stays whole.
const Plates kHalvesInCorner = {{{{2, 0, 1}, {48, 0, 0}, {0, 20, 0}}},
                                {{{2, 20, 1}, {48, 0, 0}, {0, 20, 0}}},
                                {{{1, 0, 2}, {0, 40, 0}, {0, 0, 28}}}};
const Plates kTwoRibs = {{{{0, 0, 0}, {100, 0, 0}, {0, 40, 0}}},
                         {{{30, 0, 1}, {0, 40, 0}, {0, 0, 19}}},
                         {{{70, 0, 1}, {0, 40, 0}, {0, 0, 19}}}};
const Plates kAlone = {{{{0, 0, 0}, {40, 0, 0}, {0, 40, 0}}}};

// Names the floor as connection 1 and the wall as connection 2; tests that change a connection by
// number afterwards rely on this order. Both may go on by 3 where 1 is enough.
void Corner(const MidSurface& iSkins, Input& ioInput) {
  const QORListPtrQOREdge edges[] = {iSkins.EdgeAt({2, 20, 1}), iSkins.EdgeAt({1, 20, 2})};
  const double lengths[] = {3, 3};
  ioInput.SetCouple(edges, lengths);
}
// The same borders and lengths as Corner, but declared to be no true junction. The table then
// expects the same area and junction edge, with the skins left as two domains.
void CornerOfOrphans(const MidSurface& iSkins, Input& ioInput) {
  Corner(iSkins, ioInput);
  ioInput.SetTrueJunction(0);
}
// Each side of the plate goes on by 1.5 into a gap of 2: both cover its midst, which keeps its borders.
void RibOfOrphans(const MidSurface& iSkins, Input& ioInput) {
  // The sides of the plate are the points with z = 0, and those become main connections; the rib
  // at z = 1 does not.
  for (const Point& place : {Point(49, 20, 0), Point(50, 20, 1), Point(51, 20, 0)})
    ioInput.AddConnection(iSkins.EdgeAt(place), 1.5, QORMSJSExtrapol, place[2] == 0);
  ioInput.SetTrueJunction(0);
}
// The second connection is a face instead of a border: the rib is to land inside the plate, which
// has no edge there.
void RibOnFaces(const MidSurface& iSkins, Input& ioInput) {
  ioInput.AddConnection(iSkins.EdgeAt({50, 20, 1}), 2, QORMSJSExtrapol, 1);
  ioInput.AddConnection(iSkins.FaceAt({20, 20, 0}));
}
// The type of the plate's sides comes first so that bind_front can fix it and leave the signature
// that Case::describe wants. The rib is added between the two sides, in the order in which they
// lie round the junction, and is not a main connection.
void RibOverGap(QORMSJSConnectionType iSides, const MidSurface& iSkins, Input& ioInput) {
  ioInput.AddConnection(iSkins.EdgeAt({49, 20, 0}), 2, iSides, 1);
  ioInput.AddConnection(iSkins.EdgeAt({50, 20, 1}), 2, QORMSJSExtrapol, 0);
  ioInput.AddConnection(iSkins.EdgeAt({51, 20, 0}), 2, iSides, 1);
}
// The lower border is a G0 blend in all cases; what varies is the type of the upper one and
// whether the two are main connections. The lengths are 0, so whatever joins them has to be a
// surface between the borders.
void Step(QORMSJSConnectionType iUpper, bool iIsMain, const MidSurface& iSkins, Input& ioInput) {
  ioInput.AddConnection(iSkins.EdgeAt({40, 15, 0}), 0, QORMSJSBlendG0, iIsMain);
  ioInput.AddConnection(iSkins.EdgeAt({60, 15, 15}), 0, iUpper, iIsMain);
}

// Asks for G1 on both sides, which the straight surface expected in the table cannot give; the
// area tells that it is taken all the same.
void StepBack(const MidSurface& iSkins, Input& ioInput) {
  ioInput.AddConnection(iSkins.EdgeAt({40, 15, 0}), 0, QORMSJSBlendG1, 1);
  ioInput.AddConnection(iSkins.EdgeAt({20, 15, 15}), 0, QORMSJSBlendG1, 1);
}

// All three are main connections, so no pair of them fixes where the third has to go.
void Stack(const MidSurface& iSkins, Input& ioInput) {
  for (const Point& place : {Point(-10, 20, 0), Point(10, 20, 5), Point(10, 20, -5)})
    ioInput.AddConnection(iSkins.EdgeAt(place), 0, QORMSJSBlendG0, 1);
}
// The third plate goes between the two halves of the flat one and is not main, so the line to
// which it is led is set by the other two.
void ThirdAtStep(const MidSurface& iSkins, Input& ioInput) {
  ioInput.AddConnection(iSkins.EdgeAt({46, 20, 0}), 0, QORMSJSBlendG0, 1);
  ioInput.AddConnection(iSkins.EdgeAt({50, 20, 3}), 0, QORMSJSBlendG0, 0);
  ioInput.AddConnection(iSkins.EdgeAt({54, 20, 0}), 0, QORMSJSBlendG0, 1);
}
// Floor and wall grow by up to 3 and fix the corner line; the third plate is not main, may not
// grow and gets a blend surface to that line.
void ThirdAtCorner(const MidSurface& iSkins, Input& ioInput) {
  ioInput.AddConnection(iSkins.EdgeAt({2, 20, 0}), 3, QORMSJSExtrapol, 1);
  ioInput.AddConnection(iSkins.EdgeAt({0, 20, 2}), 3, QORMSJSExtrapol, 1);
  ioInput.AddConnection(iSkins.EdgeAt({-4, 20, -4}), 0, QORMSJSBlendG0, 0);
}
// Borders and faces in one call need UpdateConnection, which fills a connection that exists
// already. That is why an empty one is added at rank 2 first. The face is main and the target, the
// border that comes to it is not main.
void BeforeWall(const MidSurface& iSkins, Input& ioInput) {
  ioInput.AddConnection(iSkins.EdgeAt({40, 20, 0}), 0, QORMSJSBlendG0, 0);
  ioInput.AddConnection(2);
  ioInput.UpdateConnection(2, QORListPtrQOREdge(), 0, iSkins.FaceAt({60, 0, 10}), QORMSJSBlendTarget, 1);
}
// With nobody to meet, the border goes on by its full length: 40 + 6 = 46.
void WithoutPartner(const MidSurface& iSkins, Input& ioInput) {
  ioInput.AddConnection(iSkins.EdgeAt({40, 20, 0}), 6, QORMSJSExtrapol, 1);
}

// Both halves form one connection. The table expects two faces and one junction edge of length 40,
// so the cut at y = 20 must be gone from the result.
void HalvesInCorner(const MidSurface& iSkins, Input& ioInput) {
  QORListPtrQOREdge both = iSkins.EdgeAt({2, 10, 1});
  both.Append(iSkins.EdgeAt({2, 30, 1}));
  ioInput.AddConnection(both, 3, QORMSJSExtrapol, 1);
  ioInput.AddConnection(iSkins.EdgeAt({1, 20, 2}), 3, QORMSJSExtrapol, 1);
}
// Two separate feet in one connection against the same face; they give two junction edges, one for
// each rib.
void TwoRibsOnFaces(const MidSurface& iSkins, Input& ioInput) {
  QORListPtrQOREdge feet = iSkins.EdgeAt({30, 20, 1});
  feet.Append(iSkins.EdgeAt({70, 20, 1}));
  ioInput.AddConnection(feet, 2, QORMSJSExtrapol, 1);
  ioInput.AddConnection(iSkins.FaceAt({5, 20, 0}));
}

// One row of the first table. The describe function turns the skins built from plates into an
// input, and the numbers are what the joined body is then measured against.
struct Case {
  const char* name;
  Plates plates;
  std::function<void(const MidSurface&, Input&)> describe;
  // Area of the whole result, with all skins and the surfaces added between them. Too little means
  // a gap, too much an end that was not trimmed.
  double area;
  // Junction edges are the lines in which skins meet. Lateral edges are the free sides of added
  // surfaces, so they are 0 where skins merely grow.
  int faces, junctionEdges, lateralEdges;
  double length = 40;  // of each junction edge
  // Stays 1 unless the input says that its borders make no true junction; then the skins keep
  // domains of their own.
  int domains = 1;
};
// Areas are written as sums of strips times their width, to be checked against the plates above.
// For the rib on a blend, the rib's line parts the bridging surface in two, each part with two
// free sides, hence 4 lateral edges. In the row with three borders the added strips measure 40 / 3
// + 2 * 25 / 3 = 30.
const Case kCases[] = {
    {"corner", kCorner, Corner, 49 * 40 + 29 * 40, 2, 1, 0},
    {"corner that is said to be none", kCorner, CornerOfOrphans, 49 * 40 + 29 * 40, 2, 1, 0, 40, 2},
    {"corner of plates that each reach beyond the other", kShiftedCorner, Corner, 49 * 40 + 29 * 40, 2, 1, 0, 35},
    {"rib on a plate", kRib, RibOnFaces, 100 * 40 + 20 * 40, 3, 1, 0},
    {"rib over the gap of a plate", kRibOverGap, std::bind_front(RibOverGap, QORMSJSExtrapol), 100 * 40 + 20 * 40, 3, 1,
     0},
    {"rib over the gap of a plate, said to be none", kRibOverGap, RibOfOrphans, 100 * 40 + 20 * 40, 5, 3, 0, 40, 3},
    {"rib on a blend", kRibOverGap, std::bind_front(RibOverGap, QORMSJSBlendG0), 100 * 40 + 20 * 40, 3, 1, 4},
    {"step", kStep, std::bind_front(Step, QORMSJSBlendG0, true), 2 * 40 * 30 + 25 * 30, 3, 0, 2},
    {"step without a main border", kStep, std::bind_front(Step, QORMSJSBlendG0, false), 2 * 40 * 30 + 25 * 30, 3, 0, 2},
    {"step of which one border asks for a surface", kStep, std::bind_front(Step, QORMSJSExtrapol, true),
     2 * 40 * 30 + 25 * 30, 3, 0, 2},
    // The line in their midst lies at x = 10 / 3, z = 0: 40 / 3 from the first, 25 / 3 from the others.
    {"step back, where a smooth surface would fold", kStepBack, StepBack, 2 * 40 * 30 + 25 * 30, 3, 0, 2},
    {"three borders to the line in their midst", kStack, Stack, 3 * 30 * 40 + 30 * 40, 5, 1, 6},
    // To x = 50, z = 0, where the plate stays flat; and to the corner, x = z = 0.
    {"a third wall beside a step, which a surface leads there", kThirdAtStep, ThirdAtStep, (100 + 30 + 3) * 40, 4, 1,
     6},
    {"a third wall beside a corner, which a surface leads there", kThirdAtCorner, ThirdAtCorner,
     (42 + 22 + 16 + std::sqrt(32)) * 40, 4, 1, 2},
    {"border to a face", kBeforeWall, BeforeWall, 40 * 40 + 60 * 40 + 20 * 40, 3, 1, 0},
    {"corner with a plate in two halves", kHalvesInCorner, HalvesInCorner, 49 * 40 + 29 * 40, 2, 1, 0},
    {"two ribs in one connection", kTwoRibs, TwoRibsOnFaces, 100 * 40 + 2 * 20 * 40, 5, 2, 0},
    {"border without a partner", kAlone, WithoutPartner, 46 * 40, 1, 0, 0},
};

// Takes all rows of kCases through the same steps and expects full success of each: status OK, a
// rate of 1 and no warning.
TEST(JunctionSolver, JoinsSkinsWhereTheyAreToMeet) {
  for (const Case& one : kCases) {
    SCOPED_TRACE(one.name);
    // Declared before the skins and made anew for each row, so that neither geometry nor journal
    // entries of one row reach the next.
    OneRun run;
    const MidSurface skins(&run.factory, one.plates);
    Input input;
    one.describe(skins, input);
    auto* const solver = QORCreateMidSurfaceJunctionSolverOperator(&run.factory, &run.data, skins.body);
    solver->AppendJunction(input);
    solver->AppendJunction(input);  // the same again changes nothing
    QORBody* const joined = run.Result(solver);
    // Stops here when there is no body, since the checks below read from it.
    ASSERT_TRUE(joined);
    EXPECT_EQ(solver->GetStatus(), QORMSJSOK);
    EXPECT_EQ(solver->GetSuccessRate(), 1);
    EXPECT_FALSE(solver->GetWarning());
    EXPECT_EQ(joined->GetNbDomains(), one.domains);
    EXPECT_NEAR(Measures::Area(joined), one.area, 1e-4);
    QORListPtrQORCell faces;
    joined->GetCells(2, faces);
    EXPECT_EQ(faces.Size(), one.faces);
    QORListPtrQOREdge edges, lateral;
    solver->GetJunctionEdges(edges);
    solver->GetLateralJunctionEdges(lateral);
    EXPECT_EQ(edges.Size(), one.junctionEdges);
    EXPECT_EQ(lateral.Size(), one.lateralEdges);
    // Counts alone would miss an edge that is broken or too short, so the length of each is
    // checked as well.
    for (QOREdge* edge : edges) EXPECT_NEAR(edge->GetLength(), one.length, 1e-6);
    // The journal has to account for the way from the cells of the input body to those of the
    // joined one.
    EXPECT_TRUE(JournalIsComplete({skins.body}, joined, &run.journal));
  }
}

/// Two walls, 40 wide, that meet in a line along y, and how a third one comes to it.
struct MainWalls {
  const char* name;
  Plates plates;
  QORMSJSConnectionType type;
  // Must be more than the way to the common line where the walls grow, as 3 against 2 in the
  // corners and 5 against 4 in the gap; 0 where a surface joins them.
  double length;     // by which they may go on
  // Two walls joined are one strip 40 wide: with 42 + 22 = 64 along it, the area is 64 * 40 and
  // the rim 2 * (64 + 40).
  double area, rim;  // when they are joined, and the length of their free border then
  // A point on the common line, and the unit vector from there towards the third wall. The test
  // goes 5 along it, so a vector of another length would spoil the expected areas.
  QORMathVector line, way;
};
const double kRootHalf = M_SQRT1_2;
// The corner of each plate has to lie on the border that is to be joined, with a side of 40 along
// y, because the test looks for that border at corner + (0, 20, 0). In the rounded corner the arc
// has radius 4 and length 2 * pi, and its middle is at x = z = 4 - 4 * sqrt(1/2). In the step the
// borders are 8 apart and 6 in height, so 10 is added to 40 + 40.
const MainWalls kMainWalls[] = {
    {"corner",  // where the third wall comes in line with one of them
     {{{{2, 0, 0}, {40, 0, 0}, {0, 40, 0}}}, {{{0, 0, 2}, {0, 0, 20}, {0, 40, 0}}}},
     QORMSJSExtrapol,
     3,
     (42 + 22) * 40,
     2 * (42 + 22 + 40),
     {0, 0, 0},
     {-1, 0, 0}},
    {"corner of 135 degrees",
     {{{{2, 0, 0}, {40, 0, 0}, {0, 40, 0}}},
      {{{-2 * kRootHalf, 0, 2 * kRootHalf}, {-20 * kRootHalf, 0, 20 * kRootHalf}, {0, 40, 0}}}},
     QORMSJSExtrapol,
     3,
     (42 + 22) * 40,
     2 * (42 + 22 + 40),
     {0, 0, 0},
     {-0.6, 0, -0.8}},
    {"rounded corner",  // on a quarter of a cylinder round x = z = 4
     {{{{4, 0, 0}, {40, 0, 0}, {0, 40, 0}}}, {{{0, 0, 4}, {0, 0, 20}, {0, 40, 0}}}},
     QORMSJSBlendG1,
     0,
     (40 + 20 + 2 * M_PI) * 40,
     2 * (40 + 20 + 2 * M_PI + 40),
     {4 - 4 * kRootHalf, 0, 4 - 4 * kRootHalf},
     {-kRootHalf, 0, -kRootHalf}},
    {"gap of a plate that is bridged",
     {{{{-4, 0, 0}, {-40, 0, 0}, {0, 40, 0}}}, {{{4, 0, 0}, {40, 0, 0}, {0, 40, 0}}}},
     QORMSJSBlendG0,
     0,
     88 * 40,
     2 * (88 + 40),
     {0, 0, 0},
     {0, 0, 1}},
    {"gap of a plate that grows together",
     {{{{-4, 0, 0}, {-40, 0, 0}, {0, 40, 0}}}, {{{4, 0, 0}, {40, 0, 0}, {0, 40, 0}}}},
     QORMSJSExtrapol,
     5,
     88 * 40,
     2 * (88 + 40),
     {0, 0, 0},
     {0.6, 0, 0.8}},
    {"step",
     {{{{-4, 0, -3}, {-40, 0, 0}, {0, 40, 0}}}, {{{4, 0, 3}, {40, 0, 0}, {0, 40, 0}}}},
     QORMSJSBlendG0,
     0,
     90 * 40,
     2 * (90 + 40),
     {0, 0, 0},
     {0, 0, 1}},
};
const struct {
  const char* name;
  // The main walls cover 0 to 40, so these ranges lie inside them, reach beyond them or miss them
  // altogether.
  double from, to;  // along y
  // 2 puts the third wall between the two main ones, 3 behind them; the result must not depend on
  // it.
  int rank;         // among the connections
} kThirdWalls[] = {
    {"as wide", 0, 40, 3}, {"narrower", 10, 30, 3},  {"narrower, at an end", 0, 20, 2},
    {"wider", -10, 50, 2}, {"displaced", 20, 60, 3}, {"beside them", 50, 70, 2},
};

// It keeps its width. What it has before it is joined; its free border tells that no slot stays.
TEST(JunctionSolver, LeadsAThirdWallOfAnyWidthToTheLineInWhichTwoMeet) {
  // Combines each pair of main walls with each third wall, as a trouble may show in one shape and
  // width only.
  for (const MainWalls& mains : kMainWalls)
    for (const auto& [name, from, to, rank] : kThirdWalls) {
      SCOPED_TRACE(std::string(mains.name) + ", third wall " + name);
      // The part of the third wall that faces the main ones. For 20 to 60 it is 40 - 20 = 20 of a
      // width of 40; for 50 to 70 it is 40 - 50 = -10, and a value that is not positive means that
      // they miss each other.
      const double width = to - from, before = std::min(to, 40.) - std::max(from, 0.);
      // The third wall begins 5 from the common line, which is the width of the surface that has
      // to lead it there.
      const QORMathVector foot = mains.line + mains.way * 5;
      Plates plates = mains.plates;
      // The wall rises by 10, or goes down by 10 if it comes from below, so that it leads away
      // from the main walls.
      plates.push_back(
          {foot + QORMathVector(0, from, 0), QORMathVector(0, 0, mains.way[2] < 0 ? -10 : 10), {0, width, 0}});
      OneRun run;
      const MidSurface skins(&run.factory, plates);
      Input input;
      // The main walls go in first, as ranks 1 and 2; the rank of the third one counts on both
      // being there.
      for (int i : {0, 1})
        input.AddConnection(skins.EdgeAt(Point() + plates[i][0] + QORMathVector(0, 20, 0)), mains.length, mains.type,
                            1);
      // Not a main connection, so it follows the line of the other two. The point is the middle of
      // its own width, which lies on its border even where that is beside the main walls.
      input.AddConnection(skins.EdgeAt(Point() + foot + QORMathVector(0, (from + to) / 2, 0)), 0, QORMSJSBlendG0, 0,
                          rank);
      auto* const solver = QORCreateMidSurfaceJunctionSolverOperator(&run.factory, &run.data, skins.body);
      solver->AppendJunction(input);
      QORBody* const joined = run.Result(solver);
      const bool isJoined = before > 0;
      // A third wall that misses the others does not keep the main ones from being joined, so the
      // outcome is partial rather than failed, with a warning and two domains.
      EXPECT_EQ(solver->GetStatus(), isJoined ? QORMSJSOK : QORMSJSPartial);
      EXPECT_EQ(solver->GetWarning() != nullptr, !isJoined);
      EXPECT_EQ(joined->GetNbDomains(), isJoined ? 1 : 2);
      EXPECT_TRUE(Measures::IsValid(joined));
      // Joined, the third wall is 10 high plus 5 of surface, thus 15 times its width; otherwise
      // its own 10 remain.
      EXPECT_NEAR(Measures::Area(joined), mains.area + (isJoined ? 15 : 10) * width, 1e-3);
      QORListPtrQOREdge border;
      QORGMLumoShapeUtilities::GetBorderEdgeList(joined, border);
      double rim = 0;
      for (QOREdge* edge : border) rim += edge->GetLength();
      // A strip of 15 has a rim of 2 * 15 + 2 * width, less the part that hangs on the common
      // line. For the wall from 20 to 60 that is 30 + 80 - 20 = 90. A slot between surface and
      // walls would add to the sum although the area hardly changed.
      EXPECT_NEAR(rim, mains.rim + (isJoined ? 2 * 15 + 2 * width - before : 2 * 10 + 2 * width), 1e-3);
      EXPECT_TRUE(JournalIsComplete({skins.body}, joined, &run.journal));
    }
}

/// Places where several junctions come together: each of them alone would leave a gap there.
struct Border {
  std::vector<Point> edges;
  QORMSJSConnectionType type = QORMSJSExtrapol;
  double length = 0;
  std::vector<Point> faces = {};
};
using Skins = std::vector<QORBody*>;
// A row of several junctions, two borders each, that are solved together in one run.
struct Place {
  const char* name;
  // A plain function pointer, so the lambdas in the table cannot capture anything and get the
  // factory as their argument.
  Skins (*create)(QORGeoFactory*);
  std::vector<std::array<Border, 2>> junctions;
  double area;
  // Seams are the junction edges that the solver reports. They are 0 where skins are joined by
  // blends alone, as those meet their borders rather than each other's skins.
  int faces, seams;
};
QORBody* PlateAt(QORGeoFactory* iFactory, const Point& iCorner, const QORMathVector& iU, const QORMathVector& iV) {
  return Shapes::Plate(iFactory, iCorner, iU, iV);
}
// Both borders grow by up to the same length until they meet.
std::array<Border, 2> GoOn(const Point& iOne, const Point& iOther, double iLength) {
  return {Border{{iOne}, QORMSJSExtrapol, iLength}, Border{{iOther}, QORMSJSExtrapol, iLength}};
}
// The border grows towards a face. The second connection has no edges, by which SolverOf tells
// that it is not a main one.
std::array<Border, 2> GoOnTo(const Point& iBorder, const Point& iFace, double iLength) {
  return {Border{{iBorder}, QORMSJSExtrapol, iLength}, Border{{}, QORMSJSUndefined, 0, {iFace}}};
}
// A surface between two borders, neither of which grows.
std::array<Border, 2> Blend(const Point& iOne, const Point& iOther) {
  return {Border{{iOne}, QORMSJSBlendG0}, Border{{iOther}, QORMSJSBlendG0}};
}

const Place kPlaces[] = {
    {"a step ends at a wall",
     [](QORGeoFactory* factory) -> Skins {
       // The plates stop 1 before the wall at y = 1 and grow from 38 to 39. The surface between
       // them, 2 across and 2 up, is 2 * sqrt(2) wide and has to reach the wall as well, though
       // its own junction knows nothing of it.
       return {PlateAt(factory, {0, 2, 0}, {39, 0, 0}, {0, 38, 0}),
               PlateAt(factory, {41, 2, 2}, {39, 0, 0}, {0, 38, 0}),
               PlateAt(factory, {0, 1, -20}, {80, 0, 0}, {0, 0, 40})};
     },
     {Blend({39, 20, 0}, {41, 20, 2}), GoOnTo({20, 2, 0}, {20, 1, 10}, 2), GoOnTo({60, 2, 2}, {20, 1, 10}, 2)},
     80 * 40 + 39 * (39 + 39 + 2 * M_SQRT2),
     5,
     3},
    // One long border faces two plates at heights of their own; between the three steps lies a triangle.
    {"three heights at a corner",
     [](QORGeoFactory* factory) -> Skins {
       // Each surface at the long border narrows from 20 to 19, on average 19.5, and is sqrt(8) or
       // sqrt(20) wide. The triangle has its corners at (20, 20, 0), (22, 19, 2) and (22, 21, 4),
       // with an area of sqrt(68) / 2. Three plates, three surfaces and the triangle make 7 faces.
       return {PlateAt(factory, {0, 0, 0}, {20, 0, 0}, {0, 40, 0}),
               PlateAt(factory, {22, 0, 2}, {20, 0, 0}, {0, 19, 0}),
               PlateAt(factory, {22, 21, 4}, {20, 0, 0}, {0, 19, 0})};
     },
     {Blend({20, 20, 0}, {22, 10, 2}), Blend({20, 20, 0}, {22, 30, 4}), Blend({32, 19, 2}, {32, 21, 4})},
     20 * 40 + 2 * 20 * 19 + 19.5 * (std::sqrt(8) + std::sqrt(20)) + 20 * std::sqrt(8) + std::sqrt(68) / 2,
     7,
     0},
    // Only one side of the step has its corner cut off.
    {"a pocket with one chamfered corner",
     [](QORGeoFactory* factory) -> Skins {
       // The cut takes 3 * 3 / 2 = 4.5 from the upper plate. Both surfaces run from a border of 20
       // to one of 15, hence 17.5 on average, and a triangle from the inner corner of the lower
       // plate to the cut closes the rest.
       return {Shapes::FlatFace(factory, {{0, 0, 0}, {40, 0, 0}, {40, 20, 0}, {20, 20, 0}, {20, 40, 0}, {0, 40, 0}}),
               Shapes::FlatFace(factory, {{25, 22, 2}, {40, 22, 2}, {40, 40, 2}, {22, 40, 2}, {22, 25, 2}})};
     },
     {Blend({30, 20, 0}, {35, 22, 2}), Blend({20, 30, 0}, {22, 35, 2})},
     40 * 40 - 20 * 20 + 18 * 18 - 4.5 + 2 * 17.5 * 2 * M_SQRT2 + std::sqrt(9 * 4 * 2 + 21 * 21) / 2,
     5,
     0},
    {"a floor with a chamfered corner under two walls",
     [](QORGeoFactory* factory) -> Skins {
       // The floor is to end up as a full square of 49 * 49, so the corner that was cut off by 3
       // has to be filled where the two walls meet.
       return {Shapes::FlatFace(factory, {{5, 2, 1}, {50, 2, 1}, {50, 50, 1}, {2, 50, 1}, {2, 5, 1}}),
               PlateAt(factory, {1, 2, 2}, {0, 48, 0}, {0, 0, 28}),
               PlateAt(factory, {2, 1, 2}, {48, 0, 0}, {0, 0, 28})};
     },
     {GoOn({2, 20, 1}, {1, 20, 2}, 2.5), GoOn({20, 2, 1}, {20, 1, 2}, 2.5), GoOn({1, 2, 15}, {2, 1, 15}, 2.5)},
     49 * 49 + 2 * 49 * 29,
     3,
     3},
    {"borders side by side that never meet",
     [](QORGeoFactory* factory) -> Skins {
       // Both plates are level, at z = 0 and z = 2, so growing them would never bring them
       // together. A surface 2 * sqrt(2) wide is expected in place of that.
       return {PlateAt(factory, {0, 0, 0}, {40, 0, 0}, {0, 30, 0}),
               PlateAt(factory, {42, 0, 2}, {40, 0, 0}, {0, 30, 0})};
     },
     {GoOn({40, 15, 0}, {42, 15, 2}, 4)},
     2 * 40 * 30 + 30 * 2 * M_SQRT2,
     3,
     0},
    {"a step with a slot in one border",
     [](QORGeoFactory* factory) -> Skins {
       // The slot is 10 deep and 4 wide and parts the border in two edges. The surface still runs
       // over the full 40, across the mouth of the slot, and the slot itself stays open.
       return {
           Shapes::FlatFace(
               factory,
               {{0, 0, 0}, {20, 0, 0}, {20, 18, 0}, {10, 18, 0}, {10, 22, 0}, {20, 22, 0}, {20, 40, 0}, {0, 40, 0}}),
           PlateAt(factory, {22, 0, 2}, {20, 0, 0}, {0, 40, 0})};
     },
     {{Border{{{20, 10, 0}, {20, 30, 0}}, QORMSJSBlendG0}, Border{{{22, 20, 2}}, QORMSJSBlendG0}}},
     2 * 20 * 40 - 10 * 4 + 40 * 2 * M_SQRT2,
     3,
     0},
    {"a step with a window across it",
     [](QORGeoFactory* factory) -> Skins {
       // Here the slots of both plates face each other, so the surface is left out between them: 2
       // * 18 = 36 of the 40 are bridged, by two faces.
       return {
           Shapes::FlatFace(
               factory,
               {{0, 0, 0}, {20, 0, 0}, {20, 18, 0}, {10, 18, 0}, {10, 22, 0}, {20, 22, 0}, {20, 40, 0}, {0, 40, 0}}),
           Shapes::FlatFace(
               factory,
               {{22, 0, 2}, {42, 0, 2}, {42, 40, 2}, {22, 40, 2}, {22, 22, 2}, {32, 22, 2}, {32, 18, 2}, {22, 18, 2}})};
     },
     {{Border{{{20, 10, 0}, {20, 30, 0}}, QORMSJSBlendG0}, Border{{{22, 10, 2}, {22, 30, 2}}, QORMSJSBlendG0}}},
     2 * (20 * 40 - 10 * 4) + 36 * 2 * M_SQRT2,
     4,
     0},
    {"the ends of one sheet, a quarter of a hollow ring",
     [](QORGeoFactory* factory) -> Skins {
       // The inner wall ends at z = 2 and the floor at radius 12; both go on by 2 to the circle of
       // radius 10 at z = 0. The borders belong to one domain, so a skin has to be joined to
       // itself.
       return {Shapes::TurnedSheet(factory, {{10, 0, 2}, {10, 0, 30}, {30, 0, 30}, {30, 0, 0}, {12, 0, 0}}, {0, 0, 1},
                                   M_PI / 2)};
     },
     {GoOn({10 * M_SQRT1_2, 10 * M_SQRT1_2, 2}, {12 * M_SQRT1_2, 12 * M_SQRT1_2, 0}, 3)},
     M_PI / 2 * (10 + 30) * 30 + M_PI / 2 * (30 * 30 - 10 * 10),
     4,
     1},
    {"a corner with a sheet whose flat is in two faces",
     [](QORGeoFactory* factory) -> Skins {
       // The flat part is made of two rings that meet at radius 20. The inner one grows from 12 to
       // 10, the wall down to z = 0, and the two rings are to stay two faces.
       return {Shapes::TurnedSheet(factory, {{12, 0, 0}, {20, 0, 0}, {30, 0, 0}}, {0, 0, 1}, M_PI / 2),
               Shapes::TurnedSheet(factory, {{10, 0, 2}, {10, 0, 30}}, {0, 0, 1}, M_PI / 2)};
     },
     {GoOn({12 * M_SQRT1_2, 12 * M_SQRT1_2, 0}, {10 * M_SQRT1_2, 10 * M_SQRT1_2, 2}, 3)},
     M_PI / 4 * (30 * 30 - 10 * 10) + M_PI / 2 * 10 * 30,
     3,
     1},
    // Each part of it is smaller than what its borders may reach beyond the others.
    {"a narrow wall that reaches beyond the two it stands between",
     [](QORGeoFactory* factory) -> Skins {
       // The narrow wall spans x from 10 to 16 and sticks out by 1 beyond the walls at 11 and 15.
       // What remains of it is 4 wide. Its borders may go on by 10, more than its whole width, so
       // the piece to keep cannot be told by size. Both outer walls are cut in two by it.
       return {PlateAt(factory, {10, 0, 0}, {6, 0, 0}, {0, 0, 20}),
               PlateAt(factory, {11, -10, 0}, {0, 20, 0}, {0, 0, 20}),
               PlateAt(factory, {15, -10, 0}, {0, 20, 0}, {0, 0, 20})};
     },
     {GoOnTo({10, 0, 10}, {11, 5, 10}, 10), GoOnTo({16, 0, 10}, {15, 5, 10}, 10)},
     4 * 20 + 2 * 20 * 20,
     5,
     2},
    // Its foot, led on both ways, comes to the hole on one side.
    {"a short rib in line with a hole",
     [](QORGeoFactory* factory) -> Skins {
       // The rib is 2 wide and has to go down by 1, which makes it 2 * 10. The hole takes 25 * pi
       // from the plate and must not be closed or widened.
       return {Shapes::RectangleWithHole(factory), PlateAt(factory, {16, 10, 1}, {2, 0, 0}, {0, 0, 9})};
     },
     {GoOnTo({17, 10, 1}, {2, 2, 0}, 2)},
     20 * 20 - 25 * M_PI + 2 * 10,
     3,
     1},
    {"a step between tubes, both ends of one of them named",
     [](QORGeoFactory* factory) -> Skins {
       // The radii are 10 and 12, and a cone between z = 20 and z = 22 joins them, with a mean
       // radius of 11 and a slant of 2 * sqrt(2). The lower end at z = 0 is named too but has
       // nothing to meet and must stay as it is.
       return {Shapes::TurnedSheet(factory, {{10, 0, 0}, {10, 0, 20}}, {0, 0, 1}, 2 * M_PI),
               Shapes::TurnedSheet(factory, {{12, 0, 22}, {12, 0, 40}}, {0, 0, 1}, 2 * M_PI)};
     },
     {{Border{{{8, 6, 20}, {8, -6, 20}, {8, 6, 0}, {8, -6, 0}}, QORMSJSBlendG0},
       Border{{{9.6, 7.2, 22}, {9.6, -7.2, 22}}, QORMSJSBlendG0}}},
     M_PI * 2 * (10 * 20 + 12 * 18 + 11 * 2 * M_SQRT2),
     6,
     0},
    {"a corner with a wall that is wider",
     [](QORGeoFactory* factory) -> Skins {
       // The floor is 40 wide and the wall covers 20 of that, from y = 10 to 30. Both grow by 1
       // over their own width, and the floor goes on beside the wall as well.
       return {PlateAt(factory, {2, 0, 1}, {48, 0, 0}, {0, 40, 0}),
               PlateAt(factory, {1, 10, 2}, {0, 20, 0}, {0, 0, 28})};
     },
     {GoOn({2, 20, 1}, {1, 20, 2}, 3)},
     49 * 40 + 29 * 20,
     2,
     1},
};

// Makes the solver and gives it all junctions of the place, but leaves running it to the caller,
// through Result or DumpOf.
QORMidSurfaceJunctionSolverOpe* SolverOf(OneRun& ioRun, const MidSurface& iSkins, const Place& iPlace) {
  auto* const solver = QORCreateMidSurfaceJunctionSolverOperator(&ioRun.factory, &ioRun.data, iSkins.body);
  for (const auto& junction : iPlace.junctions) {
    Input input;
    for (const Border& border : junction) {
      QORListPtrQOREdge edges;
      QORListPtrQORFace faces;
      for (const Point& point : border.edges) edges.Append(iSkins.EdgeAt(point));
      for (const Point& point : border.faces) faces.Append(iSkins.FaceAt(point));
      // The rank -1 puts the empty connection at the end, so its number is the new count of
      // connections, which the next line uses. With a rank inside the list that line would
      // overwrite another one.
      input.AddConnection(-1);
      input.UpdateConnection(input.GetNbConnections(), edges, border.length, faces, border.type, edges.Size() > 0);
    }
    solver->AppendJunction(input);
  }
  return solver;
}

// Area, faces and seams are checked together: a triangle left out at a corner shows in the area
// and in the number of faces.
TEST(JunctionSolver, LeavesNoGapsBetweenJunctions) {
  for (const Place& place : kPlaces) {
    SCOPED_TRACE(place.name);
    OneRun run;
    const MidSurface skins(&run.factory, place.create(&run.factory));
    auto* const solver = SolverOf(run, skins, place);
    QORBody* const joined = run.Result(solver);
    EXPECT_EQ(solver->GetStatus(), QORMSJSOK);
    EXPECT_FALSE(solver->GetWarning());
    EXPECT_EQ(joined->GetNbDomains(), 1);
    EXPECT_NEAR(Measures::Area(joined), place.area, 1e-4);
    EXPECT_EQ(joined->GetFaces().Size(), place.faces);
    QORListPtrQOREdge edges;
    solver->GetJunctionEdges(edges);
    EXPECT_EQ(edges.Size(), place.seams);
    EXPECT_TRUE(JournalIsComplete({skins.body}, joined, &run.journal));
  }
}

/// Four plates round a cross at two heights, with the steps far higher than wide.
TEST(JunctionSolver, SurfacesThatWouldCrossTouchTheirBordersOnly) {
  // Kept beyond the loop, with G0 at index 0 and G1 at index 1, to compare both after the runs.
  double areas[2];
  // Smooth surfaces would have to swing out over a width of 2 for a height of 20 and run into each
  // other at the cross. The areas come out alike, so G1 ends in the same surfaces as G0.
  for (const QORMSJSConnectionType type : {QORMSJSBlendG0, QORMSJSBlendG1}) {
    OneRun run;
    const MidSurface skins(&run.factory, Plates{{{{0, 0, 0}, {19, 0, 0}, {0, 19, 0}}},
                                                {{{21, 0, 20}, {19, 0, 0}, {0, 19, 0}}},
                                                {{{21, 21, 0}, {19, 0, 0}, {0, 19, 0}}},
                                                {{{0, 21, 20}, {19, 0, 0}, {0, 19, 0}}}});
    auto* const solver = QORCreateMidSurfaceJunctionSolverOperator(&run.factory, &run.data, skins.body);
    // Goes round the cross. Low plates lie opposite each other, as do the high ones, so each of
    // the four steps leads from z = 0 to z = 20.
    for (const auto& [low, high] :
         {std::pair(Point(19, 10, 0), Point(21, 10, 20)), std::pair(Point(10, 19, 0), Point(10, 21, 20)),
          std::pair(Point(21, 30, 0), Point(19, 30, 20)), std::pair(Point(30, 21, 0), Point(30, 19, 20))}) {
      Input step;
      step.AddConnection(skins.EdgeAt(low), 0, type, 1);
      step.AddConnection(skins.EdgeAt(high), 0, type, 1);
      solver->AppendJunction(step);
    }
    QORBody* const joined = run.Result(solver);
    areas[type == QORMSJSBlendG1] = Measures::Area(joined);
    // Four plates, four steps and one patch.
    EXPECT_EQ(joined->GetFaces().Size(), 9);  // with the patch in their midst
    EXPECT_EQ(solver->GetStatus(), QORMSJSOK);
  }
  EXPECT_NEAR(areas[0], areas[1], 1e-3);
}

/// A tube in a wider hole: the plate grows inwards, and what it reaches is shorter than its border.
TEST(JunctionSolver, RoundBordersAreJoinedAllRound) {
  // The hole of radius 5 grows inwards to radius 4, where the tube stands, and the tube goes down
  // by 2 from z = 2 to 0. That gives 400 - 16 * pi for the plate and a tube 12 high.
  OneRun run;
  QORBody* const plate = Shapes::RectangleWithHole(&run.factory);  // turned so that the hole is round the z axis
  const std::vector<QORBody*> bodies = {
      Shapes::Moved(&run.factory, plate, {5, 5, 0}, {0, 0, 1}, M_PI),
      Shapes::TurnedSheet(&run.factory, {{4, 0, 2}, {4, 0, 12}}, {0, 0, 1}, 2 * M_PI)};
  const MidSurface skins(&run.factory, bodies);
  QORListPtrQOREdge foot, hole;
  // Two points on opposite sides find both halves of a circle that is made of two edges.
  // AppendUnique keeps an edge from being named twice if both points lie on the same one.
  for (const Point& place : {Point(0, 4, 2), Point(0, -4, 2)}) foot.AppendUnique(skins.EdgeAt(place));
  for (const Point& place : {Point(3, 4, 0), Point(-3, -4, 0)}) hole.AppendUnique(skins.EdgeAt(place));
  Input input;
  input.AddConnection(hole, 2, QORMSJSExtrapol, 1);
  input.AddConnection(foot, 3, QORMSJSExtrapol, 1);
  auto* const solver = QORCreateMidSurfaceJunctionSolverOperator(&run.factory, &run.data, skins.body);
  solver->AppendJunction(input);
  // This call runs the solver, so the lines after it read the result from the solver itself.
  EXPECT_NE(DumpOf(run, solver).find("  Type : L (closed)\n"), std::string::npos);
  EXPECT_NEAR(Measures::Area(solver->GetResult()), 20 * 20 - M_PI * 16 + 2 * M_PI * 4 * 12, 1e-4);
  EXPECT_EQ(solver->GetStatus(), QORMSJSOK);
  EXPECT_FALSE(solver->GetWarning());
}

// The borders are 1 from their common line and may go on by 0.5, so nothing can be joined and the
// three skins stay three domains.
TEST(JunctionSolver, TellsWhatItCouldNotJoin) {
  OneRun run;
  Plates plates = kCorner;
  plates.push_back({{{80, 0, 0}, {10, 0, 0}, {0, 40, 0}}});  // of no junction
  const MidSurface skins(&run.factory, plates);
  const QORListPtrQOREdge edges[] = {skins.EdgeAt({2, 20, 1}), skins.EdgeAt({1, 20, 2})};
  const double tooShort[] = {0.5, 0.5};
  auto* const solver = QORCreateMidSurfaceJunctionSolverOperator(&run.factory, &run.data, skins.body);
  // Before a run there is no outcome: -1 is kept apart from 0, which means that all has failed.
  EXPECT_EQ(solver->GetStatus(), QORMSJSNotRun);
  EXPECT_EQ(solver->GetSuccessRate(), -1);
  solver->AppendJunction(Input(edges, tooShort));
  QORBody* const result = run.Result(solver);
  EXPECT_EQ(result->GetNbDomains(), 3);
  EXPECT_EQ(solver->GetStatus(), QORMSJSFailed);
  EXPECT_EQ(solver->GetSuccessRate(), 0);
  QORTopOpInError* const warning = solver->GetWarning();
  // The key of the warning is read next, so the test stops here without one.
  ASSERT_TRUE(warning);
  EXPECT_TRUE(QORMSJSBordersNotJoined == warning->GetKey());
  warning->Flush();
  QORKYVHashMap<QORDomain, QORMSJSSuccessRate> rates;
  solver->GetSuccessRateByDomains(rates);
  // The third plate is in no junction and gets no record.
  EXPECT_EQ(rates.Size(), 2);
  const QORMSJSSuccessRate* const first = rates.GetValue(1);
  solver->GetSuccessRateByDomains(rates);  // records of the caller are written again, not lost
  EXPECT_EQ(rates.GetValue(1), first);
  for (int i = 1; i <= rates.Size(); i++) {
    EXPECT_EQ(rates.GetValue(i)->_SuccessRate, 0);
    // The weight is the length of the border, here 40 on both skins.
    EXPECT_NEAR(rates.GetValue(i)->_LinearWeight, 40, 1e-6);
    // The records belong to the caller. They are deleted after the second call, which used them
    // again.
    delete rates.GetValue(i);
  }
}

/// Half a cylinder and what was asked of its borders: one can grow, the other would run into itself.
/// A caller who was told that the borders do not meet lets them go farther.
TEST(JunctionSolver, RunsAgainWithMoreJunctions) {
  OneRun run;
  const MidSurface skins(&run.factory, kCorner);
  const QORListPtrQOREdge edges[] = {skins.EdgeAt({2, 20, 1}), skins.EdgeAt({1, 20, 2})};
  const double tooShort[] = {0.5, 0.5}, enough[] = {3, 3};
  auto* const solver = QORCreateMidSurfaceJunctionSolverOperator(&run.factory, &run.data, skins.body);
  solver->AppendJunction(Input(edges, tooShort));
  // After the first run the plates are as they were, 48 and 28 long.
  EXPECT_NEAR(Measures::Area(run.Result(solver)), 48 * 40 + 28 * 40, 1e-6);
  solver->AppendJunction(Input(edges, enough));
  // The solver runs a second time, and must start from its skins again rather than from its first
  // result. The area, status and warning checked below are those of this run.
  solver->Run();
  EXPECT_NEAR(Measures::Area(solver->GetResult()), 49 * 40 + 29 * 40, 1e-6);
  EXPECT_EQ(solver->GetStatus(), QORMSJSOK);
  EXPECT_FALSE(solver->GetWarning());
}

// Both borders belong to one skin, half a tube of radius 20 and height 50. The round one at the
// top grows by 5 to a height of 55. The straight one is asked for 500, far more than the 20 * pi
// that the open half of the circle leaves.
TEST(JunctionSolver, TellsOfEachBorderWhatBecameOfIt) {
  OneRun run;
  QORBody* const tube = Shapes::TurnedSheet(&run.factory, {{20, 0, 0}, {20, 0, 50}}, {0, 0, 1}, M_PI);
  auto* const solver = QORCreateMidSurfaceJunctionSolverOperator(&run.factory, &run.data, tube);
  // Each border gets an input of its own, without a partner, so that one can fail without the
  // other.
  for (auto& [place, length] : {std::pair(Point(0, 20, 50), 5.), std::pair(Point(20, 0, 25), 500.)}) {
    QORListPtrQOREdge edge;
    edge.Append(Shapes::EdgeAt(tube, place));
    Input alone;
    alone.AddConnection(edge, length, QORMSJSExtrapol, 1);
    solver->AppendJunction(alone);
  }
  EXPECT_NEAR(Measures::Area(run.Result(solver)), M_PI * 20 * 55, 1e-4);
  EXPECT_EQ(solver->GetStatus(), QORMSJSPartial);
  // The rate is weighted by length: 20 * pi, about 62.8, succeeded and 50 failed, which gives
  // about 0.56.
  EXPECT_NEAR(solver->GetSuccessRate(), M_PI * 20 / (M_PI * 20 + 50), 1e-6);
}

// The border named is the outer rim of a plain plate. The plate fills it already, so no new
// surface is taken, the area stays and the solver has to own up to it.
TEST(JunctionSolver, AHoleThatStaysOpenHasFailed) {
  OneRun run;
  const MidSurface plate(&run.factory, kAlone);
  QORListPtrQOREdge border;  // what would close it lies on the plate itself
  for (const Point& place : {Point(0, 20, 0), Point(20, 0, 0), Point(40, 20, 0), Point(20, 40, 0)})
    border.Append(Shapes::EdgeAt(plate.body, place));
  Input hole;
  hole.AddConnection(border, 0, QORMSJSFill, 1);
  auto* const solver = QORCreateMidSurfaceJunctionSolverOperator(&run.factory, &run.data, plate.body);
  solver->AppendJunction(hole);
  EXPECT_NEAR(Measures::Area(run.Result(solver)), 40 * 40, 1e-6);
  EXPECT_EQ(solver->GetStatus(), QORMSJSFailed);
  EXPECT_TRUE(solver->GetWarning());
}

/// A plate 100 x 40 with a hole 4 x 20 in its middle, and a wall 20 wide above and below the hole, each 1 from it.
struct PlateWithHole : OneRun {
  PlateWithHole()
      : skins(&factory, {Shapes::Combined(&factory, 3, Shapes::Rectangle(&factory, 100, 40),
                                          Shapes::Box(&factory, 4, 20, 10, {48, 10, -5})),
                         Shapes::Plate(&factory, {50, 10, 1}, {0, 20, 0}, {0, 0, 19}),
                         Shapes::Plate(&factory, {50, 10, -1}, {0, 20, 0}, {0, 0, -19})}) {
    // The two long sides of the hole at x = 48 and 52, then the two short ones at y = 10 and 30.
    for (const Point& place : {Point(48, 20, 0), Point(52, 20, 0), Point(50, 10, 0), Point(50, 30, 0)})
      border.Append(Shapes::EdgeAt(skins.body, place));
  }
  const MidSurface skins;
  QORListPtrQOREdge border;
  QORSoftwareConfiguration newest;
  // Points to the configuration declared just above and to the journal of the base, so both must
  // live as long as it does. The tests on holes pass it to the solver in place of the run's own
  // data.
  QORTopData current{&newest, &journal};
};

// Each wall is told for itself, with the hole that it stands on. Filled, that carries both along one line.
TEST(JunctionSolver, WallsOnBothSidesOfAHoleMeetInItsFill) {
  PlateWithHole plate;
  auto* const solver = QORCreateMidSurfaceJunctionSolverOperator(&plate.factory, &plate.current, plate.skins.body);
  for (const double side : {1, -1}) {
    Input half;
    // The wall is not main: the fill decides where it ends.
    half.AddConnection(plate.skins.EdgeAt({50, 20, side}), 2, QORMSJSExtrapol, 0);
    half.AddConnection(plate.border, 0, QORMSJSFill, 1);
    solver->AppendJunction(half);
  }
  QORBody* const joined = plate.Result(solver);
  EXPECT_EQ(solver->GetStatus(), QORMSJSOK);
  EXPECT_EQ(joined->GetNbDomains(), 1);
  EXPECT_NEAR(Measures::Area(joined), 100 * 40 + 2 * 20 * 20, 1e-3);
  QORListPtrQOREdge edges;
  solver->GetJunctionEdges(edges);
  EXPECT_EQ(edges.Size(), 1);
}

// One junction fills the hole, another one bridges it from side to side: it is closed once.
TEST(JunctionSolver, AHoleThatIsFilledIsNotBridgedToo) {
  PlateWithHole plate;
  Input fill, bridge;
  fill.AddConnection(plate.border, 0, QORMSJSFill, 1);
  for (const double x : {48, 52}) bridge.AddConnection(plate.skins.EdgeAt({x, 20, 0}), 0, QORMSJSBlendG0, 1);
  auto* const solver = QORCreateMidSurfaceJunctionSolverOperator(&plate.factory, &plate.current, plate.skins.body);
  solver->AppendJunction(fill), solver->AppendJunction(bridge);
  EXPECT_NEAR(Measures::Area(plate.Result(solver)), 100 * 40 + 2 * 20 * 19, 1e-3);
  EXPECT_EQ(solver->GetStatus(), QORMSJSOK);
}

// The lower border asks for G1 and the upper one for G0. The two free sides of the surface show
// which it got, since they leave a smooth border level and the other one at a slope.
TEST(JunctionSolver, EachSideOfABlendIsAsSmoothAsAsked) {
  OneRun run;
  const MidSurface skins(&run.factory, kStep);
  Input input;
  input.AddConnection(skins.EdgeAt({40, 15, 0}), 0, QORMSJSBlendG1, 1);
  input.AddConnection(skins.EdgeAt({60, 15, 15}), 0, QORMSJSBlendG0, 1);
  auto* const solver = QORCreateMidSurfaceJunctionSolverOperator(&run.factory, &run.data, skins.body);
  solver->AppendJunction(input);
  run.Result(solver);
  QORListPtrQOREdge sides;
  solver->GetLateralJunctionEdges(sides);
  ASSERT_EQ(sides.Size(), 2);
  for (QOREdge* side : sides)
    for (QORVertex* end : {side->GetStartVertex(), side->GetEndVertex()}) {
      QORMathVector tangent;
      QORMathPoint place;
      end->GetMathPoint(place);
      EXPECT_EQ(side->EvalTangentAtVertex(end, tangent), S_OK);
      // Compares two answers: at the lower end, z = 0, the tangent has to be level, and at the
      // upper end, z = 15, it must not be. So it also fails if both ends turn out smooth.
      EXPECT_EQ(std::abs(tangent.GetZ()) < 1e-3, place.GetZ() < 1);  // along the lower plate only
    }
}

// An interrupted run must end in an error and leave a status of its own, not the one of a failure.
TEST(JunctionSolver, TellsThatItWasInterrupted) {
  // Static because the callback captures nothing and so could not reach a local variable. It is
  // set to 0 apart from its definition, so that the test also counts right when it is repeated in
  // one process.
  static int asked;
  asked = 0;
  OneRun run;
  const MidSurface skins(&run.factory, kCorner);
  Input input;
  Corner(skins, input);
  auto* const solver = QORCreateMidSurfaceJunctionSolverOperator(&run.factory, &run.data, skins.body);
  // The run takes over the solver by hand here, since this test calls Run itself rather than
  // Result.
  run.operation.reset(solver);
  solver->AppendJunction(input);
  solver->EnableInterrupt([](int, int) -> unsigned char { return ++asked > 40; });  // while the skins are joined
  // Run ends by an error that is caught and handed back; the test owns it from there.
  const std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] { solver->Run(); }));
  EXPECT_TRUE(error);
  EXPECT_EQ(solver->GetStatus(), QORMSJSInterrupted);
  EXPECT_EQ(solver->GetSuccessRate(), -1);
}

// Two inputs that a caller may give by mistake: a length that is not a number, and the same border
// on both sides.
TEST(JunctionSolver, TakesInputsThatMakeNoSense) {
  for (const bool isLength : {true, false}) {
    OneRun run;
    const MidSurface skins(&run.factory, kCorner);
    const QORListPtrQOREdge border = skins.EdgeAt({2, 20, 1});
    const QORListPtrQOREdge edges[] = {border, isLength ? skins.EdgeAt({1, 20, 2}) : border};
    const double lengths[] = {isLength ? std::nan("") : 3, 3};
    auto* const solver = QORCreateMidSurfaceJunctionSolverOperator(&run.factory, &run.data, skins.body);
    solver->AppendJunction(Input(edges, lengths));
    // With one length not a number the corner is still joined in full; with one border named twice
    // the skins keep 48 and 28.
    EXPECT_NEAR(Measures::Area(run.Result(solver)), isLength ? 49 * 40 + 29 * 40 : 48 * 40 + 28 * 40, 1e-6);
    EXPECT_EQ(solver->GetStatus(), isLength ? QORMSJSOK : QORMSJSFailed);  // a border does not meet itself
  }
}

// Running with nothing to do gives back the skins, and the status stays that of a solver that has
// not run.
TEST(JunctionSolver, WithoutJunctionsTheSkinsStay) {
  OneRun run;
  const MidSurface skins(&run.factory, kCorner);
  auto* const solver = QORCreateMidSurfaceJunctionSolverOperator(&run.factory, &run.data, skins.body);
  EXPECT_EQ(run.Result(solver)->GetNbDomains(), 2);
  EXPECT_EQ(solver->GetStatus(), QORMSJSNotRun);
}

// The wall stands on the plate at z = 0 already. Nothing has to grow, so the input names faces
// alone, and the request for contact is what makes one domain of the two.
TEST(JunctionSolver, SkinsThatTouchHangTogether) {
  OneRun run;
  const MidSurface skins(&run.factory,
                         {{{{0, 0, 0}, {100, 0, 0}, {0, 40, 0}}}, {{{50, 0, 0}, {0, 40, 0}, {0, 0, 20}}}});
  Input input;
  for (const Point& place : {Point(20, 20, 0), Point(50, 20, 10)}) input.AddConnection(skins.FaceAt(place));
  input.SetJunctionWithContact(1);
  auto* const solver = QORCreateMidSurfaceJunctionSolverOperator(&run.factory, &run.data, skins.body);
  solver->AppendJunction(input);
  QORBody* const joined = run.Result(solver);
  EXPECT_EQ(joined->GetNbDomains(), 1);
  EXPECT_NEAR(Measures::Area(joined), 100 * 40 + 20 * 40, 1e-6);
}

// Without a factory, data or body there is no solver: each is left out in turn, and null is
// expected.
TEST(JunctionSolver, NeedsData) {
  QORGeoFactory factory;
  const MidSurface skins(&factory, kCorner);
  QORTopData data;
  EXPECT_FALSE(QORCreateMidSurfaceJunctionSolverOperator(&factory, nullptr, skins.body));
  EXPECT_FALSE(QORCreateMidSurfaceJunctionSolverOperator(nullptr, &data, skins.body));
  EXPECT_FALSE(QORCreateMidSurfaceJunctionSolverOperator(&factory, &data, nullptr));
}

// The dump of the input and that of the output go into the same text, so one search covers both.
TEST(JunctionSolver, DumpsWhatMeetsWhat) {
  OneRun run;
  const MidSurface skins(&run.factory, kCorner);
  Input input;
  Corner(skins, input);
  // So many digits show whether the dump writes a length in full rather than rounded.
  input.SetExtrapolationLength(1, 3.12345678901);
  auto* const solver = QORCreateMidSurfaceJunctionSolverOperator(&run.factory, &run.data, skins.body);
  solver->AppendJunction(input);
  run.Result(solver);
  QORVUXOutput text("", 3);
  solver->Dump(text);
  solver->DumpOutput(text);
  const std::string dump = text.Get();
  for (const char* line :
       {"  SET EXTRAPOLATION_LENGTH  3.12345678901\n", "QORkyvMSJSConnection_1\n  Status : OK\n  Linear Weight : 40\n",
        "  Associated Skin : QORkyvMSJSConnectedMinimalSkin_2 QORkyvMSJSConnection_2\n", "  Type : L\n",
        "  Main Connections : QORkyvMSJSConnection_1 QORkyvMSJSConnection_2\n", "  SET STATUS  1 # OK\n"})
    EXPECT_NE(dump.find(line), std::string::npos) << line << "\nis not in\n" << dump;
}

// Looks for lines that appear only for certain kinds of junction, so each case is chosen to bring
// out its own.
TEST(JunctionSolver, DumpsTellOfEachElementWhatItHolds) {
  const struct {
    const Plates& plates;
    std::function<void(const MidSurface&, Input&)> describe;
    std::vector<std::string> lines;
  } cases[] = {
      {kCorner,
       Corner,
       {"  Junction Wire : ", "  Wire : ",
        "  Intersection between : QORkyvMSJSConnectedMinimalSkin_1 QORkyvMSJSConnectedMinimalSkin_2\n"}},
      {kStepBack, StepBack, {"  Blend Connections : QORkyvMSJSConnection_1 (G1) QORkyvMSJSConnection_2 (G1)\n"}},
      {kBeforeWall, BeforeWall, {"  Connection Faces : ", "QORkyvMSJSConnection_2 (Target)"}},
      {kCorner,
       [](const MidSurface& skins, Input& input) {
         Corner(skins, input);
         // Takes connection 2 out of the main ones and leaves its type open, so that the dump has
         // to list it among the others.
         input.SetConnectionType(2, QORMSJSUndefined), input.SetMainConnection(2, 0);
       },
       {"  Other Connections : QORkyvMSJSConnection_"}},
  };
  // Prints the whole dump when a line is not found, as the line alone would not tell what was
  // written in its place.
  const auto check = [](const std::string& dump, const std::vector<std::string>& lines) {
    for (const std::string& line : lines)
      EXPECT_NE(dump.find(line), std::string::npos) << line << "\nis not in\n" << dump;
  };
  for (const auto& [plates, describe, lines] : cases) {
    OneRun run;
    const MidSurface skins(&run.factory, plates);
    Input input;
    describe(skins, input);
    auto* const solver = QORCreateMidSurfaceJunctionSolverOperator(&run.factory, &run.data, skins.body);
    solver->AppendJunction(input);
    check(DumpOf(run, solver), lines);
  }
  // The keys have to match names in kPlaces to the letter. The loop below passes over places that
  // are not in this map, so a place that is renamed there has to be renamed here too.
  const std::map<std::string, std::vector<std::string>> places = {
      {"three heights at a corner", {"  Edges to Subdivide : ", "  Subdivided Connection Edges : "}},
      {"a step with a slot in one border", {"  Disconnected : 2 connected components\n"}},
      {"a floor with a chamfered corner under two walls",
       {"  Junctions Extremities : QORkyvMSJSJunctionExtremity_", "  Connection Nodes : QORkyvMSJSConnectionNode_",
        "  Multi junction : QORkyvMSJSMultiJunction_"}},
  };
  for (const Place& place : kPlaces)
    if (const auto known = places.find(place.name); known != places.end()) {
      OneRun run;
      const MidSurface skins(&run.factory, place.create(&run.factory));
      check(DumpOf(run, SolverOf(run, skins, place)), known->second);
    }
}

// The solver is recorded and run again by the helper, not by Result, so the test holds it in a
// pointer of its own.
TEST(JunctionSolver, ReplaysAlike) {
  OneRun run;
  const MidSurface skins(&run.factory, kRibOverGap);
  Input input;
  RibOverGap(QORMSJSBlendG0, skins, input);
  const std::unique_ptr<QORMidSurfaceJunctionSolverOpe> solver(
      QORCreateMidSurfaceJunctionSolverOperator(&run.factory, &run.data, skins.body));
  solver->AppendJunction(input);
  EXPECT_TRUE(ReplaysAlike(*solver));
}

// Once connections at the ends were the main ones, and whether faces are simplified was not told. At first one method
// stood for all connections.
TEST(JunctionSolver, OlderRecordsAreRead) {
  // Version 5 writes a type for each connection, then contact and true junction; version 0 has
  // neither and ends with one method for all.
  for (const short version : {5, 0}) {
    OneRun run;
    const MidSurface skins(&run.factory, kCorner);
    const std::unique_ptr<QORMidSurfaceJunctionSolverOpe> solver(
        QORCreateMidSurfaceJunctionSolverOperator(&run.factory, &run.data, skins.body));
    // Gives the text of an older record in place of what the solver would write today. The order
    // of the writes is the format: a field moved or left out would shift all that follow.
    const OlderRecord again(*solver, "", 2, [&](QORVUXStream& ioStream) {
      // The data of the base operator comes first, ahead of the version.
      QORDRepExtTopOperator(&run.factory, run.data).WriteDRepInputData(ioStream);
      ioStream.WriteShort(version, "Version"), ioStream.WriteLong(1, "NbJunctions"),
          ioStream.WriteLong(2, "NbConnections");
      for (const Point& foot : {Point(2, 20, 1), Point(1, 20, 2)}) {
        ioStream.WriteLong(1, "NbCells"), ioStream.WriteDouble(3, "ExtrapolationLength");
        if (version) ioStream.WriteShort(-1, "ConnectionType");
        ioStream.WriteObject(Shapes::EdgeAt(skins.body, foot), "CellTag");
      }
      if (version) ioStream.WriteShort(0, "SkinContact"), ioStream.WriteShort(1, "TrueJunction");
      if (!version) ioStream.WriteShort(QORMSJSAllExtrapol, "ResolutionMethod");
    });
    QORBody* const joined = again.Run();
    EXPECT_EQ(joined->GetNbDomains(), 1);
    EXPECT_NEAR(Measures::Area(joined), 40 * (49 + 29), 1e-3);  // up to the common edge at x = 1, z = 1
  }
}

// ------------------------------------------------------------------ inputs

struct ThreeBorders {
  QORGeoFactory factory;
  MidSurface skins{&factory, kRibOverGap};
  QORListPtrQOREdge a = skins.EdgeAt({49, 20, 0}), b = skins.EdgeAt({50, 20, 1}), c = skins.EdgeAt({51, 20, 0});
};

// Inserts connections out of order and reads them back by number. Numbers start at 1, and the one
// after the last leads round to the first.
TEST(JunctionInput, CountsRoundTheJunction) {
  const ThreeBorders borders;
  Input input;
  input.AddConnection(borders.b, 2, QORMSJSFill, 0);
  input.AddConnection(borders.c, 3, QORMSJSBlendG1, 0, 2);
  // Rank 1 pushes the others back, so the order is now a, b, c although b was added first.
  input.AddConnection(borders.a, 1, QORMSJSExtrapol, 1, 1);  // before the others
  EXPECT_EQ(input.GetConnectionType(1), QORMSJSExtrapol);
  EXPECT_EQ(input.GetConnectionType(3), QORMSJSBlendG1);
  EXPECT_EQ(input.GetConnectionType(4), QORMSJSExtrapol);  // the first again
  EXPECT_EQ(input.GetConnectionType(5), QORMSJSUndefined);
  // Number 4 of three is the first again, so a is removed and b, with its length of 2, moves to
  // number 1.
  input.RemoveConnection(4);
  EXPECT_EQ(input.GetNbConnections(), 2);
  EXPECT_EQ(input.GetExtrapolationLength(1), 2);
  // Without appending, the faces given replace the old ones, so the count goes 1, 2 and back to 1.
  for (const bool isAppended : {false, true, false}) {
    QORFaceHashTable faces;
    faces.Insert(borders.skins.body->GetFaces()[isAppended ? 1 : 2]);
    input.SetConnectionFaces(1, faces, isAppended);
    EXPECT_EQ(input.GetConnectionFaces(1).Size(), isAppended ? 2 : 1);
  }
}

// Two inputs on the same borders are equal even if they name them in another order and differ in
// types and lengths.
TEST(JunctionInput, EqualOnesBecomeOne) {
  const ThreeBorders borders;
  Input one, turned, other;
  one.AddConnection(borders.a, 1, QORMSJSBlendG0, 0);
  one.AddConnection(borders.b, 5, QORMSJSBlendG0, 1);
  turned.AddConnection(borders.b, 4, QORMSJSFill, 0);
  turned.AddConnection(borders.a, 2, QORMSJSExtrapol, 0);
  turned.SetCyclic(1);
  other.AddConnection(borders.a, 1, QORMSJSBlendG0, 0);
  other.AddConnection(borders.c, 5, QORMSJSBlendG0, 1);
  // The merged input is new and belongs to the caller; null means that the inputs differ. It keeps
  // the order of the first, takes the types of the second and the larger length of each border: 2
  // of 1 and 2, and 5 of 5 and 4. Main and cyclic hold if one of the two inputs had them.
  const std::unique_ptr<Input> merged(one.IsEquivalentTo(turned));
  ASSERT_TRUE(merged);
  EXPECT_EQ(merged->GetConnectionType(1), QORMSJSExtrapol);
  EXPECT_EQ(merged->GetConnectionType(2), QORMSJSFill);
  EXPECT_EQ(merged->GetExtrapolationLength(1), 2);
  EXPECT_EQ(merged->GetExtrapolationLength(2), 5);
  EXPECT_TRUE(merged->IsMainConnection(2) && merged->IsCyclic());
  // One border in common is not enough.
  EXPECT_FALSE(one.IsEquivalentTo(other));

  // The older method answers with a flag and hands out a merged input only if there was something
  // to merge; compared with itself, the input leaves the pointer null.
  Input* older = nullptr;
  EXPECT_TRUE(one.IsEquivalentTo_DEPRECATED(one, &older));
  EXPECT_FALSE(older);
  EXPECT_FALSE(one.IsEquivalentTo_DEPRECATED(turned, &older));
  // The same two inputs that differ by default count as equal when the last argument is 2. The
  // types of the first are kept then, and the larger length is still taken.
  EXPECT_TRUE(one.IsEquivalentTo_DEPRECATED(turned, &older, 2));
  const std::unique_ptr<Input> owner(older);
  EXPECT_EQ(older->GetConnectionType(1), QORMSJSBlendG0);
  EXPECT_EQ(older->GetExtrapolationLength(1), 2);
  turned.SetJunctionWithContact(1);
  // Contact in one of them alone keeps them apart even so. The place for the merged input may be
  // null.
  EXPECT_FALSE(one.IsEquivalentTo_DEPRECATED(turned, nullptr, 2));
}

// Until version 16028 an input with contact and one without are two, which each hold their skins together.
TEST(JunctionInput, OfOlderVersionsDifferByContact) {
  // The last level with the old behaviour and the first with the new one.
  for (const short level : {short(16028), short(16029)}) {
    OneRun run;
    // The level has to reach the solver through data of its own, since the data of the run has
    // another configuration.
    QORSoftwareConfiguration configuration(level);
    const QORTopData data(&configuration, &run.journal);
    const MidSurface skins(&run.factory, kCorner);
    auto* const solver = QORCreateMidSurfaceJunctionSolverOperator(&run.factory, &data, skins.body);
    for (const bool hasContact : {false, true}) {
      Input input;
      Corner(skins, input);
      input.SetJunctionWithContact(hasContact);
      solver->AppendJunction(input);
    }
    const std::string dump = DumpOf(run, solver);
    // A second junction in the list of filtered ones means that the two inputs were not merged,
    // which is expected below 16029 and not from there on.
    EXPECT_EQ(dump.find("FILTERED JUNCTION 2 ") != std::string::npos, level < 16029);
  }
}

}  // namespace
