#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <gp_Ax3.hxx>
#include <optional>

#include "Walls/Skin.h"

namespace middles {

/// Where a sheet leaves a plate in a bend while the plate goes on, below the sheet or beside it: from there on both
/// share their matter for a while. No cut would tell which is which, so each gets a middle by itself.
struct Branch {
  gp_Ax3
      start;  // at an end of the line in which the upper sides part; Z out of the plate, X along the sheet, Y the line
  double width = 0, thickness = 0;
  double radius = 0;                    // of the inner side of the bend
  TopoDS_Shape plate = {}, sheet = {};  // solids, each as if the other one were not there

  gp_Pnt At(double iX, double iY, double iZ) const;
};
std::optional<Branch> FindBranch(const TopoDS_Shape& iSolid, const walls::Skin& iSkin);

/// Middles of both, joined in the line in which the sheet leaves the plate. Null where they do not meet there.
TopoDS_Shape JoinedAt(const Branch& iBranch, const TopoDS_Shape& iPlate, const TopoDS_Shape& iSheet);

}  // namespace middles
