#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <gp_Pnt.hxx>
#include <gp_Vec.hxx>
#include <optional>
#include <vector>

#include "Topology/ShapeHistory.h"

namespace printing {

/// The holes of a perforation, in the coordinates of the model.
struct Holes {
  enum Rows { Single, Round, Row, Grid };
  QORShapes profile;  // flat faces in one plane; none: no holes
  gp_Pnt start;       // where the middle of the first one goes
  Rows rows = Single;
  gp_Vec along[2];  // unit
  double steps[2] = {0, 0};
  std::optional<double> depth;  // none: all through
};

/// Flat faces of a closed flat wire or of a body of faces. Empty when it is neither.
QORShapes ProfileOf(const TopoDS_Shape& iBody);
gp_Pnt MiddleOf(const QORShapes& iProfile);

/// The support without its holes. Walls tell how deep holes round a hollow side go. Nothing when none meets it; a null
/// shape when nothing is left.
std::optional<TopoDS_Shape> Perforated(const TopoDS_Shape& iSupport, const Holes& iHoles, const gp_Vec& iUp,
                                       double iWall);

}  // namespace printing
