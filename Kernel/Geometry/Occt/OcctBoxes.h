#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Bnd_Box.hxx>
#include <TopoDS_Shape.hxx>

#include "Maths/Boxes.h"

/// Makes a box large enough to hold a shape, by its exact curves and surfaces. For all that is decided by whether boxes
/// meet: round a piece of a torus that leans over, BRepBndLib's own may end half its size short. Other surfaces that
/// were swept may still reach out by a thousandth.
QORExport void QORAddBox(const TopoDS_Shape& iShape, Bnd_Box& ioBox);

/// Tight box along the principal axes of a shape: of its faces, else of its edges, else of its vertices. Congruent
/// shapes get boxes that correspond, whatever the parameters of their surfaces and wherever their seams lie. False when
/// the shape holds nothing, or is endless.
QORExport bool QORFindOrientedBox(const TopoDS_Shape& iShape, QORMathOBB& oBox);
