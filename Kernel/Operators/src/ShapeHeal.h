#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Topology/ShapeHistory.h"

namespace cutting {

/// Largest distance between the curve of an edge and its curves on faces.
double GapOf(const TopoDS_Shape& iEdge, const QORShapes& iFaces);

struct EdgeGap {
  TopoDS_Shape edge;
  double gap;
};

/// Edges whose faces meet a little beside them, laid anew along the curve in which the surfaces meet. Surfaces stay.
/// With edges given only these. What keeps a gap above the tolerance is listed.
QORShapeOutcome CloseGaps(const TopoDS_Shape& iShape, const QORShapes& iEdges, double iTolerance,
                          std::vector<EdgeGap>& ioLeft);

}  // namespace cutting
