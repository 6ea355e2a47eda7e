#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// Faces that only tell where their neighbours end go, as a layer does that keeps clear of what lies beside it. Their
/// neighbours keep their borders there. After Settle, before anything is built.
void LeaveGuides(Model& ioModel);

}  // namespace offsets
