#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Middle/Sides/Flights.h"

namespace middles {

/// Walls that go on beside each other over a shoulder too low for a wall of its own, as a tube that gets wider by less
/// than twice its thickness. They are moved as one, the shoulder with them.
std::vector<Flight> FindShoulders(const walls::Sides& iSides, const std::vector<walls::Side>& iChosen);

}  // namespace middles
