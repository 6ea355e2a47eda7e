#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Middle/Road.h"

namespace middles {

/// Walls of a block that no other wall leads to get a middle each: all of them, or those that can have one. Tells of
/// them in the pairing.
void AddMissing(Found& ioFound, walls::Pairing& ioPairing, const Options& iOptions);

}  // namespace middles
