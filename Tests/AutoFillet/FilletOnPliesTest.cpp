// Bodies whose sharp edges are all rounded within a range of radii.
#include "QORTopAutoFilletOnPlies.h"

#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <fstream>
#include <memory>
#include <set>

#include "Base/Trace.h"
#include "Harness/Queries.h"
#include "Harness/Record.h"
#include "Operators/Assemble.h"
#include "Operators/Domains.h"
#include "QORAutoFilletMessages.h"
#include "Support/Combined.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"
#include "Topology/Journal.h"
#include "Topology/Queries.h"

namespace {

using Fillet = std::unique_ptr<QORTopAutoFilletOnPlies>;

Fillet Create(QORBody* iBody, double iSmallest, double iLargest, const std::vector<QORFace*>& iKeepFaces = {},
              QORVUXJournalList* ioJournal = nullptr) {
  const double radii[] = {iSmallest, iLargest};
  QORListPtrQORFace keep;
  for (QORFace* face : iKeepFaces) keep.Append(face);
  return Fillet(
      QORCreateTopAutoFilletOnPlies(iBody->GetFactory(), QORTopData(nullptr, ioJournal), iBody, radii, radii, keep));
}

/// Legs 100 and 60 long, 10 thick, 50 wide.
QORBody* Bracket(QORGeoFactory* iFactory) {
  return Shapes::Combined(iFactory, 3, Shapes::Box(iFactory, 100, 50, 60),
                          Shapes::Box(iFactory, 90, 50, 50, QORMathPoint(10, 0, 10)));
}

/// Two sheets that stand on each other at a right angle.
QORBody* BentPly(QORGeoFactory* iFactory) {
  QORListPtrQORBody sheets;
  sheets.Append(Shapes::Sheet(iFactory, {0, 0, 0}, {100, 0, 0}, {0, 60, 0}));
  sheets.Append(Shapes::Sheet(iFactory, {0, 0, 40}, {100, 0, 0}, {0, 0, -40}));
  const std::unique_ptr<QORHybAssemble> assemble(QORCreateTopAssemble(iFactory, QORTopData(), sheets));
  assemble->Run();
  return assemble->GetResult();
}

int FacesOf(QORBody* iBody) {
  QORListPtrQORCell faces;
  iBody->GetCells(2, faces);
  return faces.Size();
}

std::string ErrorOf(const Fillet& iFillet) {
  QORError* const error = VUXTkCompatCtx::Run([&] { iFillet->Run(); });
  const std::string key = error ? error->GetKey() : "";
  if (error) {
    EXPECT_NE(error->GetMessageText(), key.c_str()) << "users read the key";
    error->Flush();
  }
  return key;
}

struct Warning {
  std::string key, text;
  QORListPtrQORCell edges = {};  // at which it points
  QORListPtrQORCell faces = {};  // of fillets that would fit there
};

std::vector<Warning> Warnings(const Fillet& iFillet) {
  std::vector<Warning> found;
  const std::unique_ptr<QORTopOpInError> warning(iFillet->GetWarning());
  QORListPtrQORVUXDiagnosis diagnoses;
  if (warning) warning->GetDiagnosisList(diagnoses);
  for (QORVUXDiagnosis* diagnosis : diagnoses) {
    found.push_back({diagnosis->GetKey(), diagnosis->GetMessageText().CastToCharPtr(), {}});
    EXPECT_EQ(found.back().text.find('_'), std::string::npos) << "users read the key";
    QORListPtrQORBody places, context;
    diagnosis->GetLocation(places, context);
    for (QORBody* place : places) place->GetCells(1, found.back().edges), place->GetCells(2, found.back().faces);
    diagnosis->Release();
  }
  return found;
}

/// Everything that stays sharp is named once, with the reason. In the end all fillets may be shown that would fit
/// there.
void ExpectSharpEdgesNamed(const Fillet& iFillet) {
  std::set<QORCell*> named;
  int count = 0;
  std::vector<Warning> warnings = Warnings(iFillet);
  if (!warnings.empty() && warnings.back().faces.Size()) warnings.pop_back();
  for (const Warning& warning : warnings) {
    EXPECT_EQ(warning.faces.Size(), 0);
    EXPECT_TRUE(QORFilletEdgesStaySharp == warning.key.c_str()) << warning.key;
    EXPECT_GT(warning.text.size(), std::string("These edges are still sharp: .").size()) << warning.text;
    named.insert(warning.edges.begin(), warning.edges.end());
    count += warning.edges.Size();
  }
  EXPECT_EQ(count, iFillet->GetRemainingSharpEdgesCount());
  EXPECT_EQ(int(named.size()), count);
  for (QORCell* edge : named) EXPECT_TRUE(iFillet->GetResult()->Contains(edge));
}

}  // namespace

TEST(FilletOnPlies, RoundsEverySharpEdge) {
  // A strip of radius r takes (1 - pi/4) r² from each mm of a convex right-angled edge, and adds it to a concave one; a
  // box loses another (1 - pi/6) r³ at each corner. In a bent sheet pi/2 r replaces 2 r.
  const double section = 1 - M_PI / 4;
  struct {
    const char* name;
    QORBody* (*make)(QORGeoFactory*);
    double smallest, largest;
    std::vector<QORMathPoint> keep;
    int faces, nominal;
    double size;
  } cases[] = {
      {"box",
       [](QORGeoFactory* factory) { return Shapes::Box(factory, 100, 60, 40); },
       4,
       6,
       {},
       26,
       20,
       240000 - section * 25 * 4 * (90 + 50 + 30) - 8 * (1 - M_PI / 6) * 125},
      {"bracket", Bracket, 1.5, 2.5, {{5, 0, 5}, {5, 50, 5}}, 14, 6, 75000 - section * 4 * 50 * (5 - 1)},
      {"sheet", BentPly, 4, 6, {}, 3, 1, 100 * (100 - 2 * 5 + M_PI / 2 * 5)},
  };
  for (auto& one : cases) {
    SCOPED_TRACE(one.name);
    QORGeoFactory factory;
    QORBody* const body = one.make(&factory);
    std::vector<QORFace*> keep;
    for (const QORMathPoint& place : one.keep) keep.push_back(Shapes::FaceAt(body, place));
    QORVUXJournalList journal;
    const Fillet fillet = Create(body, one.smallest, one.largest, keep, &journal);
    ASSERT_EQ(fillet->Run(), 0);
    QORBody* const result = fillet->GetResult();
    ASSERT_TRUE(result);
    EXPECT_TRUE(Measures::IsValid(result));
    EXPECT_EQ(FacesOf(result), one.faces);
    const double volume = Measures::Volume(result);
    EXPECT_NEAR(volume ? volume : Measures::Area(result), one.size, 1e-5 * one.size);
    EXPECT_EQ(fillet->GetRemainingSharpEdgesCount(), 0);
    EXPECT_TRUE(Warnings(fillet).empty());
    EXPECT_TRUE(JournalIsComplete({body}, result, &journal));

    QORListPtrQORFace nominal, others, none;
    fillet->GetFacesCreatedByRun(nominal, others, none);
    EXPECT_EQ(nominal.Size(), one.nominal);
    EXPECT_EQ(others.Size() + none.Size(), 0);
    EXPECT_EQ(fillet->Run(), 1) << "a second run does nothing";
    EXPECT_EQ(fillet->GetResult(), result);
  }
}

// A block on the corner of a larger one: where convex and concave fillets meet, strips and corners are not quite
// tangent. Nobody would call that sharp.
TEST(FilletOnPlies, NoEdgeIsSharpBetweenFillets) {
  QORGeoFactory factory;
  QORBody* const blocks =
      Shapes::Combined(&factory, 1, Shapes::Box(&factory, 40, 40, 20), Shapes::Box(&factory, 20, 20, 20, {0, 0, 20}));
  const Fillet fillet = Create(blocks, 2, 3);
  QORVUXOutput trace("", 3);
  fillet->SetVUXOutput(&trace);
  fillet->SetVUXOutput(nullptr);  // changes nothing
  ASSERT_EQ(fillet->Run(), 0);
  EXPECT_EQ(fillet->GetWarning(), nullptr);
  EXPECT_EQ(fillet->GetRemainingSharpEdgesCount(), 0);
  for (QOREdge* edge : fillet->GetResult()->GetEdges()) {
    QORListPtrQORFace faces;
    QORCrvLimits limits;
    QORCrvParam middle;
    TopologicalBasic::GetBnddFaces(edge, fillet->GetResult(), faces);
    edge->GetLimits(limits);
    middle.SetParam(.5, limits.GetLow(), limits.GetHigh());
    ASSERT_EQ(faces.Size(), 2);
    EXPECT_LT(std::abs(edge->GetAngle(middle, QORTopData(), faces[1], faces[2])), 3 * M_PI / 180);
  }
  EXPECT_EQ(std::string(trace.Get()).find("AutoFilletOnPlies(1) Regular SharpEdges=22 Ribbons=21 ToFilletNow=21"), 0)
      << trace.Get();
}

TEST(FilletOnPlies, RefusesWhatItCannotDo) {
  QORGeoFactory factory;
  QORBody *const box = Shapes::Box(&factory, 100, 60, 40), *const ball = Shapes::Sphere(&factory, 10);
  const double resolution = factory.GetResolution();
  struct {
    QORBody* body;
    double smallest, largest;
    const char* key;
  } cases[] = {
      {box, 2, 2, "TopOpInAutoFilletTooSmallInputRadius_6125"},
      {box, 3, 2, "TopOpInAutoFilletTooSmallInputRadius_6125"},
      {box, 0, 2, "TopOpInAutoFilletTooSmallInputRadius_6125"},
      {box, -2, 2, "TopOpInAutoFilletTooSmallInputRadius_6125"},
      {box, NAN, 2, "TopOpInAutoFilletTooSmallInputRadius_6125"},
      {box, 2, 2 + 2 * resolution, ""},
      {ball, 1, 2, "TopOpIntRibbonNoGeometry"},
      {Shapes::Polyline(&factory, {{0, 0, 0}, {10, 0, 0}, {10, 10, 0}}), 1, 2, "TopOpInAutoFilletNonManifold_ERR_8061"},
  };
  for (auto& one : cases) {
    SCOPED_TRACE(testing::Message() << one.smallest << " to " << one.largest);
    const Fillet fillet = Create(one.body, one.smallest, one.largest);
    EXPECT_EQ(ErrorOf(fillet), one.key);
    EXPECT_EQ(fillet->GetResult() != nullptr, !*one.key);
  }
}

// Such as those of a former version of the body.
TEST(FilletOnPlies, TellsOfCellsThatAreNotOfTheBody) {
  QORGeoFactory factory;
  const Fillet fillet = Create(Shapes::Box(&factory, 10, 20, 30), 0.9, 1.1,
                               {Shapes::FaceAt(Shapes::Box(&factory, 10, 20, 30), {5, 10, 30})});
  fillet->Run();
  const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
  ASSERT_TRUE(warning);
  EXPECT_STREQ(warning->GetKey(), QORFilletForeignCells);
}

TEST(FilletOnPlies, RefusesNullInputs) {
  QORGeoFactory factory;
  QORBody* const box = Shapes::Box(&factory, 10, 10, 10);
  const double radii[] = {1, 2};
  struct {
    QORGeoFactory* factory;
    const double *convex, *concave;
  } const cases[] = {{nullptr, radii, radii}, {&factory, nullptr, radii}, {&factory, radii, nullptr}};
  for (const auto& one : cases)
    EXPECT_TRUE(QORTry([&] { QORCreateTopAutoFilletOnPlies(one.factory, {}, box, one.convex, one.concave, {}); }));
}

TEST(FilletOnPlies, TakesTheLargestRadiusThatFits) {
  // Between the edges of a plate 4 thick there is room for 2, less than the middle radius of 3. When that is preferred,
  // the eight edges round one side take it and leave 1 to those round the other. Either way nothing is left of the
  // sides, nor of the uprights, which have had 3.
  for (const bool prefersNominal : {false, true}) {
    SCOPED_TRACE(prefersNominal);
    QORGeoFactory factory;
    const Fillet fillet = Create(Shapes::Box(&factory, 40, 30, 4), 1, 5);
    fillet->SetCreationWithNominalRadiusPreferred(prefersNominal);
    ASSERT_EQ(fillet->Run(), 0);
    EXPECT_TRUE(Measures::IsValid(fillet->GetResult()));
    EXPECT_EQ(fillet->GetRemainingSharpEdgesCount(), 0);
    QORListPtrQORFace nominal, others, none;
    QORRawColldouble radii;
    fillet->GetFacesCreatedByRun(nominal, others, none, radii);
    EXPECT_EQ(nominal.Size(), prefersNominal ? 8 : 0);
    EXPECT_EQ(others.Size(), prefersNominal ? 8 : 16);
    ASSERT_EQ(radii.Size(), others.Size());
    for (int i = 1; i <= radii.Size(); i++) EXPECT_NEAR(radii[i], prefersNominal ? 1 : 2, 1e-9);
  }
}

TEST(FilletOnPlies, GivesSlopeEdgesARangeOfTheirOwn) {
  // Top and bottom are kept, so that the four uprights of 40 are left: three with radius 5, one with 9.
  QORGeoFactory factory;
  QORBody* const box = Shapes::Box(&factory, 100, 60, 40);
  const Fillet fillet = Create(box, 4, 6, {Shapes::FaceAt(box, {50, 30, 0}), Shapes::FaceAt(box, {50, 30, 40})});
  QORListPtrQOREdge slope;
  slope.Append(Shapes::EdgeAt(box, {0, 0, 20}));
  const double higher[] = {8, 10}, touching[] = {6 + factory.GetResolution(), 10}, empty[] = {8, 8};
  EXPECT_EQ(fillet->SetSlopeEdges({}, higher, higher), E_FAIL);
  EXPECT_EQ(fillet->SetSlopeEdges(slope, touching, higher), E_FAIL);
  EXPECT_EQ(fillet->SetSlopeEdges(slope, higher, empty), E_FAIL);
  EXPECT_EQ(fillet->SetSlopeEdges(slope, higher, higher), S_OK);
  ASSERT_EQ(fillet->Run(), 0);
  EXPECT_EQ(FacesOf(fillet->GetResult()), 10);
  EXPECT_NEAR(Measures::Volume(fillet->GetResult()), 240000 - (1 - M_PI / 4) * 40 * (3 * 25 + 81), .1);
}

TEST(FilletOnPlies, NamesWhatStaysSharp) {
  // A hollow of 0.8 within the block has no room for any fillet of radius 1. The block round it does not suffer.
  QORGeoFactory factory;
  QORBody* const block = Shapes::Combined(&factory, 3, Shapes::Box(&factory, 40, 30, 20),
                                          Shapes::Box(&factory, .8, .8, .8, QORMathPoint(15, 10, 10)));
  QORVUXJournalList journal;
  const Fillet fillet = Create(block, 1, 2, {}, &journal);
  ASSERT_EQ(fillet->Run(), 0);
  QORBody* const result = fillet->GetResult();
  EXPECT_TRUE(Measures::IsValid(result));
  EXPECT_TRUE(JournalIsComplete({block}, result, &journal));
  EXPECT_EQ(fillet->GetRemainingSharpEdgesCount(), 12);
  ExpectSharpEdgesNamed(fillet);
  // Smaller ones would fit: the last message shows at least one for each edge of the hollow.
  const std::vector<Warning> warnings = Warnings(fillet);
  ASSERT_GE(warnings.size(), 2u);
  EXPECT_GE(warnings.back().faces.Size(), 12);
  for (QORCell* face : warnings.back().faces) EXPECT_FALSE(result->Contains(face));
  const double r = 1.5, spandrel = (1 - M_PI / 4) * r * r, corner = (1 - M_PI / 6) * r * r * r;
  const double hollow = .8 * .8 * .8;
  EXPECT_NEAR(Measures::Volume(result), 24000 - hollow - 4 * (90 - 6 * r) * spandrel - 8 * corner, .01);
  QORListPtrQORBody wires;
  QORRawCollint results;
  fillet->GetWireBodiesOfEdgesToBeFilletedDuringRun(wires, results);
  ASSERT_EQ(wires.Size(), results.Size());
  int succeeded = 0;
  for (int i = 1; i <= results.Size(); i++) succeeded += results[i];
  EXPECT_GT(succeeded, 0);
  EXPECT_LT(succeeded, results.Size());
}

// Between a slot and the side of its block a wall of 0.5 is left, too thin for any fillet. Where ridges of the block
// run into notches of the slot, one waits for the other.
TEST(FilletOnPlies, NamesTheEdgesOfAThinWall) {
  QORGeoFactory factory;
  QORBody* const block = Shapes::Combined(&factory, 3, Shapes::Box(&factory, 20, 20, 10),
                                          Shapes::Box(&factory, 10, 1.5, 5.5, QORMathPoint(17, .5, 4)));
  QORVUXJournalList journal;
  const Fillet fillet = Create(block, 1, 4, {}, &journal);
  ASSERT_EQ(fillet->Run(), 0);
  QORBody* const result = fillet->GetResult();
  EXPECT_TRUE(Measures::IsValid(result));
  EXPECT_TRUE(JournalIsComplete({block}, result, &journal));
  ExpectSharpEdgesNamed(fillet);
}

TEST(FilletOnPlies, StaysWithinFreeBorders) {
  // A notch in the border of a ply comes as near to the bend as 0.5. Wider fillets would run out over it and back.
  QORGeoFactory factory;
  QORBody* const block = Shapes::Combined(&factory, 3, Shapes::Box(&factory, 100, 60, 40),
                                          Shapes::Box(&factory, 20, 70, 12, QORMathPoint(40, .5, -2)));
  QORListPtrQORCell sides;
  for (const QORMathPoint& place : {QORMathPoint(10, 30, 0), QORMathPoint(50, 0, 20)})
    sides.Append(Shapes::FaceAt(block, place));
  const std::unique_ptr<QORTopOperator> extract(QORCreateExtractCellsOpe(&factory, QORTopData(), block, sides));
  extract->Run();
  QORBody* const ply = extract->GetResult();
  const double r = .4, spandrel = 2 * r - M_PI / 2 * r;  // less area for each length of the bend
  const Fillet narrow = Create(ply, .3, .5), wide = Create(ply, 2, 4);
  ASSERT_EQ(narrow->Run(), 0);
  EXPECT_NEAR(Measures::Area(narrow->GetResult()), Measures::Area(ply) - 100 * spandrel, 1e-3);
  EXPECT_EQ(ErrorOf(wide), std::string(QORFilletNothingRounded));
}

TEST(FilletOnPlies, ClosesVerticesByPatches) {
  // The upper block sticks out over the lower one: at (10, 0, 10) two ridges and two notches cross.
  QORGeoFactory factory;
  QORBody* const body = Shapes::Combined(&factory, 1, Shapes::Box(&factory, 20, 20, 10),
                                         Shapes::Box(&factory, 10, 20, 10, QORMathPoint(0, -5, 10)));
  QORVertex* const crossing = Shapes::VertexAt(body, {10, 0, 10});
  QORListPtrQORVertex vertices;
  ASSERT_EQ(Create(body, .9, 1.1)->GetAllComplexVertices(vertices), S_OK);
  ASSERT_TRUE(vertices.Locate(crossing));

  for (const bool preview : {true, false}) {
    SCOPED_TRACE(preview);
    QORVUXJournalList journal;
    const Fillet fillet = Create(body, .9, 1.1, {}, &journal);
    QORListPtrQORVertex patches, failed;
    patches.Append(crossing);
    fillet->SetVerticesForPatch(patches);
    fillet->SetPreviewOnly(preview);
    ASSERT_EQ(fillet->Run(), 0);
    fillet->GetFailedVertexPatchVertices(failed);
    EXPECT_EQ(failed.Size(), 0);
    QORBody* const result = fillet->GetResult();
    ASSERT_TRUE(result);
    EXPECT_TRUE(Measures::IsValid(result));
    // The strips stop before the vertex, so that the patch, a free-form face, runs across its place.
    EXPECT_LT(Measures::Distance(result, QORMathPoint(10, 0, 10)), .5);
    if (preview) {
      EXPECT_EQ(FacesOf(result), 5);
    } else {
      EXPECT_FALSE(result->Contains(crossing));
      EXPECT_TRUE(JournalIsComplete({body}, result, &journal));
    }
  }
}

TEST(FilletOnPlies, IsRecordedAndReplayed) {
  // Three uprights of a box with radius 5, one with 9, as above; twice as large eight times the volume.
  const double volume = 240000 - (1 - M_PI / 4) * 40 * (3 * 25 + 81);
  const std::filesystem::path folder = std::filesystem::path(testing::TempDir()) / "FilletOnPlies";
  std::filesystem::create_directories(folder);
  const std::string file = folder / "Box.case";
  {
    QORGeoFactory factory;
    QORBody* const box = Shapes::Box(&factory, 100, 60, 40);
    const Fillet fillet = Create(box, 4, 6, {Shapes::FaceAt(box, {50, 30, 0}), Shapes::FaceAt(box, {50, 30, 40})});
    QORListPtrQOREdge slope;
    slope.Append(Shapes::EdgeAt(box, {0, 0, 20}));
    const double higher[] = {8, 10};
    fillet->SetSlopeEdges(slope, higher, higher);
    ASSERT_EQ(QORVUXReplayRecord::Run(*fillet, file.c_str()), 0);
  }
  for (int ratio : {1, 2}) {
    SCOPED_TRACE(ratio);
    std::ofstream(folder / "ScaleRatio") << ratio;
    QORVUXScenario scenario("Test", folder.c_str());
    QORVUXOutput text("", 3);
    QORReplayedRun run;
    EXPECT_EQ(QORVUXReplayHarness::Play(file.c_str(), text, &run), 0) << text.Get();
    EXPECT_NEAR(run.size, volume * std::pow(ratio, 3), 1);
  }
  std::filesystem::remove_all(folder);
}

TEST(FilletOnPlies, EndsWhenInterrupted) {
  // At once, and in the midst of the work; nothing stays in the factory.
  static int calls;
  for (const int last : {0, 20}) {
    SCOPED_TRACE(last);
    QORGeoFactory factory;
    QORBody* const plate = Shapes::StuddedPlate(&factory, 3);
    const unsigned newest = factory.GetNewestTag();
    {
      const Fillet fillet = Create(plate, .3, .7);
      calls = last;
      fillet->EnableInterrupt([](int, int) -> unsigned char { return --calls < 0; });
      QORError* const error = VUXTkCompatCtx::Run([&] { fillet->Run(); });
      ASSERT_TRUE(error);
      EXPECT_EQ(error->GetId(), 110);
      error->Flush();
      for (unsigned tag = newest + 1; tag <= factory.GetNewestTag(); tag++)
        EXPECT_FALSE(dynamic_cast<QORBody*>(factory.FindObjectFromTag(tag)));
      fillet->EnableInterrupt(nullptr);  // the next run is the first one
      EXPECT_EQ(fillet->Run(), 0);
      EXPECT_TRUE(fillet->GetResult());
      factory.Remove(fillet->GetResult(), 1);
    }
    for (unsigned tag = newest + 1; tag <= factory.GetNewestTag(); tag++)
      EXPECT_FALSE(dynamic_cast<QORBody*>(factory.FindObjectFromTag(tag)));
  }
}

TEST(FilletOnPlies, RoundsARealPart) {
  QORGeoFactory factory;
  QORBody* solid = nullptr;
  for (const std::string& part : Parts::List())
    if (part.find("100155") != std::string::npos) solid = Parts::Read(&factory, part);
  if (!solid) GTEST_SKIP() << "no parts here";
  QORVUXJournalList journal;
  const Fillet fillet = Create(solid, .01, .05, {}, &journal);
  QORListPtrQOREdge convex, concave;
  fillet->GetEdgesToFillet(convex, concave);
  ASSERT_EQ(fillet->Run(), 0);
  EXPECT_TRUE(Measures::IsValid(fillet->GetResult()));
  EXPECT_TRUE(JournalIsComplete({solid}, fillet->GetResult(), &journal));
  EXPECT_LT(fillet->GetRemainingSharpEdgesCount(), (convex.Size() + concave.Size()) / 4);
  ExpectSharpEdgesNamed(fillet);
}
