#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Shape.hxx>

namespace cutting {

/// Gives the faces of a shape triangles, which stay with them.
void Mesh(const TopoDS_Shape& ioShape, double iSag, double iAngle);

}  // namespace cutting
