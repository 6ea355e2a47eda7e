/*
 * Switches for parallels that are read from the environment. Each is kept in a static, so the
 * first call settles it for the process.
 */
#include "AutoParallel/AutoParallelEnv.h"

#include <cstdlib>

#include "Base/System.h"

AutoParallelEnv::ResultMode AutoParallelEnv::GetResultMode() {
  static const int mode = QORMathDebug::integerGetEnv("VUX_AutoPar_ResultMode");
  // A number outside the range counts as OnFaces.
  return mode >= PointsOnly && mode <= AlwaysProjected ? ResultMode(mode) : OnFaces;
}

bool AutoParallelEnv::GetSingleResultBody() {
  static const bool on = QORMathDebug::integerGetEnv("VUX_AutoPar_SingleResultBody") == 1;
  return on;
}

bool AutoParallelEnv::GetForceFallbackCreation() {
  static const bool on = QORMathDebug::integerGetEnv("VUX_AutoPar_Force_FallbackCreation") != 0;
  return on;
}

bool AutoParallelEnv::GetNoFallback() {
  static const char* const text = QORGetEnv("VUX_AutoPar_No_Fallback");
  // Text that does not begin with a number gives 0, which is off.
  static const bool on = text && std::atoi(text) != 0;
  return on;
}
