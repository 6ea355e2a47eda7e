#include "Draft/DraftSpots.h"

#include <BRepBndLib.hxx>
#include <Bnd_Box.hxx>
#include <algorithm>
#include <cmath>
#include <gp_Trsf.hxx>

#include "Cut/SolidBoolean.h"
#include "Ground/ShapeGroups.h"
#include "Maths/Tolerance.h"

namespace drafts {

namespace {

/// Solids from each spot, or the lowest of those near each other, up to above the part.
QORShapes ColumnsOver(const std::vector<gp_Pnt>& iSpots, const gp_Ax3& iFrame, double iLow, double iHigh, double iRoom,
                      double iSlope) {
  gp_Trsf upright;
  upright.SetTransformation(iFrame);
  std::vector<gp_Pnt> seen;
  std::vector<Plot> plots;
  for (const gp_Pnt& spot : iSpots) {
    seen.push_back(spot.Transformed(upright));
    plots.emplace_back().Add(seen.back().X(), seen.back().Y(), iRoom);
  }
  QORShapes columns;
  const double top = iHigh + iRoom;
  for (const Plot& plot : Joined(plots)) {
    double foot = iHigh;
    for (const gp_Pnt& spot : seen)
      if (plot.Holds(spot.X(), spot.Y())) foot = std::min(foot, spot.Z() - iRoom);
    if (foot < iLow + iRoom) foot = iLow - iRoom;
    columns.push_back(SolidOn(iFrame, plot.Grown((top - foot) * iSlope), top, foot, iSlope));
  }
  return columns;
}

}  // namespace

Columns CutRound(const TopoDS_Shape& iSolid, const std::vector<gp_Pnt>& iSpots, const Terms& iTerms) {
  const gp_Ax3 frame(gp_Pnt(), iTerms.up);
  gp_Trsf upright;
  upright.SetTransformation(frame);
  Bnd_Box box;
  BRepBndLib::AddOptimal(iSolid.Moved(TopLoc_Location(upright)), box, false, false);
  const double low = box.CornerMin().Z(), high = box.CornerMax().Z(), slope = 1.01 * std::tan(iTerms.angle);
  // Where a side of a column happens to touch the part others may do better.
  for (const double more : {1., 1.2, 1.5}) {
    const double room = more * (2 * (high - low) * slope + 20 * QORResolution);
    const QORShapes columns = ColumnsOver(iSpots, frame, low, high, room, slope);
    if (std::ranges::any_of(columns, &TopoDS_Shape::IsNull)) return {};
    const cutting::Halves cut = cutting::Parted(iSolid, cutting::Together(columns), QORResolution);
    if (!cut.outside.shape.IsNull()) return {cut.within, cut.outside};
  }
  return {};
}

}  // namespace drafts
