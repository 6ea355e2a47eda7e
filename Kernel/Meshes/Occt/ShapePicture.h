#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Shape.hxx>
#include <array>
#include <gp_Vec.hxx>
#include <string>
#include <vector>

#include "Base/Export.h"

/// Writes a PNG picture of any shape: a soft colour for each face, dark edges, red ones where only one face is.
/// The vector points from the shape to the viewer, z is up. Colours (parts from 0 to 1) are those of the faces as
/// TopExp::MapShapes gives them; a negative one stands for a colour of its own. False when there is nothing to see or
/// no file was written.
QORExport bool QORShapeWritePicture(const TopoDS_Shape& iShape, const std::string& iPath,
                                    const gp_Vec& iToViewer = gp_Vec(1, -1, 1),
                                    const std::vector<std::array<float, 3>>& iFaceColours = {});
