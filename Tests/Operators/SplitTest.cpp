// Parts of bodies on one side of a cutter, and shells that trim each other.
#include "Operators/SkinExtrapolation.h"
#include "Operators/Split.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>

#include "Maths/Boxes.h"
#include "Maths/Tolerance.h"
#include "Operators/Assemble.h"
#include "Operators/Domains.h"
#include "Operators/GeneralFuse.h"
#include "Operators/Sweep.h"
#include "Operators/Trim.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/NetFace.h"
#include "Support/OneRun.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"

namespace {

/// A rectangle standing upright over a line, from z = low to z = high; its normal is z x the line's direction.
QORBody* Wall(QORGeoFactory* iFactory, const QORMathPoint& iFrom, const QORMathPoint& iTo, double iLow, double iHigh) {
  QORBody* line = Shapes::Polyline(iFactory, {iFrom, iTo});
  std::unique_ptr<QORTopOperator> prism(
      QORCreateTopPrism(iFactory, QORTopData(), line, QORMathDirection(0, 0, 1), iLow, iHigh));
  prism->Run();
  return prism->GetResult();
}

/// Side of a shell to which its normals point, at its middle: +1 when that is towards the point.
int SideOf(QORBody* iShell, const QORMathPoint& iPoint) {
  QORListPtrQORDomain shells;
  iShell->GetDomains(shells, 2);
  short orientation = 1;
  QORFace* face = shells[1]->GetCell(1, &orientation)->CastToFace();
  QORSurParam place;
  QORMathVector normal;
  QORMathPoint middle;
  face->GetInnerParam(place);
  face->EvalNormal(place, normal);
  face->GetReferencePoint(middle);
  return (iPoint - middle) * normal * orientation > 0 ? 1 : -1;
}

int CountDomains(QORBody* iBody) { return iBody ? iBody->GetNbDomains() : 0; }

/// The first diagnosis of a run that fails: its number and the length of the edges that it shows.
struct Fault {
  int number = 0;
  double length = 0;
};
Fault FaultOf(QORTopOperator& iOperator) {
  QORError* error = VUXTkCompatCtx::Run([&] { iOperator.Run(); });
  auto* located = dynamic_cast<QORTopOpInError*>(error);
  if (!located) return {};
  QORListPtrQORVUXDiagnosis diagnoses;
  located->GetDiagnosisList(diagnoses);
  QORListPtrQORBody places, context;
  diagnoses[1]->GetLocation(places, context);
  Fault fault{diagnoses[1]->GetId(), places.Size() ? Measures::Length(places[1]) : 0};
  for (QORVUXDiagnosis* diagnosis : diagnoses) diagnosis->Release();
  error->Flush();
  return fault;
}

}  // namespace

TEST(Split, TheSidesOfAShellAddUp) {
  // A plate 10 x 10 cut at x = 3: 30 and 70.
  for (int mode : {QORHybKeepPlusPlus, QORHybKeepMinusPlus, QORHybKeepMinusMinus}) {
    OneRun run;
    QORBody* plate = Shapes::Rectangle(&run.factory, 10, 10);
    QORBody* wall = Wall(&run.factory, {3, -1, 0}, {3, 11, 0}, -5, 5);
    QORBody* part = run.Result(QORCreateTopSplitShell(&run.factory, run.data, plate, wall, mode));
    ASSERT_TRUE(part);
    bool left = (SideOf(wall, {0, 5, 0}) > 0) == (mode == QORHybKeepPlusPlus);
    EXPECT_NEAR(Measures::Area(part), left ? 30 : 70, 1e-9);
    EXPECT_NEAR(Measures::Distance(part, {left ? 0. : 10., 5, 0}), 0, 1e-9);
    EXPECT_TRUE(JournalIsComplete({plate}, part, &run.journal, {wall}));
  }
}

TEST(Split, FacesInTheCutterGoWithTheirMatter) {
  // A step 20 wide and 20 high whose lower half is 10 high, cut level with the step, which has matter below it.
  OneRun run;
  QORBody* solid =
      Shapes::Bar(&run.factory, {{0, 0, 0}, {20, 0, 0}, {20, 0, 10}, {10, 0, 10}, {10, 0, 20}, {0, 0, 20}}, {0, 10, 0});
  QORListPtrQORCell faces;
  solid->GetCells(2, faces);
  QORBody* skin = run.Result(QORCreateExtractCellsOpe(&run.factory, run.data, solid, faces));
  QORBody* level = Shapes::Plate(&run.factory, {-1, -1, 10}, {22, 0, 0}, {0, 12, 0});
  for (QORBody* body : {skin, solid}) {
    auto area = [&](int mode) {
      return Measures::Area(run.Result(QORCreateTopSplitShell(&run.factory, run.data, body, level, mode)));
    };
    EXPECT_NEAR(area(QORHybKeepPlusPlus), 100 + 2 * 100 + 2 * 100, 1e-9);         // top, two walls, two ends
    EXPECT_NEAR(area(QORHybKeepMinusPlus), 200 + 2 * 100 + 2 * 200 + 100, 1e-9);  // the same below, and the step
  }
}

TEST(Split, ASheetInThePlaneOfAnotherTakesItsPartOut) {
  // The cutter covers x > 6 of a plate 10 x 10 and lies in its plane.
  OneRun run;
  QORBody* plate = Shapes::Rectangle(&run.factory, 10, 10);
  for (bool alike : {true, false}) {
    QORBody* patch = alike ? Shapes::Plate(&run.factory, {6, -1, 0}, {9, 0, 0}, {0, 12, 0})
                           : Shapes::Plate(&run.factory, {6, -1, 0}, {0, 12, 0}, {9, 0, 0});
    auto area = [&](int mode) {
      QORBody* part = run.Result(QORCreateTopSplitShell(&run.factory, run.data, plate, patch, mode));
      return part ? Measures::Area(part) : 0;
    };
    EXPECT_NEAR(area(QORHybKeepPlusPlus), alike ? 40 : 60, 1e-9);
    EXPECT_NEAR(area(QORHybKeepMinusPlus), alike ? 60 : 40, 1e-9);
  }
}

TEST(Split, ANewEdgeComesFromTheTwoFacesThatCarryIt) {
  OneRun run;
  QORBody* plate = Shapes::Rectangle(&run.factory, 10, 10);
  QORBody* wall = Wall(&run.factory, {3, -1, 0}, {3, 11, 0}, -5, 5);
  QORBody* part = run.Result(QORCreateTopSplitShell(&run.factory, run.data, plate, wall, QORHybKeepPlusPlus));
  QOREdge* cut = Shapes::EdgeAt(part, {3, 5, 0});
  QORListPtrQORGeometry origins;
  run.journal.FindFirsts(cut, origins, QORVUXJournalEnds | QORVUXJournalCellsOnly);
  ASSERT_EQ(origins.Size(), 2);
  EXPECT_TRUE(origins.Locate(Shapes::FaceAt(plate, {5, 5, 0})));
  EXPECT_TRUE(origins.Locate(Shapes::FaceAt(wall, {3, 5, 1})));
  QORVertex* corner = Shapes::VertexAt(part, {3, 0, 0});
  origins.RemoveAll();
  run.journal.FindFirsts(corner, origins, QORVUXJournalEnds | QORVUXJournalCellsOnly);
  EXPECT_TRUE(origins.Locate(Shapes::EdgeAt(plate, {5, 0, 0})));
}

TEST(Split, AWireCutsTheShellOnWhichItLies) {
  // Up along x = 3 the left side is x < 3.
  OneRun run;
  QORBody* plate = Shapes::Rectangle(&run.factory, 10, 10);
  QORBody* wire = Shapes::Polyline(&run.factory, {{3, 0, 0}, {3, 10, 0}});
  EXPECT_NEAR(Measures::Area(run.Result(QORCreateTopSplit(&run.factory, run.data, plate, 1, wire))), 30, 1e-9);
  EXPECT_NEAR(Measures::Area(run.Result(QORCreateTopSplit(&run.factory, run.data, plate, -1, wire))), 70, 1e-9);
}

TEST(Split, WiresMayMeetAndCrossInsideAFace) {
  using Lines = std::vector<std::vector<QORMathPoint>>;
  const QORMathPoint middle(50, 30, 0), left(0, 30, 0), right(100, 30, 0), low(50, 0, 0), high(50, 60, 0);
  const std::pair<Lines, int> cases[] = {{{{low, high}, {left, right}}, 4},  // cross without a vertex
                                         {{{low, middle}, {middle, high}, {left, middle}, {middle, right}}, 4},
                                         {{{low, middle}, {left, right}}, 3},
                                         {{{low, high, {20, 60, 0}, {20, 0, 0}}, {left, right}}, 6}};
  for (auto& [lines, count] : cases) {
    OneRun run;
    QORBody* const wires = run.factory.CreateBody();
    for (auto& line : lines) wires->AddDomain(Shapes::Polyline(&run.factory, line)->GetDomain(1), 3);
    QORListPtrQORBody plate, pieces;
    plate.Append(Shapes::Rectangle(&run.factory, 100, 60));
    QORSplitShellByWires* const split = QORCreateSplitShellByWires(&run.factory, run.data, plate, wires);
    run.Result(split);
    split->GetPieces(pieces);
    EXPECT_EQ(pieces.Size(), count);
    double area = 0;
    for (QORBody* piece : pieces) area += Measures::Area(piece);
    EXPECT_NEAR(area, 100 * 60, 1e-6);
  }
}

// A plane through the tip of a cone, radius 10 and height 100, cuts off a slice 0.1 thick. Its two faces without the
// bottom are a pocket, 0.001 wide at a distance of 1 from the tip: what is cut off there is one face, and counts once.
TEST(Split, TheTipOfAPocketIsOneFace) {
  OneRun run;
  QORBody* const cone = Shapes::Cone(&run.factory, 10, 0, 100);
  QORBody* const plane = Shapes::Plate(&run.factory, {-20, 11.88, -20}, {40, 0, 0}, {0, -13.86, 140});
  QORBody* const slice = run.Result(QORCreateSplitBySkin(&run.factory, run.data, cone, plane));
  QORListPtrQORCell bottom;
  bottom.Append(Shapes::FaceAt(slice, {0, 9.95, 0}));
  QORBody* const pocket = run.Result(QORCreateRemoveFacesInShell(&run.factory, run.data, slice, bottom));
  QORBody* const cutter = Shapes::Plate(&run.factory, {-1, -1, 99}, {2, 0, 0}, {0, 2, 0});
  QORBody* const tip = run.Result(QORCreateTopSplitShell(&run.factory, run.data, pocket, cutter, QORHybKeepPlusPlus));
  ASSERT_TRUE(tip);
  EXPECT_TRUE(Measures::IsValid(tip));
  EXPECT_NEAR(Measures::Area(tip), 0.1 * std::sqrt(1 - 0.99 * 0.99), 1e-4);
}

TEST(Split, SelectedCellsDecideByPiece) {
  // Cut at 3 and at 6: pieces of 30, 30 and 40. The edges at x = 0 and x = 10 mark the outer ones.
  OneRun run;
  QORBody* plate = Shapes::Rectangle(&run.factory, 10, 10);
  QORBody* walls =
      Shapes::Polyline(&run.factory, {{3, 0, 0}, {3, 10, 0}, {3, 12, 0}, {6, 12, 0}, {6, 10, 0}, {6, 0, 0}});
  QORListPtrQORCell none, low, high, both;
  low.Append(Shapes::EdgeAt(plate, {0, 5, 0}));
  high.Append(Shapes::EdgeAt(plate, {10, 5, 0}));
  both.Append(low);
  both.Append(high);
  auto area = [&](const QORListPtrQORCell& remove, const QORListPtrQORCell& keep) {
    auto* split = QORCreateTopSplitShellWithKeepRemove(&run.factory, run.data, plate, walls);
    split->SetSelectedCells(remove, keep);
    return Measures::Area(run.Result(split));
  };
  EXPECT_NEAR(area(low, none), 70, 1e-9);
  EXPECT_NEAR(area(both, none), 30, 1e-9);
  EXPECT_NEAR(area(none, low), 30, 1e-9);
  EXPECT_NEAR(area(low, both), 70, 1e-9);  // marked both ways: it stays
}

TEST(Split, ACutterThatStopsShort) {
  OneRun run;
  QORBody* plate = Shapes::Rectangle(&run.factory, 10, 10);
  QORBody* wall = Wall(&run.factory, {3, 4, 0}, {3, 6, 0}, -1, 1);
  std::unique_ptr<QORTopOperator> split(
      QORCreateTopSplitShell(&run.factory, run.data, plate, wall, QORHybKeepPlusPlus));
  Fault fault = FaultOf(*split);
  EXPECT_EQ(fault.number, 6605);
  EXPECT_NEAR(fault.length, 2, 1e-9);  // the section edge from y = 4 to y = 6
  QORBody* part = run.Result(
      QORCreateTopSplitShell(&run.factory, run.data, plate, wall, QORHybKeepPlusPlus, QORHybTangentExtrapolation));
  ASSERT_TRUE(part);
  EXPECT_NEAR(Measures::Area(part), SideOf(wall, {0, 5, 0}) > 0 ? 30 : 70, 1e-9);
  EXPECT_TRUE(JournalIsComplete({plate}, part, &run.journal, {wall}));
  QORBody* far = Wall(&run.factory, {20, 4, 0}, {20, 6, 0}, -1, 1);
  EXPECT_FALSE(run.Result(QORCreateTopSplitShell(&run.factory, run.data, plate, far, QORHybKeepPlusPlus)));
}

// A line leaves a half circle at its end and crosses it after 2. A vertex as wide as that hid the crossing, and the
// plate came out in two faces with borders that cross themselves.
TEST(Split, ACutterThatCrossesItselfIsLocated) {
  OneRun run;
  QORBody* const plate = Shapes::Plate(&run.factory, {0, -5, 0}, {20, 0, 0}, {0, 12, 0});
  QORListPtrQORBody wires;
  wires.Append(Shapes::HalfCircle(&run.factory, 10));
  wires.Append(Shapes::Polyline(&run.factory, {{10, 0, 0}, {8, 20 * std::sqrt(0.99), 0}}));
  QORBody* const cutter = run.Result(QORCreateTopAssemble(&run.factory, QORTopData(), wires));
  std::unique_ptr<QORTopOperator> imprint(QORCreateTopDisconnect(&run.factory, run.data, plate, cutter));
  // Both leave the plate at y = 7: the arc after 10 asin 0.7, the line after 7 / √0.99.
  EXPECT_NEAR(FaultOf(*imprint).length, 10 * std::asin(0.7) + 7 / std::sqrt(0.99), 1e-3);
}

// A wall along an edge of the plate leaves it whole on one side, as one beside it does. One that ends at that edge can
// go on through the plate.
TEST(Split, ACutterThatOnlyTouchesTheBorderCutsNothing) {
  OneRun run;
  QORBody* const plate = Shapes::Rectangle(&run.factory, 10, 10);
  QORBody* const along = Wall(&run.factory, {-5, 0, 0}, {15, 0, 0}, -1, 1);
  QORBody* const towards = Wall(&run.factory, {3, -5, 0}, {3, 0, 0}, -1, 1);
  auto split = [&](QORBody* wall, int extrapolation) {
    return run.Result(QORCreateTopSplitShell(&run.factory, run.data, plate, wall, QORHybKeepPlusPlus, extrapolation));
  };
  EXPECT_FALSE(split(along, 0));
  EXPECT_FALSE(split(along, QORHybTangentExtrapolation));
  EXPECT_FALSE(split(towards, 0));
  QORBody* const part = split(towards, QORHybTangentExtrapolation);
  ASSERT_TRUE(part);
  EXPECT_NEAR(Measures::Area(part), SideOf(towards, {0, 5, 0}) > 0 ? 30 : 70, 1e-9);
}

TEST(Split, AWireIsCutAtPoints) {
  struct Case {
    std::vector<double> points;
    int mode;
    double length;
    int domains;
  };
  for (const Case& expected : std::vector<Case>{{{4}, QORHybKeepMinusMinus, 4, 1},
                                                {{4}, QORHybKeepPlusPlus, 6, 1},
                                                {{4, 6}, QORHybKeepPlusPlus, 2, 1},
                                                {{4, 6}, QORHybKeepMinusMinus, 8, 2},
                                                {{0, 4}, QORHybKeepPlusPlus, 4, 1}}) {
    SCOPED_TRACE(expected.length);
    OneRun run;
    QORBody* line = Shapes::Polyline(&run.factory, {{0, 0, 0}, {10, 0, 0}});
    QORBody* points = run.factory.CreateBody();
    for (double x : expected.points) {
      QORDomain* point = points->CreateDomain(0);
      point->AddCell(points->CreateVertex(run.factory.CreatePoint(x, 0, 0)));
      points->AddDomain(point);
    }
    points->Complete();
    QORBody* part = run.Result(QORCreateTopSplitWire(&run.factory, run.data, line, points, expected.mode));
    ASSERT_TRUE(part);
    EXPECT_NEAR(Measures::Length(part), expected.length, 1e-9);
    EXPECT_EQ(CountDomains(part), expected.domains);
    EXPECT_TRUE(JournalIsComplete({line}, part, &run.journal, {points}));
  }
}

TEST(Split, APlateInsideABox) {
  // The box is 4 wide: 40 of the plate inside, 60 outside in two parts.
  OneRun run;
  QORBody* plate = Shapes::Rectangle(&run.factory, 10, 10);
  QORBody* box = Shapes::Box(&run.factory, 4, 40, 2, {3, -20, -1});
  auto* relimit = QORCreateRelimitByVolume(&run.factory, run.data, plate, box);
  QORBody* inside = run.Result(relimit);
  ASSERT_TRUE(inside);
  EXPECT_NEAR(Measures::Area(inside), 40, 1e-9);
  EXPECT_TRUE(JournalIsComplete({plate}, inside, &run.journal, {box}));
  relimit->SetSideToKeep(6);
  relimit->Run();
  EXPECT_NEAR(Measures::Area(relimit->GetResult()), 60, 1e-9);
  EXPECT_EQ(CountDomains(relimit->GetResult()), 2);

  auto* const byNothing =
      QORCreateRelimitByVolume(&run.factory, run.data, plate, FreezeQORBody(run.factory.CreateBody()));
  EXPECT_FALSE(run.Result(byNothing));
  byNothing->SetSideToKeep(6);
  byNothing->Run();
  ASSERT_TRUE(byNothing->GetResult());
  EXPECT_NEAR(Measures::Area(byNothing->GetResult()), 100, 1e-9);
}

TEST(Split, SolidsThatShareAWallAreCutTogether) {
  OneRun run;
  QORBody* boxes = Shapes::TwinBoxes(&run.factory);  // 20 long, 10 wide and high
  QORBody* skin = Shapes::Plate(&run.factory, {-1, -1, 4}, {22, 0, 0}, {0, 12, 0});
  std::vector<double> volumes;
  for (const int behind : {1, 0}) {
    QORVUXJournalList journal;
    std::unique_ptr<QORSplitBySkin> split(
        QORCreateSplitBySkin(&run.factory, QORTopData(nullptr, &journal), boxes, skin));
    split->SetKeepBehind(behind);
    split->Run();
    QORBody* half = split->GetResult();
    ASSERT_TRUE(half);
    int vertices, edges, faces, solids;
    half->GetNbCells(vertices, edges, faces, solids);
    EXPECT_EQ(solids, 2);
    EXPECT_EQ(faces, 11);  // the wall is still one face
    EXPECT_TRUE(JournalIsComplete({boxes}, half, &journal, {skin}));
    volumes.push_back(Measures::Volume(half));
  }
  std::sort(volumes.begin(), volumes.end());
  EXPECT_NEAR(volumes[0], 800, 1e-6);
  EXPECT_NEAR(volumes[1], 1200, 1e-6);
}

// A box with a fin on one of its upper edges, and a wire on a corner. The cut leaves each half its part of them.
TEST(Split, SkinsAndWiresBesideASolidGoWithTheirHalf) {
  OneRun run;
  QORListPtrQORBody bodies;
  bodies.Append(Shapes::Box(&run.factory, 10, 10, 10));
  bodies.Append(Shapes::Plate(&run.factory, {0, 0, 10}, {10, 0, 0}, {0, 0, 5}));
  bodies.Append(Shapes::Polyline(&run.factory, {{10, 10, 10}, {10, 10, 17}}));
  QORBody* const merged = run.Result(QORCreateGMMultiBodyMergerOpe(&run.factory, run.data, bodies));
  QORBody* const skin = Shapes::Plate(&run.factory, {4, -10, -10}, {0, 30, 0}, {0, 0, 40});  // its normal along x
  for (const bool isBehind : {true, false}) {
    QORVUXJournalList journal;
    const std::unique_ptr<QORSplitBySkin> split(
        QORCreateSplitBySkin(&run.factory, QORTopData(nullptr, &journal), merged, skin));
    split->SetKeepBehind(isBehind);
    split->Run();
    QORBody* const half = split->GetResult();
    ASSERT_TRUE(half);
    const double width = isBehind ? 4 : 6;
    EXPECT_NEAR(Measures::Volume(half), width * 100, 1e-6);
    EXPECT_NEAR(Measures::Area(half), 2 * 100 + 4 * width * 10 + width * 5, 1e-6);
    EXPECT_EQ(CountDomains(half), isBehind ? 2 : 3);
    EXPECT_TRUE(JournalIsComplete({merged}, half, &journal, {skin}));
  }
}

// A wire that lies on the part that two boxes share cuts nothing there: it stays beside three solids.
TEST(Split, WhatTwoSolidsShareIsOneUnderAWire) {
  OneRun run;
  QORListPtrQORBody bodies;
  bodies.Append(Shapes::Box(&run.factory, 10, 10, 10));
  bodies.Append(Shapes::Box(&run.factory, 10, 10, 10, {5, 0, 0}));
  bodies.Append(Shapes::Polyline(&run.factory, {{6, 5, 10}, {9, 5, 10}}));
  QORBody* const merged = run.Result(QORCreateGMMultiBodyMergerOpe(&run.factory, run.data, bodies));
  QORListPtrQORCell solids;
  merged->GetCells(3, solids);
  EXPECT_EQ(solids.Size(), 3);
  EXPECT_NEAR(Measures::Volume(merged), 1500, 1e-6);
}

// Two boxes that run into each other become three solids. The middle one has no face of its own.
TEST(Split, ASolidBetweenSharedWallsIsCutWithTheOthers) {
  OneRun run;
  QORBody* const large = Shapes::Box(&run.factory, 10, 10, 10);
  QORBody* const small = Shapes::Box(&run.factory, 10, 6, 6, {5, 2, 2});
  for (const double at : {4, 5, 7, 10, 12}) {  // 5 and 10: in a wall
    QORListPtrQORBody boxes;
    boxes.Append(large);
    boxes.Append(small);
    QORBody* merged = run.Result(QORCreateGMMultiBodyMergerOpe(&run.factory, run.data, boxes));
    QORBody* skin = Shapes::Plate(&run.factory, {at, -1, -1}, {0, 12, 0}, {0, 0, 12});
    for (const int behind : {1, 0}) {
      auto* const split = QORCreateSplitBySkin(&run.factory, run.data, merged, skin);
      split->SetKeepBehind(behind);
      const double volume = Measures::Volume(run.Result(split));
      const double left = 100 * std::min(at, 10.) + 36 * std::max(at - 10, 0.);
      EXPECT_NEAR(volume, behind ? left : 1180 - left, 1e-6) << at;
    }
    QORBody* const marked = run.Result(QORCreateTopDisconnect(&run.factory, run.data, merged, skin));
    EXPECT_NEAR(Measures::Volume(marked), 1180, 1e-6) << at;
    QORBody* const inside = run.Result(QORCreateRelimitByVolume(&run.factory, run.data, skin, merged));
    EXPECT_NEAR(Measures::Area(inside), at > 10 ? 36 : 100, 1e-6) << at;
  }
}

// Where two blocks meet, one stands out by the resolution all round. Its narrow faces there are cut as all others.
TEST(Split, AcrossFacesAsNarrowAsTheResolution) {
  constexpr double kStep = QORResolution, kWide = 10 + 2 * kStep;
  OneRun run;
  QORBody* const block =
      run.Result(QORPGMCreateDynBoolean(&run.factory, run.data, 1, Shapes::Box(&run.factory, 10, 10, 10),
                                        Shapes::Box(&run.factory, 10, kWide, kWide, {10, -kStep, -kStep})));
  QORBody* const plate = Shapes::Plate(&run.factory, {-5, -5, 5}, {30, 0, 0}, {0, 30, 0});
  for (const bool behind : {true, false}) {
    auto* const split = QORCreateSplitBySkin(&run.factory, run.data, block, plate);
    split->SetKeepBehind(behind);
    EXPECT_NEAR(Measures::Volume(run.Result(split)), (1000 + 10 * kWide * kWide) / 2, 1e-6);
  }
}

// A saddle z = slope x (y - at), whose border x = 0 lies in the cutter, or trembles within its tolerance. The cut comes
// from the other side, ends at that border, where the faces touch, and goes on as it.
TEST(Split, ACutEndsWhereItReachesAnEdgeInTheCutter) {
  const struct {
    double at, slope, tremble, tolerance;
  } saddles[] = {{15, .01, 0, 1e-7}, {10, .01, 1e-6, 1e-4}, {17, .002, 1e-5, 1e-4}, {20, .01, 3e-5, 1e-4}};
  for (const auto& [at, slope, tremble, tolerance] : saddles) {
    OneRun run;
    std::array<double, 25> heights{0, tremble, -tremble, tremble, 0};
    for (size_t i = 5; i < 25; i++) heights[i] = slope * 10 * double(i / 5) * (10 * double(i % 5) - at);
    QORBody* const saddle = Shapes::NetFace(&run.factory, heights, tolerance);
    QORBody* const cutter = Shapes::Plate(&run.factory, {-20, -20, 0}, {80, 0, 0}, {0, 80, 0});
    QORBody* const cut = run.Result(QORCreateTopSplitShell(&run.factory, run.data, saddle, cutter, QORHybKeepAll));
    ASSERT_TRUE(cut) << at;
    int vertices, edges, faces, solids;
    cut->GetNbCells(vertices, edges, faces, solids);
    EXPECT_EQ(faces, 2) << at;
    EXPECT_EQ(edges, 7) << at;  // four borders, two of them in halves, and the cut
    EXPECT_NEAR(Measures::Area(cut), Measures::Area(saddle), 1e-4) << at;
    EXPECT_TRUE(JournalIsComplete({saddle}, cut, &run.journal, {cutter}));
  }
}

// The normals of the larger box point into its matter, so that what sticks out of it lies behind them.
TEST(Split, ASolidIsCutByTheSkinOfAnother) {
  OneRun run;
  QORBody* const other = Shapes::Box(&run.factory, 10, 20, 30);
  for (const bool behind : {true, false}) {
    auto* const split =
        QORCreateSplitBySkin(&run.factory, run.data, Shapes::Box(&run.factory, 10, 10, 10, {7, 5, 5}), other);
    split->SetKeepBehind(behind);
    QORBody* const part = run.Result(split);
    ASSERT_TRUE(part);
    EXPECT_NEAR(Measures::Volume(part), behind ? 700 : 300, 1e-6);
  }
}

TEST(Split, ASkinThatEndsInsideASolidIsLocated) {
  OneRun run;
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  QORBody* skin = Wall(&run.factory, {4, -1, 0}, {4, 6, 0}, -1, 11);
  std::unique_ptr<QORTopOperator> split(QORCreateSplitBySkin(&run.factory, run.data, box, skin));
  EXPECT_EQ(FaultOf(*split).number, 4503);
}

TEST(Split, AHoleInASkinThatLiesDeepInsideASolidIsLocated) {
  // The face round the hole touches the solid nowhere: 4 sides of 4 are open.
  OneRun run;
  QORBody* skin = Shapes::Plate(&run.factory, {-1, -1, 10}, {22, 0, 0}, {0, 22, 0});
  for (double from : {5, 8}) {
    const double to = 20 - from;
    QORBody* square = Shapes::Polyline(
        &run.factory, {{from, from, 10}, {to, from, 10}, {to, to, 10}, {from, to, 10}, {from, from, 10}});
    skin = run.Result(QORCreateTopDisconnect(&run.factory, run.data, skin, square));
  }
  QORListPtrQORCell middle;
  middle.Append(Shapes::FaceAt(skin, {10, 10, 10}));
  skin = run.Result(QORCreateRemoveFacesInShell(&run.factory, run.data, skin, middle));
  QORBody* box = Shapes::Box(&run.factory, 20, 20, 20);
  std::unique_ptr<QORTopOperator> split(QORCreateSplitBySkin(&run.factory, run.data, box, skin));
  const Fault fault = FaultOf(*split);
  EXPECT_EQ(fault.number, 4503);
  EXPECT_NEAR(fault.length, 16, 1e-6);
}

TEST(Split, HalvesOfRealPartsAddUp) {
  for (const std::string& part : Parts::List()) {
    SCOPED_TRACE(part);
    QORGeoFactory factory;
    QORBody* solid = Parts::Read(&factory, part);
    QORMathBox box;
    solid->GetBox(box);
    QORMathPoint low = box.GetLow(), high = box.GetHigh(), middle = box.GetBoxCenter();
    double x = (low.GetX() + high.GetX()) / 2;
    QORBody* skin = Wall(&factory, {x, low.GetY() - 1, 0}, {x, high.GetY() + 1, 0}, low.GetZ() - 1, high.GetZ() + 1);
    double sum = 0;
    for (bool behind : {false, true}) {
      QORVUXJournalList journal;
      std::unique_ptr<QORSplitBySkin> split(QORCreateSplitBySkin(&factory, QORTopData(nullptr, &journal), solid, skin));
      split->SetKeepBehind(behind);
      split->Run();
      QORBody* half = split->GetResult();
      ASSERT_TRUE(half);
      EXPECT_TRUE(Measures::IsValid(half));
      EXPECT_TRUE(JournalIsComplete({solid}, half, &journal, {skin}));
      sum += Measures::Volume(half, &middle);
    }
    EXPECT_NEAR(sum / Measures::Volume(solid, &middle), 1, 1e-6);
  }
  if (Parts::List().empty()) GTEST_SKIP() << "no parts here";
}

TEST(Trim, TwoPlatesBecomeACorner) {
  // Floor 10 x 10 and a wall over x = 5, both cut in the middle: half of each stays, 50 + 50.
  OneRun run;
  QORBody* floor = Shapes::Rectangle(&run.factory, 10, 10);
  QORBody* wall = Wall(&run.factory, {5, 0, 0}, {5, 10, 0}, -5, 5);
  for (int mode : {QORHybKeepPlusPlus, QORHybKeepMinusPlus, QORHybKeepPlusMinus, QORHybKeepMinusMinus}) {
    QORVUXJournalList journal;
    QORBody* corner = run.Result(QORCreateTopTrimShell(&run.factory, QORTopData(nullptr, &journal), floor, wall, mode));
    ASSERT_TRUE(corner);
    EXPECT_NEAR(Measures::Area(corner), 100, 1e-9);
    EXPECT_EQ(CountDomains(corner), 1);
    EXPECT_TRUE(JournalIsComplete({floor, wall}, corner, &journal));
    bool above = mode == QORHybKeepPlusPlus || mode == QORHybKeepMinusPlus;  // the normal of the floor points up
    EXPECT_NEAR(Measures::Distance(corner, {5, 5, above ? 5. : -5.}), 0, 1e-9);
  }
}

TEST(Trim, AShellThatStopsShortGrowsToTheOther) {
  // The floor ends 1 before the wall at x = 11. It grows to the wall and nowhere else: 11 x 10 + 10 x 5.
  OneRun run;
  QORBody* floor = Shapes::Rectangle(&run.factory, 10, 10);
  QORBody* wall = Wall(&run.factory, {11, 0, 0}, {11, 10, 0}, -5, 5);
  int side = SideOf(wall, {0, 5, 0}) > 0 ? QORHybKeepPlusPlus : QORHybKeepMinusPlus;
  QORBody* corner =
      run.Result(QORCreateTopTrimShell(&run.factory, run.data, floor, wall, side, QORHybTangentExtrapolation));
  ASSERT_TRUE(corner);
  EXPECT_NEAR(Measures::Area(corner), 160, 1e-6);
  EXPECT_TRUE(JournalIsComplete({floor, wall}, corner, &run.journal));
}

TEST(Trim, WhatAShellGrewBeyondTheCutGoesAgain) {
  // A wall at half the height of an open box covers half of it, and reaches 5 over its sides. It must grow to cut the
  // box, but its part outside stays 200 - 5 x 10.
  OneRun run;
  QORBody *box = Shapes::OpenBox(&run.factory),
          *wall = Shapes::Sheet(&run.factory, {-5, -5, 5}, {10, 0, 0}, {0, 20, 0});
  const double above = 200, below = 300, outside = 150, inside = 100;
  double areas[4];
  for (int mode : {1, 2, 3, 4}) {
    QORVUXJournalList journal;
    QORBody* trimmed = run.Result(QORCreateTopTrimShell(&run.factory, QORTopData(nullptr, &journal), box, wall, mode,
                                                        QORHybTangentExtrapolation));
    ASSERT_TRUE(trimmed);
    EXPECT_TRUE(JournalIsComplete({box, wall}, trimmed, &journal)) << mode;
    areas[mode - 1] = Measures::Area(trimmed);
    // Outside it ends where it did: its sides of 10 lie along the way in which it grew, and are the same edges still.
    if (!trimmed->Contains(Shapes::EdgeAt(wall, {-5, 5, 5}))) continue;
    for (const double y : {-5, 15}) EXPECT_TRUE(trimmed->Contains(Shapes::EdgeAt(wall, {0, y, 5}))) << mode;
  }
  std::sort(areas, areas + 4);
  const double expected[] = {above + inside, above + outside, below + inside, below + outside};
  for (int i : {0, 1, 2, 3}) EXPECT_NEAR(areas[i], expected[i], 1e-6);
}

TEST(Trim, ShellsThatLieOnEachOther) {
  // A sheet of 30 x 30 under the floor, or on the rim, of an open box of 10 x 10 x 10, whose normals point out.
  OneRun run;
  QORBody* const box = Shapes::OpenBox(&run.factory);
  const double floor = 100, outside = 800, walls = 400;
  struct Case {
    double height;
    int mode;
    double area;
  };
  for (const Case& one : {Case{0, 1, outside + walls},
                          {0, 2, outside + floor},
                          {0, 3, walls + floor},
                          {0, 4, 0},
                          {10, 1, outside},
                          {10, 2, outside + walls + floor},
                          {10, 3, floor},
                          {10, 4, floor + walls + floor}}) {
    for (const int prolonged : {0, 1}) {
      QORBody* const sheet = Shapes::Sheet(&run.factory, {-10, -10, one.height}, {30, 0, 0}, {0, 30, 0});
      QORVUXJournalList journal;
      const std::unique_ptr<QORTopOperator> trim(
          QORCreateTopTrimShell(&run.factory, QORTopData(nullptr, &journal), box, sheet, one.mode, prolonged));
      trim->Run();
      QORBody* const trimmed = trim->GetResult();
      EXPECT_NEAR(trimmed ? Measures::Area(trimmed) : 0, one.area, 1e-6) << one.height << ' ' << one.mode;
      EXPECT_TRUE(!trimmed || JournalIsComplete({box, sheet}, trimmed, &journal));
    }
  }
}

TEST(Trim, AWiderShellIsCutFromBorderToBorder) {
  // Walls across the middle of a floor of 10 x 10, 5 up and 5 down: none ends where the floor does. Half of each stays.
  struct Case {
    double from, to;  // the wall along y
  };
  for (const Case& one : {Case{-5, 15}, Case{2, 8}, Case{5, 15}}) {
    OneRun run;
    QORBody* floor = Shapes::Rectangle(&run.factory, 10, 10);
    QORBody* wall = Wall(&run.factory, {5, one.from, 0}, {5, one.to, 0}, -5, 5);
    for (int mode : {QORHybKeepPlusPlus, QORHybKeepMinusMinus}) {
      QORVUXJournalList journal;
      QORBody* corner = run.Result(QORCreateTopTrimShell(&run.factory, QORTopData(nullptr, &journal), floor, wall, mode,
                                                         QORHybTangentExtrapolation));
      ASSERT_TRUE(corner) << one.from;
      EXPECT_NEAR(Measures::Area(corner), 5 * 10 + 5 * (one.to - one.from), 1e-6);
      EXPECT_EQ(CountDomains(corner), 1);
      EXPECT_TRUE(JournalIsComplete({floor, wall}, corner, &journal));
    }
  }
}

TEST(Trim, AWallStandsInAHillyShell) {
  // It ends inside the shell on both sides, where its borders would meet the shell again, farther on.
  OneRun run;
  QORBody* const hills =
      Shapes::NetFace(&run.factory, {5, 9, 4, 8, 3, 3, 1, 1, 9, 2, 8, 9, 6, 3, 3, 0, 2, 1, 2, 6, 0, 3, 6, 4, 3});
  QORBody* const wall = Shapes::Plate(&run.factory, {21, 6, -30}, {0, 28, 0}, {0, 0, 60});
  for (const auto& [one, opposite] : {std::pair(1, 4), {2, 3}}) {
    double area = 0;
    for (const int mode : {one, opposite}) {
      QORBody* const part = run.Result(QORCreateTopTrimShell(&run.factory, run.data, hills, wall, mode, 1));
      ASSERT_TRUE(part);
      EXPECT_EQ(part->GetNbDomains(), 1);
      area += Measures::Area(part);
    }
    EXPECT_NEAR(area, Measures::Area(hills) + 28 * 60, 0.01);
  }
}

TEST(Trim, ManyBodiesByEachOther) {
  // Floor 10 x 10 and a wall over x = 8 that reaches 1 below it: overshoots of 2 x 10 and 1 x 10 go.
  OneRun run;
  QORBody* floor = Shapes::Rectangle(&run.factory, 10, 10);
  QORBody* wall = Wall(&run.factory, {8, 0, 0}, {8, 10, 0}, -1, 5);
  QORListPtrQORBody none, both;
  both.Append(floor);
  both.Append(wall);
  auto* trim = QORCreateTrimMultiShellByWires(&run.factory, run.data, none, both);
  trim->SetTrimMode(true);
  QORBody* corner = run.Result(trim);
  ASSERT_TRUE(corner);
  EXPECT_NEAR(Measures::Area(corner), 80 + 50, 1e-6);
  EXPECT_EQ(CountDomains(corner), 1);
  EXPECT_TRUE(JournalIsComplete({floor, wall}, corner, &run.journal));

  QORListPtrQORBody pieces;
  QORListPtrQORPieceToKeep marks, small;
  QORListPtrQORVUXJournal journals;
  trim->GetPieces(1, pieces, marks, journals);
  ASSERT_EQ(pieces.Size(), 2);
  for (int i : {1, 2}) {
    EXPECT_TRUE(JournalIsComplete({floor}, pieces[i], journals[i]->CastToReportList(), {wall}));
    if (Measures::Area(pieces[i]) < 50) small.Append(marks[i]);
    delete journals[i];
  }
  trim->SetPiecesToKeep(small);
  trim->Run();
  EXPECT_NEAR(Measures::Area(trim->GetResult()), 20, 1e-6);
}

TEST(Trim, ABodyThatIsGivenTwiceCountsOnce) {
  OneRun run;
  QORBody *const floor = Shapes::Rectangle(&run.factory, 10, 10), *const wall =
                                                                      Wall(&run.factory, {8, 0, 0}, {8, 10, 0}, -1, 5);
  QORListPtrQORBody cutters, trimmed;
  for (QORBody* body : {floor, wall, floor}) trimmed.Append(body);
  cutters.Append(wall);
  auto* const trim = QORCreateTrimMultiShellByWires(&run.factory, run.data, cutters, trimmed);
  trim->SetTrimMode(true);
  QORBody* const corner = run.Result(trim);
  ASSERT_TRUE(corner);
  EXPECT_NEAR(Measures::Area(corner), 80 + 50, 1e-6);
  EXPECT_TRUE(JournalIsComplete({floor, wall}, corner, &run.journal));
  for (const int rank : {1, 3}) {
    QORListPtrQORBody pieces;
    QORListPtrQORPieceToKeep marks;
    QORListPtrQORVUXJournal journals;
    trim->GetPieces(rank, pieces, marks, journals);
    ASSERT_EQ(pieces.Size(), 2);
    EXPECT_NEAR(Measures::Area(pieces[1]) + Measures::Area(pieces[2]), 100, 1e-6);
    for (QORVUXJournal* journal : journals) delete journal;
  }
}

TEST(Trim, AWallOnAFloorCutsItOnlyWhenAskedTo) {
  for (const bool full : {false, true}) {
    OneRun run;
    QORBody *const floor = Shapes::Rectangle(&run.factory, 10, 10), *const wall =
                                                                        Wall(&run.factory, {6, 0, 0}, {6, 10, 0}, 0, 5);
    QORListPtrQORBody none, both;
    both.Append(floor), both.Append(wall);
    auto* const trim = QORCreateTrimMultiShellByWires(&run.factory, run.data, none, both);
    full ? trim->SetFullTrimMode(1) : trim->SetTrimMode(true);
    QORBody* const trimmed = run.Result(trim);
    ASSERT_TRUE(trimmed);
    EXPECT_NEAR(Measures::Area(trimmed), (full ? 60 : 100) + 50, 1e-6);
    EXPECT_TRUE(JournalIsComplete({floor, wall}, trimmed, &run.journal));
  }
}

TEST(Split, SkinsThatTouchOrLieInFacesOfASolid) {
  OneRun run;
  auto boolean = [&](int type, QORBody* one, QORBody* other) {
    return run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(), type, one, other));
  };
  // A block 20 x 20 x 10 with a hole of radius 5 in its middle; the wall at x = 15 touches the hole along a line.
  QORBody* drilled =
      boolean(3, Shapes::Box(&run.factory, 20, 20, 10), Shapes::Cylinder(&run.factory, 5, 10, {10, 10, 0}));
  // A step, 4 and 10 high; the skin lies in the top of its lower part.
  QORBody* step = boolean(1, Shapes::Box(&run.factory, 10, 10, 4), Shapes::Box(&run.factory, 10, 10, 10, {10, 0, 0}));
  struct Case {
    const char* name;
    QORBody *solid, *skin;
    double volumes[2];
  };
  for (const Case& expected :
       {Case{"touching", drilled, Wall(&run.factory, {15, -1, 0}, {15, 21, 0}, -1, 11), {1000, 3000 - 250 * M_PI}},
        Case{"in a face", step, Shapes::Plate(&run.factory, {-1, -1, 4}, {30, 0, 0}, {0, 30, 0}), {600, 800}}}) {
    SCOPED_TRACE(expected.name);
    std::vector<double> volumes;
    for (bool behind : {false, true}) {
      QORVUXJournalList journal;
      auto* split = QORCreateSplitBySkin(&run.factory, QORTopData(nullptr, &journal), expected.solid, expected.skin);
      split->SetKeepBehind(behind);
      QORBody* part = run.Result(split);
      ASSERT_TRUE(part);
      EXPECT_TRUE(Measures::IsValid(part));
      EXPECT_TRUE(JournalIsComplete({expected.solid}, part, &journal, {expected.skin}));
      volumes.push_back(Measures::Volume(part));
    }
    std::sort(volumes.begin(), volumes.end());
    EXPECT_NEAR(volumes[0], expected.volumes[0], 1e-6);
    EXPECT_NEAR(volumes[1], expected.volumes[1], 1e-6);
  }
}

// Free-form sheets that have grown over a border, or over all, fold there. OpenCASCADE ends the curve in which a plane
// cuts them before the fold, and the gap had been closed by a vertex 4 or 7 wide.
TEST(Split, CutsGoOnRoundAFoldAtTheBorder) {
  const struct {
    std::array<double, 25> heights;
    double growth;
    bool isAllRound;
  } sheets[] = {{{-3.5, -3.6, -0.4, -3.2, -1.7, 3.2, -1.2, 0.9, 2.9, 0.9, -2,   -1.6, 0.3,
                  2.3,  2,    -1.3, 1.8,  -3.7, 0.8, 2.6,  0.1, 3.5, -3,  -3.4, -0.3},
                 2,
                 false},
                {{-4, -2, 1, 0, -4, -4, 3, -1, -1, 1, 3, 4, -1, -4, -4, 0, -4, 3, 1, -4, 4, -1, 0, 0, -4}, 4, true}};
  for (const auto& [heights, growth, isAllRound] : sheets) {
    SCOPED_TRACE(growth);
    OneRun run;
    QORBody* const net = Shapes::NetFace(&run.factory, heights);
    QORListPtrQOREdge border;
    border.Append(Shapes::EdgeAt(net, {0, 20, 0}));
    auto* const longer = QORCreateSkinExtrapol(&run.factory, run.data, net);
    isAllRound ? longer->SetDefaultExtrapolationValue(growth) : longer->Append(border, growth);
    QORBody *const sheet = run.Result(longer), *const wall = Shapes::Sheet(&run.factory, {-100, 20, -100}, {200, 0, 0},
                                                                           {0, 0, 200});
    double area = 0;
    for (const int side : {1, 4}) {
      QORBody* const half = run.Result(QORCreateTopSplitShell(&run.factory, run.data, sheet, wall, side, 0));
      EXPECT_LE(half->GetTolerance(), 5 * QORResolution);
      EXPECT_TRUE(Measures::IsValid(half));
      area += Measures::Area(half);
    }
    EXPECT_NEAR(area, Measures::Area(sheet), 1e-3 * area);
  }
}
