#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Offset/OffsetRoads.h"

namespace offsets {

/// Where much vanishes and crosses at once, less of it does in each half of the way: what lies between both is a sound
/// solid. Sharp corners come out where one move would have put them.
QORShapeOutcome FollowInStages(const Part& iPart, const Message_ProgressRange& iProgress);

}  // namespace offsets
