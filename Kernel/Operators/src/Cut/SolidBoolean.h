#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <BOPAlgo_Operation.hxx>
#include <Message_ProgressRange.hxx>

#include "Topology/ShapeHistory.h"

namespace cutting {

/// Two bodies fused, their common part, or the first one without the second. A null shape without faults: nothing is
/// left.
QORShapeOutcome Combine(BOPAlgo_Operation iType, const TopoDS_Shape& iFirst, const TopoDS_Shape& iSecond,
                        double iResolution, const Message_ProgressRange& iProgress = Message_ProgressRange());

}  // namespace cutting
