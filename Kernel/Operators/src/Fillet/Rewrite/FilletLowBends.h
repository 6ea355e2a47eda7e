#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Work/FilletWork.h"

namespace fillets {

/// Steps lower than the fillets above and below them that go round corners of what lies beside them: a lead that stands
/// a little proud of a housing round its edge, or a ledge round the housing. The edges that cross the step there get
/// their fillets first, and so its borders become smooth. Then two balls run along them side by side and touch each
/// other. Where the step gets wide in places, as a ledge does at leads that are level with it, one comes after the
/// other: along the notch, and then along the ridge over the first strip. A step is rounded as a whole or left as it
/// is.
void RoundBentSteps(Work& ioWork, const std::function<void()>& iPoll, const std::function<void()>& iBetween = {});

}  // namespace fillets
