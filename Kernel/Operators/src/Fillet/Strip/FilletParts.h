#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Strip/FilletStrip.h"

namespace fillets {

/// Chains in parts that a ball can roll along, with the knots between them.
struct Parts {
  std::vector<Lay> lays;
  std::vector<size_t> origins;  // of each part: the rank of its chain
  std::vector<Knot> knots;
};

/// Where a chain goes round a short bend that is tighter than the ball, as along a plate with slightly rounded corners,
/// no ball can follow it. The strips beside such a bend stop before it, and a patch covers it.
Parts PartAtBends(const Skin& iSkin, const std::vector<Lay>& iLays, const std::vector<Knot>& iKnots);

}  // namespace fillets
