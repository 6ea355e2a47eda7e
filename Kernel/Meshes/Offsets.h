#pragma once
#include <memory>
#include <vector>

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
  int GetDepth() const;    // the space round the mesh is 2 ^ depth cells wide
  double GetCell() const;  // finer than the one given where the distance asks for it
  // Instead of a skin on one side, both with triangles that face outwards:
  void SetEnvelopeMode();      // a closed skin right round the mesh
  void SetThickSurfaceMode();  // a closed skin round all between the mesh and the offset
  void SetCallback(QORVUXProgressBar* iProgress) { _progress = iProgress; }
  long Run();  // E_ABORT: stopped; E_OUTOFMEMORY: the cells are too small
  /// How far the triangles of the skin, or of a simpler one, are off at most.
  double MeasureDeviation(const QORIPolyMesh& iSkin) const;
  /// Fewer triangles, which are off by no more than this.
  long Simplify(QORIPolyMesh* ioSkin, double iDeviation) const;
  /// Where each triangle of a closed skin belongs, by number: 0 on the mesh or behind it, 1 on the offset, 2 beside.
  std::vector<int> FindSides(const QORIPolyMesh& iSkin) const;

  // Accepted, without effect.
  void SetSharpMode(int) {}

 private:
  QORVar<QORIPolyMesh> _mesh, _skin;
  double _distance, _cell;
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

/// The skin in the middle between two offsets of a mesh, one on each side: slits, steps and creases much smaller than
/// the distance are gone from it, the rest lies where it was. Its triangles keep the sense of the mesh.
class QORExport QORPolyMeshMorphoClosure {
 public:
  QORPolyMeshMorphoClosure(QORIPolyMesh* iMesh, QORIPolyMesh* oSkin, double iDistance, double iCell)
      : _mesh(iMesh), _skin(oSkin), _distance(iDistance), _cell(iCell) {}
  void SetCallback(QORVUXProgressBar* iProgress) { _progress = iProgress; }
  long Run();  // as of an offset

  QORIPolyMesh* GetMesh() const { return _skin; }
  double GetMaxDistance() const { return _farthest[0]; }  // from the mesh, outside those zones
  double GetMaxDistanceInClosedZones() const { return _farthest[1]; }

  // Accepted, without effect.
  void SetOption(int, int) {}

 private:
  QORVar<QORIPolyMesh> _mesh, _skin;
  double _distance, _cell;
  QORVUXProgressBar* _progress = nullptr;
  double _farthest[2] = {0, 0};
};
QORExport QORPolyMeshMorphoClosure* QORCreateQORPolyMeshMorphoClosure(QORSoftwareConfiguration*, const QORTolerance&,
                                                                      QORIPolyMesh* iMesh, QORIPolyMesh* oSkin,
                                                                      double iDistance, double iCell);
