#pragma once
#include "Base/Export.h"

class QORBody;
class QORGeoFactory;

namespace Shapes {

/// The same body with all its surfaces and curves written as splines, as many systems export them.
QORExport QORBody* AsSplines(QORGeoFactory* iFactory, QORBody* iBody);

}  // namespace Shapes
