#pragma once
#include "Support/Shapes.h"

namespace Shapes {

/// A flat L, 100 x 100 with limbs 45 and 40 wide, on a spline that has a crease where the L leaves it free.
QORExport QORBody* LBesideCrease(QORGeoFactory* iFactory);

}  // namespace Shapes
