#include "Ground/Descent.h"

#include <algorithm>

double QORRectangle::Clamped(int iWhich, double iValue) const { return std::clamp(iValue, low[iWhich], high[iWhich]); }

/// Newton's step on half the squared length, along the parameters that are not held by the border.
static void FindStep(const QORWay& w, const QORRectangle& iWithin, const double iAt[2], double oStep[2]) {
  const double slope[2] = {w.way * w.x, w.way * w.y};
  double a = w.x * w.x + w.way * w.xx, b = w.x * w.y + w.way * w.xy, c = w.y * w.y + w.way * w.yy;
  // Not round a minimum: without the bends the step leads down in any case.
  if (!(a > 0 && c > 0 && a * c - b * b > 1e-10 * a * c)) a = w.x * w.x, b = w.x * w.y, c = w.y * w.y;
  bool held[2];
  for (int i = 0; i < 2; i++)
    held[i] = (iAt[i] <= iWithin.low[i] && slope[i] > 0) || (iAt[i] >= iWithin.high[i] && slope[i] < 0);
  oStep[0] = oStep[1] = 0;
  const double determinant = a * c - b * b;
  if (!held[0] && !held[1] && determinant > 1e-12 * a * c) {
    oStep[0] = -(slope[0] * c - slope[1] * b) / determinant;
    oStep[1] = -(slope[1] * a - slope[0] * b) / determinant;
    return;
  }
  // One at a time where both move the same way, as on parallel lines.
  const int better =
      (!held[0] && (held[1] || std::abs(slope[0]) * std::sqrt(c) >= std::abs(slope[1]) * std::sqrt(a))) ? 0 : 1;
  const double bend = better ? c : a;
  if (!held[better] && bend > 0) oStep[better] = -slope[better] / bend;
}

QORShortest QORDescend(const QORWayFunction& iWay, const QORRectangle& iWithin, double iX, double iY) {
  double at[2] = {iWithin.Clamped(0, iX), iWithin.Clamped(1, iY)};
  QORWay here;
  if (!iWay(at[0], at[1], here)) return {at[0], at[1], QORMathInfinite};
  double length = here.way.Norm();
  for (int round = 0; round < 60; round++) {
    double step[2];
    FindStep(here, iWithin, at, step);
    bool moved = false;
    for (double part = 1; part > 1e-4; part /= 2) {
      const double next[2] = {iWithin.Clamped(0, at[0] + part * step[0]), iWithin.Clamped(1, at[1] + part * step[1])};
      if (std::hypot(next[0] - at[0], next[1] - at[1]) < 1e-13 * (1 + std::abs(at[0]) + std::abs(at[1]))) break;
      QORWay there;
      if (!iWay(next[0], next[1], there)) continue;
      const double reached = there.way.Norm();
      if (!(reached < length)) continue;
      at[0] = next[0], at[1] = next[1];
      here = there, length = reached, moved = true;
      break;
    }
    if (!moved) break;
  }
  return {at[0], at[1], length};
}
