// What a run tells and shows to who looks for a fault in it.
#include <gtest/gtest.h>

#include "Base/VersionLevels.h"
#include "QORAutoMidSurfaceOpe.h"
#include "Run/Operation.h"
#include "Support/Ledger.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shown.h"
#include "ThinSolids.h"

namespace {

QORBody* PlateWithWalls(QORGeoFactory* iFactory) {
  QORBody* plate = Shapes::Box(iFactory, 100, 60, 2);
  for (const double place : {20, 50, 80})
    plate = Shapes::Combined(iFactory, 1, plate, Shapes::Box(iFactory, 2, 60, 21, {place, 0, 1}));
  return plate;
}

struct ElementsCase {
  const char* name;
  QORBody* (*make)(QORGeoFactory*);
  short level;
  bool withFramework;
  std::vector<std::pair<const char*, int>> lines;  // and how often they come
};
const ElementsCase elementsCases[] = {
    // Three walls on a plate, which has four bays above and one face below.
    {"Framework",
     PlateWithWalls,
     QORVUXVersionLevel_Newest,
     true,
     {{"  _microJunctionType : TJunction\n", 3},
      {"  _macroJunctionType : MacroStructureJunction\n", 1},
      {"  _ListOfUpNodes : QORAutoMidSurfaceNode_2 QORAutoMidSurfaceNode_3 QORAutoMidSurfaceNode_4 "
       "QORAutoMidSurfaceNode_5\n",
       1},
      {"  _ListOfDownJunctions :\n", 1},
      {"  _junctionsType : TJunction\n", 3},
      {"  ExactPairing - Grp{", 3 + 4},
      {"   MinDist=2   MaxDist=2   ", 3 + 4},
      {"  _MinDist : 2     _MaxDist : 2     _AverageDist : 2     _OffsetDist : 1\n", 3 + 4},
      {"  _ListOfConnectedArcs :", 1},
      {"  _PercReconnection : 100%\n", 3}}},
    {"OlderFramework", PlateWithWalls, 16015, true, {{" ( StructureJunction )\n", 1}, {" ( TJunction )\n", 3}}},
    // The last that joined walls kind by kind, round holes in the corners: three walls and three junctions at each.
    {"OlderBox",
     ThinSolids::OpenBox,
     16015,
     false,
     {{" ( LJunction )\n", 8},
      {"  _ListOfHole : ", 4},
      {"QORAutoMidSurfaceMacroHole : \n  _listOfHoles :", 1},
      {" MinimalZone#", 4 * 3},
      {" JunctionSetBO#", 4 * 3},
      {"  _BuildStatus   : Complete\n", 5}}},
};

}  // namespace

class ElementsOf : public testing::TestWithParam<ElementsCase> {};
TEST_P(ElementsOf, ARunTellWhatTheyAre) {
  OneRun run;
  auto* const operation = new QORAutoMidSurfaceOpeImpl(&run.factory, GetParam().make(&run.factory), nullptr);
  QORAutoMidSurfaceOpe middle(&run.factory, run.data, operation);
  QORkyvAutoMidSurfaceContext& context = *operation->GetContext();
  context._Pilot.Init(GetParam().level);
  context._Pilot.Set(QORAutoMidSurfacePilot::ForceStructureRecog, GetParam().withFramework);
  middle.SetAutoMaxThickness(1);
  middle.Run();
  middle.GetJunctionSets();
  QORVUXOutput output("", 3);
  for (int i = 0; QORkyvChainMaster* const chain = context.GetChain(i); i++)
    for (QORkyvAlgoElt* element = nullptr; (element = NextElt(chain, element));) element->DumpObj(output, 0, 0);
  for (const auto& [line, times] : GetParam().lines) EXPECT_EQ(CountWords(output.Get(), line), times) << line;
}
INSTANTIATE_TEST_SUITE_P(AutoMidSurface, ElementsOf, testing::ValuesIn(elementsCases),
                         [](const auto& iCase) { return iCase.param.name; });

TEST(StepsOfARun, LeaveBodiesToThoseWhoAsk) {
  OneRun run;
  const Wishes wishes{{"QORVUXDebug", "2"},
                      {"QORAutoMidSurfacePilot", "GetEnv"},
                      {"QORAutoMidSurface_DebugFacesGroups", "1"},
                      {"QORAutoMidSurface_DebugJunctions", "1"},
                      {"QORAutoMidSurface_DebugMMS", "1"},
                      {"QORAutoMidSurface_DumpPilot", "1"}};
  QORVUXOutput levels("", 3);
  QORVUXOutput* const before = QORVUXOutput::SetCurrent(&levels);
  const std::unique_ptr<QORAutoMidSurfaceOpe> middle(
      QORCreateAutoMidSurfaceOperator(&run.factory, run.data, PlateWithWalls(&run.factory)));
  QORVUXOutput::SetCurrent(before);
  EXPECT_EQ(CountWords(levels.Get(), "[AUTOMIDSURFACE_DBG_DebugMMS] = 1\n"), 1) << levels.Get();
  middle->SetAutoMaxThickness(1);
  middle->Run();
  std::map<std::string, int> kinds;  // how many faces are shown of each
  for (const auto& [name, body] : ShownIn(run.factory))
    if (const size_t number = name.find('#'); number != std::string::npos)
      kinds[name.substr(0, number) + name.substr(std::min(name.find_first_not_of("0123456789", number + 1),
                                                          name.size()))] += body->GetFaces().Size();
  const std::map<std::string, int> expected = {{"FaceGroup", 2 * (3 + 4)},   {"Junction_TJunction", 3 * 5},
                                               {"Junction_HullJunction", 5}, {"Junction_MacroHullJunction", 5},
                                               {"MMS-MidSurfaceMinimal", 3}, {"Node", 1 + 4 + 3 * 2}};
  EXPECT_EQ(kinds, expected);
}

TEST(StepsOfARun, ShowEdgesInTheirColour) {
  OneRun run;
  QORBody* const box = Shapes::Box(&run.factory, 10, 20, 30);
  auto* const operation = new QORAutoMidSurfaceOpeImpl(&run.factory, box, nullptr);
  const QORAutoMidSurfaceOpe middle(&run.factory, run.data, operation);
  QORListPtrQORCell cells;
  QORListPtrQOREdge edges;
  box->GetCells(1, cells);
  for (QORCell* edge : cells) edges.Append(edge->CastToEdge());
  const QORAutoMidSurfaceDebug& debug = operation->GetContext()->_Debug;
  ASSERT_NE(debug.CreateDebugBody(edges, "Rims", "seen by nobody", QORAutoMidSurfaceDebug::Red), nullptr);
  EXPECT_EQ(CountShown(run.factory, "Rims", 1), 12);
  int red, green, blue;
  QORVUXDebug::GetColor(edges[12], red, green, blue);
  EXPECT_EQ(red, 15);
  EXPECT_EQ(green + blue, 0);
}

// An angle drawn along its length: its ends are two L, and those of its legs two rectangles.
TEST(StepsOfARun, ShowWhyAPartIsAProfile) {
  OneRun run;
  const Wishes wishes{{"QORVUXDebug", "2"},
                      {"QORAutoMidSurfacePilot", "GetEnv"},
                      {"QORAutoMidSurface_CastedParts", "2"},
                      {"QORAutoMidSurface_DebugBodyAnalyzer", "1"}};
  QORBody* const angle = Shapes::Bar(
      &run.factory, {{0, 0, 0}, {50, 0, 0}, {50, 0, 2}, {2, 0, 2}, {2, 0, 40}, {0, 0, 40}, {0, 0, 0}}, {0, 200, 0});
  const std::unique_ptr<QORAutoMidSurfaceOpe> middle(QORCreateAutoMidSurfaceOperator(&run.factory, run.data, angle));
  middle->SetAutoMaxThickness(1);
  middle->Run();
  EXPECT_EQ(CountShown(run.factory, "PlanarShape#4", 2), 1);
  EXPECT_EQ(CountShown(run.factory, "PlanarShape#5", 2), -1);
  EXPECT_EQ(CountShown(run.factory, "PlanarShapePair#1", 1), 2 * 6);
  EXPECT_EQ(CountShown(run.factory, "InputOBB", 1), 12);
  EXPECT_NEAR(Measures::Length(ShownIn(run.factory)["MainExtrusionDirection"]), 200, 1e-6);
  QORMathBox arrow;
  double alongX, alongY, alongZ;
  ShownIn(run.factory)["PlanarShapeDir#1"]->GetBox(arrow);  // at one end of the angle
  arrow.GetSides(alongX, alongY, alongZ);
  EXPECT_NEAR(alongY, 3, 1e-3);
}
