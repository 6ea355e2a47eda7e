#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Search/FilletAttempt.h"

namespace fillets {

/// Strips that a former work had not, and that run through faces which are no neighbours of theirs: those have been
/// looked at when the strip was laid, but nobody has looked at what lies behind its end.
QORShapes FindRunningThrough(const Attempt& iAttempt, const Work& iBefore);

/// The edge for which such a strip stands, as the nearest one that has got a radius since, stays sharp for this reason;
/// or so many of the nearest. The answer is how many there were.
size_t LeaveSharp(Work& ioStart, const Work& iMade, const TopoDS_Shape& iStrip, const char* iReason, size_t iMost = 1);

}  // namespace fillets
