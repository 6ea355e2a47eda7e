#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Sweep/SweptSurface.h"
#include "Topology/ShapeHistory.h"

namespace skins {

/// Why a profile has no solid or sheet on its way. Where a face looks along the way here and against it there, or one
/// on this side of an edge and one on that, it would cover the same places twice; a face within its own way covers
/// none. Edges whose sheets would lie on each other fold over as well.
std::vector<QORShapeFault> FoldsOf(const TopoDS_Shape& iProfile, const SweepWay& iWay);

}  // namespace skins
