#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Work/FilletWork.h"

namespace fillets {

/// Where a boss stands near a border, the fillet at its foot cuts into that of the border, which gets narrower there or
/// runs out on both sides. With the border round before, the ball at the foot rolls over it. Marks such edges to go
/// first, told what has come of all without that. False = there are none.
bool LetHemmedInGoFirst(Work& ioStart, const Work& iMade);

}  // namespace fillets
