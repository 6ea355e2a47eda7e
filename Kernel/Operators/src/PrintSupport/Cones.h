#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Shape.hxx>
#include <functional>
#include <vector>

#include "PrintSupport/Site.h"

namespace printing {

/// A cone upright on the plate, in its coordinates. The plane of its top may lean.
struct Cone {
  gp_XYZ foot;                         // the middle of the base
  double footRadius = 0, slope = 0;    // its radius grows less by the slope with each unit of height
  double height = 0;                   // of the top, on the axis
  gp_XYZ topNormal = gp_XYZ(0, 0, 1);  // unit, up
  double rounding = 0;                 // radius of the hollow round its foot

  double RadiusAt(double iHeight) const { return footRadius - slope * iHeight; }
  double WidthOfRounding(double iRadius) const;  // so far it reaches beyond the base
};

struct ConeSizes {
  double foot, top, spacing, gap, rounding;
};
struct ConePlaces {
  std::vector<Cone> cones;
  QORShapes without;  // faces with overhangs for which there is no room to support them
  gp_Trsf toModel;
};
/// Rows over each overhang, evenly about its middle. Poll is called for each place.
ConePlaces PlaceCones(const Site& iSite, const ConeSizes& iSizes, const std::function<void()>& iPoll);

/// In the coordinates of the plate. A wall of 0 gives a full solid, a negative one the skin of the side alone.
TopoDS_Shape ShapeOf(const Cone& iCone, double iWall, double iResolution);

}  // namespace printing
