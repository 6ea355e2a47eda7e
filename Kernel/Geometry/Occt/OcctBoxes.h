#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Shape.hxx>

#include "Maths/Boxes.h"

/// Tight box along the principal axes of a shape: of its faces, else of its edges, else of its vertices. Congruent
/// shapes get boxes that correspond, whatever the parameters of their surfaces and wherever their seams lie. False when
/// the shape holds nothing, or is endless.
QORExport bool QORFindOrientedBox(const TopoDS_Shape& iShape, QORMathOBB& oBox);
