#pragma once
#include "Topology/Objects.h"

namespace Shapes {

/// A face that has a triangle in the place of a surface: its corners are the origin, (8, 0, 0) and (0, 6, 0).
QORBody* TriangleWithoutSurface(QORGeoFactory* iFactory);

/// The line from (8, 0, 0) to (0, 6, 0), meshed already.
QORBody* MeshedLine(QORGeoFactory* iFactory);

}  // namespace Shapes
