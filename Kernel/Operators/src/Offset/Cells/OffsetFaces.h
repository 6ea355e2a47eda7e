#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// Makes a face on its moved surface, with its outlines; its edges have been made. One that stays with all its edges is
/// a copy of the old face.
void BuildFace(Model& ioModel, int iFace);

}  // namespace offsets
