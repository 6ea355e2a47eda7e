#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Work/FilletWork.h"

namespace fillets {

/// Planes that end fillets: each edge is cut in two there. What lies behind a plane stays sharp, and so do the edges
/// that go on from there, up to the next limit.
void SetLimits(Work& ioWork, const std::vector<QORFilletLimit>& iLimits);

/// The same shortly before the ends of open chains that go on smoothly in an edge which stays sharp. False = there are
/// none.
bool StopBeforeOthers(Work& ioWork);

/// An open chain without a piece at one end, which becomes a target of its own. None, and nothing done, where the chain
/// is no longer than that, or other edges lie too near.
std::optional<Chain> LeaveEnd(Work& ioWork, const Chain& iChain, bool iAtEnd, double iLength);

/// Where the faces beside a chain become tangent, no ball lies against both: its edges are cut where they begin to
/// count as smooth. The targets of the parts that are sharp; none where there is no such place.
std::vector<int> PartWhereSmooth(Work& ioWork, const Chain& iChain);

}  // namespace fillets
