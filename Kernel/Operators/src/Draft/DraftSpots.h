#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Draft/DraftModel.h"
#include "Draft/DraftPlots.h"

namespace drafts {

/// The root of a clip may be in the way of all the large wall that it belongs to. Columns round such spots are cut out
/// of the part, from the spot up to its top, and stay as they are. They get wider upwards, so that their sides lean as
/// the mold asks.
struct Columns {
  QORShapeOutcome columns, rest;  // parts of the solid; without a shape when they cannot be cut apart
  double width = 1;               // beside the least one
  double cost = 0;                // in seconds
};
/// What failed round some spots fails round more of them, too: then the width that worked is the least to be tried.
Columns CutRound(const TopoDS_Shape& iSolid, const std::vector<gp_Pnt>& iSpots, const Terms& iTerms, double iWidth,
                 double iMostCost);

}  // namespace drafts
