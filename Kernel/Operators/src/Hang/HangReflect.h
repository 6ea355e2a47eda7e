#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>

#include "Hang/HangWalls.h"

namespace hanging {

/// Whether a face is too steep, by a place well inside it.
bool IsSteep(const TopoDS_Face& iFace, const Pull& iPull);

/// A solid with some of its faces divided along the lines above which they are inclined enough. Null when none of them
/// has such a line inside.
QORShapeOutcome DividedWhereSteep(const TopoDS_Shape& iSolid, const QORShapes& iFaces, const Pull& iPull,
                                  const Message_ProgressRange& iProgress = Message_ProgressRange());

/// Milliseconds that this takes for one face.
double CostOfDividing(const TopoDS_Shape& iFace);

}  // namespace hanging
