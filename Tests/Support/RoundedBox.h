#pragma once
#include <array>

#include "Support/Shapes.h"

namespace Shapes {

/// A box with its edges rounded at once, but for those of radius 0. A free-form face closes each upper corner.
QORExport QORBody* RoundedBox(QORGeoFactory* iFactory, double iUpright, double iTop, double iBottom,
                              const std::array<double, 3>& iSize = {40, 30, 20});

}  // namespace Shapes
