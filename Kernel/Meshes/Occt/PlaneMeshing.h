#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <BRepMesh_CustomBaseMeshAlgo.hxx>
#include <BRepMesh_DefaultRangeSplitter.hxx>
#include <BRepMesh_MeshAlgoFactory.hxx>
#include <BRepMesh_NodeInsertionMeshAlgo.hxx>

#include "Base/Export.h"

/// The triangles with which the mesher begins, before it makes room for the border. OCCT's own search for them grows
/// with the square of the nodes. Its faster one, by a hull, may never end: of nodes on one circle, as round borders
/// have them, rounding decides which triangles it sees.
class QORExport QORPlaneTriangulation : public BRepMesh_CustomBaseMeshAlgo {
 protected:
  void buildBaseTriangulation() override;
};

/// For faces on planes, whose nodes all lie along their borders: none is inserted afterwards.
using QORPlaneMeshing = BRepMesh_NodeInsertionMeshAlgo<BRepMesh_DefaultRangeSplitter, QORPlaneTriangulation>;

/// All other faces are seen to by OCCT's own mesher.
class QORMesherByKind : public BRepMesh_MeshAlgoFactory {
 public:
  Handle(IMeshTools_MeshAlgo)
      GetAlgo(const GeomAbs_SurfaceType iType, const IMeshTools_Parameters& iLimits) const override {
    if (iType == GeomAbs_Plane) return new QORPlaneMeshing;
    return BRepMesh_MeshAlgoFactory::GetAlgo(iType, iLimits);
  }
};
