#pragma once
#include "Support/Shapes.h"

namespace Shapes {

/// A quarter of the side of a cylinder, radius 10 and 5 high, whose upper border is a wave of twelve periods, 0.2 high.
/// Each period is an edge. All lie on one spline, but each has a curve of its own on the surface.
QORExport QORBody* StripWithWavyBorder(QORGeoFactory* iFactory);

}  // namespace Shapes
