#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <set>

#include "Middle/Tally.h"

namespace middles {

/// What became of all sides of a solid.
struct MovedSides {
  std::vector<BuiltSide> built;
  bool isAlone = false;    // there was one side only
  bool isGivenUp = false;  // one of several has lost faces, and that was not asked for

  bool HaveLost() const {
    return std::ranges::any_of(built, [](const BuiltSide& side) { return !side.moved.lost.empty(); });
  }
};

/// Each side in the midst of its walls: as it is, on one level, or from the other side of the same walls, whichever
/// keeps all faces; where none does, in parts. Sides that differ only in thickness go as one, with the steps between
/// them. `iLeavesSteps`: none of these, where that can be.
MovedSides MoveSides(MiddleStore& ioStore, std::vector<walls::Side> iSides, Tally& ioTally, bool iLeavesSteps);

/// Sides on the outside of folds without an inner radius become one.
std::vector<walls::Side> UnitedOverFolds(const walls::Sides& iSides, std::vector<walls::Side> iOpen);

/// A sheet for each wall between such faces, on the one that is wall for the larger part. None where they are not all
/// simple. `iHasWebs`: for all others, too.
QORShapes MoveEach(MiddleStore& ioStore, const std::set<int>& iFaces, bool iHasWebs, const Options& iOptions);

/// Of splines both sides make one middle each: these lie beside each other, and their cut takes minutes.
bool AreElementary(const BuiltSide& iBuilt);

}  // namespace middles
