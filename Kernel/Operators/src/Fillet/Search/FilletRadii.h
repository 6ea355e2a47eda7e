#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <set>

#include "Fillet/Work/FilletWork.h"

namespace fillets {

/// Rounds a smooth chain whose edges have different radii, by a strip that passes from one to the next. False, and
/// nothing done, when there is only one radius, or no such strip: then each is laid by itself, with a step between
/// them. Where it fails from one of its targets, it does so from all, until something is laid: these are noted.
bool RoundAcrossRadii(Work& ioWork, int iTarget, std::set<int>& ioFailing);

/// Of a chain that has room for a smaller radius only, most edges mostly have room for the whole one: these keep it,
/// and the strip becomes narrower at the places that hinder it. False, and nothing done, when that does not work out.
bool KeepRadii(Work& ioWork, const Task& iTask, double iSmaller, bool iThoroughly = false);

/// Rounds a chain with the radius that was asked for where that has room, and with less where it has not, as far as its
/// targets allow. False, and nothing done, where it lacks room nowhere or nearly everywhere, or no such strip works
/// out.
bool RoundNarrowing(Work& ioWork, int iTarget);

}  // namespace fillets
