#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Sweep/SweptSurface.h"
#include "Topology/ShapeHistory.h"

namespace skins {

/// Faces that look along the way here and against it there, and edges between faces of which one looks along it and one
/// against it. There a profile would cover the same places twice, and its solid would cross itself.
QORShapes FoldsOf(const TopoDS_Shape& iProfile, const SweepWay& iWay);

}  // namespace skins
