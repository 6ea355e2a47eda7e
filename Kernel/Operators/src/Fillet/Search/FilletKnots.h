#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Work/FilletWork.h"

namespace fillets {

/// Corners that a caller wants closed by a patch: all chains that meet in them, at once.
void RoundSetbacks(Work& ioWork, const std::vector<QORFilletCorner>& iCorners, bool iThoroughly);

/// Corners in which strips cannot end on each other: where four and more sharp edges meet, where edges are shorter than
/// the ball needs, and at both ends of urgent edges. There strips stop early, and a patch closes the corner.
/// A chain that is in the way of the others gets a smaller radius, or none. Corners at both ends of short edges may be
/// closed together: that helps as often as it does harm. So does it where patches reach less far to leave room for
/// strips on short edges. Answers whether they could do so anywhere.
bool RoundKnots(Work& ioWork, bool iTiesShort, bool iLeavesRoom, const std::function<void()>& iPoll);
/// Whether there is any corner for it, with short edges tied or not.
bool HasKnots(const Work& iWork);

}  // namespace fillets
