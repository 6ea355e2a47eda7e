#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Work/FilletWork.h"

namespace fillets {

/// Corners that a caller wants closed by a patch: all chains that meet in them, at once.
void RoundSetbacks(Work& ioWork, const std::vector<QORFilletCorner>& iCorners);

/// Corners for which the caller has told a patch: all edges there with their full radius, or nothing is done.
void RoundTold(Work& ioWork, const std::function<void()>& iPoll);

/// Corners in which strips cannot end on each other: where four and more sharp edges meet, and at both ends of urgent
/// edges. There strips stop early, and a patch closes the corner. A chain that is in the way of the others gets a
/// smaller radius, or none. Patches may reach less far, to leave room for strips on short edges: that helps as often as
/// it does harm. Answers whether they could do so anywhere.
bool RoundNets(Work& ioWork, bool iLeavesRoom, const std::function<void()>& iPoll);

}  // namespace fillets
