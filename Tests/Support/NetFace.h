#pragma once
#include <array>

#include "Topology/Objects.h"

namespace Shapes {

/// One smooth free-form face over the square 40 x 40 that passes through these heights, 10 apart, row by row along y.
/// Its edges and vertices have this tolerance.
QORBody* NetFace(QORGeoFactory* iFactory, const std::array<double, 25>& iHeights, double iTolerance = 1e-7);

/// A smooth face over the square 40 x 40 round the origin: z = 4 sin(x / 6) cos(y / 6), met within a thousandth.
QORBody* WavyFace(QORGeoFactory* iFactory);

/// z = 10 sin(x / 10) from x = 0 to 128, and from y = 0 to 40: its least radius is 10.
QORBody* CorrugatedFace(QORGeoFactory* iFactory);

}  // namespace Shapes
