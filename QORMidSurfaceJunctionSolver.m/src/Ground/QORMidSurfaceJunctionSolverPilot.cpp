/*
 * Keeps the switches that steer a run. Init sets each one from the version level or a fixed
 * default and then lets Read replace it from the environment. Read does so only if the constructor
 * found GetEnv in the variable named after the class.
 */
#include "QORMidSurfaceJunctionSolverPilot.h"

#include <cstdlib>
#include <cstring>
#include <string>

#include "Base/System.h"
#include "Base/VersionLevels.h"

/// Two halves of a junction that share the border of a hole become one junction.
inline constexpr short QORVUXVersionLevel_AutoMidSurface_RibJunctionWire = 16029;

QORMidSurfaceJunctionSolverPilot::QORMidSurfaceJunctionSolverPilot() {
  const char* const mode = QORMathDebug::stringGetEnv("QORMidSurfaceJunctionSolverPilot");
  _ReadEnvironment = mode && std::strstr(mode, "GetEnv");
}

void QORMidSurfaceJunctionSolverPilot::Read(const char* iName, short& ioSwitch) const {
  if (!_ReadEnvironment) return;
  const std::string variable = std::string("QORMidSurfaceJunctionSolver_") + iName;
  // A variable that is set but holds no number gives 0, which turns the switch off.
  if (const char* const text = QORMathDebug::stringGetEnv(variable.c_str())) ioSwitch = short(std::atoi(text));
}

void QORMidSurfaceJunctionSolverPilot::Init(short iVersionLevel) {
  // Level 16028 gives 0 and 16029 gives 1.
  _Initialization = iVersionLevel >= QORVUXVersionLevel_AutoMidSurface_RibJunctionWire;
  _Simplify = _AssembleManifolds = 1;
  _ShowDebugBodies = 0;
  Read("Initialization", _Initialization);
  Read("Simplify", _Simplify);
  Read("AssembleManifolds", _AssembleManifolds);
  Read("ShowDebugBodies", _ShowDebugBodies);
}
