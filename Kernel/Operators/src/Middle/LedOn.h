#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Topology/ShapeHistory.h"

namespace middles {

/// Ways over the faces that lead on edges which end inside them, as the foot of a rib does, straight to the next edge.
/// Cut along them, each such edge has a face on either side.
QORShapes LedOn(const QORShapes& iFaces);

}  // namespace middles
