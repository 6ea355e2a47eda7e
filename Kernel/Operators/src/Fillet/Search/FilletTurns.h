#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Work/FilletWork.h"

namespace fillets {

/// Strips of our own, one chain after the other, each with the largest radius that fits. What fails in one round can
/// succeed in the next: its neighbours have changed.
void RoundInTurn(Work& ioWork, const std::function<void()>& iPoll);

/// The same for chains with which the end of another strip is in line: no face lies across there to end theirs, so they
/// run on along it. That may be in the way of others: to be called when all of them have been tried. False = nothing
/// more was rounded.
bool RunOut(Work& ioWork, const std::function<void()>& iPoll);

/// Chains that have stayed sharp for lack of room in some places get narrower there. False = none did.
bool NarrowLeft(Work& ioWork, const std::function<void()>& iPoll);

}  // namespace fillets
