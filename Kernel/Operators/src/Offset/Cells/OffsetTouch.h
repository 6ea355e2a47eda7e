#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// Bends faces that left a neighbour which they touched, so that they meet it again, and builds the model anew. It has
/// been built; false when there are none.
bool CloseTouches(Model& ioModel);

}  // namespace offsets
