#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Geom_Curve.hxx>
#include <gp_Pnt.hxx>
#include <vector>

/// The simplest curve through points: from the first to the last one exactly, past the others within a tolerance.
struct QORPointCurve {
  Handle(Geom_Curve) curve;  // null when the points make none
  double low = 0, high = 0;
};
/// A line, else an arc, else a spline through all of them. Closed when the first point comes again at the end.
QORPointCurve QORCurveThrough(const std::vector<gp_Pnt>& iPoints, double iTolerance);
