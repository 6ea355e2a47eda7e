#pragma once
#include "Support/Shapes.h"

namespace Shapes {

/// A box 40 x 30 x 20 with all edges rounded at once: a free-form face closes each upper corner.
QORExport QORBody* RoundedBox(QORGeoFactory* iFactory, double iUpright, double iTop, double iBottom);

}  // namespace Shapes
