#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <vector>

#include "Hang/HangWalls.h"

/// Lines from which walls hang, where they get steep. No inclined surface holds a line that is nearer to upright than
/// the angle, and shortly before that it swings round ever faster: there the line is given up. Its surface goes on as a
/// plane, out to the face above, which is continued beyond the rest of the line.
namespace hanging {

/// The places of a border at which it is given up. None on lines that are never steeper than the angle.
std::vector<gp_Pnt> FindSteepPlaces(const TopoDS_Edge& iBorder, const TopoDS_Face& iWall, const Pull& iPull);
/// Whether all of a border is given up.
bool IsSteepAllAlong(const TopoDS_Edge& iBorder, const TopoDS_Face& iWall, const Pull& iPull);

}  // namespace hanging
