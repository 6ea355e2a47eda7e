#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Middle/Census/Census.h"

namespace middles {

/// Share of the area of a middle that lies midway in no wall.
double IdleShareOf(const Census& iCensus);

/// A middle whose faces end where their walls do: beside a bore in a block a wall is thin for a little way only. Null
/// where nothing can go.
TopoDS_Shape WithoutIdle(const walls::Pairing& iPairing, const TopoDS_Shape& iMiddle, const Census& iCensus,
                         double iFuzzy);

}  // namespace middles
