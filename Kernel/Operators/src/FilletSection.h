#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <optional>

#include "Fillet/Ball/RollingBall.h"
#include "Fillet/Skin/FilletSkin.h"

namespace fillets {

/// The ball in the corner of an edge, at the place of the edge nearest to a point.
struct EdgeSection {
  Section section;
  std::array<int, 2> faces;    // of the skin: right and left of the edge
  std::array<bool, 2> inside;  // whether each contact lies on its face, not beyond its border
};

/// Nothing when no ball of this radius fits. With a chord: the ball whose contacts lie this far apart.
std::optional<EdgeSection> SectionOf(const Skin& iSkin, const TopoDS_Edge& iEdge, const gp_Pnt& iPoint, double iRadius,
                                     double iChord = 0);

/// Whether a contact beyond the border of its face has crossed a sharp edge there.
bool LeavesOverSharpEdge(const Skin& iSkin, const EdgeSection& iSection, int iSide);

}  // namespace fillets
