#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Wires/WireBlend.h"
#include "Wires/WireTrack.h"

namespace skins {

/// Two places that belong together: lengths on either track, and the ranks of the vertices there, −1 = none.
struct Coupling {
  double lengths[2];
  int vertices[2] = {-1, -1};
};

/// The places where the faces of a blend meet, from the start of both tracks to their end. Corners pair with corners,
/// then vertices that lie alike; between couplings the places are paired by arc length. Closed tracks are turned so
/// that they start at their nearest vertices.
std::vector<Coupling> PairTracks(Track& ioFirst, Track& ioSecond, const WireBlend& iBlend);

}  // namespace skins
