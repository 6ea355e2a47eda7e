#pragma once
#include "Meshes/Search.h"
#include "Meshes/Tessellation.h"
#include "Meshes/TriangleTree.h"

/// Distances to a skin by its mesh. Where the skin bends, the normals at the corners of a triangle tell how far it lies
/// from that: so the mesh need not be finer than a user wants it.
class QORMidDistMeshTools : public QORPolyPointMeshDistance {
 public:
  QORMidDistMeshTools(QORIPolyMesh* iMesh, const QORTessPolyMeshVertexAttributeLayer& iOnFaces,
                      const QORTolerance& iTolerance);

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
  /// The normals of the skin at the corners of a triangle, and four times how high it stands over the middle of each
  /// side; none where it is flat.
  struct Bend {
    QORMathVector normals[3];
    double heights[3] = {0, 0, 0};
  };
  void FindBends(const QORTessPolyMeshVertexAttributeLayer& iOnFaces);
  void FollowSkin(const QORMathPoint& iPoint, int iTriangle, const QORMathPoint iPlaces[3], Foot& ioFoot) const;
  bool LiesOnBorder(const QORMathPoint& iPoint, const int iCorners[3], const QORMathPoint iPlaces[3]) const;

  QORVar<QORIPolyMesh> _mesh;
  QORPolyPointMeshDistanceAccelerator _accelerator;
  std::vector<Bend> _bends;  // by triangle
  double _highest = 0;       // that the skin stands over its mesh
};
