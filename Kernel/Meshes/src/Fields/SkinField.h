#pragma once
#include <memory>
#include <vector>

#include "Meshes/TriangleTree.h"

class QORIPolyMesh;

/// How places lie to a mesh: their distance from it, and on which side of it they are.
class QORSkinField {
 public:
  explicit QORSkinField(const QORIPolyMesh& iMesh);

  struct Foot {
    QORMathPoint point;
    double distance = 0;
    QORMathVector normal;   // only its direction counts
    bool onBorder = false;  // of an open mesh
  };
  Foot FootOf(const QORMathPoint& iPoint) const;

  /// Both give the most when nothing is nearer, and are the faster the less that is.
  double DistanceTo(const QORMathPoint& iPoint, double iMost = QORTriangleTree::Endless) const;
  double DistanceToBorder(const QORMathPoint& iPoint, double iMost = QORTriangleTree::Endless) const;
  QORMathPoint NearestOnBorder(const QORMathPoint& iPoint) const;  // the point itself without one
  bool IsClosed() const { return !_border; }

 private:
  const QORIPolyMesh& _mesh;
  QORTriangleTree _tree;
  std::unique_ptr<QORTriangleTree> _border;
  std::vector<QORMathVector> _normals;  // by vertex, weighted by angle
  std::vector<char> _onBorder;

  QORMathVector NormalOf(int iTriangle) const;
  void FindNormal(int iTriangle, Foot& ioFoot) const;
};
