#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>

#include "Maths/Tolerance.h"
#include "Topology/ShapeHistory.h"

namespace cutting {

struct SewOptions {
  QORShapes offered;  // faces of the solid that may be cut or go; empty = all
  double tolerance = QORResolution;
  bool isExact = false;      // the skin fits: no larger tolerance is tried
  bool endsOnSolid = false;  // no border passes through the solid, or beyond it
};

/// A solid with a skin sewn into it: the skin replaces the part of the solid that it cuts off. Its oriented normals
/// point into the matter of the result. Its border may lie on the solid or reach beyond; matter may be taken away or
/// added. The result is a closed valid solid, or the faults say which cells do not fit.
QORShapeOutcome SewInto(const TopoDS_Shape& iSolid, const TopoDS_Shape& iSkin, const SewOptions& iOptions = {},
                        const Message_ProgressRange& iProgress = Message_ProgressRange());

}  // namespace cutting
