#pragma once
#include "Base/Export.h"

class QORBody;
class QORGeoFactory;

namespace Shapes {
/// A sheet of 20 x 10 in the plane z = 1, but for a fold of a millionth of a radian at x = 10. Its surface is the offset
/// of one that is not smooth, as drawings of others have it.
QORExport QORBody* KinkedSheet(QORGeoFactory* iFactory);
}  // namespace Shapes
