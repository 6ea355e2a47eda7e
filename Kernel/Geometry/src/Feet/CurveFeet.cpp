/*
 * Finds the feet of a point on a curve and, separately, the places where the distance has a local
 * minimum, including ends and corners. One pass over the spans samples the slope of the squared
 * distance and fills both lists, nearest first. The general functions choose a list and deal with
 * the case of equal distance everywhere. The versions for kernel curves supply the function and
 * the breaks, then merge places found twice.
 */
#include <algorithm>
#include <cmath>

#include "Feet/Feet.h"
#include "Geometry/OcctGeometry.h"
#include "Ground/GeometryData.h"
#include "Maths/Exactness.h"

namespace {

constexpr int kSamplesPerSpan = 12;

struct Sample {
  double t;
  double slope;  // of half the squared distance
  double bend;
  double scale;  // size that the slope would have if the point lay straight ahead
  double distance;
};

// Borrows the function and the point, which must live as long as the search.
class Search {
 public:
  Search(const QORCurveFunction& iCurve, const QORMathPoint& iPoint) : _curve(iCurve), _point(iPoint) {}

  bool At(double t, Sample& oSample) const {
    QORMathPoint place;
    QORMathVector first, second;
    if (!_curve(t, place, first, second)) return false;
    const QORMathVector way = place - _point;
    // The bend is the derivative of the slope. Newton's step divides by it, and its sign tells a
    // minimum from a maximum.
    oSample = {t, way * first, first.SquareNorm() + way * second, first.Norm() * (way.Norm() + QORNoLength),
               way.Norm()};
    return true;
  }

  /// The root between two samples of different signs: Newton's steps, halving where they lead out.
  Sample Refine(Sample a, Sample b) const {
    Sample best = std::abs(a.slope) < std::abs(b.slope) ? a : b;
    for (int i = 0; i < 100 && b.t - a.t > 1e-15 * (std::abs(a.t) + std::abs(b.t)); i++) {
      double t = best.bend != 0 ? best.t - best.slope / best.bend : a.t;
      // Written as a negation so that a t that is not a number also falls back to the middle.
      if (!(t > a.t && t < b.t)) t = (a.t + b.t) / 2;
      Sample next;
      // If the curve is undefined at t, the best place so far is the answer.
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

bool IsZero(const Sample& iSample) { return std::abs(iSample.slope) <= 1e-13 * iSample.scale; }

// The first list holds minima and maxima alike; the second holds minima, and also ends and corners
// that are no feet.
struct Feet {
  std::vector<QORCurveFoot> all, nearest;
  bool flat = true;  // the same distance everywhere
};

Feet Find(const QORCurveFunction& iCurve, const std::vector<double>& iBreaks, const QORMathPoint& iPoint) {
  const Search search(iCurve, iPoint);
  Feet feet;
  double slopeBefore = 0;  // where the last span ended; at the very start everything counts as falling
  for (size_t span = 0; span + 1 < iBreaks.size(); span++) {
    const double low = iBreaks[span], high = iBreaks[span + 1];
    // Derivatives at a knot belong to the span behind it: look from just inside.
    const double margin = 1e-11 * (high - low);
    Sample last{};
    bool hasLast = false;
    for (int i = 0; i <= kSamplesPerSpan; i++) {
      Sample next;
      const double t = i == 0                 ? low + margin
                       : i == kSamplesPerSpan ? high - margin
                                              : low + (high - low) * i / kSamplesPerSpan;
      if (!search.At(t, next)) {
        hasLast = false;
        continue;
      }
      const bool zero = IsZero(next);
      feet.flat &= zero;
      // A corner can be nearest without being a foot: with slope -3 at the end of one span and 2
      // at the start of the next, the distance falls and then rises, yet neither span has a root.
      // At the start of the curve, a rising slope is enough.
      if (i == 0 && slopeBefore <= 0 && next.slope >= 0 && !zero) feet.nearest.push_back({low, next.distance});
      if (zero) {
        feet.all.push_back({next.t, next.distance});
        // A negative bend marks a place farther away than its surroundings, which belongs to the
        // feet only.
        if (next.bend >= 0) feet.nearest.push_back(feet.all.back());
      } else if (hasLast && !IsZero(last) && (last.slope > 0) != (next.slope > 0)) {
        const Sample foot = search.Refine(last, next);
        feet.all.push_back({foot.t, foot.distance});
        // The slope went from falling to rising, so this root is a minimum; the other way round it
        // is a maximum.
        if (next.slope > 0) feet.nearest.push_back(feet.all.back());
      }
      last = next;
      hasLast = true;
    }
    // After a gap the slope is unknown. With 0, both the end of the curve and a rising start of
    // the next span still count.
    slopeBefore = hasLast ? last.slope : 0;
  }
  // Still falling at the end means that the last place is nearer than those just before it.
  if (slopeBefore <= 0) {
    QORMathPoint place;
    QORMathVector first, second;
    if (iCurve(iBreaks.back(), place, first, second))
      feet.nearest.push_back({iBreaks.back(), place.DistanceTo(iPoint)});
  }
  for (auto* list : {&feet.all, &feet.nearest})
    std::stable_sort(list->begin(), list->end(),
                     [](const QORCurveFoot& a, const QORCurveFoot& b) { return a.distance < b.distance; });
  return feet;
}

}  // namespace

std::vector<QORCurveFoot> QORFindFeet(const QORCurveFunction& iCurve, const std::vector<double>& iBreaks,
                                      const QORMathPoint& iPoint) {
  const Feet feet = Find(iCurve, iBreaks, iPoint);
  // Where the distance is the same everywhere no foot is singled out, so the list is empty, unlike
  // that of QORFindNearest.
  return feet.flat ? std::vector<QORCurveFoot>() : feet.all;
}

std::vector<QORCurveFoot> QORFindNearest(const QORCurveFunction& iCurve, const std::vector<double>& iBreaks,
                                         const QORMathPoint& iPoint) {
  // The result has at least one entry, so callers may take its front without asking. The breaks
  // must not be empty.
  Feet feet = Find(iCurve, iBreaks, iPoint);
  if (!feet.flat && !feet.nearest.empty()) return feet.nearest;
  // A circle round the point, or a single place: the start stands for all.
  QORMathPoint place;
  QORMathVector first, second;
  const bool defined = iCurve(iBreaks.front(), place, first, second);
  return {{iBreaks.front(), defined ? place.DistanceTo(iPoint) : QORMathInfinite}};
}

// Curves of the kernel.

QORCurveFunction QORFunctionOf(const QORCurve* iCurve) {
  // The function holds the bare pointer, so the curve must outlive it.
  return [iCurve](double t, QORMathPoint& oPlace, QORMathVector& oFirst, QORMathVector& oSecond) {
    QORCrvEvalLocal local;
    if (!iCurve->Eval(QORCrvParam(t), QORCrvEvalCommand::EvalUpToSecondDerivative, local)) return false;
    oPlace = local.GetPoint(), oFirst = local.GetFirstDeriv(), oSecond = local.GetSecondDeriv();
    return true;
  };
}

std::vector<double> QORBreaksOf(const QORCurve* iCurve, double iLow, double iHigh) {
  // The range is divided by the factor for the question and the knots are multiplied by it
  // afterwards, so that all breaks are in the curve's own parameters.
  const double factor = QOROcctGeometry::GetFactor(iCurve);
  std::vector<double> breaks = {iLow};
  for (double knot : QORInnerKnots(iCurve, iLow / factor, iHigh / factor)) breaks.push_back(knot * factor);
  breaks.push_back(iHigh);
  return breaks;
}

/// One place counts once, also where a closed curve begins and ends.
static std::vector<QORCurveFoot> Merged(const QORCurve* iCurve, double iLow, double iHigh,
                                        const std::vector<QORCurveFoot>& iFeet) {
  const double resolution = QORGetDefaultTolerance().GetResolution();
  // The feet arrive nearest first, so the one kept of several equal places is the nearest.
  std::vector<QORCurveFoot> kept;
  std::vector<QORMathPoint> places;
  for (const QORCurveFoot& foot : iFeet) {
    QORMathPoint place;
    iCurve->EvalPoint(QORCrvParam(foot.param), place);
    bool known = false;
    for (size_t i = 0; i < kept.size() && !known; i++) {
      const double apart = std::abs(kept[i].param - foot.param);
      // With a range from 0 to 10, feet at 0 and 10 are 10 apart and nothing remains of the range,
      // so their points decide: they coincide on a closed curve and differ on an open one.
      known = apart < resolution || (iHigh - iLow - apart < resolution && places[i].DistanceTo(place) < resolution);
    }
    if (known) continue;
    kept.push_back(foot);
    places.push_back(place);
  }
  return kept;
}

std::vector<QORCurveFoot> QORFindFeet(const QORCurve* iCurve, double iLow, double iHigh, const QORMathPoint& iPoint) {
  return Merged(iCurve, iLow, iHigh, QORFindFeet(QORFunctionOf(iCurve), QORBreaksOf(iCurve, iLow, iHigh), iPoint));
}

std::vector<QORCurveFoot> QORFindNearest(const QORCurve* iCurve, double iLow, double iHigh,
                                         const QORMathPoint& iPoint) {
  return Merged(iCurve, iLow, iHigh, QORFindNearest(QORFunctionOf(iCurve), QORBreaksOf(iCurve, iLow, iHigh), iPoint));
}
