#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Middle/Tally.h"

namespace middles {

/// Without what leaves the part.
Found WithinMatter(Found iFound, const Tally& iTally);
/// Before walls are added that no other one leads to: without what leaves the part, and what lies beside its hubs.
Found TakenOff(Found iFound, const Tally& iTally);
/// At last: steps, slits, ends and corners, and the midst of free-form walls.
Found Mended(Found iFound, const Tally& iTally);

}  // namespace middles
