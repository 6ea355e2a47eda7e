#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/FilletLowLines.h"

/// What the balls of a fillet find when they come, before any strip is laid: chamfers that they pass have given way to
/// sharp edges. Over low walls two balls touch each other; the lines of their strips are here already.
struct QORFilletGround {
  QORShapeOutcome made;  // no shape: nothing gives way
  struct Edge {
    TopoDS_Shape edge;
    double radius;
  };
  std::vector<Edge> edges;  // that the balls roll along
  std::vector<fillets::StripLine> lines;
};
QORExport QORFilletGround QORFindFilletGround(const TopoDS_Shape& iShape, const std::vector<QORFilletTarget>& iTargets,
                                              const std::function<void()>& iPoll);
