#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Face.hxx>
#include <functional>
#include <gp_Vec.hxx>
#include <utility>
#include <vector>

#include "Topology/ShapeHistory.h"

namespace skins {

struct SlopingFace {
  TopoDS_Face face;
  double outward = 1;  // +1: its surface's normal points out of the matter
};

struct SlopeLines {
  QORShapeOutcome outcome;  // edges; null when there are none
  std::vector<std::pair<TopoDS_Shape, TopoDS_Shape>> lyingOn;
};

/// The lines on some faces where their outward normal makes an angle with a direction, up to their borders. A border
/// that is such a line itself counts once; faces of the same slope everywhere have none.
SlopeLines SlopeLinesOn(const std::vector<SlopingFace>& iFaces, const gp_Vec& iDirection, double iAngle);

/// The same with a direction of its own, of length 1, at each place: as seen from a point, or while a body turns.
using DirectionAt = std::function<gp_Vec(const gp_Pnt&)>;
SlopeLines SlopeLinesOn(const std::vector<SlopingFace>& iFaces, const DirectionAt& iDirection, double iAngle);

}  // namespace skins
