#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <BRep_GCurve.hxx>
#include <TopoDS_Edge.hxx>

#include "Ground/RoundNumbers.h"

namespace cutting {

/// Each file tells the edges of a part in its own way: a line as a line or as a spline, from anywhere on it, an arc on
/// any turn of its circle, its lines on faces fitted by whatever wrote or read them. They get one way for all. A fit
/// takes more or fewer pieces by the last digits, so that those go first. The shape must be the caller's own, with all
/// its curves and surfaces.
void TellEdgesPlainly(const TopoDS_Shape& ioShape, const RoundingSteps& iSteps = {});

/// The way on a face of an edge that was told plainly, at the pace of the edge as it is.
void TakePaceOf(const TopoDS_Edge& iEdge, BRep_GCurve& ioOnFace);

}  // namespace cutting
