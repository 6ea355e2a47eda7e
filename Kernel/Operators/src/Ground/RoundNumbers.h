#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Geom_Curve.hxx>
#include <Geom_Surface.hxx>
#include <TopoDS_Shape.hxx>
#include <gp_Vec2d.hxx>
#include <vector>

namespace cutting {

/// A number without the last digits. What was a short decimal is just that again, the number that a caller would give.
double Rounded(double iNumber, double iStep, bool iIsExact = false);

/// Far below what OCCT tells apart, and far above the noise of a turn.
struct RoundingSteps {
  double length = 1e-9;
  double way = 1e-9;     // of directions
  double number = 1e-9;  // parameters and weights
  /// Equal to the last bit, as far as can be: a search as long as that for fillets needs it. What follows from other
  /// numbers is then found after these have been rounded.
  bool isExact = false;
};

/// The last digits of a part depend on where it has lain, and on the file that it comes from. Long searches find
/// another way for them. Without these digits, which are far below all tolerances, equal parts are the same, number by
/// number. The shape must be the caller's own, with all its curves and surfaces.
void RoundNumbers(const TopoDS_Shape& ioShape, const RoundingSteps& iSteps = {});
/// What the ways of edges on faces follow from: the surfaces first, then each edge in space.
void RoundSurfaces(const TopoDS_Shape& ioShape, const RoundingSteps& iSteps);
gp_Pnt Rounded(const gp_Pnt& iPlace, const RoundingSteps& iSteps);
void RoundWay(const Handle(Geom_Curve) & ioCurve, double& ioFirst, double& ioLast, const RoundingSteps& iSteps);

/// Files and algorithms lay a face on any turn of a closed surface. The first one from 0 on does for all. Tells how far
/// the faces on a surface have been moved on it for that.
struct Turn {
  Handle(Geom_Surface) surface;
  gp_Vec2d way;
};
std::vector<Turn> ChooseTurns(const TopoDS_Shape& ioShape);

}  // namespace cutting
