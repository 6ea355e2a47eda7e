#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Shape.hxx>
#include <vector>

#include "Meshes/PolyMesh.h"

/// A mesh as a shape of faceted faces: one for each connected region of triangles with the same label, by number, and
/// two at least for what is closed. Each part becomes a shell, or closed ones solids with the voids in them.
TopoDS_Shape QORShapeOfRegions(const QORIPolyMesh& iMesh, std::vector<int> iLabels, bool iSolids);
