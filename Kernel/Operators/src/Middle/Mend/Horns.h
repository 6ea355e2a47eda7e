#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Middle/Census/Census.h"

namespace middles {

/// The middle without its horns: an arm as wide as the hub that it runs into goes on beside the middle of that, up to
/// its skin; a low rib within a high one that it crosses, up to the top of that. Null where there are none.
TopoDS_Shape WithoutHorns(const walls::Pairing& iPairing, const TopoDS_Shape& iMiddle, const Census& iCensus,
                          double iFuzzy);

}  // namespace middles
