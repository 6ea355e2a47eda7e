#include "Fields/SkinField.h"

#include <cmath>

#include "Meshes/PolyMesh.h"

QORSkinField::QORSkinField(const QORIPolyMesh& iMesh)
    : _mesh(iMesh), _tree(iMesh), _normals(iMesh.GetMaxVertex() + 1), _onBorder(_normals.size()) {
  std::vector<QORTriangleTree::Triangle> bars;
  for (int t = 1, corners[3]; t <= iMesh.GetMaxTriangle(); t++) {
    if (iMesh.GetTriangle(t, corners) != S_OK) continue;
    QORMathPoint p[3];
    for (int k = 0; k < 3; k++) iMesh.GetPosition(corners[k], p[k]);
    for (int k = 0; k < 3; k++) {
      const int next = (k + 1) % 3;
      const QORMathVector one = p[next] - p[k], other = p[(k + 2) % 3] - p[k];
      _normals[corners[k]] += NormalOf(t) * std::atan2((one ^ other).Norm(), one * other);
      if (!iMesh.IsBoundaryBar(corners[k], corners[next])) continue;
      _onBorder[corners[k]] = _onBorder[corners[next]] = true;
      bars.push_back({p[k], p[next], p[next], int(bars.size()) + 1});
    }
  }
  if (!bars.empty()) _border = std::make_unique<QORTriangleTree>(std::move(bars));
}

QORMathVector QORSkinField::NormalOf(int iTriangle) const {
  const QORTriangleTree::Triangle& triangle = _tree.GetTriangle(iTriangle);
  const QORMathVector normal = (triangle.b - triangle.a) ^ (triangle.c - triangle.a);
  return normal.SquareNorm() > 0 ? normal / normal.Norm() : normal;
}

double QORSkinField::DistanceTo(const QORMathPoint& iPoint, double iMost) const {
  QORTriangleTree::Hit hit;
  return _tree.GetNearest(iPoint, hit, iMost) ? hit.length : iMost;
}

double QORSkinField::DistanceToBorder(const QORMathPoint& iPoint, double iMost) const {
  QORTriangleTree::Hit hit;
  return _border && _border->GetNearest(iPoint, hit, iMost) ? hit.length : iMost;
}

QORMathPoint QORSkinField::NearestOnBorder(const QORMathPoint& iPoint) const {
  QORTriangleTree::Hit hit;
  return _border && _border->GetNearest(iPoint, hit) ? hit.point : iPoint;
}

QORSkinField::Foot QORSkinField::FootOf(const QORMathPoint& iPoint) const {
  QORTriangleTree::Hit hit;
  if (!_tree.GetNearest(iPoint, hit)) return {};
  Foot foot{hit.point, hit.length, {}, false};
  FindNormal(hit.triangle, foot);
  return foot;
}

/// That of the triangle, of both at a bar, of all at a vertex: only so the sign of a side is always right.
void QORSkinField::FindNormal(int iTriangle, Foot& ioFoot) const {
  constexpr double Near = 1e-6;  // feet on sharp bars must not pass for inner ones of one side
  const QORTriangleTree::Triangle& triangle = _tree.GetTriangle(iTriangle);
  const QORMathPoint p[3] = {triangle.a, triangle.b, triangle.c};
  const QORMathVector normal = (p[1] - p[0]) ^ (p[2] - p[0]);
  int corners[3], against[3], count = 0;  // corners that have no share in the foot
  _mesh.GetTriangle(iTriangle, corners);
  for (int k = 0; k < 3; k++) {
    const QORMathPoint &a = p[(k + 1) % 3], &b = p[(k + 2) % 3];
    if (((b - a) ^ (ioFoot.point - a)) * normal <= Near * normal.SquareNorm()) against[count++] = k;
  }
  if (count == 0) {
    ioFoot.normal = NormalOf(iTriangle);
  } else if (count > 1) {
    const int vertex = corners[count == 2 ? 3 - against[0] - against[1] : 0];
    ioFoot.normal = _normals[vertex], ioFoot.onBorder = _onBorder[vertex];
  } else {
    QORRawCollint on;
    _mesh.GetTrianglesOnBar(corners[(against[0] + 1) % 3], corners[(against[0] + 2) % 3], on);
    for (const int other : on) ioFoot.normal += NormalOf(other);
    ioFoot.onBorder = on.Size() == 1;
  }
}
