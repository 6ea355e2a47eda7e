#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Geom_Surface.hxx>
#include <TopoDS_Shape.hxx>
#include <gp_Vec2d.hxx>
#include <vector>

namespace cutting {

/// A number without the last digits. What was a short decimal is just that again, the number that a caller would give.
double Rounded(double iNumber, double iStep);

/// Far below what OCCT tells apart, and far above the noise of a turn.
struct RoundingSteps {
  double length = 1e-9;
  double way = 1e-9;     // of directions
  double number = 1e-9;  // parameters and weights
};

/// The last digits of a part depend on where it has lain, and on the file that it comes from. Long searches find
/// another way for them. Without these digits, which are far below all tolerances, equal parts are the same, number by
/// number. The shape must be the caller's own, with all its curves and surfaces.
void RoundNumbers(const TopoDS_Shape& ioShape, const RoundingSteps& iSteps = {});

/// Files and algorithms lay a face on any turn of a closed surface. The first one from 0 on does for all. Tells how far
/// the faces on a surface have been moved on it for that.
struct Turn {
  Handle(Geom_Surface) surface;
  gp_Vec2d way;
};
std::vector<Turn> ChooseTurns(const TopoDS_Shape& ioShape);

}  // namespace cutting
