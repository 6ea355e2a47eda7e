#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>

#include "Topology/ShapeHistory.h"

namespace skins {

/// A piece of a strip with four edges: one across, at which it is to pass to another section between the same points.
/// Its other borders stay, and so does the way in which it leaves them.
QORShapeOutcome LedOver(const TopoDS_Face& iPiece, const TopoDS_Edge& iEnd, const TopoDS_Edge& iSection);

}  // namespace skins
