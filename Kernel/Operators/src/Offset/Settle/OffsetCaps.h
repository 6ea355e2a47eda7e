#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// Faces that begin without width, as the end of a fillet does where this touches a ceiling, or a ledge between a round
// corner and a sharp one. All faces there run along one line, and after the move these lines lie apart: no corner
// exists.
#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// A cap across the beginning closes it there. After all vertices have been placed; it places them again.
void AddCaps(Model& ioModel);

/// The same at corners whose faces lie apart for other reasons. False when there are none where that does.
bool CutCorners(Model& ioModel, const std::set<int>& iVertices);

}  // namespace offsets
