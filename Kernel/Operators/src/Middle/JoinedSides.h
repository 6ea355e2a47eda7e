#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Middle/BuiltSide.h"

namespace middles {

/// Sides that meet: each is moved once more, its borders now going on to the middles of the others; then all cut each
/// other. So T joints, ribs and bosses need no strips, no growing and no cut. Null when that does not work out.
TopoDS_Shape Join(const walls::Sides& iSides, const std::vector<BuiltSide>& iBuilt);

}  // namespace middles
