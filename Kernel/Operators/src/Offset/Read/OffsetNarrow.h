#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// Rounds that widen along their edge, from no radius at the face where they begin, or next to none. Where they grow,
/// that end opens to an arc. While reading, once it is known which edges are smooth.
void OpenNarrowEnds(Model& ioModel);

}  // namespace offsets
