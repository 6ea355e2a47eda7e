#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// Makes several faces of each one whose border crosses itself, and builds the model anew. It has been built; false
/// when there are none, or when they lie over each other.
bool PartCrossed(Model& ioModel);

}  // namespace offsets
