#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Topology/ShapeHistory.h"

namespace cutting {

/// What a cut has changed: faces, free edges and free vertices that are not in the bodies, the faces without the holes
/// that were there before. Cells are shared with the shape, faces may be copies.
TopoDS_Shape NewParts(const TopoDS_Shape& iShape, const QORShapes& iBodies);

/// Whether a cut has left sound cells that fit together. What it left alone is as sound as it was: only what is new is
/// looked at, and how all faces join.
bool IsSound(const TopoDS_Shape& iShape, const QORShapes& iBodies);

/// The new faces that make it unsound. To ask for all of the shape takes as long as many a cut.
QORShapes FindUnsound(const TopoDS_Shape& iShape, const QORShapes& iBodies);

}  // namespace cutting
