#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <functional>

#include "PrintSupport/Site.h"

namespace printing {

struct BlockSizes {
  double gap, leastArea, draft, rounding, wall;
};
struct Blocks {
  QORShapes solids;   // in the coordinates of the plate, up to the top of each overhang; they may overlap
  int sharp = 0;      // corners that could not be rounded
  QORShapes without;  // faces with overhangs without room for a block
  QORShapes failed;   // faces with overhangs whose outline makes no block
};
/// Upright blocks from the plate to each overhang, of the outline of the overhang.
Blocks BlocksUnder(const Site& iSite, const BlockSizes& iSizes, const std::function<void()>& iPoll);

/// Of solids in the coordinates of the model, those that end below an overhang.
QORShapes HoldingUp(const Site& iSite, const QORShapes& iSolids, double iGap);

}  // namespace printing
