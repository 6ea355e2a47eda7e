#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Skin/FilletChange.h"

namespace fillets {

/// Where a strip takes all of a face but its border, two edges are left that lie on each other, with nothing between
/// them. No mesher gets along with that: the face goes, and the strip borders on what lies behind it. Or only where
/// that goes on smoothly, as another strip with which it makes a full round.
void DropFlatFaces(const Skin& iSkin, Change& ioChange, bool iOnlyInRounds = false);

}  // namespace fillets
