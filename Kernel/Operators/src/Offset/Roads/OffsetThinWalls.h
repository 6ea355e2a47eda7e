#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Offset/Roads/OffsetEngine.h"

namespace offsets {

constexpr char kThinWall[] = "The wall is thinner than twice the distance here, and what it leaves cannot be closed";

/// Tells of a solid that could not shrink where its walls are thinner than twice the distance. They vanish, which is
/// the usual cause. Those faces come first, with a reason of their own.
void TellThinWalls(const TopoDS_Shape& iSolid, const DistanceOf& iDistance, QORShapeOutcome& ioRefused);

}  // namespace offsets
