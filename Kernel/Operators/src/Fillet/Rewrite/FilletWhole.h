#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Work/FilletWork.h"

namespace fillets {

/// Where solids were joined with sides in line, a flat face may lie there in parts, and the edge between them may leave
/// a corner side by side with an edge that is to be rounded: a ball that comes along touches now the one part, now the
/// other. Such parts become one face. False = there are none.
bool MakeWhole(Work& ioWork);

/// The same for the two parts on both sides of one smooth edge.
bool JoinFlat(Work& ioWork, const TopoDS_Edge& iBorder);

}  // namespace fillets
