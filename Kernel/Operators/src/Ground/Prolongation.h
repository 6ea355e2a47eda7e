#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Ground/SurfaceWalk.h"

namespace skins {

/// As Prolonged in SurfaceWalk.h, where splines go on with their curvature, 2. Far out the curvature of a wavy one
/// leads anywhere: with 1 they only go on tangent.
SurfacePtr Prolonged(const SurfacePtr& iSurface, double iLength, int iContinuity);

}  // namespace skins
