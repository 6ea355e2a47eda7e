#pragma once
// Blends in the place of strips that balls have left: whatever the corners are like, the kernel has closed them, and a
// blend needs no more than the borders of a strip.
//
//     corner | passage |         blend         | passage | corner
//
// The strip is cut by a plane near each corner. Its middle gives way to a blend between its borders; what is cut off,
// to a passage from the section of the ball to that of the blend.
#include <vector>

#include "BlendRefusal.h"
#include "SharpEdgeRounding.h"

/// Puts blends into a rounded part, with its journal, but none that bends tighter than a radius. Strips that stay are
/// told.
void BlendStrips(Rounding& ioMade, double iTightest, QORVUXProgressBar* iProgress,
                 std::vector<BlendRefusal>& ioRefusals);
