#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Ground/SurfaceWalk.h"

namespace skins {

/// As Prolonged in SurfaceWalk.h, where splines leave their ends with their curvature, 2; with 1 they go on straight.
SurfacePtr Prolonged(const SurfacePtr& iSurface, double iLength, int iContinuity);

}  // namespace skins
