#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// Smoothly joined faces that move by different distances: a step opens between them.
//
// Before the move the edge is doubled, so that both faces have a free border there, and each vertex on it is parted.
// After the move a side closes each gap (Cells/OffsetSides.h).
#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// Opens all steps that the distances ask for. While reading, once it is known which edges are smooth.
void OpenSteps(Model& ioModel);

/// One by one, for those who know better where: the second face of an edge gets a border of its own, then each vertex
/// on such edges the places that it needs.
void OpenStep(Model& ioModel, int iEdge);
void SplitAtSteps(Model& ioModel, int iVertex);

}  // namespace offsets
