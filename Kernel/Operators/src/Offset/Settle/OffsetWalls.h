#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// Rounds that rise from a floor like a wall, and that the move turns inside out: low lettering, ribs as high as their
// rounding. When such a round just goes, its top and the floor lie over each other and meet nowhere.
//
// The wall goes on straight instead, up to the sharp corner that was rounded.
#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// Gives such rounds at these vertices their sharp corners back, in a model as it was read. False when there are none.
bool StraightenRounds(Model& ioModel, const std::set<int>& iMissed);

/// A wall above an edge, as steep as the face is where it ends.
Carrier WallAbove(const Model& iModel, int iFace, const Edge& iEdge);

}  // namespace offsets
