#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <optional>

#include "Walls/Pairing.h"

namespace middles {

/// A solid with faces on one surface made one, where unions have left lines in its skin.
struct UndividedSolid {
  walls::Pairing pairing;
  bool hadSteps;  // else the lines lay only below what stands on walls
};
/// Where the skin is divided just where the wall behind gets thicker, faces would be moved by a depth each, with a
/// slope between, though behind them lies a step. Lines at the feet of other walls would leave strips in the middle.
/// None where no skin is divided so.
std::optional<UndividedSolid> Undivided(const walls::Pairing& iPairing);

}  // namespace middles
