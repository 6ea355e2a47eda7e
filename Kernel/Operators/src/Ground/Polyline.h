#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Geom_Curve.hxx>
#include <gp_Pnt.hxx>
#include <vector>

/// The curve of an edge of facets: straight from each point to the next, its parameter the length from the first one.
Handle(Geom_Curve) QORPolylineCurve(const std::vector<gp_Pnt>& iPoints, std::vector<double>& oLengths);
