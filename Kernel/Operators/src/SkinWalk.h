#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <gp_Vec.hxx>

#include "EdgeFitting.h"
#include "LayDown.h"

namespace skins {

/// Straight on over a skin: a geodesic on each face, unfolded over the edges between them.
struct SkinWalk {
  struct Step {
    TopoDS_Edge edge;  // run in the direction of the walk, with its curve on the face
    TopoDS_Face face;
    TopoDS_Shape endsOn;  // edge or vertex of the skin where it leaves the face, else null
  };
  std::vector<Step> steps;
  bool reachedBorder = false;
};

/// From a point on the skin in a direction, up to a length or the border. The first edge starts at the given vertex.
/// Throws Standard_Failure when the point is not on the skin or the way leads off it at once.
SkinWalk WalkOn(const TopoDS_Shape& iSkin, const TopoDS_Vertex& iStart, const gp_Vec& iDirection, double iLength);

}  // namespace skins
