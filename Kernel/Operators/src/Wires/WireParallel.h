#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <functional>
#include <utility>
#include <vector>

#include "Topology/ShapeHistory.h"

namespace skins {

struct ParallelLaw {
  std::function<double(double)> distance;  // by share of the guide's length
  bool onLeft = true;                      // of the guide, seen against the oriented normal of the skin
  bool geodesic = false;                   // measured on the skin, else through space
  bool endsAtBorders = false;              // where the distance leaves the skin; else there is nothing at all then
  int smoothing = 0;                       // inner corners become round: 1 on arcs, 2 with even curvature
  double deviation = 0;                    // and keep so near to the corner
};

struct Parallel {
  QORShapeOutcome outcome;                                     // null where the distance leaves the skin; wires
  std::vector<std::pair<TopoDS_Shape, TopoDS_Shape>> lyingOn;  // cell of the wire, cell of the skin
};

/// The wire on a skin at a distance from a guide that lies on it, over all its faces, run like the guide. It goes round
/// outer corners of the guide on an arc and meets itself at inner ones. Throws Standard_Failure when nothing is left.
///
/// History: guide edge → its parallel (21), guide vertex → the arc round it (21).
Parallel ParallelOn(const TopoDS_Shape& iSkin, const TopoDS_Shape& iGuide, const ParallelLaw& iLaw);

}  // namespace skins
