#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// The second step: what the move makes vanish goes, and all vertices get their new places.
#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// With `iCollapse` edges that the move turns round vanish; without it they stay and the faces fold, which is left to
/// trimming and booleans.
///
/// Sharp corners are what is wanted. Only where they miss their faces, those that begin without width get caps, walls
/// are straightened, then sharp edges get bevels, then gaps shims, each as far as it helps.
///
/// `iTellOpen` hears of a model whose corners do not close yet: to try all that may help takes ten times as long.
void Settle(Model& ioModel, bool iCollapse, const std::function<void(const Model&)>& iTellOpen = {});

}  // namespace offsets
