/*
 * Checks what offsets of layers, transition zones and checks of layers leave behind for diagnosis:
 * csv and text files, debug bodies, attributes and records. A test raises project levels, then
 * runs an operator or fills the debug store directly, and compares the files in its own folder,
 * the bodies or the texts with figures that follow from the small plates it made. The debug store,
 * the levels and the environment are shared by the whole process. So the fixture empties the store
 * before and after a test, Level resets what it has set, and environment variables are unset by
 * hand after use.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>

#include "Base/Configuration.h"
#include "Base/Trace.h"
#include "Harness/Queries.h"
#include "Harness/Record.h"
#include "Laminates.h"
#include "MultiLayer/DebugAttributes.h"
#include "MultiLayer/DebugData.h"
#include "MultiLayer/OffsetUtilities.h"
#include "MultiLayer/ProjectPilot.h"
#include "MultiLayer/TrZoneDebugAttr.h"
#include "QORMSOUtilities.h"
#include "QORTopTransitionZoneOpe.h"
#include "Support/Ledger.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/RecordedOutput.h"
#include "Support/Shown.h"
#include "Topology/Debug.h"

// What serves those who look for faults in layers, or assess many models.

namespace {

using Pilot = QORMLOProjectPilot;

// Holds a project level for as long as the object lives. The destructor goes back to the default,
// not to the level found before, so a second Level of the same name in an inner block would also
// end the outer one.
struct Level {
  Level(Pilot::ProjectName iName, int iLevel) : name(iName) { SetMLOProjectLevel(name, iLevel); }
  ~Level() { SetMLOProjectToDefaultLevel(name); }
  const Pilot::ProjectName name;
};

// Gives a test an empty folder and an empty debug store, besides the factory and the data that it
// inherits from OneRun.
struct Campaign : testing::Test, OneRun {
  // The name of the running test is part of the path, so that tests of this fixture do not write
  // over each other's files.
  const std::filesystem::path folder =
      std::filesystem::path(testing::TempDir()) /
      (std::string("Campaign") + testing::UnitTest::GetInstance()->current_test_info()->name());

  // A run that was broken off may have left its folder behind. Files that are appended to, like
  // the summary of deformed layers, would then hold lines too many.
  Campaign() {
    std::filesystem::remove_all(folder);
    std::filesystem::create_directories(folder);
    QORMLODebugDelete();
  }
  // This runs after a failed ASSERT too, so neither files nor collected figures reach the next
  // test.
  ~Campaign() override { QORMLODebugDelete(), std::filesystem::remove_all(folder); }
  // A file that is missing gives an empty text, not an error: a comparison with the expected text
  // then fails, but a test that expected emptiness could not tell the two apart.
  std::string Read(const std::string& iFile) const {
    std::ostringstream text;
    text << std::ifstream(folder / iFile).rdbuf();
    return text.str();
  }
  // Puts the first shell of each sheet into one body as a domain of its own. Nothing is joined
  // here: sheets that touch, such as two that meet at x = 50, keep their own borders there and
  // count as torn. Sheets that should share an edge must go through TestLaminate::Join first.
  TestLaminate OnShells(const std::vector<QORBody*>& iSheets) {
    QORBody* const body = factory.CreateBody();
    for (QORBody* sheet : iSheets) {
      QORListPtrQORDomain shells;
      sheet->GetDomains(shells, 2);
      // Lists count from 1. Further shells of a sheet would be left out.
      body->AddDomain(shells[1]);
    }
    body->Complete();
    return TestLaminate(body);
  }
};

}  // namespace

TEST_F(Campaign, GathersFiguresByTheNamesOfLayers) {
  // Both calls name layer A and end in the same entry, so that together with B there are two
  // layers, not three.
  QORMLODebugAddCrackData("A", 0.5, 2), QORMLODebugAddOffsetabilityData("A", 7, 3);
  QORMLODebugAddCrackData("B", -1, 1);  // of a thickness that nobody knew
  ASSERT_EQ(QORMLOInteractiveDebugData::GetInstance()->layers.size(), 2u);
  // Intersections are given without the name of a layer and appear just in the total.
  QORMLODebugAddIntersectionData(4);
  QORMLODebugDumpSummaryInACSVFile(&factory, folder.c_str());
  // Cracks are 2 + 1 = 3. The average thickness is that of A alone: with the -1 of B it would be
  // (0.5 - 1) / 2 = -0.25.
  EXPECT_EQ(Read("RQE_InteractiveDebugData_Summary.csv"),
            "QWT name,Average thickness,Nb layers,Cracks,Intersections,Non offsetable faces,TrZone success\n"
            ",0.5,2,3,4,3,No TrZone\n");
  QORVUXOutput cracks("", 3);
  QORMLOInteractiveDebugData::GetInstance()->WriteCracks(cracks);
  EXPECT_STREQ(cracks.Get(), "Number of cracks : 3\nLayer name,Nb cracks\nA,2\nB,1\n");
}

// Two runs tell of the same layer with one area that moved and one that is frozen. The csv file
// gathers a line for each run, while the text file begins with the figures of the second.
TEST_F(Campaign, WritesHowLayersWereDeformed) {
  QORMLODebugAreaData moved, frozen;
  moved.number = 1, moved.faces = 3, moved.vectors = 10, moved.milliseconds = 1500;
  frozen.number = 2, frozen.faces = 1, frozen.isFrozen = true;
  const Level both(Pilot::POLYMORPH_QUALITY_FILEFORMAT, 10), areas(Pilot::POLYMORPH_QUALITY_DETAIL, 2);
  // The number of the run is also handed over as its number of cracks, which makes the two lines
  // differ.
  for (int run : {1, 2}) {
    QORMLODebugAddPolyMorphData("Ply", 0.5, run, {moved, frozen});
    QORMLODebugDumpPolyMorphSummaryInAFile(&factory, folder.c_str());
    // Empties the store but not the files, so the second summary again speaks of one layer.
    QORMLODebugDelete();
  }
  const std::string sub = "RQE_InteractiveDebugData_PolyMorph/", name = "RQE_PolyMorphKPISummary";
  std::istringstream global(Read(sub + name + ".csv"));
  std::vector<std::string> lines;
  for (std::string line; std::getline(global, line);) lines.push_back(line);
  ASSERT_EQ(lines.size(), 3u) << "one head, and a line for each run";
  // The 4 faces are 3 + 1 from both areas, the 10 vectors come from the moved one, and its 1500
  // milliseconds are written as 1.5 seconds.
  EXPECT_EQ(lines[1], "InteractiveModel,1,1,0,4,0,0,0,1,0,1,10,0,0,,1.5");
  EXPECT_EQ(lines[2], "InteractiveModel,1,2,0,4,0,0,0,1,0,1,10,0,0,,1.5");
  const std::string text = Read(sub + name + ".txt");
  EXPECT_EQ(text.find("Number of layers : 1\nNumber of cracks :2\nNumber of non-offsetable faces : 0\n"), 0u) << text;
  EXPECT_NE(text.find("\t\tNum Area : 2\n\t\tIs frozen face : TRUE\n"), std::string::npos) << text;
  EXPECT_NE(Read(sub + "InteractiveModel/Ply/" + name + "_AreaDetails.csv").find("\n2,1,1,1,0,1,0,0,0,0,,0\n"),
            std::string::npos);
}

// A run keeps its figures apart from those that are already in the shared store: its file must not
// show the foreign layer, and the store must still hold that layer afterwards.
TEST_F(Campaign, RunsWriteTheirOwnLayersOnly) {
  const Level quality(Pilot::POLYMORPH_QUALITY, 1), text(Pilot::POLYMORPH_QUALITY_FILEFORMAT, 1);
  QORMLODebugAddCrackData("Of a run that goes on", 1, 2);
  TestLaminate laminate(Shapes::Rectangle(&factory, 100, 60));
  laminate.Lay({1, 2}, {0, 0.5});
  // The variable names the folder for the files of the run. Between setenv and unsetenv there
  // should be no ASSERT: it would leave the test at once, and later tests would inherit the
  // variable.
  setenv("VRK_QWT_OUT", folder.c_str(), 1);
  laminate.On(QORCreateMultiLayerOffsetOpe(&factory, data, laminate.skin))->Run();
  unsetenv("VRK_QWT_OUT");
  const std::string told = Read("RQE_InteractiveDebugData_PolyMorph/RQE_PolyMorphKPISummary.txt");
  // Two layers and no crack are those of this run. With the foreign layer there would be three
  // layers and two cracks.
  EXPECT_EQ(told.find("Number of layers : 2\nNumber of cracks :0\n"), 0u) << told;
  const QORMLOInteractiveDebugData* const others = QORMLOInteractiveDebugData::GetInstance();
  // The pointer is tested first, since the next line reads through it.
  ASSERT_TRUE(others && others->layers.size() == 1);
  EXPECT_EQ(others->GetTotalNumberOfCracks(), 2);
}

// One zone of size 20 starts at the border x = 0 of a plate of 60 by 40. As there is one layer and
// one zone, the smallest and the largest thickness are equal and the average size is the size
// itself.
TEST_F(Campaign, CountsZonesThatEndAtEdges) {
  const Level traced(Pilot::RQE_INTERACTIVEDEBUGTRACE, 1);
  QORBody* const plate = Shapes::Rectangle(&factory, 60, 40);
  const std::unique_ptr<QORTopTransitionZoneOpe> zones(QORCreateTopTransitionZoneOpe(&factory, data, plate));
  // Name and thickness are set before Run; the 0.25 comes back in the summary.
  zones->SetLayerName("Ply"), zones->SetLayerThickness(0.25);
  QORListPtrQOREdge end;
  end.Append(Shapes::EdgeAt(plate, {0, 20, 0}));
  zones->Append(plate->GetFaces(), end, 20, QORMLVerticalZone);
  zones->Run();
  QORMLODebugDumpSummaryInAFile(&factory, folder.c_str());
  // Two limit points belong to a single zone, therefore 2 points but 1/1 zones.
  EXPECT_EQ(Read("RQE_InteractiveDebugData_Summary.txt"),
            "Min layer thickness : 0.25\nMax layer thickness : 0.25\nAverage TrZone size : 20\nNumber of Limit Point : "
            "2\nNumber of TrZone with Limit Point : 1/1\nNumber of Cracks : 0\nNumber of non offsetable faces : 0\n");
}

// Two separate plates of 50 by 60 make the area tell which shells were offset: 2 * 3000 = 6000 for
// both, 3000 if the run was confined to the one with the named face. The faces are named first by
// an attribute, then by a file.
TEST_F(Campaign, RunsOnTheShellsOfTheFacesInQuestion) {
  TestLaminate laminate = OnShells({Shapes::Sheet(&factory, {0, 0, 0}, {50, 0, 0}, {0, 60, 0}),
                                    Shapes::Sheet(&factory, {0, 0, 100}, {50, 0, 0}, {0, 60, 0})});
  laminate.Lay({1, 2}, {0, 1});
  QORFace* const upper = Shapes::FaceAt(laminate.skin, {25, 30, 100});
  // Makes a new operator for each measurement, so that the level, the attribute and the file in
  // force at that moment take effect.
  const auto areaOfLayer = [&](const TestLaminate& on) {
    const auto offset = on.On(QORCreateMultiLayerOffsetOpe(&factory, data, on.skin));
    offset->Run();
    return Measures::Area(MadeLayer(*offset, 2).body);
  };
  EXPECT_NEAR(areaOfLayer(laminate), 6000, 1e-6);
  {
    const Level byHand(Pilot::MLODEBUG_ISSUEISOLATION, 1);
    EXPECT_NEAR(areaOfLayer(laminate), 6000, 1e-6) << "no face is named";
    QORFaceHashTable faces;
    faces.Insert(upper);
    // This operator is never run. It is needed to create the attribute on the skin, which the next
    // measurement then meets.
    const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&factory, data, laminate.skin));
    QORMultiLayerOffsetUtilities::CreateIssueIsolationDebugAttributes(laminate.skin, offset.get());
    // The cast is unchecked and relies on the line above having put an attribute of this type on
    // the skin.
    static_cast<QORMLOIssueIsolationDebugAttr*>(laminate.skin->GetAttribute(&QORMLOIssueIsolationDebugAttr::_UAID))
        ->AppendToExtractFaceHT(faces);
    EXPECT_NEAR(areaOfLayer(laminate), 3000, 1e-6);
  }
  QORVUXActivateDebug("");
  // Folder, the fixed subfolder IssueIsolation and this file name make up the path that is read at
  // level 3.
  setenv("VRK_QWT_TMP", folder.c_str(), 1), setenv("MLO_ISOLATION_FILENAME", "Crack0_Layer2.txt", 1);
  const Level byFile(Pilot::MLODEBUG_ISSUEISOLATION, 3);
  EXPECT_NEAR(areaOfLayer(laminate), 6000, 1e-6) << "there is no file";
  std::filesystem::create_directories(folder / "IssueIsolation");
  // The temporary stream is closed at the end of the statement, so the file is complete before the
  // next run. The second tag exceeds 2147483647, the largest signed 32-bit number, and must
  // neither stop the reading nor add a shell.
  std::ofstream(folder / "IssueIsolation/Crack0_Layer2.txt") << upper->GetPersistentTag() << "\n4000000000\n";
  EXPECT_NEAR(areaOfLayer(laminate), 3000, 1e-6);
  unsetenv("VRK_QWT_TMP"), unsetenv("MLO_ISOLATION_FILENAME");
}

// Two plates side by side and one above them. A crack is told between the layers of the first two: who replays the run
// finds their faces in a file, from which a run on these alone can start.
TEST_F(Campaign, WritesTheFacesRoundACrack) {
  const auto plate = [&](double x, double z) { return Shapes::Sheet(&factory, {x, 0, z}, {50, 0, 0}, {0, 60, 0}); };
  // Joined, the two plates share the edge at x = 50, and they form one shell, of which OnShells
  // takes the first.
  QORBody* const floor = TestLaminate::Join(&factory, {plate(0, 0), plate(50, 0)});
  TestLaminate laminate = OnShells({floor, plate(0, 100)});
  laminate.Lay({1}, {0});
  const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&factory, data, laminate.skin));
  offset->Run();
  QORListPtrQOREdge crack;
  crack.Append(Shapes::EdgeAt(MadeLayer(*offset, 1).body, {50, 30, 0}));
  // The layer itself is whole. A debug body made by hand from its middle edge plays the part of
  // the crack that ValidateOutput then finds by its name.
  QORkyvUtilDebugCheck::CreateDebugBody(&factory, crack, "ForQWT_Layer 1", "DebugCrackEdgeType1_1");
  // Level 2 writes the tags to a file of the same kind and place as level 3 reads in the test
  // above, where level 1 took them from an attribute.
  const Level toFiles(Pilot::MLODEBUG_ISSUEISOLATION, 2);
  QORVUXActivateDebug("");
  setenv("VRK_QWT_TMP", folder.c_str(), 1);
  RecordedOutput recorded(*offset);
  QORVUXOutput report("", 3);
  EXPECT_EQ(offset->ValidateOutput(recorded.stream, report, recorded.version), 1);
  unsetenv("VRK_QWT_TMP");
  std::istringstream file(Read("IssueIsolation/Crack0_Layer1.txt"));
  std::set<unsigned> told, expected;
  // Reading stops at the first word that is no number. Sets make the order of the tags and
  // repeated ones irrelevant.
  for (unsigned tag; file >> tag;) told.insert(tag);
  // The points lie in the two plates of the floor. The plate at z = 100 does not touch the crack
  // and must be missing from the file. The tags are those of the skin, though the crack was given
  // on the layer.
  for (const double x : {25, 75}) expected.insert(Shapes::FaceAt(laminate.skin, {x, 30, 0})->GetPersistentTag());
  EXPECT_EQ(told, expected);
}

// With this level Run just notes the layers on the faces of the input. Bodies that show them are
// then made on demand, for one face or for all.
TEST_F(Campaign, ShowsWhatLiesOnEachFace) {
  QORBody* const plate = Shapes::Rectangle(&factory, 100, 60);
  TestLaminate laminate(plate);
  // Three numbers of layers go with three thicknesses in the same order: layer 1 has 0.5, layer 2
  // has 1 and layer 3 has 2.
  laminate.faces.push_back({plate->GetFaces()[1], QORRawCollint((const int[]){1, 2, 3}, 3),
                            QORRawColldouble((const double[]){0.5, 1, 2}, 3), 2, 0, 0});
  const Level comparison(Pilot::MLODEBUG_INPUTCOMPARISON, 1);
  const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&factory, data, plate));
  // Run reports 0 although no layer comes of it, so success has to be read from the status of the
  // layer.
  EXPECT_EQ(offset->Run(), 0);
  EXPECT_EQ(MadeLayer(*offset, 2).status, E_FAIL) << "inputs are compared, nothing is run";
  EXPECT_EQ(QORPGMBodyGetName(plate), "MLO_InputBody_ForInputComparison");
  QORListPtrQORBody shown;
  QORMultiLayerOffsetUtilities::CreateFaceLayeringDebugBodiesForOneFace(plate->GetFaces()[1], plate, factory, nullptr,
                                                                        shown);
  ASSERT_EQ(shown.Size(), 3);
  // The base lies at 1, its own thickness. The others add theirs to it: 1 + 2 = 3 and 1 + 0.5 =
  // 1.5.
  const double heights[] = {1, 3, 1.5};  // the base, the layer above and the one below
  for (int i : {0, 1, 2}) EXPECT_NEAR(Measures::Distance(shown[i + 1], plate), heights[i], 1e-6) << i;
  QORBody* const all = QORMultiLayerOffsetUtilities::CreateFaceLayeringDebugBodyForAllFaces(plate, factory, nullptr);
  // Three layers, each as large as the plate of 100 by 60.
  EXPECT_NEAR(Measures::Area(all), 3 * 6000, 1e-6);

  // It is saved with the model.
  const auto* const told = dynamic_cast<QORMLOTopoBuilderInputDebugAttr*>(
      plate->GetFaces()[1]->GetAttribute(&QORMLOTopoBuilderInputDebugAttr::_UAID));
  ASSERT_TRUE(told);
  QORVUXStream written(1);
  told->Stream(written);
  // The buffer has a name because the reading stream is given its address; it must live until
  // UnStream is done.
  const QORMathStreamBuffer bytes = written.GetBuffer();
  QORVUXStream stream(66, &bytes);
  stream.SetFactory(&factory);
  QORMLOTopoBuilderInputDebugAttr read;
  read.UnStream(stream);
  QORUnicodeString name;
  // The name was never set here: it is built from the number 3 of the layer and has to survive the
  // writing and reading.
  read.GetLayerName(3, name);
  EXPECT_EQ(name, "Layer 3");
}

// Two faces, whose common edge is 15 from the end of the layer. The zone ends 20 from there.
TEST_F(Campaign, ShowsThePointsOfZones) {
  const Level counted(Pilot::TRZONE_QUALITY, 1), shown(Pilot::TRZONE_DEBUGOUTPUT, 1),
      marked(Pilot::TRZONE_DEBUGATTR, 1);
  QORBody* const plate = TestLaminate::Join(&factory, {Shapes::Sheet(&factory, {0, 0, 0}, {15, 0, 0}, {0, 40, 0}),
                                                       Shapes::Sheet(&factory, {15, 0, 0}, {45, 0, 0}, {0, 40, 0})});
  const std::unique_ptr<QORTopTransitionZoneOpe> zones(QORCreateTopTransitionZoneOpe(&factory, data, plate));
  zones->SetLayerName("Ply");
  QORListPtrQORFace beside;
  QORListPtrQOREdge end;
  // Only the first face is given to the zone. Its 15 are less than the size of 20, so the zone
  // reaches past the common edge into the second face.
  beside.Append(Shapes::FaceAt(plate, {5, 20, 0})), end.Append(Shapes::EdgeAt(plate, {0, 20, 0}));
  zones->Append(beside, end, 20, QORMLVerticalZone);
  QORVUXOutput told("", 3);
  // SetCurrent hands back the output used so far. It is put back right after Run, because told is
  // local and must not stay current beyond this test.
  QORVUXOutput* const before = QORVUXOutput::SetCurrent(&told);
  zones->Run();
  QORVUXOutput::SetCurrent(before);
  EXPECT_NE(strstr(told.Get(), "\nCheckTrZone,Ply,1,0,0,1,0,0,0,0,0,2,0,2,2,0,2,"), nullptr) << told.Get();
  // The tag of the end edge is part of the names under which the bodies of the zone are shown.
  const std::string tag = std::to_string(end[1]->GetPersistentTag());
  // Each entry gives a kind, the dimension of its cells and how many there should be: one curve
  // and twice two points.
  for (const auto& [kind, dimension, count] : {std::tuple{"ME_", 1, 1}, {"LP_", 0, 2}, {"IV_", 0, 2}})
    EXPECT_EQ(CountShown(factory, std::string("Ply_TrZ_") + kind + tag, dimension), count) << kind;

  // The mark sits on the edge where the layer ends, not on the faces of the zone.
  const auto* const mark = dynamic_cast<QORTrZoneDebugAttr*>(end[1]->GetAttribute(&QORTrZoneDebugAttr::_UAID));
  ASSERT_TRUE(mark);
  QORVUXStream written(1);
  mark->Stream(written);
  const QORMathStreamBuffer bytes = written.GetBuffer();
  QORVUXStream stream(66, &bytes);
  QORTrZoneDebugAttr read;
  read.UnStream(stream);
  QORVUXOutput marks("", 3);
  read.Dump(marks);
  EXPECT_NE(strstr(marks.Get(), "  _TRANSITIONZONE_STATE : OK\n  _OFFSETVALUE : 20\n"), nullptr) << marks.Get();

  // Who has compared them with a record is told and shown each point.
  setenv("QORMLOTrZoneCoverage", "1", 1);
  RecordedOutput recorded(*zones);
  EXPECT_EQ(zones->ValidateOutput(recorded.stream, told, recorded.version), 1);
  unsetenv("QORMLOTrZoneCoverage");
  EXPECT_EQ(CountShown(factory, "Ref_TrZone#1_LimitPoints", 0), 2);
  QORVUXOutput points("", 3);
  zones->DumpOutput(points);
  // Both limit points lie on the common edge, 15 from the end, whereas the size of the zone
  // remains 20.
  for (const auto& [line, times] :
       {std::pair{"\n TrZone#1_LimitPoint#2\n", 1}, {"   Distance   = 15\n", 2}, {"\n TrZone#1 Size : 20\n", 1}})
    EXPECT_EQ(CountWords(points.Get(), line), times) << line << points.Get();
}

// A bent face is found if its radius is less than a limit minus the given value. The limit is 15,
// or the radius handed in. If a size is handed in, three quarters of it are the bound and the
// radius is ignored. The comparison is strict: 3 is not less than 3/4 * 4 = 3.
TEST_F(Campaign, TellsFacesThatBendLikeFillets) {
  QORBody* const plate = Shapes::Rectangle(&factory, 100, 60);
  // A quarter of a cylinder with radius 3 and height 20.
  QORBody* const fillet = Shapes::TurnedSheet(&factory, {{3, 0, 0}, {3, 0, 20}}, QORMathDirection(0, 0, 1), QORPI / 2);
  const double tight = 1, wide = 4, radius = 4;
  // A null pointer for radius or size means that it is not given.
  const struct {
    const char* name;
    QORBody* body;
    double value;
    const double *radius, *size;
    int found;
  } cases[] = {
      {"a plane", plate, 2, nullptr, nullptr, 0},
      {"3 is less than 15 - 2", fillet, 2, nullptr, nullptr, 1},
      {"3 is not less than 15 - 13", fillet, 13, nullptr, nullptr, 0},
      {"3 is less than 4 - 0.5", fillet, 0.5, &radius, nullptr, 1},
      {"3 is not less than 4 - 2", fillet, 2, &radius, nullptr, 0},
      {"3 is not less than 3/4 of 4", fillet, 0, nullptr, &wide, 0},
      {"the size counts, not the radius", fillet, 0, &radius, &tight, 0},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    QORListPtrQORFace faces;
    QORMultiLayerOffsetUtilities::ComputeConceptFilletFaces(&factory, nullptr, test.body, test.value, faces,
                                                            test.radius, test.size);
    EXPECT_EQ(faces.Size(), test.found);
  }
  QORListPtrQORFace found;
  QORListPtrQOREdge traces;  // along the fillet
  QORMultiLayerOffsetUtilities::ComputeConceptFilletFaces(&factory, nullptr, fillet, 2, found, nullptr, nullptr,
                                                          nullptr, &traces);
  // These are the straight borders of length 20. The arcs at the ends measure 3 * pi / 2 = 4.71
  // and must not be among them.
  EXPECT_EQ(traces.Size(), 2);
  for (QOREdge* trace : traces) EXPECT_NEAR(trace->GetLength(), 20, 1e-6);
  // Takes the place of the 15 if no radius is handed in: 4 - 2 = 2, so the fillet that was found
  // above is no longer found.
  SetMLOProjectValue(QORMLOProjectPilot::TRZONE_CONCEPTFILLET_RMIN, 4);  // 3 is not less than 4 - 2
  QORListPtrQORFace faces;
  QORMultiLayerOffsetUtilities::ComputeConceptFilletFaces(&factory, nullptr, fillet, 2, faces);
  // Level does not cover values, hence the reset by hand.
  SetMLOProjectToDefaultValue(QORMLOProjectPilot::TRZONE_CONCEPTFILLET_RMIN);
  EXPECT_EQ(faces.Size(), 0);
}

// Layers of an earlier run are offered to a new one, which should take over those whose input is
// the same and rebuild the rest.
TEST_F(Campaign, TakesLayersThatNothingHasChangedFromAnEarlierRun) {
  const Level traced(Pilot::RQE_INTERACTIVEDEBUGTRACE, 1);
  TestLaminate laminate(Shapes::Rectangle(&factory, 100, 60));
  const auto run = [&](double third, const std::vector<QORBody*>& known) {
    // The description is emptied first, since Lay adds to what is there.
    laminate.faces.clear();
    laminate.Lay({1, 2, 3}, {0, 0.5, third});
    const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&factory, data, laminate.skin));
    QORContextForFastRun* const context = offset->GetContextForFastRun(1);
    // Old results have to be in the context before Run. The bodies may outlive the operator that
    // made them, which ends with this call.
    for (QORBody* body : known) context->AddOldResult(body, nullptr, nullptr);
    offset->Run();
    std::vector<QORBody*> made;
    for (int id : {1, 2, 3}) made.push_back(MadeLayer(*offset, id).body);
    return made;
  };
  // The second run starts when the first is complete, as declarations in one statement are carried
  // out in order. Pointers are compared: the very same bodies must come back, not equal copies.
  const std::vector<QORBody*> first = run(0.5, {}), same = run(0.5, first);
  EXPECT_EQ(first, same);
  QORUnicodeString anew;
  EXPECT_TRUE(QORMLODebugPolyMorphIsAllFastRun(anew));
  const std::vector<QORBody*> changed = run(0.7, first);
  // Only the gap before layer 3 has changed, so layer 2 is still the old body.
  EXPECT_EQ(changed[1], first[1]);
  EXPECT_NE(changed[2], first[2]);
  // The gaps add up: 0 + 0.5 + 0.7 = 1.2.
  EXPECT_NEAR(Measures::Distance(changed[2], laminate.skin), 1.2, 1e-6);
  EXPECT_FALSE(QORMLODebugPolyMorphIsAllFastRun(anew));
  EXPECT_EQ(anew, "No Fast Run on Polymorphing of Layer 3/");
}

// A level sheet and an upright one cross at x = 25. Without any offset the two layers cross just
// like them, which gives one intersection.
TEST_F(Campaign, RecordsHowGoodLayersWere) {
  TestLaminate laminate = OnShells({Shapes::Sheet(&factory, {0, 0, 0}, {50, 0, 0}, {0, 60, 0}),
                                    Shapes::Sheet(&factory, {25, 0, -30}, {0, 60, 0}, {0, 0, 60})});
  // The faces are picked at points away from the line x = 25, z = 0, where both sheets pass.
  laminate.Lay({1}, {0}, Shapes::FaceAt(laminate.skin, {10, 30, 0}));
  laminate.Lay({2}, {0}, Shapes::FaceAt(laminate.skin, {25, 30, 20}));
  const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&factory, data, laminate.skin));
  const std::string file = folder / "Crossing.case";
  // Runs the operator and writes the record that is played back below.
  QORVUXReplayRecord::Run(*offset, file.c_str());
  QORVUXOutput told("", 3), report("", 3);
  offset->DumpOutput(told);
  EXPECT_NE(strstr(told.Get(), "Intersections[ 1 ] Penetrations[ 0 ] Cracks[ 0 ] MissingFaces[ 0 ]"), nullptr)
      << told.Get();
  setenv("MLO_COMPUTEDEVIATION", "1", 1);
  EXPECT_EQ(QORVUXReplayHarness::Play(file.c_str(), report), 0);
  unsetenv("MLO_COMPUTEDEVIATION");
  EXPECT_NE(strstr(report.Get(), "QWT KQI status: OK"), nullptr) << report.Get();
  EXPECT_EQ(strstr(report.Get(), "unmapped"), nullptr) << report.Get();

  // The first records told it in a text: of the three layers in this one, one is gone.
  std::vector<QORMLOLayerInfo> layers;
  // Pointers to the elements are taken after the vector is filled, since growing moves its
  // elements.
  for (const char* name : {"A", "B", "C"}) layers.emplace_back(laminate.skin, name, 1);
  QORSoftwareConfiguration configuration;
  QORUnicodeString document;
  std::unique_ptr<QORMSOUtilities>(QORCreateMSOUtilities(&configuration))
      ->CreateKQIJsonString(std::vector<const QORMLOLayerInfo*>{&layers[0], &layers[1], &layers[2]}, document);
  QORVUXStream written(1);
  // Opening the header fills position and mark, and closing needs the same two.
  long long position = 0;
  short mark = 0;
  written.OpenWriteStreamHeader(1, "", position, mark);
  // The order of short, boolean and string is the layout that is read back.
  written.WriteShort(2, "iVersion"), written.WriteBoolean(true), written.WriteString(document, "qualityKPIsJSON");
  written.CloseWriteStreamHeader(position, mark);
  const QORMathStreamBuffer buffer = written.GetBuffer();
  QORVUXStream read(66, &buffer);
  QORVUXOutput differences("", 3);
  // The last argument is 0, where other tests pass the version of the record. A true result means
  // that a difference was found.
  EXPECT_TRUE(offset->ValidateOutput(read, differences, 0));
  EXPECT_NE(strstr(differences.Get(), "##REG NbLayers has decreased."), nullptr) << differences.Get();
}

// The name of the scenario starts the names of the files and their lines. Sheet A is torn at x =
// 50, and B crosses its larger part at x = 25.
TEST_F(Campaign, WritesItsFilesWhenLayersAreChecked) {
  const Level all(Pilot::RQE_INTERACTIVEDEBUGTRACE, 10), measured(Pilot::CHECKLAYERS_CRACKS, 0);
  const QORVUXScenario scenario("Plates", folder.c_str());
  setenv("VRK_QWT_OUT", folder.c_str(), 1);
  // The laminate is a temporary, but its body belongs to the factory and stays.
  QORBody* const torn = OnShells({Shapes::Sheet(&factory, {0, 0, 0}, {50, 0, 0}, {0, 60, 0}),
                                  Shapes::Sheet(&factory, {50, 0, 0}, {10, 0, 0}, {0, 60, 0})})
                            .skin;
  const QORMLOLayerInfo flat(torn, "A", 1),
      upright(Shapes::Sheet(&factory, {25, 0, -30}, {0, 60, 0}, {0, 0, 60}), "B", 1);
  QORSoftwareConfiguration configuration;
  QORUnicodeString document;
  std::unique_ptr<QORMSOUtilities>(QORCreateMSOUtilities(&configuration))
      ->CreateKQIJsonString(std::vector<const QORMLOLayerInfo*>{&flat, &upright}, document);
  unsetenv("VRK_QWT_OUT");
  // Takes the first face of a layer. For the torn one this is the larger sheet, the one that is
  // crossed.
  auto tag = [](const QORMLOLayerInfo& layer) {
    return std::to_string(layer.GetLayerBody()->GetFaces()[1]->GetPersistentTag());
  };
  EXPECT_EQ(Read("Plates_CheckLayers_InteractiveDebugData_Intersections.csv"),
            "Plates,B,A," + tag(upright) + "," + tag(flat) + ",1\n");
  // One intersection and two cracks.
  EXPECT_EQ(Read("Plates_RQE_InteractiveDebugData_KPIs.csv"), "Plates,1,2,0,0") << "both sides of the crack";
  EXPECT_EQ(QORMLODebugPolyMorphIsAllFastRun(document), true) << "the next scenario starts anew";
}

// A layer of two faces with a crack between them, whose both sides count.
TEST_F(Campaign, WritesItsAssessmentWhenThatIsAskedFor) {
  const Level whole(Pilot::RQE_AUGMENTEDDUMPFORASSESSMENT, 1), measured(Pilot::CHECKLAYERS_CRACKS, 0);
  // The sheets meet at x = 50 without being joined, so the tear has two borders.
  const QORMLOLayerInfo torn(OnShells({Shapes::Sheet(&factory, {0, 0, 0}, {50, 0, 0}, {0, 60, 0}),
                                       Shapes::Sheet(&factory, {50, 0, 0}, {10, 0, 0}, {0, 60, 0})})
                                 .skin,
                             "Ply", 1);
  QORSoftwareConfiguration configuration;
  QORUnicodeString document;
  setenv("VRK_QWT_OUT", folder.c_str(), 1);
  std::unique_ptr<QORMSOUtilities>(QORCreateMSOUtilities(&configuration))
      ->CreateKQIJsonString(std::vector<const QORMLOLayerInfo*>{&torn}, document);
  unsetenv("VRK_QWT_OUT");
  // The texts are searched for, not compared as a whole, because other text comes before them. The
  // last one repeats the three totals: 0 intersections, then 2 and 2 for cracks and faces.
  for (const auto& [file, text] : {std::pair{"Cracks", "\nNumber of cracks : 2\nLayer name,Nb cracks\nPly,2\n"},
                                   {"Topology", "\nNumber of faces : 2\nLayer name,Nb faces\nPly,2\n"},
                                   {"Intersections", "\nNumber of intersections : 0\n"},
                                   {"AllMetrics", ",0,2,2\n"}})
    EXPECT_NE(Read(std::string("RQE_ForAssessment_") + file + ".csv").find(text), std::string::npos) << file;
}
