#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>

namespace middles {

/// Where a wall goes on thicker or thinner its middle jumps: a strip across the sheet along such a border, so far to
/// either side. Null where the border bends in a way that no plane, cylinder or cone follows.
TopoDS_Shape RiserAt(const TopoDS_Face& iSheet, const TopoDS_Edge& iBorder, double iHeight);

}  // namespace middles
