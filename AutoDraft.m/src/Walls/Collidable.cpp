#include "Walls/Collidable.h"

#include <algorithm>
#include <cmath>

#include "Walls/ConeTests.h"

bool QORAutoDraftSingleCollidablePolyhedron::CollideWith(QORAutoBaseStructuringElement* iElement,
                                                         QORListPtrQORAutoBaseCollision& ioCollisions, bool) {
  const auto& probe = static_cast<const QORAutoDraftStructuringElement&>(*iElement);
  QORTriangleTree::Hit hit;
  if (probe.side != _side || !_solid->GetTree() || !_solid->GetTree()->CastExactRay(probe.point, probe.axis, hit))
    return false;
  ioCollisions.Append(new QORAutoDraftCollision(_solid->GetAttribute(hit.triangle).face));
  return true;
}

double QORAutoDraftSingleCollidablePolyhedron::GetLimitDistance(const QORAutoDraftStructuringElement& iElement,
                                                                const QORMathVector& iLean, double iSlope) const {
  double depth = 0;
  for (int i = 0; i < 2; i++) {  // below the probe, and where the wall comes down that far
    QORTriangleTree::Hit ground;
    if (!_solid->GetTree()->CastExactRay(iElement.point + iLean * depth, -iElement.axis, ground) ||
        _solid->GetAttribute(ground.triangle).normal * iElement.axis <= iSlope)
      return QORMathInfinite;
    depth = std::max(depth, ground.length);
  }
  return depth;
}

QORFace* QORAutoDraftSingleCollidablePolyhedron::SweepPoint(const QORAutoDraftStructuringElement& iElement,
                                                            const QORMathVector& iBack, double iDegrees,
                                                            double& oShare) const {
  oShare = 0;
  if (iElement.side != _side || !_solid->GetTree()) return nullptr;
  const double angle = iDegrees * QORPI / 180, slope = std::sin(angle), reach = iBack.Norm();
  const double height = reach / std::tan(angle);
  // Triangles miss the ground by their sag.
  const double depth =
      std::min(height, GetLimitDistance(iElement, iBack * (-1 / height), slope)) - 2 * _solid->GetSag();
  if (!(depth > 0)) return nullptr;
  const QORAutoDraftConeTriangleDistance distance(std::cos(angle), -iElement.axis, depth);
  // Below its apex the cone gets as wide as the way back is long, where it ends.
  const QORMathPoint& apex = iElement.point;
  const QORMathPoint foot = apex - iElement.axis * depth;
  const QORMathVector aside(reach, reach, reach);
  const auto bound = [&](const auto& least) {
    return QORMathPoint(least(apex.GetX(), foot.GetX()), least(apex.GetY(), foot.GetY()),
                        least(apex.GetZ(), foot.GetZ()));
  };
  const QORMathPoint low = bound([](double a, double b) { return std::min(a, b); });
  const QORMathPoint high = bound([](double a, double b) { return std::max(a, b); });
  QORFace* met = nullptr;
  _solid->GetTree()->ForEachInBox(low - aside, high + aside, [&](const QORTriangleTree::Triangle& triangle) {
    const QORAutoDraftPolyhedronTriangleAttribute& there = _solid->GetAttribute(triangle.number);
    // Walls end on what is inclined enough, and what lies behind them they cover.
    if (iElement.IsOnFace(there.face) || there.normal * iElement.axis > slope) return;
    const QORAutoDraftConeTriangleIntersection::Corners corners{triangle.a, triangle.b, triangle.c};
    if (std::ranges::none_of(corners, [&](const QORMathPoint& one) { return (one - apex) * iBack < 0; })) return;
    const double share = distance.ComputeSlideContact(apex, apex + iBack, corners);
    if (share > oShare) oShare = share, met = there.face;
  });
  return met;
}

bool QORAutoDraftBothSidesCollidablePolyhedron::CollideWith(QORAutoBaseStructuringElement* iElement,
                                                            QORListPtrQORAutoBaseCollision& ioCollisions,
                                                            bool iCollectAll) {
  const bool collides = _first.CollideWith(iElement, ioCollisions, iCollectAll);
  return (collides && !iCollectAll) || _second.CollideWith(iElement, ioCollisions, iCollectAll) || collides;
}

QORFace* QORAutoDraftBothSidesCollidablePolyhedron::SweepPoint(const QORAutoDraftStructuringElement& iElement,
                                                               const QORMathVector& iBack, double iDegrees,
                                                               double& oShare) const {
  double shares[2];
  QORFace* const met[2] = {_first.SweepPoint(iElement, iBack, iDegrees, shares[0]),
                           _second.SweepPoint(iElement, iBack, iDegrees, shares[1])};
  const bool isSecond = shares[1] > shares[0];
  oShare = shares[isSecond];
  return met[isSecond];
}
