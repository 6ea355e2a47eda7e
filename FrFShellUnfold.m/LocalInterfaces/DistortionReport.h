#pragma once
#include <functional>

#include "Topology/Body.h"

class FlatMesh;
class UnfoldMesh;

/// How much an unfold strained its shell, in numbers for a test harness; nothing outside one. Two switches of the debug
/// mode ask for it: "_GenerateGlobalDistortionReport" for a line of each run in DistortionReport.csv, in the folder of
/// the harness' logs, and "_GenerateDetailedDistortionReport" for tables of all faces and edges in the scenario's own
/// folder. A line gets first what the mesh tells, then what the bodies tell.
class DistortionReport {
 public:
  using ImageOf = std::function<QORCell*(QORCell*)>;  // in the flat body, null without one

  static bool IsWanted();
  explicit DistortionReport(QORBody* iFolded) : _folded(iFolded) {}

  /// The stiffened mesh is null unless there is one beside that with the least strain. With images the lengths in the
  /// flat body stand in the tables, too.
  void GenerateDistortionReport(const UnfoldMesh& iMesh, const FlatMesh& iFlat, const FlatMesh* iStiffened,
                                const ImageOf& iImageOf) const;
  void GenerateExactDistortionReport(const ImageOf& iImageOf) const;
  /// Whether triangles could be stiffened: a line in ARAPMeshStatus_Report.csv, beside the other one.
  static void TellOfStiffening(bool iIsDone);
  /// In place of figures: why there are none.
  void TellThatNone(const char* iReason, bool iIsNewLine) const;

 private:
  QORBody* _folded;
};
