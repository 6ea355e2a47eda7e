#pragma once
// The mesh of a solid, in which the draft looks for what is in the way of its walls, and of the mold.
#include <unordered_map>
#include <vector>

#include "AutoBase/PolyhedronInGrid.h"

class QORBody;
class QORFace;

/// What is known of a triangle.
struct QORAutoDraftPolyhedronTriangleAttribute {
  QORFace* face;
  double area;
  QORMathVector normal;  // out of the matter, of unit length
};

/// A place on the mesh from which the draft looks around.
struct QORAutoDraftPolyhedronVertexAttribute {
  double area;           // of the mesh round it
  QORMathPoint before;   // a little out of the matter
  QORMathVector normal;  // out of it
  double slope;          // 1 where it looks along the pulling direction
  QORMathDirection up;   // along a wall, so that one that hangs over a little does not cover itself
};

/// The triangles of one face.
struct QORAutoDraftCloudFaceAttribute {
  std::vector<int> triangles;
};

struct QORAutoDraftPolyhedron : QORAutoBaseStaticPolyhedron<QORAutoDraftPolyhedronTriangleAttribute> {
  /// Without triangles that have no area. The pull runs along an axis of its frame.
  QORAutoDraftPolyhedron(QORBody* iSolid, const QORMathDirection& iPulling);
  QORMathTransformation fromModel;
  double sag;
  std::unordered_map<QORFace*, QORAutoDraftCloudFaceAttribute> faces;
};

class QORAutoDraftPolyhedronInRegularGrid
    : public QORAutoBaseOrientedPolyhedronInGrid<QORAutoDraftPolyhedronTriangleAttribute> {
 public:
  explicit QORAutoDraftPolyhedronInRegularGrid(QORAutoDraftPolyhedron iMesh);

  bool IsFor(const QORMathDirection& iPulling) const;  // as it is
  double GetSag() const { return _sag; }
  std::vector<int> GetTrianglesOf(QORFace* iFace) const;
  /// For the middle of a triangle. The pull is that of the frame.
  QORAutoDraftPolyhedronVertexAttribute CreateVertexAttribute(int iTriangle, const QORMathDirection& iPulling) const;

 private:
  double _sag;
  std::unordered_map<QORFace*, QORAutoDraftCloudFaceAttribute> _faces;
};
