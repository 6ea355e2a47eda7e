#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Topology/ShapeHistory.h"

namespace cutting {

/// Whether a cut has left sound cells that fit together. What it left alone is as sound as it was: only what is new to
/// the bodies is looked at, and how all faces join.
bool IsSound(const TopoDS_Shape& iShape, const QORShapes& iBodies);

}  // namespace cutting
