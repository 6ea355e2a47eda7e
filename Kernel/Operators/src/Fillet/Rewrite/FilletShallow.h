#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <algorithm>

#include "Fillet/Strip/FilletStrip.h"

namespace fillets {

/// A face between a ridge and a notch; for a full round, both are of one kind. They run along the outline, in the same
/// direction on all its walls.
struct LowWall {
  int face, above, below;
  TopoDS_Edge ridge, notch;
  std::array<TopoDS_Edge, 2> sides;  // at the start and at the end; null where the face goes on, or in a tip
  std::array<bool, 2> tips = {};     // where it has no height left
};

/// How the strips of an outline end: not at all, cut off by the faces there, or in flat faces.
enum Ends { kClosed = -1, kCut = 0, kStopsAtStart = 1, kStopsAtEnd = 2 };

/// Walls all round a pad or a pocket that a single ball takes as a whole, as it is larger than they are high: it rolls
/// along the ridge or, below, along the notch, and what it leaves ends on the face beyond the walls. The other border
/// stays sharp, for instance because the strokes of letters are too narrow for a ball. So do edges between two walls;
/// but one in whose corner the ball has to turn gets its radius if it is meant. Throws a Refusal or Standard_Failure.
Change BuildShallow(const Skin& iSkin, const std::vector<LowWall>& iWalls, Ends iEnds, double iRadius, bool iBelow,
                    const std::function<bool(const TopoDS_Edge&)>& iIsMeant);

/// Whether such a ball has room all along a wall, and as much is left of the ground for the next sharp edge.
bool HasRoom(const Skin& iSkin, const LowWall& iWall, double iRadius, bool iBelow);

/// How far the corner of a strip may lie off the edge that it ends at.
inline double FarthestOff(double iRadius) {
  return std::clamp(iRadius / 10, skins::kResolution, 10 * skins::kResolution);
}

}  // namespace fillets
