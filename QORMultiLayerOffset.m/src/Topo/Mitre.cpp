#include "Topo/Mitre.h"

#include <algorithm>
#include <cmath>

namespace layers {

namespace {

constexpr double kLeastSine = 0.02;  // planes that turn by less are one

/// What is left of a vector square to others that are square to each other.
QORMathVector Rest(QORMathVector iVector, const std::vector<QORMathVector>& iAxes) {
  for (const QORMathVector& axis : iAxes) iVector -= axis * (iVector * axis);
  return iVector;
}

}  // namespace

// Plane after plane, the one that says most first: each adds what is still missing to it, along a way on which those
// before it stay.
QORMathVector Mitre(std::vector<MovedPlane> iPlanes) {
  QORMathVector way;
  std::vector<QORMathVector> axes;
  while (axes.size() < 3 && !iPlanes.empty()) {
    const auto next = std::max_element(iPlanes.begin(), iPlanes.end(), [&](const MovedPlane& a, const MovedPlane& b) {
      const double one = Rest(a.normal, axes).Norm(), other = Rest(b.normal, axes).Norm();
      const bool isOneHeard = !a.isGuide && one >= kLeastSine, isOtherHeard = !b.isGuide && other >= kLeastSine;
      if (isOneHeard != isOtherHeard) return isOtherHeard;
      return std::abs(one - other) > 1e-9 ? one < other : std::abs(a.height) < std::abs(b.height);
    });
    QORMathVector axis = Rest(next->normal, axes);
    const double share = axis.Norm();
    if (share < kLeastSine) break;
    axis /= share;
    way += axis * ((next->height - way * next->normal) / share);
    axes.push_back(axis);
    iPlanes.erase(next);
  }
  return way;
}

}  // namespace layers
