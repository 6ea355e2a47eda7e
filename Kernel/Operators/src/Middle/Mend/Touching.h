#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Middle/Census/Census.h"
#include "Topology/ShapeHistory.h"

namespace middles {

/// Sheets to be cut by each other where a face of the middle ends on another one without a common edge, as the strips
/// in the slits of two walls that cross. Empty where none does.
QORShapes SheetsThatTouch(const walls::Pairing& iPairing, const TopoDS_Shape& iMiddle, const Census& iCensus);

}  // namespace middles
