#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Geom_Curve.hxx>
#include <Geom_Surface.hxx>
#include <gp_Trsf2d.hxx>
#include <optional>

/// The same curve or surface made twice: where a place on one lies on the other. Axes are compared and nothing else, so
/// who asks checks some points, too. Splines and the like answer only when they have the same parameters.
namespace cutting {

/// Without trims, which leave the parameters as they are.
Handle(Geom_Curve) Untrimmed(const Handle(Geom_Curve) & iCurve);
Handle(Geom_Surface) Untrimmed(const Handle(Geom_Surface) & iSurface);

struct ParameterShift {
  double sense = 1, offset = 0;
  double operator()(double iParameter) const { return sense * iParameter + offset; }
};
std::optional<ParameterShift> ShiftBetween(const Handle(Geom_Curve) & iFrom, const Handle(Geom_Curve) & iOnto);

/// Its determinant is negative when the normals point opposite ways.
std::optional<gp_Trsf2d> ShiftBetween(const Handle(Geom_Surface) & iFrom, const Handle(Geom_Surface) & iOnto);

}  // namespace cutting
