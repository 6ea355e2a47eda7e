#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// Builds a model that has just been settled. What cannot be built goes, if all others meet without it: small patches
/// on which no edge can be placed, and edges that lie within the gaps of their neighbours.
void BuildWithoutUnfit(Model& ioModel);

}  // namespace offsets
