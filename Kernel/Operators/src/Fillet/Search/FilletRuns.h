#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Work/FilletWork.h"

namespace fillets {

/// One bad place costs a chain all its edges, hundreds of them at times. What can be rounded of it is rounded in runs,
/// which end in flat walls: at a vertex, or a little way into the next edge, which stays sharp. To be called when all
/// else has been tried, for nothing goes on from a wall. Hardly any folds, and to look for that takes longer than to
/// build it: the caller looks at the whole result. False = nothing more was rounded.
bool RoundRuns(Work& ioWork, const std::function<void()>& iPoll);

}  // namespace fillets
