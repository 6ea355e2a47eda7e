#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Walls/Pairing.h"

namespace walls {

/// Tells which pairs are walls: rims that face each other, feet of ribs and strokes between letters are none.
void SieveWalls(Pairing& ioPairing);

}  // namespace walls
