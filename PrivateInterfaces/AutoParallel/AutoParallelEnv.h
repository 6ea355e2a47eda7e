#pragma once
#include "Base/Export.h"

/// Switches of the parallels in the environment, for debugging; each is read once. All but the last count only in debug
/// mode.
struct QORExport AutoParallelEnv {
  enum ResultMode {
    OnFaces = 0,         // laid on the faces; thrown onto them where that fails
    PointsOnly = 1,      // vertices for a look at them, and no results
    InSpace = 2,         // smooth wires that no face carries
    OnFacesOrNone = 3,   // never thrown
    AlwaysProjected = 4  // never laid
  };
  static ResultMode GetResultMode();       // VUX_AutoPar_ResultMode
  static bool GetSingleResultBody();       // VUX_AutoPar_SingleResultBody: all parallels in one body
  static bool GetForceFallbackCreation();  // VUX_AutoPar_Force_FallbackCreation
  static bool GetNoFallback();             // VUX_AutoPar_No_Fallback

  // For callers that ask: always so.
  static int DisableImprovedDensityOfPoints() { return 0; }
  static int DisableTwistImprovement() { return 0; }
  static int GetBodyMappingOn() { return 0; }
  static int GetMultiSmoothingMode() { return 0; }
  static int GetSkipJournalCheck() { return 0; }
  static int GetSplineMode() { return 0; }
  static bool GetCheckOffsetRange(int&, int&) { return false; }  // leaves both as they are
  static double GetLaidDownTol() { return 0; }                   // the operator's own
};
