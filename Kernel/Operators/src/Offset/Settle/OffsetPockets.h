#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// Engraved letters and other pockets in a flat face that the move fills up all along, and letters that stand up from
/// it where the shape shrinks. They go as a whole: one edge after the other would do so at many different distances,
/// with corners between them that close nowhere.
void DropClosedPockets(Model& ioModel);

}  // namespace offsets
