#pragma once
#include <memory>
#include <vector>

#include "Maths/Tolerance.h"
#include "Meshes/PolyMesh.h"

class QORMathTransformation;
class QORPolyBody;
class QORPolyEdge;
class QORTriangleTree;

/// A cell of a body made of triangles. Belongs to its body.
class QORExport QORPolyCell {
 public:
  virtual ~QORPolyCell() = default;
  virtual int GetDimension() const = 0;
};

class QORExport QORPolyFace : public QORPolyCell {
 public:
  explicit QORPolyFace(QORIPolyMesh* iMesh) : _mesh(iMesh) {}
  int GetDimension() const override { return 2; }
  QORIPolyMesh* GetSurfaceMesh() const {  // the caller releases it; null is possible
    if (_mesh) _mesh->AddRef();
    return _mesh;
  }

 private:
  QORVar<QORIPolyMesh> _mesh;
};

/// A body made of triangles. Counted.
class QORExport QORPolyBody : public QORPolyRefCounted {
 public:
  QORPolyFace* MakeFace(QORIPolyMesh* iMesh);  // keeps a reference to the mesh
  int GetNbFaces() const { return int(_faces.size()); }
  QORPolyFace* GetFace(int iRank) const;  // null out of range

 private:
  std::vector<std::unique_ptr<QORPolyFace>> _faces;
};

/// An empty one, the caller's.
QORExport QORPolyBody* QORPolyCreatePolyBodyForNativePolyhedralObjects();

/// The triangles of bodies, prepared for rays as they are when they are added. Outlives the bodies.
class QORExport QORPolyBodyBVHTreeSet {
 public:
  explicit QORPolyBodyBVHTreeSet(int = 1);
  ~QORPolyBodyBVHTreeSet();
  long AddPolyBody(QORPolyBody* iBody, const QORMathTransformation* iPlace = 0);  // moved to its place
  const std::vector<std::unique_ptr<QORTriangleTree>>& GetTrees() const { return _trees; }

  // Accepted, without effect.
  void SetNbMaxTrianglesPerNode(int) {}

 private:
  std::vector<std::unique_ptr<QORTriangleTree>> _trees;
};

/// Where a ray meets triangles, nearest first; a hit on a common side or corner comes once.
class QORExport QORPolyBodyRayCastingIntersection {
 public:
  explicit QORPolyBodyRayCastingIntersection(std::vector<QORMathPoint> iPoints) : _points(std::move(iPoints)) {}
  int GetNbOfIntersections() const { return int(_points.size()); }
  bool Begin() { return _at = 0, !_points.empty(); }                      // goes to the first one
  bool Next() { return _at < _points.size() && ++_at < _points.size(); }  // false behind the last one
  long GetIntersectionPoint(QORMathPoint& oPoint) const;                  // of the current one

 private:
  std::vector<QORMathPoint> _points;
  size_t _at = 0;
};

class QORExport QORPolyBodyRayCastingOper {
 public:
  QORPolyBodyRayCastingOper(const QORPolyBodyBVHTreeSet* iSet, int, const QORTolerance& iTolerance)
      : _set(iSet), _tolerance(iTolerance) {}
  /// The caller deletes the hits; there may be none of them. Length −1: no limit. Negative without a direction.
  long CastRay(const QORMathPoint& iOrigin, const QORMathVector& iDirection, QORPolyBodyRayCastingIntersection*& oHits,
               double iMaxLength = -1, int = 0) const;

 private:
  const QORPolyBodyBVHTreeSet* _set;
  QORTolerance _tolerance;
};
