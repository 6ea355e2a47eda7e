#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Middle/Census/Census.h"

namespace middles {

/// The middle with each shell looking away from the larger face of its largest wall. Else it would look to either side,
/// as the solid happens to be stored.
TopoDS_Shape Facing(const walls::Pairing& iPairing, const Census& iCensus, const TopoDS_Shape& iMiddle);

}  // namespace middles
