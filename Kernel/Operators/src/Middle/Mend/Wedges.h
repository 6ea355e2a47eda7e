#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Shape.hxx>

namespace middles {

/// The middle without small faces in the angle between two walls that part there, as a tab bent up out of its plate
/// does beside what is left of that: both go on beyond, with a border each. Null where there are none.
TopoDS_Shape WithoutWedges(const TopoDS_Shape& iMiddle, double iThickness);

}  // namespace middles
