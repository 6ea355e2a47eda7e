#pragma once
#include <vector>

#include "QORWallThicknessFrontierSupportSet.h"
#include "QORWallThicknessPolyhedralBody.h"
#include "QORWallThicknessPolyhedron.h"

/// Makes a result face of some triangles of a measured polyhedron.
class QORWallThicknessPolyhedralFaceBuilder {
 public:
  QORWallThicknessPolyhedralFaceBuilder(const QORWallThicknessPolyhedron& iSource,
                                        const QORWallThicknessFrontierSupportSet& iSupports);
  void AddTriangle(const int iCorners[3]);       // of the source
  QORWallThicknessPolyhedralFace* CreateFace();  // the caller's; null without triangles

 private:
  int AddVertex(int iSourceVertex);
  QORPGMWallThicknessPolyhedralFace::VertexAttribute* CreateAttribute(int iSourceVertex) const;

  const QORWallThicknessPolyhedron& _source;
  const QORWallThicknessFrontierSupportSet& _supports;
  QORVar<QORIPolyMesh> _mesh;
  std::vector<int> _newVertices;  // by source vertex, 0 = not there yet
  std::vector<int> _sources;      // by new vertex − 1
};
