#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <functional>

#include "Maths/Tolerance.h"
#include "Topology/ShapeHistory.h"

namespace cutting {

struct SimplifyOptions {
  QORShapes only;                    // when given, no other faces and edges merge
  QORShapes protect;                 // stay as they are
  double tolerance = QORResolution;  // within which two surfaces or curves are the same
};

/// Faces on one surface and edges on one curve merged. Always a result, the same shape when nothing merges.
QORShapeOutcome Simplify(const TopoDS_Shape& iShape, const SimplifyOptions& iOptions = {});

/// The same, but faces that would not be sound as one stay apart.
QORShapeOutcome SimplifySoundly(const TopoDS_Shape& iShape, SimplifyOptions iOptions = {});

/// Edges, with the others between the same two faces that lie on the curve of one of them but do not touch it, as
/// beyond a slot: the faces become one only when all go.
QORShapes WithRemoteEdges(const TopoDS_Shape& iShape, QORShapes iEdges, double iTolerance);

/// A body that was cut, without the pieces narrower than a width: each melts into its neighbour on the same surface.
QORShapeOutcome WithoutSlivers(const QORShapeOutcome& iCut, const TopoDS_Shape& iBefore, double iWidth);

/// A wire in which edges that go on smoothly, up to an angle, are one edge. It keeps to the old one within the
/// deviation.
QORShapeOutcome CleanWire(const TopoDS_Shape& iWire, double iDeviation, double iAngle);

/// A skin without some edges: of an inner loop the hole closes, between faces on one surface these merge. What cannot
/// go is listed.
QORShapeOutcome WithoutEdges(const TopoDS_Shape& iSkin, const QORShapes& iEdges, QORShapes& ioLeft);

/// A solid without some faces: those round them are extended until they close the gap. Faces that cannot go are listed.
/// The caller is asked now and then, and may raise an error.
QORShapeOutcome WithoutFaces(const TopoDS_Shape& iSolid, const QORShapes& iFaces, QORShapes& ioLeft,
                             const std::function<void()>& iPoll = {});

}  // namespace cutting
