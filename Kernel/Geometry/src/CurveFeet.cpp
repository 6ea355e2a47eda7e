/*
 * Finds where the line from a point meets a curve squarely, and which place of the curve is
 * nearest. Each span between breaks is sampled, and a change of sign in the slope of the squared
 * distance is narrowed down to a root. The versions for kernel curves wrap the curve as a
 * function, take its knots as breaks and pass both to the general search. Feet come back nearest
 * first, and the merging of coinciding feet relies on that order.
 */
#include <algorithm>
#include <cmath>

#include "Feet.h"
#include "Geometry/OcctGeometry.h"
#include "GeometryData.h"

namespace {

constexpr int samplesPerSpan = 12;

struct Sample {
  double t;
  double slope;  // of half the squared distance
  double bend;
  double scale;  // size that the slope would have if the point lay straight ahead
  double distance;
};

// Keeps references only, so the function and the point must outlive it.
class Search {
 public:
  Search(const QORCurveFunction& iCurve, const QORMathPoint& iPoint) : _curve(iCurve), _point(iPoint) {}

  bool At(double t, Sample& oSample) const {
    QORMathPoint place;
    QORMathVector first, second;
    if (!_curve(t, place, first, second)) return false;
    const QORMathVector way = place - _point;
    oSample = {t, way * first, first.SquareNorm() + way * second, first.Norm() * (way.Norm() + 1e-9), way.Norm()};
    return true;
  }

  /// The root between two samples of different signs: Newton's steps, halving where they lead out.
  Sample Refine(Sample a, Sample b) const {
    Sample best = std::abs(a.slope) < std::abs(b.slope) ? a : b;
    for (int i = 0; i < 100 && b.t - a.t > 1e-15 * (std::abs(a.t) + std::abs(b.t)); i++) {
      // On a straight line of speed 1 with its foot at 2, samples at 1 and 4 have slopes -1 and 2
      // and bend 1, so the step from 1 lands on 1 + 1 / 1 = 2. Without a bend, t becomes the end
      // a, which the next line replaces by the middle.
      double t = best.bend != 0 ? best.t - best.slope / best.bend : a.t;
      if (!(t > a.t && t < b.t)) t = (a.t + b.t) / 2;
      Sample next;
      if (t == best.t || !At(t, next)) break;
      const double step = std::abs(next.t - best.t);
      ((next.slope > 0) == (a.slope > 0) ? a : b) = next;
      best = next;
      if (next.slope == 0 || step < 1e-14 * std::abs(t)) break;
    }
    return best;
  }

 private:
  const QORCurveFunction& _curve;
  const QORMathPoint& _point;
};

// Relative to the scale, the slope is nearly the cosine of an angle, so speed and distance do not
// matter. Where the curve stands still both sides are 0, and the place counts as a foot.
bool IsZero(const Sample& iSample) { return std::abs(iSample.slope) <= 1e-13 * iSample.scale; }

}  // namespace

std::vector<QORCurveFoot> QORFindFeet(const QORCurveFunction& iCurve, const std::vector<double>& iBreaks,
                                      const QORMathPoint& iPoint) {
  const Search search(iCurve, iPoint);
  std::vector<QORCurveFoot> feet;
  bool flat = true;
  for (size_t span = 0; span + 1 < iBreaks.size(); span++) {
    const double low = iBreaks[span], high = iBreaks[span + 1];
    // Derivatives at a knot belong to the span behind it: look from just inside.
    const double margin = 1e-11 * (high - low);
    // Starts afresh in each span, so a sign change across a knot is no foot here; QORFindNearest
    // covers such corners by offering the breaks themselves.
    Sample last{};
    bool hasLast = false;
    for (int i = 0; i <= samplesPerSpan; i++) {
      Sample next;
      const double t = i == 0                ? low + margin
                       : i == samplesPerSpan ? high - margin
                                             : low + (high - low) * i / samplesPerSpan;
      if (!search.At(t, next)) {
        // Signs on the two sides of a gap do not bracket a root.
        hasLast = false;
        continue;
      }
      flat &= IsZero(next);
      if (IsZero(next))
        feet.push_back({next.t, next.distance});
      else if (hasLast && !IsZero(last) && (last.slope > 0) != (next.slope > 0))
        if (const Sample foot = search.Refine(last, next); true) feet.push_back({foot.t, foot.distance});
      last = next;
      hasLast = true;
    }
  }
  // Either each defined sample was a foot, as on a circle round the point, or none was defined.
  if (flat) return {};
  std::stable_sort(feet.begin(), feet.end(),
                   [](const QORCurveFoot& a, const QORCurveFoot& b) { return a.distance < b.distance; });
  return feet;
}

QORCurveFoot QORFindNearest(const QORCurveFunction& iCurve, const std::vector<double>& iBreaks,
                            const QORMathPoint& iPoint) {
  // Needs at least one break. If nothing is defined, the first break comes back with an infinite
  // distance.
  QORCurveFoot nearest{iBreaks.front(), QORMathInfinite};
  auto offer = [&](double t, double distance) {
    // An end counts before a foot that rounding has put beside it.
    if (distance < nearest.distance - 1e-12) nearest = {t, distance};
  };
  for (double t : iBreaks) {
    QORMathPoint place;
    QORMathVector first, second;
    if (iCurve(t, place, first, second)) offer(t, place.DistanceTo(iPoint));
  }
  for (const QORCurveFoot& foot : QORFindFeet(iCurve, iBreaks, iPoint)) offer(foot.param, foot.distance);
  return nearest;
}

// Curves of the kernel.

QORCurveFunction QORFunctionOf(const QORCurve* iCurve) {
  return [iCurve](double t, QORMathPoint& oPlace, QORMathVector& oFirst, QORMathVector& oSecond) {
    QORCrvEvalLocal local;
    if (!iCurve->Eval(QORCrvParam(t), QORCrvEvalCommand::EvalUpToSecondDerivative, local)) return false;
    oPlace = local.GetPoint(), oFirst = local.GetFirstDeriv(), oSecond = local.GetSecondDeriv();
    return true;
  };
}

std::vector<double> QORBreaksOf(const QORCurve* iCurve, double iLow, double iHigh) {
  // Knots are asked for in units divided by the factor. With factor 2 and a range from 0 to 10,
  // the question covers 0 to 5, and a knot at 3 becomes a break at 6.
  const double factor = QOROcctGeometry::GetFactor(iCurve);
  std::vector<double> breaks = {iLow};
  for (double knot : QORInnerKnots(iCurve, iLow / factor, iHigh / factor)) breaks.push_back(knot * factor);
  breaks.push_back(iHigh);
  return breaks;
}

std::vector<QORCurveFoot> QORFindFeet(const QORCurve* iCurve, double iLow, double iHigh, const QORMathPoint& iPoint) {
  std::vector<QORCurveFoot> feet = QORFindFeet(QORFunctionOf(iCurve), QORBreaksOf(iCurve, iLow, iHigh), iPoint);
  // One place counts once, also where a closed curve begins and ends.
  const double resolution = QORGetDefaultTolerance().GetResolution();
  // On a closed curve from 0 to 10, feet at 0 and 10 are a whole turn apart and count as one if
  // their distances agree.
  const double turn = iCurve->IsClosed() ? iHigh - iLow : 0;
  std::vector<QORCurveFoot> kept;
  for (const QORCurveFoot& foot : feet)
    if (std::none_of(kept.begin(), kept.end(), [&](const QORCurveFoot& other) {
          const double apart = std::abs(other.param - foot.param);
          return apart < resolution || (turn > 0 && std::abs(apart - turn) < resolution &&
                                        std::abs(other.distance - foot.distance) < resolution);
        }))
      kept.push_back(foot);
  return kept;
}

QORCurveFoot QORFindNearest(const QORCurve* iCurve, double iLow, double iHigh, const QORMathPoint& iPoint) {
  return QORFindNearest(QORFunctionOf(iCurve), QORBreaksOf(iCurve, iLow, iHigh), iPoint);
}
