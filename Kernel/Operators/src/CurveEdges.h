#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Edge.hxx>
#include <TopoDS_Wire.hxx>

#include "Operators/Primitives.h"

/// An edge over a stretch of a curve, whose Geom object it shares; empty limits = those of the curve. An edge on a
/// p-curve gets its curve in space. Throws when the curve is missing.
TopoDS_Edge QOREdgeOn(const QORTopWire::Part& iPart);

/// Edges in the order given; neighbouring ends, last and first too, become one vertex within the gap. Throws
/// Standard_Failure when they lie farther apart.
TopoDS_Wire QORWireOf(const std::vector<QORTopWire::Part>& iParts, double iGap);
