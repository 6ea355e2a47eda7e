#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Shape.hxx>
#include <gp_Trsf.hxx>

#include "Topology/ShapeHistory.h"

namespace cutting {

/// One solid, one answer: a copy of a part that has the same place, turn and size however the part lies, in whatever
/// order its file lists its cells, in mm or in inches. A search for a result leads to the same on it.
struct StoodUp {
  TopoDS_Shape shape;
  QORShapeHistory history;  // of the cells of the part
  gp_Trsf way;              // from the part to its copy
};
/// The faces come in the order of their places, along this axis first.
enum class FaceOrder { AlongX, AlongY };
TopoDS_Shape WithFacesInOrder(const TopoDS_Shape& iPart, FaceOrder iOrder = FaceOrder::AlongX);
/// The way is that of FindOwnAxes.
StoodUp StandUp(const TopoDS_Shape& iPart, const gp_Trsf& iWay, FaceOrder iOrder = FaceOrder::AlongX);

/// The shape elsewhere, with curves and surfaces of its own.
QORShapeOutcome Moved(const TopoDS_Shape& iShape, const gp_Trsf& iWay);

}  // namespace cutting
