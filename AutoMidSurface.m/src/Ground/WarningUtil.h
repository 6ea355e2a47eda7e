#pragma once
#include "AutoMidSurface/Objects.h"
#include "Topology/AnyCells.h"

/// Tells the caller where a mid-surface is not what it should be.
class QORExport QORAutoMidSurfaceWarningUtil {
 public:
  /// A message of QORAutoMidSurfaceMessages.h at some cells. The result is a partial one from now on.
  static void AddWarningOnBodies(QORkyvAutoMidSurfaceContext* iContext, const char* iKey, const QORAnyCells& iCells);
  /// A result in one piece that only has cracks narrower than anybody can see is whole.
  static void RemoveMicroHoleWarnings(QORkyvAutoMidSurfaceContext* iContext, QORBody* iResult);
  /// Those of the run become the caller's.
  static void TransferWarnings(QORkyvAutoMidSurfaceContext* iContext);
  /// For an error in place of a partial result: of each warning it has the result first, then the places.
  static void MoveWarningsToErrorManager(QORkyvAutoMidSurfaceContext* iContext, QORBody* iResult);
};
