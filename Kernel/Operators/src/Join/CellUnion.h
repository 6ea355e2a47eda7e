#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Join/EdgeUnion.h"
#include "Join/FaceUnion.h"

namespace cutting {

/// The shape with one cell in place of each group of faces and each run of edges. What neither holds stays the same
/// object, and nothing that was given is modified. Without any the history is empty.
QORShapeOutcome United(const TopoDS_Shape& iShape, const FaceUnion& iFaces, const EdgeUnion& iEdges);

}  // namespace cutting
