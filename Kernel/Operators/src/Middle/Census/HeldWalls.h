#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Middle/Census/Census.h"

namespace middles {

/// Tells what lies across a wall whose middle is there, as between a hole of a plate and its rim: that may look like a
/// wall by itself.
class HeldWalls {
 public:
  HeldWalls(const walls::Pairing& iPairing, const Census& iCensus);
  /// Whether the midst of a place lies so.
  bool Contain(const walls::Sample& iSample) const;
  /// Whether most of what two faces see of each other does.
  bool Contain(const walls::Pair& iPair) const;

 private:
  const walls::Pairing& _pairing;
  const Census& _census;
  std::vector<double> _thicknesses;  // by face of the middle
};

}  // namespace middles
