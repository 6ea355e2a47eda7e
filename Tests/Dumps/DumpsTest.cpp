// What operators tell of a run, for who looks for a fault in it.
#include <gtest/gtest.h>

#include <cstdlib>
#include <map>

#include "Base/System.h"
#include "Base/Trace.h"
#include "Support/OneRun.h"
#include "Support/RecordedCase.h"
#include "Support/RecordedOutput.h"

namespace {

// Texts to look for in the three dumps of one operator. An entry may leave the later ones empty.
// An empty `came` asks for nothing, as it is found in any text, but an empty `recorded` demands
// that the record tells nothing: AutoFillet gives only its two radii, so its record must read back
// empty.
struct Told {
  const char *asked, *came = "", *recorded = "";
};

// Of each recorded operator a line that follows from what it was given (RecordedCases.cpp), one of its result, and one
// of what its record keeps beside the body. Those that are not here tell nothing.
const std::map<std::string, Told> kTold = {
    {"AutoDraftOnParting", {"Draft Angle : 2deg\n"}},
    {"AutoDraftPreview", {"Preview Mode : YES\n"}},
    {"AutoFillet", {"Convex Radius : 0.5\nConcave Radius : 1\n"}},
    {"AutoFilletWithParting", {"Keep Faces : \n"}},
    {"AutoFilletInSteps", {"Convex Radius : 0.2\nConcave Radius : 0.3\n"}},
    {"FilletOnPlies", {"Convex Radius = [0.4, 0.6]"}},
    {"FilletWithBlend", {" Radius=2\n"}},
    {"MidSurfaceOfBox", {"SET AUTO_MAX_THICKNESS 1\n", "NB MIDSURFACE FACES = 5\n", "L JUNCTIONS \t: 8/8"}},
    {"MidSurfaceOfRibbedPlate", {"SET MAX_THICKNESS 3\n", "T JUNCTIONS \t: 3/3", "T JUNCTIONS \t: 3/3"}},
    {"DeformAndConnect", {"QORDeformAndConnect"}},
    {"ShellUnfold", {"No. of edges to tear: 1\n"}},
    {"ShellExpansion", {"Symmetry Normal         : (0, 1, 0)\n"}},
    {"ShellExpansionTransfer", {"Reference Vector        : (1, 0, 0)\n"}},
    {"FuzzyOffset", {"_ClientOffsetVal = 5\n", "User Deviation = 0.5\n"}},
    {"FuzzyThickSurface", {"_ClientOffsetVal = 2\n", "User Deviation = 0.3\n"}},
    {"FuzzySimplify", {"SET  USER_DEVIATION   0.2\n", "User Deviation = 0.2\n"}},
    {"ParallelsOverBentSheet", {"Number of Parallels : 8\noffset distance : 4\n", "Body  : "}},
    {"HybridOffsetCorner", {"# 2 constant areas"}},
    {"HybridOffsetBand", {"# 1 variable area"}},
    {"HybridOffsetThickSurface", {"# 1 variable area"}},
    {"HybridOffsetSplit", {"SideSelectMode = TRUE\n"}},
    {"HybridOffsetConstraints", {"SET CST_SHELL"}},
    {"JunctionSolverTray", {"SET EXTRAPOLATION_LENGTH  1.25\n", "SET EXTRAPOLATION_LENGTH  1.25\n"}},
    {"LayersOverDroppedPly", {"Number of Input Layer Infos: 3\n", "Number of faces: 3\n", "    Number of faces: 2\n"}},
    {"LayersTopology", {"-- Number of layers : 3\n", "---- TopoFace list (3) ----\n", "---- TopoFace list (3) ----\n"}},
    {"LayerTransitionZone",
     {"QORTopTransitionZone", "Number of Transition Zone (OK, PARTIAL) : 1\n",
      "Total Number of Limit Points            : 2\n"}},
    {"LayerSampling",
     {"LayerName : Outer\nMaterialThickness : 1.5\n", "GlobalSamplingValue", "GlobalSamplingValue : 5\n"}},
    {"LayersChecked",
     {"Intersections : True | 2 layers\n", "Intersections number = 1\n", "Intersections number = 1\n"}},
    {"SkinsOffset", {"OffsetValue = 5\n", "NbAreaOK :   2/2 (100%)\n"}},
    {"SkinMorphed", {"QORTopPolyMorphing"}},
    {"UnfoldedAero", {"WhichSens    :FlattenToFolded\n"}},
    {"UnfoldedAeroOnSpines", {"DistanceToProject    :5\n"}},
    {"ProjectionWireWire", {"QORProjectionWireWire"}},
    {"WireDisconnection", {"pPlane : 2"}},
    {"WallThicknessRay", {"_Method NormalRayMethod\n", "MinThickness = 4\n"}},
    {"WallThicknessSphere", {"_Method SphereMethod\n", "MaxThickness = "}},
};

// The parameter is a pointer to a recorded case, whose make function builds a new operator for
// each test.
class Dumps : public testing::TestWithParam<const RecordedCase*> {};

}  // namespace

/// Else each run would call the tests by other addresses.
static void PrintTo(const RecordedCase* iCase, std::ostream* ioOut) { *ioOut << iCase->name; }

TEST_P(Dumps, TellWhatWasAskedForAndWhatCame) {
  OneRun run;
  const std::unique_ptr<QORTopOperator> operation(GetParam()->make(&run.factory, run.data));
  operation->Run();
  // Three separate texts, so that a line found in one cannot pass for a line of another.
  QORVUXOutput asked("", 3), came("", 3);
  operation->Dump(asked), operation->DumpOutput(came);
  // Built after the run, since it takes what the operator then holds. The third text comes from
  // this stream and not from the live result.
  RecordedOutput recorded(*operation);
  QORVUXOutput read("", 3);
  operation->DumpOutput(recorded.stream, read, recorded.version);
  const auto told = kTold.find(GetParam()->name);
  if (told == kTold.end()) {
    // An operator without an entry must be silent about its input and its record. Its result is
    // not looked at here, so output in `came` alone does not fail the test.
    for (const QORVUXOutput* text : {&asked, &read}) EXPECT_STREQ(text->Get(), "") << "a line of it is missing above";
    return;
  }
  EXPECT_NE(std::string(asked.Get()).find(told->second.asked), std::string::npos) << asked.Get();
  EXPECT_NE(std::string(came.Get()).find(told->second.came), std::string::npos) << came.Get();
  EXPECT_NE(std::string(read.Get()).find(told->second.recorded), std::string::npos) << read.Get();
  // Holds both ways: a record that tells something needs a text in the table, and a text in the
  // table needs a record. The search above would let the first case through, because an empty text
  // is always found.
  EXPECT_EQ(*told->second.recorded == 0, *read.Get() == 0) << read.Get();
}
// The name of the case becomes part of the test's name, so it has to be unique and made of
// letters, digits and underscores, as Google Test requires.
INSTANTIATE_TEST_SUITE_P(All, Dumps, testing::ValuesIn(RecordedCase::All()),
                         [](const auto& info) { return std::string(info.param->name); });

// Three rectangles in a row, of which the middle one goes over from 2 to 4, have ten edges and two lines between them.
// Two at a right angle, of 2 and 3, have seven edges, and one of these is sharp.
TEST(ElementDumps, TellOfWhatAnOffsetByAreasIsMadeOf) {
  constexpr const char* kWish = "QORHybridVariableOffset_AllRepsOutputPath";
  // Runs the one case of that name and returns what was written to the current output meanwhile.
  // An unknown name runs nothing and gives an empty text, so that the searches below fail.
  const auto elementsOf = [](const std::string& iCase) {
    OneRun run;
    QORVUXOutput output("", 3);
    // The former output has to come back before this function returns, because `output` is local
    // and would be gone.
    QORVUXOutput* const before = QORVUXOutput::SetCurrent(&output);
    for (const RecordedCase* one : RecordedCase::All())
      if (one->name == iCase) std::unique_ptr<QORTopOperator>(one->make(&run.factory, run.data))->Run();
    QORVUXOutput::SetCurrent(before);
    return std::string(output.Get());
  };
  QORVUXActivateDebug(nullptr);  // else the variable means nothing
  // The variable counts for the whole process, so it is set only around the two runs and taken
  // away before anything is checked.
  setenv(kWish, "console", 1);
  const std::string band = elementsOf("HybridOffsetBand"), corner = elementsOf("HybridOffsetCorner");
  unsetenv(kWish);
  // Three rectangles of four edges, less one for each of the two shared lines, give 3 x 4 - 2 =
  // 10. Each text is sought by itself, so their order in the output does not matter.
  for (const char* line :
       {"(SubBody)::DumpClass ====> 3 ", "(ItShellB)::DumpClass ====> 3 ", "(LkEdge)::DumpClass ====> 10 ",
        "_SharpnessType = SmoothLinkEdge\n", "_OffsetValue = 2\n", "_OffsetValue = 4\n",
        "(FnlWire)::DumpClass ====> 2 ", "_FinalEndLaw     = 4  IsExplicit = 1\n"})
    EXPECT_NE(band.find(line), std::string::npos) << line;
  // Here one line is shared: 2 x 4 - 1 = 7.
  for (const char* line : {"(SubBody)::DumpClass ====> 2 ", "(LkEdge)::DumpClass ====> 7 ",
                           "_SharpnessType = SharpLinkEdge\n", "_ConstantOffsetValueVsSubBody = 3\n"})
    EXPECT_NE(corner.find(line), std::string::npos) << line;
}
