#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Face.hxx>

namespace skins {

/// The part of its surface that a face takes up, in parameters.
struct FaceBounds {
  explicit FaceBounds(const TopoDS_Face& iFace);
  double u0 = 0, u1 = 0, v0 = 0, v1 = 0;
};

/// A copy whose edges know their way in it, where it is plane: OCCT else finds it anew for every question.
TopoDS_Face WithPlaneCurves(const TopoDS_Face& iFace);

}  // namespace skins
