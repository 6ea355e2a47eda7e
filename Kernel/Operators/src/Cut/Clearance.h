#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Adaptor3d_Curve.hxx>
#include <Adaptor3d_Surface.hxx>
#include <array>

namespace cutting {

/// A rectangle of a surface's parameters.
struct Region {
  std::array<double, 2> u, v;
};

/// Whether a stretch of a curve stays farther than this from a region of a surface. Planes between small pieces of both
/// tell it, which takes a thousandth of the time that OCCT needs to find out that a line beside a spline surface never
/// meets it. False: they come that near, or it would take too many pieces.
bool StaysClear(const Adaptor3d_Curve& iCurve, double iFrom, double iTo, const Adaptor3d_Surface& iSurface,
                const Region& iRegion, double iDistance);

}  // namespace cutting
