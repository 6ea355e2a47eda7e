#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <vector>

#include "Topology/ShapeHistory.h"

namespace skins {

/// One side of a closed contour: a wire, and the skin that goes on beyond it when the fill is to leave it tangentially.
struct FillSide {
  TopoDS_Shape wire;
  TopoDS_Shape support;  // may be null
  bool tangent = false;
};

struct ContourFill {
  QORShapeOutcome outcome;
  double deviation = 0;  // largest distance between the sides and the surface
  double angle = 0;      // largest angle to the supports of the tangent sides
};

struct ContourOptions {
  double tolerance = 1e-3, angle = .02;
  QORShapes holes = {};    // closed wires inside the contour
  bool exactOnly = false;  // no patches and plates
  bool hasPlates = true;   // they fit nearly any contour, but may take a minute
  bool mustFit = false;    // one that misses the tolerance is of no use: not worth the longest effort
};

/// One face that spans a contour; the sides are given in cyclic order. Exact surfaces come first: a plane, a neighbour
/// that goes on, a sphere, a cylinder; then patches over 3 and 4 sides, then plates of growing effort. The best one
/// comes back even when it misses the tolerance: ask the deviation. Seen against its normal, the face lies on the left
/// of the first side.
///
/// History: cells of the sides → cells of the border (23) and, edges only, the face (21).
ContourFill FillContour(const std::vector<FillSide>& iSides, const ContourOptions& iOptions = {});

}  // namespace skins
