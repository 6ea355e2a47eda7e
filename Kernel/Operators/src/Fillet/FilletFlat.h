#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/FilletStrip.h"

namespace fillets {

/// Where a strip takes all of a face but its border, two edges are left that lie on each other, with nothing between
/// them. No mesher gets along with that: the face goes, and the strip borders on what lies behind it.
void DropFlatFaces(const Skin& iSkin, Change& ioChange);

}  // namespace fillets
