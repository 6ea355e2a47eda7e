#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>
#include "Topology/ShapeHistory.h"

namespace skins {

struct SkinGrowth {
  double length = 0;
  enum Sides {
    Prolonged,  // the sides of a strip prolong the border edges next to it
    Square      // they leave square to the grown edge
  } sides = Prolonged;
};

/// The reason in a fault that is none: the strips of a hole met, and it is gone.
constexpr const char* kClosedHole = "the strip closes this hole";

/// The skin grown over border edges, by the same length everywhere, tangent; each face goes on on its own surface.
///
/// Neighbouring strips are joined where the edge between them can go on in both faces. Border edges that cannot grow
/// are left out and named among the faults; the shape is null when none of them can. Holes narrower than twice the
/// length close up, which is told there, too. The skin's edges may get further curves on prolonged surfaces, its
/// vertices larger tolerances: hand in a sheltered copy.
///
/// History: old border edge and vertices → the new outer ones (23), faces and prolonged edges likewise.
QORShapeOutcome GrowSkin(const TopoDS_Shape& iSkin, const QORShapes& iBorderEdges, const SkinGrowth& iGrowth,
                         const Message_ProgressRange& iProgress = Message_ProgressRange());

}  // namespace skins
