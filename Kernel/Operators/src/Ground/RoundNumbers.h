#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Shape.hxx>

namespace cutting {

/// The last digits of a part depend on where it has lain, and on the file that it comes from. Long searches find
/// another way for them. Without these digits, which are far below all tolerances, equal parts are the same, number by
/// number. The shape must be the caller's own, with all its curves and surfaces.
void RoundNumbers(const TopoDS_Shape& ioShape);

}  // namespace cutting
