#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Topology/ShapeHistory.h"

namespace cutting {

/// Cells of bodies, sorted by whether they may come closer than a gap to a cell of another body, by body.
struct NearAndFar {
  std::vector<QORShapes> near, far;
};
NearAndFar Sort(const std::vector<QORShapes>& iBodies, double iGap);

}  // namespace cutting
