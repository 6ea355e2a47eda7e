#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <gp_Dir.hxx>
#include <limits>
#include <optional>
#include <utility>
#include <vector>

#include "Topology/ShapeHistory.h"

namespace skins {

struct ProjectionWay {
  enum Feet {
    Every,      // each foot inside a face, on all sheets
    Connected,  // one image on the nearest sheet, over the edges between faces, not beyond the borders
    Nearest     // the nearest places, borders and ends included
  } feet = Every;
  std::optional<gp_Dir> direction = {};  // both ways; else square to the support
  double farthest = std::numeric_limits<double>::infinity();
};

struct Projected {
  QORShapeOutcome outcome;                                     // null without any foot
  std::vector<std::pair<TopoDS_Shape, TopoDS_Shape>> lyingOn;  // cell of the result, cell of the support
  std::vector<double> distances;                               // least distance of each wire and point of the result
  bool isWhole = true;                                         // everything has an image
};

/// Wires and points thrown onto a shell, a solid's skin or a wire. Images are cut where they cross its edges.
///
/// History: source cell and carrier → image (21).
Projected ProjectOn(const TopoDS_Shape& iWiresAndPoints, const TopoDS_Shape& iSupport, const ProjectionWay& iWay);

}  // namespace skins
