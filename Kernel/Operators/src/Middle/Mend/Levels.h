#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>

#include "Middle/Census/Census.h"

namespace middles {

/// Where a flat side faces another one with steps in it, one plane cannot be in the midst everywhere: each part of it
/// goes to the midst of its own thickness, with upright faces between. Null where all is level.
TopoDS_Shape Levelled(const walls::Pairing& iPairing, const TopoDS_Shape& iMiddle, const Census& iCensus,
                      const Message_ProgressRange& iProgress);

}  // namespace middles
