#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/FilletSurgery.h"

namespace fillets {

/// A strip that stops before a vertex. Right and left as seen from the vertex outwards.
struct LooseEnd {
  TopoDS_Vertex vertex;
  TopoDS_Edge end;
  bool forward;  // the end runs from right to left
  Handle(Geom_Surface) surface;
  std::array<int, 2> faces;
  std::array<TopoDS_Vertex, 2> corners;
  gp_Vec inwards;  // along the strip towards the vertex
};

/// One face for each vertex, tangent to the strips that stop round it and to the faces between them. All edges that
/// meet there must have a strip.
std::vector<Change::Strip> CloseCorners(const Skin& iSkin, const Surroundings& iAround, Surgery& ioSurgery,
                                        const std::vector<LooseEnd>& iEnds);

}  // namespace fillets
