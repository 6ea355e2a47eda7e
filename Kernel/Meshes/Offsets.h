#pragma once
#include <memory>

#include "Maths/Tolerance.h"
#include "Meshes/PolyMesh.h"

class QOREnvelope;
class QORSoftwareConfiguration;
class QORVUXProgressBar;

/// A skin at one distance from a mesh, on the side of its normals when the distance is positive. Open meshes give open
/// skins; there is nothing where the distance swallows the part. Triangles keep the sense of the mesh.
class QORExport QORPolyMeshOffset {
 public:
  /// Details smaller than the cell are lost.
  QORPolyMeshOffset(QORIPolyMesh* iMesh, QORIPolyMesh* oSkin, double iDistance, double iCell);
  virtual ~QORPolyMeshOffset();
  int GetDepth() const;  // the space round the mesh is 2 ^ depth cells wide
  void SetCallback(QORVUXProgressBar* iProgress) { _progress = iProgress; }
  long Run();

  // Accepted, without effect.
  void SetSharpMode(int) {}

 private:
  QORVar<QORIPolyMesh> _mesh, _skin;
  QORVUXProgressBar* _progress = nullptr;
  std::unique_ptr<QOREnvelope> _envelope;
};
QORExport QORPolyMeshOffset* QORCreateQORPolyMeshOffset(QORSoftwareConfiguration*, const QORTolerance&,
                                                        QORIPolyMesh* iMesh, QORIPolyMesh* oSkin, double iDistance,
                                                        double iCell);
QORExport QORPolyMeshOffset* QORCreateQORPolyMeshOffset(QORSoftwareConfiguration*, const QORTolerance&,
                                                        QORIPolyMesh* iMesh, QORIPolyMesh* oSkin, double iDistance,
                                                        int iDepth);

/// The same with triangles that face the other way.
class QORExport QORFuzzyOffsetOper {
 public:
  QORFuzzyOffsetOper(QORSoftwareConfiguration*, QORIPolyMesh* iMesh, QORIPolyMesh* oSkin)
      : _mesh(iMesh), _skin(oSkin) {}
  void SetOffsetSize(double iDistance) { _distance = iDistance; }
  void SetVoxelSize(double iCell) { _cell = iCell; }
  void SetCallback(QORVUXProgressBar* iProgress) { _progress = iProgress; }
  long Run(int = 0);
  int GetError() const { return _error; }  // 1: the cells are too small for the memory

 private:
  QORVar<QORIPolyMesh> _mesh, _skin;
  double _distance = 0, _cell = 0;
  QORVUXProgressBar* _progress = nullptr;
  int _error = 0;
};
