#pragma once
#include "Base/System.h"
#include "Base/Trace.h"

/// Switches of the environment, read once when the library loads. Those in the first block are for debugging: without
/// debug mode they are 0.
struct WallThicknessSwitches {
  const int traces = QORMathDebug::integerGetEnv("wtatraces");
  const double nearMaximum = QORMathDebug::doubleGetEnv("wtamaxsphere");  // what still counts as thickest
  const int differencesAreAllowed = QORMathDebug::integerGetEnv("WTAQWT_DisallowCheckerToCauseKO");

  const int compareRuns = Read("wtadbgcompare", 0);
  const int fullEdges = Read("wtafulledges", 1);  // edges of faceted faces may have one face only
  const int refiner = Read("wtarefiner", 1);      // 0: no longest side; above 1: times the one asked for

 private:
  static int Read(const char* iName, int iPreset);
};
extern const WallThicknessSwitches wallThicknessSwitches;

/// A line of the trace, to be ended by the caller; for those who looked whether traces are on.
QORVUXOutput& WallThicknessTrace(const char* iOperation);
