#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Topology/ShapeHistory.h"

namespace cutting {

/// A body that was grown and cut back has new vertices, edges and faces where its old ones lay. These take their places
/// again, in the outcome, in its history and in further cells of it. The outcome stays as it is where that would not be
/// sound.
QORShapeOutcome WithFormerCells(const QORShapeOutcome& iOutcome, const QORShapes& iBodies,
                                QORShapes* ioCells = nullptr);

}  // namespace cutting
