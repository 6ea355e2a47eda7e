#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// Fillets that run out to a point between two walls, where these turn by a large angle on a short way.
//
// The move draws such a point apart to an arc that is longer than the tip is wide: no surface at the distance closes
// there. The walls decide then. Each side of the tip lies on its wall alone, and the face is spanned between the sides.
#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// False when the face is no tip, or its new surface would lie elsewhere. Else all is to be built again.
bool SpanTip(Model& ioModel, int iFace);

}  // namespace offsets
