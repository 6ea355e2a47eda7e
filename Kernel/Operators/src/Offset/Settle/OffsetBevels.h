#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// Sharp edges whose faces no longer meet after the move: the thin wall that a bore leaves beside it, or a crevice.
//
// The faces pass each other there, however far they go on. A bevel at the distance from the old edge closes the gap.
//
// All of this is done to a model as it was read: what the move makes vanish still has to go.
#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// The edges that need one, when these vertices miss their faces without.
std::set<int> FindParted(const Model& iModel, const std::set<int>& iMissed);

/// Returns the edge below each new face. The vertices are to be placed again.
std::map<int, int> AddBevels(Model& ioModel, const std::set<int>& iParted);

/// Faces that bend so soon beyond such an edge that they turn back before they come to a bevel go on straight instead:
/// a rounding beside a wall keeps its upright end. False where that does not help all of these vertices.
bool ProlongRounds(Model& ioModel, const std::set<int>& iMissed);

/// Where rounds that go over into each other end at a wall, as at a step flush with their beginning, each of them leads
/// elsewhere beyond it. They go on straight there. False where there are none at these vertices.
bool ProlongEnds(Model& ioModel, const std::set<int>& iMissed);

}  // namespace offsets
