#pragma once
#include "Support/Shapes.h"

namespace Shapes {

/// A plate 5 high with a side on the x axis, from 0 to 10. There its wall begins to bend, with a radius of 3, and is
/// parted at an angle.
QORExport QORBody* PlateWithRoundCorner(QORGeoFactory* iFactory, double iAngle);

}  // namespace Shapes
