#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <optional>

#include "Walls/Pairing.h"

namespace middles {

/// A solid with faces on one surface made one, where its skin is divided just where the wall behind gets thicker: as
/// unions leave it. Such faces would be moved by a depth each, with a slope between, though behind them lies a step.
/// None where no skin is divided so.
std::optional<walls::Pairing> Undivided(const walls::Pairing& iPairing);

}  // namespace middles
