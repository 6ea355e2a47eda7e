#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Shape.hxx>

#include "Maths/Boxes.h"

/// Tight box of a vertex, edge or face; false when it is endless. OCCT's own takes up to 100 ms for one free-form face,
/// and may be too wide.
bool QORFindTightBox(const TopoDS_Shape& iCell, QORMathBox& oBox);
