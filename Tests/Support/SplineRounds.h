#pragma once
#include "Support/Shapes.h"

namespace Shapes {

/// Radius 8, from z = -1 to 4, both rims rounded by 1. As some systems write it: each round is two splines, of three
/// quarters and one.
QORExport QORBody* PostWithSplineRounds(QORGeoFactory* iFactory);

}  // namespace Shapes
