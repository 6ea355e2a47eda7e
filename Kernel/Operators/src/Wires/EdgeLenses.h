#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <array>
#include <vector>

#include "Topology/ShapeHistory.h"

namespace skins {

/// An edge between two faces, and a place near its middle on each of them over which a border is to run.
struct LensPlan {
  TopoDS_Edge edge;
  std::array<TopoDS_Face, 2> faces;
  std::array<gp_Pnt, 2> over;
  std::vector<gp_Pnt> kept = {};  // what the body has nearest to these stays
  // What came of it; null where there was no room.
  TopoDS_Face lens = {};
  std::array<TopoDS_Edge, 2> borders = {};
};

/// A narrow blend, pointed at both ends, takes the place of each edge. Its borders lie on the two faces and take the
/// place of the edge in their loops: nothing has to be cut or sewn. An edge is left out where it would take more
/// than a third of a face, or touch another border.
QORShapeOutcome LayLenses(const TopoDS_Shape& iBody, std::vector<LensPlan>& ioPlans);

}  // namespace skins
