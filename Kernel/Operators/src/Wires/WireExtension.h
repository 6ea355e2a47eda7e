#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Vertex.hxx>
#include <utility>
#include <vector>

#include "Topology/ShapeHistory.h"

namespace skins {

struct WireEnd {
  TopoDS_Vertex vertex;
  double length = 0;
  TopoDS_Shape limit = {};  // instead of a length
};

struct LongerWire {
  QORShapeOutcome outcome;
  std::vector<std::pair<TopoDS_Shape, TopoDS_Shape>> lyingOn;  // with a support
};

/// A wire that goes on beyond its ends: lines and arcs as they are, splines tangent or with their curvature; over a
/// support, when there is one, straight on the skin. Throws Standard_Failure when an end is none, is not moved or does
/// not meet its limit.
///
/// History: old end → new end (23), the edge at the end → the longer one (23).
LongerWire ExtendWire(const TopoDS_Shape& iWire, const std::vector<WireEnd>& iEnds, bool iCurved,
                      const TopoDS_Shape& iSupport = {});

}  // namespace skins
