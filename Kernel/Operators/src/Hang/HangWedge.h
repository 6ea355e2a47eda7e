#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Draft/DraftSketch.h"
#include "Hang/HangWalls.h"
#include "Offset/Near/NearPairs.h"

namespace hanging {

/// A solid with one wall, flat or round about the pull, inclined by a wedge that lies on all of it, or that is cut off
/// it. The neutral line lies at a height, or at the end of the wall if that is higher. Whatever stands beside the wall
/// stays in its place: its neighbours need not meet the new surface, and one small feature among many is no reason to
/// leave the wall. Where a neighbour is not square to the wall a narrow step may stay beside it.
QORShapeOutcome InclinedByWedge(const TopoDS_Shape& iSolid, const TopoDS_Shape& iWall, const Pull& iPull,
                                double iNeutral, offsets::Budget& ioBudget);

/// Whether a wall is flat, or round about the pull. One that has half of the angle already leaves its mold: the steps
/// that a wedge leaves beside it would be worse than the little that it lacks.
bool TakesWedge(const TopoDS_Shape& iWall, const Pull& iPull);

/// The lines round the wedges of some walls, of which those that go smoothly into each other keep to one height.
std::vector<drafts::Line> LinesOfWedges(const TopoDS_Shape& iSolid, const QORShapes& iWalls, const Pull& iPull);

/// In milliseconds, at least: how long it takes to cut the wedge of one of some walls into the solid.
double CostOfWedge(const TopoDS_Shape& iSolid, const Walls& iWalls, const Wall& iWall, const Pull& iPull,
                   double iNeutral);

}  // namespace hanging
