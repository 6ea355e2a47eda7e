#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>

#include "Walls/Pairing.h"

namespace middles {

/// The middle without what leaves the matter, as where a wall was moved from a side without the notch that its other
/// side has. The faces that leave it are given by their ranks, from 0. Null where they cannot be cut.
TopoDS_Shape WithinPart(const walls::Pairing& iPairing, const TopoDS_Shape& iMiddle, const std::vector<int>& iLeaving,
                        double iFuzzy, const Message_ProgressRange& iProgress);

}  // namespace middles
