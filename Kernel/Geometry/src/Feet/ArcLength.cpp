/*
 * Measures the length of a curve by integrating its speed, and finds the parameter at a given
 * length by stepping and measuring again. The integral is taken span by span and halved where it
 * is not yet accurate enough.
 */
#include "Feet/ArcLength.h"

#include <algorithm>
#include <cmath>

#include "Feet/Feet.h"

namespace {

double SpeedAt(const QORCurve* iCurve, double iParam) {
  QORMathVector first;
  return iCurve->EvalFirstDeriv(QORCrvParam(iParam), first) ? first.Norm() : 0;
}

// Ten-point Gauss rule, with the places mirrored about the middle. The weights add up to 1: at
// speed 1 from 0 to 4, the sum is 2 and half is 2, which gives 4.
double Gauss(const QORCurve* iCurve, double iFrom, double iTo) {
  constexpr double places[] = {0.1488743389816312, 0.4333953941292472, 0.6794095682990244, 0.8650633666889845,
                               0.9739065285171717};
  constexpr double weights[] = {0.2955242247147529, 0.2692667193099963, 0.2190863625159820, 0.1494513491505806,
                                0.0666713443086881};
  const double half = (iTo - iFrom) / 2, middle = (iFrom + iTo) / 2;
  double sum = 0;
  for (int i = 0; i < 5; i++)
    sum += weights[i] * (SpeedAt(iCurve, middle - half * places[i]) + SpeedAt(iCurve, middle + half * places[i]));
  return sum * half;
}

double Refined(const QORCurve* iCurve, double iFrom, double iTo, double iWhole, int iDepth) {
  const double middle = (iFrom + iTo) / 2;
  const double left = Gauss(iCurve, iFrom, middle), right = Gauss(iCurve, middle, iTo);
  // At depth 0 the halves are accepted as they are, which bounds the work at a kink.
  if (iDepth == 0 || std::abs(left + right - iWhole) <= 1e-10 * (1 + iWhole)) return left + right;
  return Refined(iCurve, iFrom, middle, left, iDepth - 1) + Refined(iCurve, middle, iTo, right, iDepth - 1);
}

}  // namespace

double QORArcLength(const QORCurve* iCurve, double iFrom, double iTo) {
  if (iFrom == iTo) return 0;
  if (iFrom > iTo) return -QORArcLength(iCurve, iTo, iFrom);
  // Cutting at the knots keeps jumps in the derivatives out of the inside of a Gauss interval.
  const std::vector<double> breaks = QORBreaksOf(iCurve, iFrom, iTo);
  double length = 0;
  for (size_t i = 0; i + 1 < breaks.size(); i++)
    length += Refined(iCurve, breaks[i], breaks[i + 1], Gauss(iCurve, breaks[i], breaks[i + 1]), 12);
  return length;
}

double QORParamAtLength(const QORCurve* iCurve, double iFrom, double iLength) {
  // Parameters run at mean speed 1, so the length itself is a fair first guess. Overshooting either way brackets the
  // place; a step that leaves the bracket is replaced by its middle.
  double t = iFrom, left = iLength, low = -QORMathInfinite, high = QORMathInfinite;
  for (int i = 0; i < 100 && std::abs(left) > 1e-10 * (1 + std::abs(iLength)); i++) {
    (left > 0 ? low : high) = t;
    // At a constant speed of 2, a length of 10 from 0 first leads to 10, where -10 is left; the
    // next step goes back by 10 / 2 to 5. The lower bound on the speed prevents a division by 0.
    double next = t + (i ? left / std::max(SpeedAt(iCurve, t), 1e-6) : left);
    if (!(next > low && next < high)) next = (low + high) / 2;
    if (std::abs(next) >= QORMathInfinite / 4) break;
    left -= QORArcLength(iCurve, t, next);
    t = next;
  }
  return t;
}
