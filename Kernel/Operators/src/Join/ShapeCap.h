#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Topology/ShapeHistory.h"

namespace cutting {

/// The patch between a face of a body and a chain of edges that runs beyond it on the continuation of its surface, from
/// one point of its border to another. Null when there is no such face.
TopoDS_Shape CapBeyond(const TopoDS_Shape& iBody, const QORShapes& iChain, double iTolerance);

}  // namespace cutting
