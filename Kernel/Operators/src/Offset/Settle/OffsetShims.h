#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// Walls that lean a little to either side of the line where they touch, as drafts do beside a parting line. Where the
// move takes the end of their edge beyond that line, they pass each other by a hair, and no corner exists.
#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// A face across the gap closes it, a shim as wide as the walls are apart there. After all vertices have been placed;
/// it places them again.
void AddShims(Model& ioModel);

}  // namespace offsets
