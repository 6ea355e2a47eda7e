#pragma once
#include "Support/Shapes.h"

namespace Shapes {

/// The five faces of a box 10 x 10 x 10 without its top, one of them turned inside out.
QORExport QORBody* OpenBoxWithTurnedSide(QORGeoFactory* iFactory);

}  // namespace Shapes
