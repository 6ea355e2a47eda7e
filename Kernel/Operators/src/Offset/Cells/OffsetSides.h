#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// Faces between the moved borders of a skin: at steps, and round a thickened skin.
#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// The side above a border edge, seen from outside. Where the edge vanished above or below, it ends in a point there.
/// `ioRisers`: the upright edges at the ends of sides, by their vertices. Both edges have been made.
void AddSide(Model& ioModel, int iUpper, int iLower, std::map<std::array<int, 2>, int>& ioRisers);

/// Closes all steps with sides, once all edges and faces have been made.
void CloseSteps(Model& ioModel);

/// Whether faces round a parted vertex touch in the line of its places, where low and high ones meet crosswise: the
/// sides there stand corner to corner.
bool TouchAtSteps(const Model& iModel, const std::set<int>& iFaces, const gp_Pnt& iPlace);

}  // namespace offsets
