#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// Curves through places that were found one by one.
#include <Geom2d_Curve.hxx>

#include "Offset/Model/OffsetModel.h"

namespace offsets {

constexpr int kEdgeSamples = 32;  // more are not better on imprecise splines, but long edges need them

/// Gives the edge a line or an arc where the points lie on one, else a spline with the parameters 0 to 1.
void FitCurve(const std::vector<gp_Pnt>& iPoints, Edge& ioEdge);

/// A curve on a surface, through places at even parameters.
Handle(Geom2d_Curve) FitFlatCurve(const std::vector<gp_Pnt2d>& iPlaces, double iFirst, double iLast);

}  // namespace offsets
