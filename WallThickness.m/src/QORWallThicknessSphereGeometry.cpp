#include "QORWallThicknessSphereGeometry.h"

#include <algorithm>
#include <cmath>

#include "Geometry/Surfaces.h"

// The sphere of radius r has its centre at p + r·n. It touches q, with w = q - p, when w² = 2 r (w·n). A smaller one
// lies inside a larger one: the points that it reaches up to some r form a ball. So on anything convex the radius has
// one least place, and where that lies off a segment or a triangle, the least one there is on its border.

double QORWallThicknessSphereGeometry::RadiusInsideBox(const QORMathBox& iBox) const {
  const QORMathPoint low = iBox.GetLow(), high = iBox.GetHigh();
  double least = QORMathInfinite;
  for (int k = 0; k < 3; k++) {
    const double n = _direction[k];  // p + r n - r = low, p + r n + r = high
    if (1 - n > 0) least = std::min(least, std::max(_point[k] - low[k], 0.0) / (1 - n));
    if (1 + n > 0) least = std::min(least, std::max(high[k] - _point[k], 0.0) / (1 + n));
  }
  return least;
}

double QORWallThicknessSphereGeometry::RadiusToPoint(const QORMathPoint& iPoint) const {
  const QORMathVector w = iPoint - _point;
  const double depth = w * _direction;
  if (depth <= 0) return w.SquareNorm() > 0 ? QORMathInfinite : 0;
  return w.SquareNorm() / (2 * depth);
}

double QORWallThicknessSphereGeometry::RadiusToSegment(const QORMathPoint& iFrom, const QORMathPoint& iTo) const {
  const QORMathVector w = iFrom - _point;
  const double length = iTo.DistanceTo(iFrom);
  if (length == 0) return RadiusToPoint(iFrom);
  // Where the radius to the point w + u t of the line is least: e u² + 2 c u + 2 b c - w² e = 0.
  const QORMathVector t = (iTo - iFrom) / length;
  const double b = w * t, c = w * _direction, e = t * _direction;
  const double root = (t * c - w * e).Norm();  // depth of that point below the surface
  if (root == 0) return std::min(RadiusToPoint(iFrom), RadiusToPoint(iTo));
  double u;
  if (c > 0)
    u = (w.SquareNorm() * e - 2 * b * c) / (root + c);
  else if (e != 0)
    u = (root - c) / e;
  else
    return QORMathInfinite;
  return RadiusToPoint(iFrom + t * std::clamp(u, 0.0, length));
}

double QORWallThicknessSphereGeometry::RadiusToTriangle(const QORMathPoint& iA, const QORMathPoint& iB,
                                                        const QORMathPoint& iC, bool* oInside) const {
  const QORMathPoint* corners[3] = {&iA, &iB, &iC};
  const QORMathVector normal = (iB - iA) ^ (iC - iA);
  if (oInside) *oInside = false;
  if (const double area = normal.Norm(); area > 0) {
    const double height = normal * (iA - _point);  // where the plane holds the point, the sphere lies on its other side
    const QORMathVector m = normal / (height < 0 || (height == 0 && normal * _direction > 0) ? -area : area);
    const double closing = 1 + m * _direction;
    if (closing > 0) {
      const double radius = m * (iA - _point) / closing;
      const QORMathPoint touched = _point + (_direction + m) * radius;
      bool inside = true;
      for (int k = 0; k < 3; k++)
        inside = inside && ((*corners[(k + 1) % 3] - *corners[k]) ^ (touched - *corners[k])) * normal >= 0;
      if (oInside) *oInside = inside;
      if (inside) return radius;
    }
  }
  double least = QORMathInfinite;
  for (int k = 0; k < 3; k++) least = std::min(least, RadiusToSegment(*corners[k], *corners[(k + 1) % 3]));
  return least;
}

double QORWallThicknessSphereGeometry::RadiusToSurface(const QORSurface& iSurface, double& ioU, double& ioV,
                                                       QORMathPoint& oTouched) const {
  // Newton's way to the place of least radius: there the way from the centre to the surface is square to both tangents.
  // A sphere as round as the wall touches it all along: the small extra weight keeps it from wandering there.
  constexpr double Close = 1e-7, Weight = 1 + 1e-3;
  for (int i = 0; i < 20; i++) {
    const QORSurParam place = iSurface.CreateParam(ioU, ioV);
    QORMathVector u, v, uu, uv, vv;
    if (!iSurface.EvalPoint(place, oTouched) || !iSurface.EvalFirstDeriv(place, u, v) ||
        !iSurface.EvalSecondDeriv(place, uu, uv, vv))
      break;
    const double radius = RadiusToPoint(oTouched);
    if (radius >= QORMathInfinite) break;
    const QORMathVector way = oTouched - _point - _direction * radius;
    const double a = u * u * Weight + way * uu, b = u * v + way * uv, c = v * v * Weight + way * vv;
    const double det = a * c - b * b;
    if (!(a > 0 && det > 0)) break;
    const double du = (b * (way * v) - c * (way * u)) / det, dv = (b * (way * u) - a * (way * v)) / det;
    if ((u * du + v * dv).Norm() < Close) return radius;
    ioU += du, ioV += dv;
  }
  return QORMathInfinite;
}
