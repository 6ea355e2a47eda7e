#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>

#include "Walls/Pairing.h"

namespace middles {

/// Pieces of a middle that are apart: their borders that end in the matter go on until they meet the others. Null when
/// there are none.
TopoDS_Shape GrowTogether(const walls::Pairing& iPairing, const TopoDS_Shape& iMiddle,
                          const Message_ProgressRange& iProgress);

}  // namespace middles
