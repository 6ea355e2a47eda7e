#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Shape.hxx>

namespace cutting {

/// Whether a face bounds two solids of the shape. Its normal leaves the matter of one of them only.
bool ShareWalls(const TopoDS_Shape& iSolids);

}  // namespace cutting
