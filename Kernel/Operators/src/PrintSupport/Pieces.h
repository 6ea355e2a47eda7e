#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <functional>

#include "Topology/ShapeHistory.h"

namespace printing {

/// Solids, of which those that meet are made one. Where that fails the later one is left out and counted.
QORShapes Fused(const QORShapes& iSolids, double iResolution, const std::function<void()>& iPoll, int& ioLeftOut);

/// The first shape without the second one; null when nothing is left. Raises a Standard_Failure where that fails.
TopoDS_Shape Without(const TopoDS_Shape& iShape, const TopoDS_Shape& iTaken, double iResolution);

}  // namespace printing
