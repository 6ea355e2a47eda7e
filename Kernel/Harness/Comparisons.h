#pragma once
#include "Base/CellLists.h"

class QORBody;
class QORGeoFactory;
class QORVUXOutput;

class QORExport QORCXLog {
 public:
  /// Number of objects that are unsound; the output for errors names them.
  static int check(QORGeoFactory* iFactory, const QORListPtrQORIVUXObject& iObjects, const char* iCaller);
};

class QORExport NewTopoProtectedUtilities {
 public:
  /// Whether both have the same cells in the same places, joined in the same way.
  static bool BodyMapping(QORBody* iResult, QORBody* iReference, double iTolerance, QORVUXOutput& ioOut, int = 0);
};
