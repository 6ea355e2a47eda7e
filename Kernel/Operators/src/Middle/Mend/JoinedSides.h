#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>
#include <functional>

#include "Middle/Census/Census.h"
#include "Middle/Sides/BuiltSide.h"

namespace middles {

/// Sides that meet: each is moved once more, its borders now going on to the middles of the others; then all cut each
/// other. So T joints, ribs and bosses need no strips, no growing and no cut. Null when that does not work out.
/// Where no face tells what comes next, as behind posts and roundings, they may go on to its far side: the overshoot
/// has to go afterwards.
TopoDS_Shape Join(const walls::Sides& iSides, const std::vector<BuiltSide>& iBuilt, const Census& iMoved, bool iIsFar,
                  const std::function<Message_ProgressRange()>& iProgress);

}  // namespace middles
