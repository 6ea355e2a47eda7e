#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Work/FilletWork.h"

namespace fillets {

/// Where two of the edges lie opposite each other on a narrow face, neither may take the room of the other: their
/// largest radii come down to what is fair.
void ShareRoom(Work& ioWork);

}  // namespace fillets
