#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// Solids that touch themselves along an edge, as two lugs do that meet in a line: four faces meet there, and each pair
/// gets an edge of its own. While reading, before it is known which edges are smooth.
void PartBranches(Model& ioModel);

/// Rods that are bent by their own radius: they touch themselves in the bend, and part or pass through themselves as
/// they move. While reading, after steps have opened.
void OpenPinches(Model& ioModel);

}  // namespace offsets
