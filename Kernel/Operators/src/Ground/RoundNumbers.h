#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Shape.hxx>

namespace cutting {

/// Far below what OCCT tells apart, and far above the noise of a turn.
struct RoundingSteps {
  double length = 1e-9;
  double way = 1e-9;    // of directions and parameters
  bool onFaces = true;  // also the curves of edges on their faces: only a change of size leaves them different
};

/// The last digits of a part depend on where it has lain, and on the file that it comes from. Long searches find
/// another way for them. Without these digits, which are far below all tolerances, equal parts are the same, number by
/// number. The shape must be the caller's own, with all its curves and surfaces.
void RoundNumbers(const TopoDS_Shape& ioShape, const RoundingSteps& iSteps = {});

}  // namespace cutting
