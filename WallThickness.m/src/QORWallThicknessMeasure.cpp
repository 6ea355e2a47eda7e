#include "QORWallThicknessMeasure.h"

#include <algorithm>

#include "QORWallThicknessFrontierSupportSet.h"
#include "QORWallThicknessSphereGeometry.h"

namespace {

using Triangle = QORTriangleTree::Triangle;

/// Whether a ray leaves the matter through a triangle. One along it does neither.
bool IsExit(const Triangle& iTriangle, const QORMathVector& iDirection) {
  const QORMathVector outwards = (iTriangle.b - iTriangle.a) ^ (iTriangle.c - iTriangle.a);
  return outwards * iDirection > 1e-7 * outwards.Norm();
}

}  // namespace

QORWallThicknessMeasure QORWallThicknessRayMeasurer::Measure(const QORWallThicknessCollisionQuery& iQuery) const {
  const QORTriangleTree& tree = _walls.GetTree();
  const QORMathPoint origin = iQuery.origin + iQuery.aside;
  auto isExit = [&](const QORTriangleTree::Hit& hit) {
    return IsExit(tree.GetTriangle(hit.triangle), iQuery.direction);
  };
  auto answer = [&](const QORTriangleTree::Hit& hit) {
    return QORWallThicknessMeasure{hit.length, iQuery.ownFace, _walls.GetWall(hit.triangle).face};
  };
  // The triangles of the own face may lie a little deeper than the place, so the ray starts below them. When it has
  // passed a thinner wall that way, or they lie deeper still, it does not leave the matter next.
  QORTriangleTree::Hit hit;
  if (tree.CastRay(origin, iQuery.direction, hit, 2 * _walls.GetSag()) && isExit(hit)) return answer(hit);
  for (const QORTriangleTree::Hit& next : tree.CastThrough(origin, iQuery.direction))
    if (isExit(next)) return answer(next);
  return {-1, iQuery.ownFace, nullptr};
}

bool QORWallThicknessSphereMeasurer::GoesOn(const QORWallThicknessFace& iOwn,
                                            const QORWallThicknessFace& iOther) const {
  return iOwn.GetComponent() == iOther.GetComponent() || _walls.GetSupports().IsFrontierBetween(&iOwn, &iOther);
}

/// On round walls the triangles about the place itself would stop any sphere, so it may enter them as deep as they may
/// lie off. Plane walls are exact, and so is what comes from them: beside flat edges a small error would grow.
QORWallThicknessMeasure QORWallThicknessSphereMeasurer::Measure(const QORWallThicknessCollisionQuery& iQuery) const {
  const QORWallThicknessSphereGeometry sphere(iQuery.origin, iQuery.direction);
  QORWallThicknessMeasure measure = QORWallThicknessRayMeasurer(_walls).Measure(iQuery);  // no sphere is larger
  double most = measure.thickness < 0 ? sphere.RadiusInsideBox(_walls.GetBox()) : measure.thickness / 2;
  if (iQuery.radius < most) most = iQuery.radius, measure.secondFace = nullptr;
  const QORTriangleTree& tree = _walls.GetTree();
  int stop = 0;
  // On such an edge even a plane neighbour may lean a little into the matter.
  const double slack = iQuery.onFrontier ? _walls.GetSag() : 0;
  double radius = tree.GetLargestSphere(iQuery.origin, iQuery.direction, slack, most, stop);
  if (stop) {
    const Triangle& triangle = tree.GetTriangle(stop);
    const QORWallThicknessCollidablePolyhedron::Wall& wall = _walls.GetWall(stop);
    bool isInside;
    const double exact = sphere.RadiusToTriangle(triangle.a, triangle.b, triangle.c, &isInside);
    if ((wall.isPlane && isInside) || !GoesOn(*iQuery.ownFace, *wall.face))
      radius = std::min(radius, exact);
    else
      radius = radius - std::max(slack, double(triangle.sag)) / 2;
    measure.secondFace = wall.face;
  }
  measure.thickness = 2 * std::max(0., radius);
  return measure;
}
