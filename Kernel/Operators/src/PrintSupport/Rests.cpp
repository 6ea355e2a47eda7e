#include "PrintSupport/Rests.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace printing {

namespace {

double Cross(const QORMathVector& iA, const QORMathVector& iB, const QORMathVector& iNormal) {
  return (iA ^ iB) * iNormal;
}

/// The convex outline of points in a plane, counterclockwise about its normal.
std::vector<QORMathPoint> OutlineOf(std::vector<QORMathPoint> iPoints, const QORMathVector& iNormal) {
  const QORMathVector x = QORMathDirection(std::abs(iNormal[0]) < 0.5 ? iNormal ^ QORMathI : iNormal ^ QORMathJ);
  const QORMathVector y = iNormal ^ x;
  const auto at = [](const QORMathPoint& p) { return QORMathVector(p[0], p[1], p[2]); };
  std::sort(iPoints.begin(), iPoints.end(), [&](const QORMathPoint& a, const QORMathPoint& b) {
    return std::pair(at(a) * x, at(a) * y) < std::pair(at(b) * x, at(b) * y);
  });
  std::vector<QORMathPoint> outline;
  for (int half = 0; half < 2; half++) {
    const size_t start = outline.size();
    for (const QORMathPoint& point : iPoints) {
      while (outline.size() > start + 1 &&
             Cross(outline.back() - outline[outline.size() - 2], point - outline.back(), iNormal) <= 0)
        outline.pop_back();
      outline.push_back(point);
    }
    outline.pop_back();  // the other half starts with it
    std::reverse(iPoints.begin(), iPoints.end());
  }
  if (outline.empty()) outline.push_back(iPoints.front());
  return outline;
}

QORMathPoint NearestOn(const std::vector<QORMathPoint>& iOutline, const QORMathPoint& iPoint,
                       const QORMathVector& iNormal) {
  QORMathPoint nearest = iOutline.front();
  bool isInside = iOutline.size() > 2;
  for (size_t i = 0; i < iOutline.size(); i++) {
    const QORMathPoint &from = iOutline[i], &to = iOutline[(i + 1) % iOutline.size()];
    const QORMathVector side = to - from;
    isInside = isInside && Cross(side, iPoint - from, iNormal) >= 0;
    const double length = side.SquareNorm();
    const double at = length > 0 ? std::clamp((iPoint - from) * side / length, 0., 1.) : 0;
    const QORMathPoint foot = from + side * at;
    if (iPoint.DistanceTo(foot) < iPoint.DistanceTo(nearest)) nearest = foot;
  }
  return isInside ? iPoint : nearest;
}

}  // namespace

Rests::Rests(std::vector<QORMathPoint> iPoints, const QORMathPoint& iCentreOfMass, double iTolerance)
    : _points(std::move(iPoints)), _centre(iCentreOfMass), _tolerance(iTolerance) {}

QORMathDirection Rests::From(QORMathDirection iDown) const {
  constexpr int kMostTips = 100;  // the centre of mass sinks with each of them; a ball would roll on for ever
  for (int tip = 0; tip < kMostTips; tip++) {
    double lowest = -std::numeric_limits<double>::infinity();
    for (const QORMathPoint& point : _points) lowest = std::max(lowest, (point - _centre) * iDown);
    std::vector<QORMathPoint> contacts;
    for (const QORMathPoint& point : _points)
      if (const double above = lowest - (point - _centre) * iDown; above <= _tolerance)
        contacts.push_back(point + iDown * above);
    const std::vector<QORMathPoint> outline = OutlineOf(contacts, iDown);
    const QORMathPoint below = _centre + iDown * lowest, hold = NearestOn(outline, below, iDown);
    QORMathVector way = below - hold;
    if (way.Norm() <= _tolerance) {
      if (outline.size() > 2) return iDown;
      // It balances on a point or an edge: any touch decides where it falls.
      const QORMathVector edge = outline.back() - outline.front();
      way = edge.Norm() > _tolerance ? edge ^ iDown : iDown ^ (std::abs(iDown[0]) < 0.5 ? QORMathI : QORMathJ);
    }
    way.Normalize();
    double angle = QORPI;
    for (const QORMathPoint& point : _points) {
      const double ahead = (point - hold) * way, above = (hold - point) * iDown;
      if (ahead > _tolerance && above > _tolerance / 2) angle = std::min(angle, std::atan2(above, ahead));
    }
    if (angle >= QORPI) return iDown;
    iDown = QORMathDirection(iDown * std::cos(angle) + way * std::sin(angle));
  }
  return iDown;
}

}  // namespace printing
