#pragma once
#include "Support/Shapes.h"

namespace Shapes {

/// A plate 20 long with one round end, 10 deep below the parting line z = 0, and a round post 10 high on that end.
/// Both are 10 wide on either side of the x axis at the parting line, and draw in by half a degree away from it.
QORExport QORBody* DraftedPostOnPlate(QORGeoFactory* iFactory);

}  // namespace Shapes
