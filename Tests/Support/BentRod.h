#pragma once
#include "Support/Shapes.h"

namespace Shapes {

/// Radius 1, bent by its own radius round the z axis by a right angle, with straight ends of 3.
QORExport QORBody* BentRod(QORGeoFactory* iFactory);
QORExport QORBody* BentRod(QORGeoFactory* iFactory, double iBend);  // by another radius

}  // namespace Shapes
