/*
 * Fills three tables of small numbers for a run and prints them. The constructor settles once
 * whether variables of the environment may change them; Init then gives each entry its default,
 * which for the topics follows from the level, and lets Override have the last word. Until Init
 * has run, all topic levels are zero, and running it again discards what Set has changed. The
 * static readers stand apart: they ask the environment whatever the constructor found, and one of
 * them feeds back into Init.
 */
#include "Ground/Pilot.h"

#include <cstdlib>
#include <cstring>
#include <string>

#include "Base/System.h"
#include "Base/Trace.h"
#include "Ground/PilotLevels.h"

QORVUXImplementMetaClass(QORAutoMidSurfacePilot, QORVUXVirtual);

namespace {

// Entry i names enumerator i of Test, so a new switch goes to the same place in both lists.
constexpr const char* kTests[] = {"ProjectLevel",
                                  "DumpGraph",
                                  "ExportGraphAsGexf",
                                  "DumpJunctionsToDoc",
                                  "AvoidStepJump",
                                  "SimulationMode",
                                  "HullPattern_LowPassFilter",
                                  "Deactivate5BranchJunctions",
                                  "Deactivate6BranchJunctions",
                                  "DeactivateXJunctions",
                                  "UseFacePairingAnalyzerOpe",
                                  "SuccessRateComputation",
                                  "RunTrimPieces",
                                  "DelayCleanBodies",
                                  "DetectRemainingFillets",
                                  "CleanFacesGroupBorders",
                                  "PairingsTL",
                                  "ProfiledDetection",
                                  "ForceStructureRecog",
                                  "SaveSubLJunctions",
                                  "RunJoinNonManifold"};
// Compares the counts only: two names in swapped places would still compile, and each variable
// would then set the other's switch.
static_assert(std::size(kTests) == QORAutoMidSurfacePilot::NbTest);

constexpr const char* kDebugs[] = {"DebugFacesGroups", "DebugMirrorPlanes", "DebugBodyAnalyzer",
                                   "DebugGraph",       "DebugJunctions",    "DebugMMS",
                                   "DebugPairings",    "ColorizeInputBody", "DumpPilot"};
static_assert(std::size(kDebugs) == QORAutoMidSurfacePilot::NbDebug);

// A variable that is unset, holds 0 or does not start with a number gives 0 in each case, so
// callers cannot tell these apart.
short ReadVariable(const char* iName) {
  char* text = nullptr;
  if (FAILED(QORGetEnvValue(iName, text)) || !text) return 0;
  const short value = short(std::atoi(text));
  std::free(text);
  return value;
}

}  // namespace

QORAutoMidSurfacePilot::QORAutoMidSurfacePilot() {
  const char* const mode = QORMathDebug::stringGetEnv("QORAutoMidSurfacePilot");
  _ReadEnvironment = mode && std::strstr(mode, "GetEnv");
}

// Assigns instead of taking the larger value, so a variable can lower a level as well as raise it;
// text without a number sets 0.
void QORAutoMidSurfacePilot::Override(const char* iName, short& ioLevel) const {
  if (!_ReadEnvironment) return;
  if (const char* const text = QORMathDebug::stringGetEnv(("QORAutoMidSurface_" + std::string(iName)).c_str()))
    ioLevel = short(std::atoi(text));
}

void QORAutoMidSurfacePilot::Init(short iLevel) {
  _Level = iLevel;
  for (int i = 0; i < NbVersioning; i++) {
    // Takes the largest value among the steps reached, so their order does not matter. With value
    // 1 from number 10 and value 3 from number 20, a level of 15 gives 1, and one below 10 leaves
    // 0.
    short& value = _TabOfVersioningVariables[i] = 0;
    for (const QORMidSurfaceLevel& level : kTopics[i].levels)
      if (level.number <= iLevel) value = std::max(value, level.value);
  }
  // The junction solver can be asked for below its level; what its level brings to other topics then comes along.
  const bool isSolverAsked = GetUseJunctionSolverOpeFromEnv();
  // Raises but never lowers: a YPattern of 5 becomes 7, one of 8 stays.
  if (isSolverAsked)
    for (auto [topic, value] : {std::pair{KPattern, short(2)}, {YPattern, short(7)}, {UseJunctionSolverOpe, short(1)}})
      _TabOfVersioningVariables[topic] = std::max(_TabOfVersioningVariables[topic], value);
  // Comes after the solver's raise, so that a variable wins over that too.
  for (int i = 0; i < NbVersioning; i++) Override(kTopics[i].name, _TabOfVersioningVariables[i]);

  std::fill(std::begin(_TabOfTestVariables), std::end(_TabOfTestVariables), short(0));
  const short solver = kTopics[UseJunctionSolverOpe].levels.front().number;
  // Looks at the level and the solver's own variable, not at the table, so overriding
  // UseJunctionSolverOpe above does not change this default.
  _TabOfTestVariables[SuccessRateComputation] = isSolverAsked || solver <= iLevel ? 4 : 3;
  for (int i = 0; i < NbTest; i++) Override(kTests[i], _TabOfTestVariables[i]);

  std::fill(std::begin(_TabOfDebugVariables), std::end(_TabOfDebugVariables), short(0));
  for (int i = 0; i < NbDebug; i++) Override(kDebugs[i], _TabOfDebugVariables[i]);
}

void QORAutoMidSurfacePilot::Dump(QORVUXOutput& ioOut) const {
  ioOut << "+--------------------------+\n|   AutoMidSurface pilot   |\n+--------------------------+\n\n";
  const auto line = [&](const char* iTable, const char* iPrefix, const char* iName, short iValue) {
    ioOut << "   " << iTable << "[AUTOMIDSURFACE_" << iPrefix << iName << "] = " << iValue << "\n";
  };
  for (int i = 0; i < NbVersioning; i++) {
    // These two have always stood in this order.
    const int which = i == FreeFormJunction           ? AutoSkinFillerRobustness
                      : i == AutoSkinFillerRobustness ? FreeFormJunction
                                                      : i;
    // Name and value are both taken by the swapped index, so each value still stands beside its
    // own name.
    line("_TabOfVersioningVariables", "PILOT_", kTopics[which].name, _TabOfVersioningVariables[which]);
  }
  for (int i = 0; i < NbTest; i++) line("_TabOfTestVariables", "TEST_", kTests[i], _TabOfTestVariables[i]);
  for (int i = 0; i < NbDebug; i++) line("_TabOfDebugVariables", "DBG_", kDebugs[i], _TabOfDebugVariables[i]);
}

short QORAutoMidSurfacePilot::GetCastedPartsFromEnv() {
  // Read at the first call and kept for the process: a change of the variable after that goes
  // unnoticed.
  static const short value = ReadVariable("QORDefeaturingMidSurface_CastedParts");
  return value;
}
short QORAutoMidSurfacePilot::GetFlatShapeModeFromEnv() {
  static const short value = ReadVariable("QORMidSurface_FlatShapeMode");
  return value;
}
short QORAutoMidSurfacePilot::GetUseJunctionSolverOpeFromEnv() {
  static const short value = ReadVariable("QORMidSurface_UseJunctionSolverOpe");
  return value;
}
