#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <optional>

#include "Walls/Pairing.h"

namespace middles {

/// A solid whose flat faces are divided where the wall behind them ends at another one that is flush with them. Below a
/// lever with hubs, or a bracket whose wall is longer than its flange, one face goes on from the plate under the hub or
/// wall that reaches past it: its middle would run round the hub, which would end there. None where no face does so.
/// Crossed: also where another wall crosses the foot and hides a part of it; none without such a one. Beside rims:
/// where a rim of the wall is rounded the foot ends beside it, and the face goes on to below the rounding.
enum class Feet { Plain, Crossed, BesideRims };
std::optional<walls::Pairing> DividedAtFeet(const walls::Pairing& iPairing, Feet iFeet);

}  // namespace middles
