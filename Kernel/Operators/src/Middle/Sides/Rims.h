#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Middle/Sides/Layout.h"

namespace middles {

/// Where the middle of a wall ends beyond a border of its side.
struct Rim {
  Foot surface;  // null: it ends in the matter
  gp_XY uv;
  bool isOpen = false;  // something goes on there: another wall, or a lump
  int face = -1;        // the neighbour at the edge, when it ends on that: its border leads along the rim
  Foot skin = nullptr;  // of the wall whose middle it ends on, where that is another one
  double ahead = 0;     // way out to a rim that closes round the middle; 0: it is found from there
};
Rim FindRim(const Layout& iLayout, int iFace, const TopoDS_Edge& iEdge);

}  // namespace middles
