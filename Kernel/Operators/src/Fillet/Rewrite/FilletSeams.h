#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Work/FilletWork.h"

namespace fillets {

/// Cuts and unions leave seams within flat faces, and corners there in which edges go straight on. All of them go that
/// hang together with an edge that is to be rounded, but for those that the caller wants to stay: the faces become one,
/// and so do the edges. False = there are none.
bool RemoveSeams(Work& ioWork);

}  // namespace fillets
