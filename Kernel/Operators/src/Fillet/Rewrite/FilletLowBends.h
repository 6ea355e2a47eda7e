#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Work/FilletWork.h"

namespace fillets {

/// Steps lower than the fillets above and below them that go round corners of what lies beside them: a lead that stands
/// a little proud of a housing round its edge, or a ledge round the housing. The edges that cross the step there get
/// their fillets first. So its borders become smooth, and two balls run along them side by side. A step is rounded as a
/// whole or left as it is.
void RoundBentSteps(Work& ioWork, const std::function<void()>& iPoll);

}  // namespace fillets
