#pragma once
#include <vector>

#include "Meshes/PolyMesh.h"

class QORVUXProgressBar;

/// All places at one distance from a mesh, on one side of it. An open mesh gives an open skin that ends square above
/// the old border.
class QOREnvelope {
 public:
  enum Result { Done, Interrupted, TooFine };
  /// The distance is positive towards the normals of the triangles. Details smaller than a cell are lost.
  QOREnvelope(const QORIPolyMesh& iMesh, double iDistance, double iCell);
  int GetDepth() const { return _depth; }  // the space round the mesh is 2 ^ depth cells wide
  /// The triangles are appended and face as those of the mesh.
  Result Run(QORIPolyMesh& ioSkin, QORVUXProgressBar* iProgress) const;

 private:
  class Field;
  class Grid;
  const QORIPolyMesh& _mesh;
  double _distance, _cell;
  QORMathPoint _corner;
  int _depth = 0;
};
