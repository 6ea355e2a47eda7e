#pragma once

class QORWallThicknessPolyhedralBody;

/// Compares all runs of a process when it ends: where is the wall thickest, and does the place depend on the mesh? For
/// who sets "wtadbgcompare"; the output goes to the trace.
class QORWallThicknessDebug {
 public:
  /// Keeps a copy of the result.
  static void AddRun(double iSag, double iStep, const QORWallThicknessPolyhedralBody* iBody);
  static int CompareAll();
};
