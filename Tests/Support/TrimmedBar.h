#pragma once
#include "Support/Shapes.h"

namespace Shapes {

/// Half a round bar with a post on it. The round face of the bar has a part of the cylinder for its surface, as some
/// programs write it; the wall of the post is closed. Tells whether the shape is still valid once it has become a body.
QORExport QORBody* TrimmedBar(QORGeoFactory* iFactory, bool& oStaysValid);

}  // namespace Shapes
