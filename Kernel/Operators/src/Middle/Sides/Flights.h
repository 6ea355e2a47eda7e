#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Middle/Sides/BuiltSide.h"

namespace middles {

/// Sides of different thickness before the same wall, with what lies between them there: steps, and rings too narrow
/// for walls. They are moved as one.
struct Flight {
  std::vector<size_t> sides;      // positions in the list
  walls::Side walls;              // the faces of all of them
  std::map<int, double> between;  // depth of each face between: steps stay where they are
};
std::vector<Flight> FindFlights(const walls::Sides& iSides, const std::vector<walls::Side>& iChosen);

}  // namespace middles
