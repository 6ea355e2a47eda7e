#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Bnd_Box.hxx>
#include <TopoDS_Shape.hxx>

namespace cutting {

/// The box of a cell, without its triangles. Most faces of a part are asked for theirs again and again in one run.
Bnd_Box BoxOf(const TopoDS_Shape& iCell);

}  // namespace cutting
