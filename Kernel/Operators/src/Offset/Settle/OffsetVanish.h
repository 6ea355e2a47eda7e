#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// What an offset makes vanish: tight fillets, small holes, short edges whose ends pass each other.
#include "Offset/Model/OffsetModel.h"

namespace offsets {

// What the old places tell alone: edges and rings that a curved face turns round.
void DropTurnedEdges(Model& ioModel);
void DropTurnedRings(Model& ioModel);

// What the new places tell. One edge at a time goes, as each changes its neighbours: all vertices are to be placed
// again while these return true.

/// Length and direction of an edge after the move, as a share of its old ones.
double ShareLeft(const Model& iModel, int iEdge);
/// The most reversed edge, or -1.
int FindReversedEdge(const Model& iModel);
bool DropReversedEdge(Model& ioModel);
/// Between two faces that leave each other. A round wall may leave a plane, too, or meet it again beyond its corner: no
/// place tells which, but what comes of it.
bool DropPartingEdge(Model& ioModel, bool iLeavesPlanes = false);
bool MayLeavePlane(const Model& iModel);

/// Vertices that miss a face there, at edges whose own faces still cross beside them.
std::set<int> FindLostEnds(const Model& iModel);

/// Small faces whose corners meet nowhere, if those of their neighbours meet without them.
void DropMissedFaces(Model& ioModel);

}  // namespace offsets
