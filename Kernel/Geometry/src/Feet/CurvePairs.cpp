/*
 * Finds the pairs of places at which two curves come locally nearest to each other. Both curves
 * are replaced by chords, and each pair of chords that no neighbouring pair undercuts gives a
 * start. A descent on the true curves improves each start, and the results are sorted and thinned
 * out, so the nearest pair comes first.
 */
#include "Feet/CurvePairs.h"

#include <algorithm>

#include "Feet/Feet.h"
#include "Ground/Descent.h"

namespace {

// The two lists run in parallel: params[i] is the parameter of points[i].
struct Samples {
  std::vector<double> params;
  std::vector<QORMathPoint> points;
};

Samples SamplesOf(const QORCurve* iCurve, double iLow, double iHigh) {
  const std::vector<double> breaks = QORBreaksOf(iCurve, iLow, iHigh);
  // The breaks hold at least the two ends, so the divisor is not 0. A single span has 2 breaks and
  // gets 24 samples, 40 breaks give 10 per span, and from 100 on it is 4.
  const int perSpan = std::clamp(int(400 / breaks.size()), 4, 24);
  Samples samples;
  auto add = [&](double t) {
    QORMathPoint point;
    // An undefined place is left out, and the chord then runs from the defined place before it to
    // the one behind.
    if (!iCurve->EvalPoint(QORCrvParam(t), point)) return;
    samples.params.push_back(t);
    samples.points.push_back(point);
  };
  for (size_t span = 0; span + 1 < breaks.size(); span++)
    for (int i = 0; i < perSpan; i++) add(breaks[span] + (breaks[span + 1] - breaks[span]) * i / perSpan);
  add(breaks.back());
  return samples;
}

/// Distance of two segments, and how far along them it lies.
double SegmentDistance(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c, const QORMathPoint& d,
                       double& oFirst, double& oSecond) {
  const QORMathVector u = b - a, v = d - c, w = a - c;
  const double uu = u * u, uv = u * v, vv = v * v, uw = u * w, vw = v * w, determinant = uu * vv - uv * uv;
  // For nearly parallel segments the quotient would be meaningless, so s starts at 0 and the next
  // two lines settle both values.
  double s = determinant > 1e-12 * uu * vv ? std::clamp((uv * vw - vv * uw) / determinant, 0.0, 1.0) : 0;
  const double t = vv > 0 ? std::clamp((uv * s + vw) / vv, 0.0, 1.0) : 0;
  // Clamping t moves the best s. From (0,0) to (10,0) against (2,1) to (4,3), the lines cross at s
  // = 0.1 and t = -0.5; t becomes 0, and s is then 0.2, opposite (2,1), at distance 1.
  s = uu > 0 ? std::clamp((uv * t - uw) / uu, 0.0, 1.0) : 0;
  oFirst = s, oSecond = t;
  return (a + u * s).DistanceTo(c + v * t);
}

}  // namespace

std::vector<QORCurvePair> QORFindNearestPairs(const QORCurve* iFirst, const QORCrvLimits& iFirstLimits,
                                              const QORCurve* iSecond, const QORCrvLimits& iSecondLimits) {
  QORCrvLimits limits[2] = {iFirstLimits, iSecondLimits};
  // Empty limits stand for the whole curve.
  if (limits[0].IsEmpty()) iFirst->GetLimits(limits[0]);
  if (limits[1].IsEmpty()) iSecond->GetLimits(limits[1]);
  QORRectangle range;
  for (int i = 0; i < 2; i++) limits[i].GetExtremities(range.low[i], range.high[i]);

  // Every pair of chords; those nearer than the pairs beside them are where a search starts.
  const Samples first = SamplesOf(iFirst, range.low[0], range.high[0]);
  const Samples second = SamplesOf(iSecond, range.low[1], range.high[1]);
  const int n = int(first.points.size()) - 1, m = int(second.points.size()) - 1;
  if (n < 1 || m < 1) return {};
  struct Start {
    double distance, first, second;
  };
  // One row for each chord of the first curve. The parameters are interpolated along the chord:
  // between 2 and 4, s = 0.25 gives 2.5.
  std::vector<Start> grid(size_t(n) * m);
  for (int i = 0; i < n; i++)
    for (int j = 0; j < m; j++) {
      double s, t;
      const double distance =
          SegmentDistance(first.points[i], first.points[i + 1], second.points[j], second.points[j + 1], s, t);
      grid[size_t(i) * m + j] = {distance, first.params[i] + s * (first.params[i + 1] - first.params[i]),
                                 second.params[j] + t * (second.params[j + 1] - second.params[j])};
    }
  std::vector<Start> starts;
  for (int i = 0; i < n; i++)
    for (int j = 0; j < m; j++) {
      const double own = grid[size_t(i) * m + j].distance;
      bool nearest = true;
      // Equal neighbours do not rule a pair out, so curves at an even distance give a start all
      // along; the cut to 100 below limits the descents.
      for (int x = std::max(i - 1, 0); x <= std::min(i + 1, n - 1) && nearest; x++)
        for (int y = std::max(j - 1, 0); y <= std::min(j + 1, m - 1) && nearest; y++)
          nearest = grid[size_t(x) * m + y].distance >= own;
      if (nearest) starts.push_back(grid[size_t(i) * m + j]);
    }
  std::stable_sort(starts.begin(), starts.end(),
                   [](const Start& a, const Start& b) { return a.distance < b.distance; });
  if (starts.size() > 100) starts.resize(100);

  const QORWayFunction way = [&](double s, double t, QORWay& oWay) {
    QORCrvEvalLocal a, b;
    if (!iFirst->Eval(QORCrvParam(s), QORCrvEvalCommand::EvalUpToSecondDerivative, a) ||
        !iSecond->Eval(QORCrvParam(t), QORCrvEvalCommand::EvalUpToSecondDerivative, b))
      return false;
    // The second curve is subtracted, hence its negative derivatives. The mixed derivative is zero
    // because each curve depends on its own parameter alone.
    oWay = {a.GetPoint() - b.GetPoint(), a.GetFirstDeriv(), -b.GetFirstDeriv(), a.GetSecondDeriv(), {},
            -b.GetSecondDeriv()};
    return true;
  };
  std::vector<QORCurvePair> pairs;
  for (const Start& start : starts) {
    const QORShortest found = QORDescend(way, range, start.first, start.second);
    if (found.length < QORMathInfinite) pairs.push_back({found.x, found.y, found.length});
  }
  std::stable_sort(pairs.begin(), pairs.end(),
                   [](const QORCurvePair& a, const QORCurvePair& b) { return a.distance < b.distance; });

  // Equal places count once. So does a stretch where the curves keep their distance: two pairs belong to one when the
  // middle between them is as near.
  const double resolution = QORGetDefaultTolerance().GetResolution();
  auto placeOf = [&](const QORCurve* iCurve, double t) {
    QORMathPoint point;
    iCurve->EvalPoint(QORCrvParam(t), point);
    return point;
  };
  std::vector<QORCurvePair> kept;
  // Sorted by distance, so of several pairs that belong together the nearest is kept.
  for (const QORCurvePair& pair : pairs) {
    const QORMathPoint place = placeOf(iFirst, pair.first), other = placeOf(iSecond, pair.second);
    const bool known = std::any_of(kept.begin(), kept.end(), [&](const QORCurvePair& k) {
      if (placeOf(iFirst, k.first).DistanceTo(place) < resolution &&
          placeOf(iSecond, k.second).DistanceTo(other) < resolution)
        return true;
      if (std::abs(k.distance - pair.distance) > resolution / 10) return false;
      for (double ratio : {0.25, 0.5, 0.75}) {
        // Between places 2 and 10 on the first curve, 4, 6 and 8 are tested. One of them being
        // farther from the second curve is enough to keep the pairs apart.
        const double t = k.first + ratio * (pair.first - k.first);
        // The stretch of the second curve must run upwards, though the curves may run in opposite
        // directions.
        const double low = std::min(k.second, pair.second), high = std::max(k.second, pair.second);
        if (QORFindNearest(iSecond, low, high, placeOf(iFirst, t)).front().distance > k.distance + resolution / 10)
          return false;
      }
      return true;
    });
    if (!known) kept.push_back(pair);
  }
  return kept;
}
