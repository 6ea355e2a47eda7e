#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Walls/Pairing.h"

namespace walls {

/// Tells which pairs are walls: rims that face each other, feet of ribs and strokes between letters are none.
void SieveWalls(Pairing& ioPairing);

/// Of a wall that many faces make up, or one that tapers, hardly a pair may be one by itself, though all around is
/// about as thick. Such pairs, by rank; none where they are few beside all walls.
std::vector<int> FindParts(const Pairing& iPairing);

}  // namespace walls
