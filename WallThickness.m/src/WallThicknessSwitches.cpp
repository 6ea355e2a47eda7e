/*
 * Reads integer switches from the environment, where an unset name gives its preset and
 * non-numeric text gives 0.
 */
#include "WallThicknessSwitches.h"

#include <cstdlib>

const WallThicknessSwitches wallThicknessSwitches;

int WallThicknessSwitches::Read(const char* iName, int iPreset) {
  const char* text = QORGetEnv(iName);
  return text ? std::atoi(text) : iPreset;
}

QORVUXOutput& WallThicknessTrace(const char* iOperation) { return QORVUXOutput::GetOut() << " 1" << iOperation; }
