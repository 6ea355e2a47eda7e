#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Middle/Pieces/ByPieces.h"
#include "Middle/Road.h"

namespace middles {

/// From the sides of all walls to one middle. `ioKnown`: of the same walls.
///   1. a board, where flat walls across one direction explain the solid and no others stand on it: pockets and steps
///      on both sides. If the caller wants no steps where only the thickness changes, it is laid on one level
///   2. each side in the midst of its walls
///   3. where these are apart or end in the matter, they are moved on to each other's middles and cut each other
///   4. and where that leaves gaps, on to the far side of what they meet. Holes are filled where a wall goes on below
///      what stands on it
///   5. a board that only most of the solid is: pins and hooks stand on it
///   6. what is still apart grows over its borders until it meets the rest, at last without what spans air
///   7. where much is still missing, open or apart, all walls are laid out as sheets and cut into pieces
/// Of the last five the best counts, with strips in the slits that it has left.
Found WalkFromSides(const walls::Pairing& iPairing, const Options& iOptions, KnownPieces& ioKnown);

/// Of all walls those that a middle lacks for the most part, as the walls that stand on a board: their feet lie on it,
/// and a level of it may cross them.
double ShareWithout(const Census& iCensus);

}  // namespace middles
