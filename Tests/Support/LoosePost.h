#pragma once
#include "Support/Shapes.h"

namespace Shapes {

/// Half a cylinder on y >= 0. Its round edges are splines that end a gap before their vertices, as in many files.
QORExport QORBody* LoosePost(QORGeoFactory* iFactory, double iRadius, double iHeight, double iGap);

}  // namespace Shapes
