#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <vector>

#include "Topology/ShapeHistory.h"

namespace outlines {

struct StandingParts {
  std::vector<QORShapes> ribs, bosses;  // faces of each, walls first
};

/// What stands on the walls of a solid: its own walls meet the ground at an inner edge or a hollow rounding. A rib has
/// two walls back to back, at least twice as long as they are apart; a boss is round by more than half a turn. Walls of
/// a rib may be inclined to each other by the angle, axes of a boss beside each other by the length.
StandingParts StandingPartsOf(const TopoDS_Shape& iSolid, double iLength, double iAngle);

}  // namespace outlines
