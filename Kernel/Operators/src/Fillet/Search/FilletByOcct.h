#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Work/FilletWork.h"

namespace fillets {

/// Whether more edges meet in a corner than on usual parts, as where several skewed boxes come together in one point.
/// Hardly anything closes it, and each attempt takes long.
bool IsThicket(const Skin& iSkin, const TopoDS_Vertex& iVertex);

/// Plain shapes, the most frequent by far: OCCT does all edges in one call.
bool RoundAtOnce(Work& ioWork, const std::function<void()>& iPoll);

/// What our strips leave goes to OCCT chain by chain: it knows some ends that we do not. False = nothing more was
/// rounded.
bool RoundLeftovers(Work& ioWork, const std::function<void()>& iPoll);

/// Urgent edges go to OCCT before all else, with all chains together that meet them: where a ring has given way to a
/// sharp edge, ridges meet notches in its corners, and one after the other they find no end.
void RoundUrgent(Work& ioWork, const std::function<void()>& iPoll);

}  // namespace fillets
