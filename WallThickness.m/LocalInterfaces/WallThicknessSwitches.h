#pragma once
#include "Base/System.h"
#include "Base/Trace.h"

/// Switches of the environment, read once when the library loads. Those in the first block are for debugging: without
/// debug mode they are 0.
struct WallThicknessSwitches {
  const int traces = QORMathDebug::integerGetEnv("wtatraces");
  const double comparedBelowMaximum =
      QORMathDebug::doubleGetEnv("wtamaxsphere");  // which vertices runs are compared at
  const int differencesAreAllowed = QORMathDebug::integerGetEnv("WTAQWT_DisallowCheckerToCauseKO");

  const int compareRuns = Read("wtadbgcompare", 0);
  const int fullEdges = Read("wtafulledges", 1);     // edges of faceted faces may have one face only
  const int adapter = Read("wtaadapter", 1);         // how faceted bodies are read
  const int orientation = Read("wtaadapterori", 0);  // 1: their triangles and normals look into the matter
  const int refiner = Read("wtarefiner", 1);         // 0: no longest side; above 1: times the one asked for
  const int normals = Read("wtanormalcomputer", 1);  // of faceted bodies, computed again after refining
  const int bitangency = Read("wtabitangfix", 0);
  const int boxMargin = Read("wtaaabbboxinflate", 2);  // times the sag
  const int meshCurvature = Read("wtaphcurvature", 0);
  const int pushTriangles = Read("wtaspherepushtri", 0);
  const int vertexRecords = Read("wtavtxinfo", 0);

 private:
  static int Read(const char* iName, int iPreset);
};
extern const WallThicknessSwitches wallThicknessSwitches;

/// A line of the trace, to be ended by the caller; for those who looked whether traces are on.
QORVUXOutput& WallThicknessTrace(const char* iOperation);
