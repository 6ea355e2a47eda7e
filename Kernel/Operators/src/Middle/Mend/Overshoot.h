#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Middle/Census/Census.h"

namespace middles {

/// The middle without what reaches beyond the place where two walls meet: pieces that are open somewhere, link nothing,
/// and of which less than a share lies midway in a wall. Not what would leave more borders in the matter.
TopoDS_Shape WithoutOvershoot(const walls::Pairing& iPairing, const Census& iCensus, double iCore);

}  // namespace middles
