#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Topology/ShapeHistory.h"

namespace offsets {

/// What it takes to cut these faces by each other and to check the result, in seconds of a usual core. It is told from
/// the faces alone: a limit on it gives the same result on a busy machine.
double WorkToArrange(const QORShapes& iFaces);

}  // namespace offsets
