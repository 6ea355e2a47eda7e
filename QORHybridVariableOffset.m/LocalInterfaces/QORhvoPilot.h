#pragma once
#include <memory>

#include "Base/Trace.h"

/// What the version level of the caller and the debug switches decide; read once for each run.
class QORhvoPilot {
 public:
  explicit QORhvoPilot(short iLevel);

  short TestBetterWireList = 0, TestCompositeSharpEdge = 0, TimeConsuming = 0;
  short DevR15Healing = 0, CheckInputBodies3DBox = 0, WeaklySharpEdgeError = 0, NewConstraintComputer = 0;
  short DevR18TrimExtrapol = 0, BetterConstraintWiresCreationLevel = 0, CheckInputOverlap = 0;
  short SharpMediumCurveDetection = 0, RobustSplit = 0, StabilzeImpliceVertexValue = 0, BetterDistrictAndSector = 0;
  short TolerantExtrapol = 0, ITPSnapping = 0;
  short WarningInternalLoop = 0, NanoScale = 0, TopoHealing = 0;
  short RobustSplitDiagnosis = 0;  // 0 to 7
  short NulOffsetSplitter = 0;     // 0 to 2
  short ConstraintPrioritize = 0;  // 0 to 2
  short AutoSplitRulesLevel = 0, RedundantVertices = 0;
  short ThickSurfaceLevel = 0;  // 0 to 2
  short FadingEdgesManagement = 0;
  short SubBodyRobustness = 0;  // 0 to 5
  short AnomaliesLevel = 0;     // 0 to 6

  /// Where dumps of all elements go, by kind and in the order in which they were made; null when nobody asked for them.
  std::shared_ptr<QORVUXOutput> OpenDump(const char* iSuffix) const;
  std::shared_ptr<QORVUXOutput> OpenChronologicalDump(const char* iSuffix) const;
};
