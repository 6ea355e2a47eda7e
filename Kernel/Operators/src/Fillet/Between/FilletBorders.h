#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Shape.hxx>

namespace fillets {

/// Where the rail of a strip leaves a corner in line with another border of its face, the splines may cross by less
/// than their tolerance. Nothing is wrong with the shape then, but no mesher can fill the face. Such rails are held on
/// their own side; edges that the shape had before stay as they are.
void HoldBorders(const TopoDS_Shape& iBefore, const TopoDS_Shape& iRounded);

}  // namespace fillets
