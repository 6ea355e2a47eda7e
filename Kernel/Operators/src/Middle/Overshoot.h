#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Middle/Census.h"

namespace middles {

/// The middle without what reaches beyond the place where two walls meet: pieces that lie midway in no wall, are open
/// somewhere and link nothing.
TopoDS_Shape WithoutOvershoot(const Census& iCensus);

}  // namespace middles
