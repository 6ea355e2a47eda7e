#pragma once
#include "Support/Shapes.h"

namespace Shapes {

/// A quarter of a post that gets narrower towards its top, 1 high: at a share t of its profile it has the radius
/// 2 - t² and the height 2t - t². The borders of its round face run round it the long way, more than once, as
/// OpenCASCADE reads some files.
QORExport QORBody* MisledCorner(QORGeoFactory* iFactory);

}  // namespace Shapes
