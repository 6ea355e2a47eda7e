#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <gp_Ax1.hxx>
#include <gp_XY.hxx>
#include <vector>

#include "Topology/ShapeHistory.h"

namespace outlines {

/// A piece of a profile in heights along the axis and distances from it: a line, or an arc through a third point.
struct ProfilePiece {
  gp_XY from, to, middle;
  bool isArc = false;
  QORShapes origins;  // the faces that reach out so far
};

/// How far bodies reach out from an axis, height by height, as lines and arcs within a tolerance. Each profile begins
/// and ends on the axis; there are several when there is nothing between them.
std::vector<std::vector<ProfilePiece>> TurnedProfiles(const TopoDS_Shape& iBodies, const gp_Ax1& iAxis,
                                                      double iTolerance);

}  // namespace outlines
