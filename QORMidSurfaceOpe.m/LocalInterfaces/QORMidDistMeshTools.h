#pragma once
#include "Meshes/Search.h"
#include "Meshes/TriangleTree.h"

/// Distances to one mesh.
class QORMidDistMeshTools : public QORPolyPointMeshDistance {
 public:
  QORMidDistMeshTools(QORIPolyMesh* iMesh, const QORTolerance& iTolerance);

  // 0 done, 1 when the mesh has no triangle.
  int GetSquaredDistance(const QORMathPoint& iPoint, double& oDistance) const;
  int GetClosestPoint(const QORMathPoint& iPoint, QORMathPoint& oPoint) const;

  /// The nearest point, and how far beside it the given one lies where the mesh ends there.
  struct Foot {
    QORMathPoint point;
    double length = 0;
    QORMathVector beside;
  };
  /// The foot of a point near by, if it is known, makes it quick.
  bool FindFoot(const QORMathPoint& iPoint, Foot& oFoot, const QORMathPoint* iNear = 0) const;
  const QORIPolyMesh& GetMesh() const { return *_mesh; }

 private:
  bool LiesOnBorder(const QORMathPoint& iPoint, const int iCorners[3], const QORMathPoint iPlaces[3]) const;

  QORVar<QORIPolyMesh> _mesh;
  QORPolyPointMeshDistanceAccelerator _accelerator;
};
