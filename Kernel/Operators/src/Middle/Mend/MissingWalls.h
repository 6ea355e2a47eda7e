#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <optional>

#include "Middle/Census/Census.h"
#include "Walls/Sides.h"

namespace middles {

/// Walls that a middle leaves out as a whole, as flaps and tubes on the far side of a block: no other wall leads there.
struct MissingWalls {
  walls::Pairing pairing;          // of the same solid; only these count as walls, and need not have done so before
  std::vector<walls::Side> sides;  // that are to carry their middles, the largest first
  /// Those of one side.
  MissingWalls Only(size_t iSide) const;
};
/// `iBare`: places without a middle. None where no wall is missing.
std::optional<MissingWalls> FindMissing(const walls::Pairing& iPairing, const Census& iCensus,
                                        const std::vector<int>& iBare, double iMostThick);

}  // namespace middles
