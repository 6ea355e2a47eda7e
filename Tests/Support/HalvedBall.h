#pragma once
#include "Base/Export.h"

class QORBody;
class QORGeoFactory;

namespace Shapes {

/// A ball of two halves round the origin, written as splines. At the ends of their first parameter each is one point.
QORExport QORBody* HalvedBall(QORGeoFactory* iFactory, double iRadius);

}  // namespace Shapes
