#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// A thickened skin: the skin moved to two heights, and a side on each border edge.
#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// Turns the faces inside out, for the lower side of a thickened skin. Before it is built.
void Reverse(Model& ioModel);

/// Adds a lower skin that was read from the same source, and the sides between the borders of both. Both are built.
void CloseWith(Model& ioModel, const Model& iLower);

}  // namespace offsets
