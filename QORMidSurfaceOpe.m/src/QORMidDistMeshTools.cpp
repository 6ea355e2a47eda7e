#include "QORMidDistMeshTools.h"

#include "Maths/Tolerance.h"

QORMidDistMeshTools::QORMidDistMeshTools(QORIPolyMesh* iMesh, const QORTolerance& iTolerance)
    : QORPolyPointMeshDistance(iTolerance.GetResolution(), iTolerance.GetResolution()),
      _mesh(iMesh),
      _accelerator(iMesh) {}

int QORMidDistMeshTools::GetSquaredDistance(const QORMathPoint& iPoint, double& oDistance) const {
  QORTriangleTree::Hit hit;
  if (!_accelerator.GetTree().GetNearest(iPoint, hit)) return 1;
  oDistance = hit.length * hit.length;
  return 0;
}

int QORMidDistMeshTools::GetClosestPoint(const QORMathPoint& iPoint, QORMathPoint& oPoint) const {
  QORTriangleTree::Hit hit;
  if (!_accelerator.GetTree().GetNearest(iPoint, hit)) return 1;
  oPoint = hit.point;
  return 0;
}

bool QORMidDistMeshTools::FindFoot(const QORMathPoint& iPoint, Foot& oFoot, const QORMathPoint* iNear) const {
  QORTriangleTree::Hit hit;
  const QORTriangleTree& tree = _accelerator.GetTree();
  // A little more than the way to the known foot, or rounding might hide its own triangle.
  const double most = iNear ? iPoint.DistanceTo(*iNear) * (1 + 1e-9) + 1e-12 : QORTriangleTree::Endless;
  if (!tree.GetNearest(iPoint, hit, most) && !(iNear && tree.GetNearest(iPoint, hit))) return false;
  oFoot = {hit.point, hit.length, {}};
  int corners[3];
  QORMathPoint places[3];
  _mesh->GetTriangle(hit.triangle, corners);
  for (int k = 0; k < 3; k++) _mesh->GetPosition(corners[k], places[k]);
  QORMathVector normal = (places[1] - places[0]) ^ (places[2] - places[0]);
  const double size = normal.Norm();
  if (size == 0) return true;
  normal /= size;
  const QORMathVector way = iPoint - hit.point, beside = way - normal * (way * normal);
  // Inside the mesh a foot lies beside its triangle only where the skin bends.
  if (beside.Norm() > 1e-9 * hit.length && LiesOnBorder(hit.point, corners, places)) oFoot.beside = beside;
  return true;
}

bool QORMidDistMeshTools::LiesOnBorder(const QORMathPoint& iPoint, const int iCorners[3],
                                       const QORMathPoint iPlaces[3]) const {
  for (int k = 0; k < 3; k++) {
    const int next = (k + 1) % 3;
    const QORMathVector side = iPlaces[next] - iPlaces[k];
    const double length = side.Norm();
    if (length == 0 || ((iPoint - iPlaces[k]) ^ side).Norm() > 1e-7 * length * length) continue;
    if (_mesh->IsBoundaryBar(iCorners[k], iCorners[next])) return true;
    // At a corner the nearest triangle may touch the border with nothing else.
    for (int end : {k, next})
      if (iPoint.DistanceTo(iPlaces[end]) <= 1e-7 * length && _mesh->IsBoundaryVertex(iCorners[end])) return true;
  }
  return false;
}
