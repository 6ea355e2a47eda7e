#include "Walls/ConeTests.h"

#include <algorithm>
#include <cmath>

/// The greatest depth on a line from a place, up to the end of a way. Depth is concave there: one place has the most.
double QORAutoDraftConeTriangleIntersection::DepthAlong(const QORMathVector& iStart, const QORMathVector& iWay) const {
  const double square = iWay * iWay, rise = iWay * _axis;
  if (!(square > 0)) return DepthOf(iStart);
  const double foot = -(iStart * iWay) / square;  // where the line is nearest to the apex
  const double distance = (iStart + iWay * foot).Norm();
  const double slack = _cosine * _cosine * square - rise * rise;  // below 0 the line stays in the cone on one side
  const double best = slack > 0 ? foot + rise * distance / std::sqrt(square * slack) : rise > 0 ? 1 : 0;
  return DepthOf(iStart + iWay * std::clamp(best, 0., 1.));
}

bool QORAutoDraftConeTriangleIntersection::ComputeConeTriangleIntersection(const QORMathPoint& iApex,
                                                                           const Corners& iTriangle) const {
  std::array<QORMathVector, 3> corners;
  for (size_t i = 0; i < 3; i++) corners[i] = iTriangle[i] - iApex;
  for (size_t i = 0; i < 3; i++)
    if (DepthAlong(corners[i], corners[(i + 1) % 3] - corners[i]) >= 0) return true;
  // Without an edge in the cone the axis goes through the triangle, or nothing does.
  int sides = 0;
  for (size_t i = 0; i < 3; i++) sides += _axis * (corners[i] ^ corners[(i + 1) % 3]) > 0 ? 1 : -1;
  const QORMathVector normal = (corners[1] - corners[0]) ^ (corners[2] - corners[0]);
  return std::abs(sides) == 3 && (normal * corners[0]) * (normal * _axis) > 0;
}

/// The places of the apex from which a cone meets a convex face lie side by side, as both are convex: halving finds the
/// last one.
double QORAutoDraftConeSweep::ComputeSlideContact(const QORMathPoint& iStart, const QORMathPoint& iEnd,
                                                  const std::vector<Corners>& iFace) const {
  constexpr int kHalvings = 12;  // a four thousandth of the way
  const auto meets = [&](const QORMathPoint& apex) {
    return std::ranges::any_of(
        iFace, [&](const Corners& triangle) { return _cone.ComputeConeTriangleIntersection(apex, triangle); });
  };
  if (!meets(iStart)) return 0;
  if (meets(iEnd)) return 1;
  double met = 0, left = 1;
  for (int i = 0; i < kHalvings; i++) {
    const double middle = (met + left) / 2;
    (meets(iStart + (iEnd - iStart) * middle) ? met : left) = middle;
  }
  return met;
}

double QORAutoDraftConeTriangleDistance::ComputeSlideContact(const QORMathPoint& iStart, const QORMathPoint& iEnd,
                                                             const Corners& iTriangle) const {
  std::vector<QORMathPoint> above;  // what of the triangle lies above that depth
  for (size_t i = 0; i < 3; i++) {
    const QORMathPoint &corner = iTriangle[i], &next = iTriangle[(i + 1) % 3];
    const double spare = _depth - (corner - iStart) * _axis, spareNext = _depth - (next - iStart) * _axis;
    if (spare >= 0) above.push_back(corner);
    if (spare * spareNext < 0) above.push_back(corner + (next - corner) * (spare / (spare - spareNext)));
  }
  std::vector<Corners> face;
  for (size_t i = 2; i < above.size(); i++) face.push_back({above[0], above[i - 1], above[i]});
  return _sweep.ComputeSlideContact(iStart, iEnd, face);
}
