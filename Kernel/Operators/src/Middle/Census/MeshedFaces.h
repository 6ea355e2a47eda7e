#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <NCollection_DataMap.hxx>
#include <TopTools_ShapeMapHasher.hxx>
#include <memory>
#include <vector>

#include "Meshes/ShapeMesh.h"

namespace middles {

/// The triangles of faces that were meshed before: from one attempt at a middle to the next most of them stay.
class MeshedFaces {
 public:
  /// Those of all faces of a shape. Neighbours need not have the same corners along their edge.
  QORShapeMesh Of(const TopoDS_Shape& iShape, const QORShapeMeshLimits& iLimits);
  /// The faces of a copy lie where those of the original do. Each has its image at the same rank.
  void NoteCopy(const TopoDS_Shape& iOriginal, const TopoDS_Shape& iCopy);
  /// That of a face's triangles; 0: it has none yet.
  double GetArea(const TopoDS_Shape& iFace) const;

 private:
  struct Part {
    double sag;
    std::vector<QORShapeMesh::Vertex> vertices;
    std::vector<QORShapeMesh::Triangle> triangles;  // as the face looks by itself
  };
  void Add(const TopoDS_Shape& iFaces, const QORShapeMeshLimits& iLimits);

  NCollection_DataMap<TopoDS_Shape, std::shared_ptr<const Part>, TopTools_ShapeMapHasher> _parts;
};

}  // namespace middles
