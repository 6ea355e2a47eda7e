#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Topology/ShapeHistory.h"

namespace cutting {

/// Skins in the place of what their borders cut off a solid. Each edge of a border lies on one face, within the
/// tolerance, or along an edge, or a face has to grow as far as there. So no crossings are looked for: only borders of
/// faces are put together anew. Normals of the skins point into the matter of the result; their edges and vertices may
/// get wider tolerances.
QORShapeOutcome InsertSkin(const TopoDS_Shape& iSolid, const TopoDS_Shape& iSkin, double iTolerance);

}  // namespace cutting
