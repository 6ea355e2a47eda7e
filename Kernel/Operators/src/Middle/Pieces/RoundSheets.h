#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Adaptor3d_Surface.hxx>
#include <Geom_Surface.hxx>
#include <gp_Ax1.hxx>
#include <vector>

namespace middles {

/// The axis of a cylinder, a cone or a torus.
bool FindAxis(const Adaptor3d_Surface& iSurface, gp_Ax1& oAxis);

/// The cylinder or cone round an axis through places that lie so near to one; null when they do not. The walls of a
/// drawn post are quarters with a taper each: their middles differ by less than anybody would model.
Handle(Geom_Surface) RoundThrough(const gp_Ax1& iAxis, const std::vector<gp_XYZ>& iPlaces, double iPlay);

}  // namespace middles
