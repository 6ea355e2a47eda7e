#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/FilletWork.h"

namespace fillets {

/// Strips of our own, one chain after the other, each with the largest radius that fits. What fails in one round can
/// succeed in the next: its neighbours have changed.
void RoundInTurn(Work& ioWork, bool iThoroughly, const std::function<void()>& iPoll);

}  // namespace fillets
