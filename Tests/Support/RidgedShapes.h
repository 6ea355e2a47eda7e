#pragma once
// Solids on which sharp edges run in odd ways.
#include "Base/Export.h"

class QORBody;
class QORGeoFactory;

namespace Shapes {

/// A ring about the z axis, 10 from it. Its one smooth face has a ridge along it, outside, and one round it: both come
/// back to the point where they cross.
QORExport QORBody* RidgedRing(QORGeoFactory* iFactory);
/// 20 x 40 x 20; over half of its top lies a twisted plane. The edge between both halves is concave at one end and
/// convex at the other.
QORExport QORBody* BlockWithTwistedTop(QORGeoFactory* iFactory);

}  // namespace Shapes
