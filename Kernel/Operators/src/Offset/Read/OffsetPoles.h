#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// Balls whose poles lie on a sharp border get the same sphere with its poles elsewhere. While reading, once it is
/// known which edges are smooth.
void FreeBordersFromPoles(Model& ioModel);

}  // namespace offsets
