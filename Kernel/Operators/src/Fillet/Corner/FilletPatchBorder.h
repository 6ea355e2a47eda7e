#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Edge.hxx>
#include <TopoDS_Vertex.hxx>
#include <array>

#include "Fillet/Ball/FilletSpan.h"

namespace fillets {

/// A border of a patch with the face that goes on beyond it.
struct CornerSide {
  TopoDS_Edge edge;
  Handle(Geom_Surface) surface;  // of the support, on which the edge lies
  double outward;
  bool forward;                 // the edge runs counterclockwise as seen from outside
  std::array<bool, 2> turns;    // whether the border has a corner at its ends
  std::array<bool, 2> creased;  // whether a sharp edge ends there, to which no surface can be tangent
};

/// The surface that reaches the borders, in cyclic order, tangent to the faces beyond them; the edges learn where they
/// lie on it. Its normal points outwards. Throws a Refusal when there is none.
Handle(Geom_Surface) Spanned(const std::vector<CornerSide>& iSides, KnownSpans* ioKnown, const TopoDS_Vertex& iCorner);

/// A line on a face from one strip to the next, along the directions in which the strips run at their ends.
TopoDS_Edge Bridge(const Handle(Geom_Surface) & iSurface, const gp_XY& iStart, const TopoDS_Vertex& iFrom,
                   const gp_Vec& iLeaves, const TopoDS_Vertex& iTo, const gp_Vec& iArrives);

}  // namespace fillets
