#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Middle/Census/Census.h"

namespace middles {

/// The middle with those faces bent into their walls that lie beside the midst of them: where a wall runs out, in a
/// dish, in a bend that is thicker than its flanges. Edges between faces stay where they are, so all stays joined; rims
/// come along. Steps are not made slopes. Null where no face needs it.
TopoDS_Shape Centred(const walls::Pairing& iPairing, const TopoDS_Shape& iMiddle, const Census& iCensus);

}  // namespace middles
