#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <limits>
#include <map>
#include <optional>

#include "Hang/HangWalls.h"
#include "Offset/Near/NearPairs.h"

namespace hanging {

/// Where the inclined surface of a wedge begins: at a neutral line, or at the end of the wall if that is higher. It
/// stands out of the wall there where another wedge ends above it.
struct WedgeStart {
  double neutral = -std::numeric_limits<double>::infinity(), out = 0;
  int above = 0;         // the face of that other wedge, its rank in the solid
  bool hasTips = false;  // what little of the wall lies above the neutral line stays
};
/// Of some walls, by the ranks of their faces. Those that go smoothly into each other keep to one neutral line.
std::map<int, WedgeStart> FindWedgeStarts(const Walls& iTogether, const Walls& iAlone, const Pull& iPull);

/// A solid with one wall, flat or round about the pull, inclined by a wedge that lies on all of it, or that is cut off
/// it. Whatever stands beside the wall stays in its place: its neighbours need not meet the new surface, and one small
/// feature among many is no reason to leave the wall. Where a neighbour is not square to the wall a narrow step may
/// stay beside it. The cost is that of its wedge, where it has been asked for.
QORShapeOutcome InclinedByWedge(const TopoDS_Shape& iSolid, const TopoDS_Shape& iWall, const Pull& iPull,
                                const WedgeStart& iStart, std::optional<double> iCost, offsets::Budget& ioBudget);

/// Whether a wall is flat, or round about the pull. One that has half of the angle already leaves its mold: the steps
/// that a wedge leaves beside it would be worse than the little that it lacks.
bool TakesWedge(const TopoDS_Shape& iWall, const Pull& iPull);

/// In milliseconds, at least: how long it takes to cut the wedge of one of some walls into the solid.
double CostOfWedge(const TopoDS_Shape& iSolid, const Walls& iWalls, const Wall& iWall, const Pull& iPull,
                   const WedgeStart& iStart);

}  // namespace hanging
