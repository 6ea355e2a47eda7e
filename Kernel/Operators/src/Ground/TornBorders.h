#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Topology/ShapeHistory.h"

namespace cutting {

/// Where a cut joins faces of one surface object all round, as the parts of a tube, OCCT leaves their common edge the
/// curve of one of them. For the other that lies a turn off: it has no area then. Such edges get both curves, except
/// those that were in the bodies.
void MendTornBorders(const TopoDS_Shape& iShape, const QORShapes& iBodies);

/// Where a short edge of one face lies on another one, OCCT may find no curve for it there and cut all the same. It
/// crashes then when it corrects the tolerances at the end, so this comes before. Raises where there is no curve.
void AddMissingCurves(const TopoDS_Shape& iShape);

}  // namespace cutting
