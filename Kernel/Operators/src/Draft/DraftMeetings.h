#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Face.hxx>

namespace drafts {

/// Whether two faces that carry rough triangles run through each other, or lie on each other. Where the triangles cross
/// both surfaces are asked for the place that they share: finer triangles, or an exact section, take a thousand times
/// as long. What lies along a border that both share does not count.
bool RunThroughEachOther(const TopoDS_Face& iOne, const TopoDS_Face& iOther);

}  // namespace drafts
