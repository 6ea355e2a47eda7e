#pragma once
#include "Support/Shapes.h"

namespace Shapes {

/// A flange 40 x 40 x 20 on a neck 20 x 20 x 20. A notch of 90 degrees in its side ends 0.2 above the neck's wall.
QORExport QORBody* NotchedFlange(QORGeoFactory* iFactory);

}  // namespace Shapes
