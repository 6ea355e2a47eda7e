#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>

#include "Maths/Tolerance.h"
#include "Topology/ShapeHistory.h"

namespace cutting {

struct JoinOptions {
  double tolerance = QORResolution;  // widest gap that is closed
  bool twinsOnce = false;            // of two faces lying on each other one goes
};

struct JoinedShapes : QORShapeOutcome {
  QORShapes seams;  // edges of the result where faces of different inputs met, or vertices between wires
};

/// Shells joined where their borders coincide, wires joined end to end. The first body gives the orientation; what
/// touches nothing stays by itself. Cells that nothing touched stay the same.
JoinedShapes Join(const QORShapes& iBodies, const JoinOptions& iOptions = {},
                  const Message_ProgressRange& iProgress = Message_ProgressRange());

}  // namespace cutting
