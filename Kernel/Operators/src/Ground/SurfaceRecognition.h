#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Ground/SurfaceWalk.h"

namespace skins {

struct Patch {
  double uFirst, uLast, vFirst, vLast;
};

/// The plane, sphere, cylinder, cone or torus that a patch of a surface is within the tolerance, else null. Seams lie
/// away from the patch where they can.
SurfacePtr Recognised(const SurfacePtr& iSurface, const Patch& iPatch, double iTolerance);

/// The sphere on which points lie within the tolerance, else null.
SurfacePtr SphereThrough(const std::vector<gp_Pnt>& iPoints, double iTolerance);

}  // namespace skins
