#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <gp_Dir.hxx>
#include <gp_Pnt.hxx>
#include <optional>
#include <utility>
#include <vector>

#include "Topology/ShapeHistory.h"
#include "Walk/SlopeLines.h"

namespace drafts {

/// What an inclined strip starts from.
struct StripOptions {
  struct Wall {
    skins::SlopingFace face;
    double angle;  // to the pulling direction, in radians
  };
  gp_Dir up;  // the pulling direction
  bool isCut = false;
  double length = 0;  // along the pulling direction
  std::vector<Wall> walls;
  TopoDS_Shape neutral;  // the line lies between the walls and these cells; null: on the walls, where they lean enough
  std::optional<gp_Pnt> ends[2];
};

struct StripOutcome : QORShapeOutcome {
  std::vector<std::pair<TopoDS_Shape, TopoDS_Shape>> lyingOn;  // of the neutral line, and what carries it
};

/// Throws Standard_Failure, or names cells among the faults, when there is no such strip.
StripOutcome BuildStrip(const StripOptions& iOptions);

}  // namespace drafts
