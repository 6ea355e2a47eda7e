#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Offset/Roads/OffsetRoads.h"

namespace offsets {

/// Where much vanishes and crosses at once, less of it does on each part of the way: what lies between them are sound
/// solids. Sharp corners come out where one move would have put them.
QORShapeOutcome FollowInStages(const Part& iPart, const Message_ProgressRange& iProgress);

}  // namespace offsets
