#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <BRepMesh_CustomBaseMeshAlgo.hxx>
#include <BRepMesh_CustomDelaunayBaseMeshAlgo.hxx>
#include <BRepMesh_DefaultRangeSplitter.hxx>
#include <BRepMesh_DelabellaBaseMeshAlgo.hxx>
#include <BRepMesh_DelaunayNodeInsertionMeshAlgo.hxx>

#include "Base/Export.h"

/// OCCT's faster triangulation, a hull over the nodes. Of nodes on one circle, as round borders have them, rounding
/// alone decides which triangles are in the hull: one face in some hundreds keeps it busy for ever. So the nodes are
/// moved apart by a hair while it is at work.
class QORExport QORHullTriangulation : public BRepMesh_DelabellaBaseMeshAlgo {
 protected:
  void buildBaseTriangulation() override;
};

/// For faces on planes, whose nodes all lie along their borders.
using QORPlaneMeshing =
    BRepMesh_DelaunayNodeInsertionMeshAlgo<BRepMesh_DefaultRangeSplitter,
                                           BRepMesh_CustomDelaunayBaseMeshAlgo<QORHullTriangulation>>;
