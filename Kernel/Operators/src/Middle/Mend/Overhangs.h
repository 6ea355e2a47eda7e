#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Middle/Census/Census.h"

namespace middles {

/// The middle without what a plate has left in front of a flange that is flush with its rim, half as wide as that is
/// thick: there the two meet in a corner. Null where there is none.
TopoDS_Shape WithoutOverhangs(const walls::Pairing& iPairing, const TopoDS_Shape& iMiddle, const Census& iCensus,
                              double iFuzzy);

}  // namespace middles
