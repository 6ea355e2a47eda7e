#pragma once
#include "Base/Export.h"

class QORBody;
class QORGeoFactory;

namespace Shapes {

/// A ball of two halves, so high over the origin, written as splines. At the ends of their first parameter each is one
/// point.
QORExport QORBody* HalvedBall(QORGeoFactory* iFactory, double iRadius, double iHeight = 0);

}  // namespace Shapes
