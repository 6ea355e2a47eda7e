#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// A strip along an edge, at a height above it and square to the way up; a plane where that is one way all along.
struct Strip {
  std::function<gp_Vec(const gp_Pnt&)> up;
  double height;
  double reach, beyond;  // how far it goes to both sides, and past the ends of the edge
};
Handle(Geom_Surface) RuledAlong(const Edge& iEdge, const Strip& iStrip);

}  // namespace offsets
