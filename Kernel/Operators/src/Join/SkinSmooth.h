#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <limits>

#include "Topology/ShapeHistory.h"

namespace cutting {

struct SmoothEdge {
  TopoDS_Shape edge;
  bool tangent;  // else closed only
};

struct SmoothOptions {
  QORShapes movable;                                             // when given, no other face changes
  QORShapes frozen;                                              // never change
  double largestAngle = 0.1745;                                  // sharper edges are no creases but corners
  double largestMove = std::numeric_limits<double>::infinity();  // of any place of a face
};

/// How well two faces meet along an edge: largest distance of its curves, largest angle between the normals.
struct EdgeFit {
  double gap, angle;
};
EdgeFit FitOf(const TopoDS_Shape& iEdge, const QORShapes& iFaces);

/// Faces moved slightly so that they meet without gap and crease along some edges. They stay where they are along all
/// their other edges. No shape when no face may move or the result would be unsound; the faults say where.
QORShapeOutcome Smooth(const TopoDS_Shape& iShape, const std::vector<SmoothEdge>& iEdges,
                       const SmoothOptions& iOptions);

}  // namespace cutting
