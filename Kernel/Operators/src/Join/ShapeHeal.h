#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Adaptor3d_Curve.hxx>
#include <Geom2d_Curve.hxx>
#include <TopoDS_Face.hxx>

#include "Topology/ShapeHistory.h"

namespace cutting {

/// Largest distance between a curve and its curve on a face, of the same parameters; without one to the plane of the
/// face.
double GapOf(const Adaptor3d_Curve& iCurve, const TopoDS_Face& iFace, const Handle(Geom2d_Curve) & iOnFace);

/// The same for an edge and all the given faces.
double GapOf(const TopoDS_Shape& iEdge, const QORShapes& iFaces);

struct EdgeGap {
  TopoDS_Shape edge;
  double gap;
};

/// Edges whose faces meet a little beside them, laid anew along the curve in which the surfaces meet. Surfaces stay.
/// With edges given only these. What keeps a gap above the tolerance is listed.
QORShapeOutcome CloseGaps(const TopoDS_Shape& iShape, const QORShapes& iEdges, double iTolerance,
                          std::vector<EdgeGap>& ioLeft);

}  // namespace cutting
