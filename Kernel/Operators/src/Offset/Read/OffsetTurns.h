#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// Faces that the move turns inside out in parts are cut there. Last of all that cuts while reading.
void CutWhereTurned(Model& ioModel);

}  // namespace offsets
