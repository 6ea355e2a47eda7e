#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Shape.hxx>

namespace middles {

/// The middle without the strips that a plate shares with a sheet that leaves it smoothly: for some micrometres both
/// lie within each other's tolerance. The plate goes on to the line in which they part. Null where there are none.
TopoDS_Shape WithPlainPartings(const TopoDS_Shape& iMiddle, double iThickness);

}  // namespace middles
