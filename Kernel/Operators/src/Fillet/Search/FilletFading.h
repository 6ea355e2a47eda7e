#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <functional>

#include "Fillet/Work/FilletWork.h"

namespace fillets {

/// For edges on which the ball has room, but no strip finds an end: where a face beside them narrows to nothing, or
/// among the fillets of others. The ball shrinks there, as late as it can, and its strip runs out in the vertex, which
/// stays as it is. At least half of each edge keeps the whole radius.
void RoundFading(Work& ioWork, const std::function<void()>& iPoll);

/// Long chains that find no end at all are rounded as far as they can be: the strip runs out within their last edges,
/// and what is left of these stays sharp. False when none has been laid.
bool RoundInside(Work& ioWork, const std::function<void()>& iPoll);

/// The same for whole chains that end where a face beside them runs out between two edges, as where the fillet of a
/// hole's rim has cut into the border of a plate. False when none has been laid.
bool RoundIntoTips(Work& ioWork, const std::function<void()>& iPoll);

}  // namespace fillets
