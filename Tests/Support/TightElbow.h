#pragma once
#include <vector>

#include "Base/Export.h"

class QORBody;
class QORGeoFactory;

namespace Shapes {
/// The skin of a rod of radius 5 that turns by a right angle about a point on it, with 20 mm of rod before and behind
/// the bend. Each face is a body of its own; that of the bend, the last one, passes the point twice.
QORExport std::vector<QORBody*> TightElbow(QORGeoFactory* iFactory);
}  // namespace Shapes
