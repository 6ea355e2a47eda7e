#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Work/FilletWork.h"

namespace fillets {

/// Chains that go on in each other across partings get their strips together, with a mitre at each. One after the
/// other, the first would run on under the second for as long as the kink is slight. What fails is left open.
void RoundCrossings(Work& ioWork);

}  // namespace fillets
