#pragma once
#include "Base/Export.h"

class QORBody;
class QORGeoFactory;

namespace Shapes {
/// A bulging sheet of 40 x 40 on one spline, 4 high in its middle. As in many files its edges lie beside it: this far
/// above.
QORExport QORBody* LooseSheet(QORGeoFactory* iFactory, double iGap);
}  // namespace Shapes
