#include <algorithm>
#include <cmath>

#include "Base/Error.h"
#include "Feet/CurvePairs.h"
#include "Geometry/CurveMatching.h"

QORProjectionCrvCrv::QORProjectionCrvCrv(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                         QORCurve* iSource, const QORCrvLimits& iSourceLimits, QORCurve* iTarget,
                                         const QORCrvLimits& iTargetLimits, const QORMathDirection* iDirection)
    : QORGeometryOperator(iFactory, iConfiguration),
      _curves{QORVUXCheck(iSource), QORVUXCheck(iTarget)},
      _limits{iSourceLimits, iTargetLimits},
      _directed(iDirection),
      _direction(iDirection ? *iDirection : QORMathDirection()),
      _pairs(2) {
  for (int i = 0; i < 2; i++)
    if (_limits[i].IsEmpty()) _curves[i]->GetLimits(_limits[i]);
}

void QORProjectionCrvCrv::SetStart(const QORCrvParam& iOnSource, const QORCrvParam& iOnTarget) {
  _start[0] = iOnSource.GetParam(), _start[1] = iOnTarget.GetParam();
  Changed();
}

/// Newton's steps along the target to where the way to the source stands across it.
bool QORProjectionCrvCrv::Solve(double iOnSource, double& ioOnTarget, double* oSlope) const {
  auto flat = [&](const QORMathVector& v) { return _directed ? v - _direction * (v * _direction) : v; };
  QORCrvEvalLocal source, target;
  if (!_curves[0]->Eval(QORCrvParam(iOnSource), QORCrvEvalCommand::EvalUpToSecondDerivative, source)) return false;
  double t = ioOnTarget;
  for (int step = 0; step < 30; step++) {
    if (!_curves[1]->Eval(QORCrvParam(t), QORCrvEvalCommand::EvalUpToSecondDerivative, target)) return false;
    const QORMathVector way = flat(target.GetPoint() - source.GetPoint()), speed = flat(target.GetFirstDeriv());
    const double slope = way * speed, bend = speed.SquareNorm() + way * flat(target.GetSecondDeriv());
    // Past the centre of the bend the way is the longest, not the shortest.
    if (!(bend > 1e-3 * speed.SquareNorm())) return false;
    t -= slope / bend;
    if (std::abs(slope / bend) > 1e-11 * (1 + std::abs(t))) continue;
    ioOnTarget = t;
    if (oSlope) *oSlope = flat(source.GetFirstDeriv()) * speed / bend;
    return true;
  }
  return false;
}

/// The place on the source, between two others, from which the way leads across the target at a given place.
bool QORProjectionCrvCrv::SolveSource(double iOnTarget, double iFrom, double iTo, double& oOnSource) const {
  QORCrvEvalLocal target;
  if (!_curves[1]->Eval(QORCrvParam(iOnTarget), QORCrvEvalCommand::EvalFirstDerivative, target)) return false;
  QORMathVector speed = target.GetFirstDeriv();
  if (_directed) speed = speed - _direction * (speed * _direction);
  auto side = [&](double t) {
    QORMathPoint point;
    _curves[0]->EvalPoint(QORCrvParam(t), point);
    return (point - target.GetPoint()) * speed;
  };
  double from = iFrom, to = iTo;
  const double start = side(from);
  if (start == 0) return oOnSource = from, true;
  if (start * side(to) > 0) return false;
  for (int i = 0; i < 100 && std::abs(to - from) > 1e-13 * (1 + std::abs(to)); i++) {
    const double middle = (from + to) / 2;
    (start * side(middle) > 0 ? from : to) = middle;
  }
  oOnSource = (from + to) / 2;
  return true;
}

bool QORProjectionCrvCrv::FindStart(Pair& oStart) const {
  double low[2], high[2];
  for (int i = 0; i < 2; i++) _limits[i].GetExtremities(low[i], high[i]);
  if (_start[0] < QORdoubleMax / 2) {
    oStart = {std::clamp(_start[0], low[0], high[0]), _start[1]};
  } else {
    const std::vector<QORCurvePair> pairs = QORFindNearestPairs(_curves[0], _limits[0], _curves[1], _limits[1]);
    if (pairs.empty()) return false;
    oStart = {pairs.front().first, pairs.front().second};
  }
  const double resolution = GetResolution();
  double foot = oStart.target;
  if (Solve(oStart.source, foot) && foot >= low[1] - resolution && foot <= high[1] + resolution) {
    oStart.target = std::clamp(foot, low[1], high[1]);
    return true;
  }
  // The start has no image on the target itself: go along the source to the first place that has one, which lies
  // across an end of the target.
  constexpr int steps = 200;
  double best = QORMathInfinite;
  for (double end : {low[1], high[1]})
    for (int i = 0; i < steps; i++) {
      const double a = low[0] + (high[0] - low[0]) * i / steps, b = low[0] + (high[0] - low[0]) * (i + 1) / steps;
      double source, check = end;
      if (!SolveSource(end, a, b, source) || !Solve(source, check) || std::abs(check - end) > resolution) continue;
      if (std::abs(source - _start[0]) + std::abs(end - _start[1]) < best) {
        best = std::abs(source - _start[0]) + std::abs(end - _start[1]);
        oStart = {source, end};
      }
    }
  return best < QORMathInfinite;
}

int QORProjectionCrvCrv::March(const Pair& iStart, int iSense, std::vector<Pair>& ioPairs) const {
  double low[2], high[2];
  for (int i = 0; i < 2; i++) _limits[i].GetExtremities(low[i], high[i]);
  const double end = iSense > 0 ? high[0] : low[0], length = high[0] - low[0], resolution = GetResolution();
  Pair at = iStart;
  double slope = 0, step = length / 40;
  if (!Solve(at.source, at.target, &slope)) return 3;
  at.target = iStart.target;
  while (std::abs(end - at.source) > 1e-12 * (1 + std::abs(end))) {
    Pair next = {at.source + iSense * std::min(step, std::abs(end - at.source)), 0};
    if (std::abs(end - next.source) < 1e-9 * length) next.source = end;
    const double guess = at.target + slope * (next.source - at.source);
    next.target = guess;
    double nextSlope;
    const bool solved = Solve(next.source, next.target, &nextSlope);
    // The table is read between its pairs: a step must not bend much.
    if (!solved || std::abs(next.target - guess) > 0.02 * std::max(step, resolution)) {
      step /= 2;
      if (step < 1e-7 * length) return 3;
      continue;
    }
    if (next.target < low[1] || next.target > high[1]) {
      const int side = next.target > high[1];
      const double border = side ? high[1] : low[1];
      double source;
      if (std::abs(next.target - border) <= 1e-10 * (1 + std::abs(border))) {
        next.target = border;
      } else {
        if (!SolveSource(border, at.source, next.source, source)) return 3;
        if (std::abs(source - at.source) > 1e-10 * (1 + std::abs(source))) ioPairs.push_back({source, border});
        if (!_wireEnds[side] || std::abs(end - source) > resolution)
          return std::abs(end - source) < 1e-9 * length ? 1 : 2;
        if (std::abs(end - source) > 1e-10 * (1 + std::abs(source))) ioPairs.push_back({end, border});
        return 1;
      }
    }
    ioPairs.push_back(next);
    at = next;
    slope = nextSlope;
    step *= 1.5;
    step = std::min(step, length / 20);
  }
  return 1;
}

int QORProjectionCrvCrv::Compute() {
  _pairs.Reset();
  _init = 0;
  _diagnostics[0] = _diagnostics[1] = 0;
  Pair start;
  if (!FindStart(start)) return 0;
  std::vector<Pair> before, behind;
  _diagnostics[0] = March(start, -1, before);
  _diagnostics[1] = March(start, 1, behind);
  std::reverse(before.begin(), before.end());
  _init = int(before.size());
  before.push_back(start);
  before.insert(before.end(), behind.begin(), behind.end());
  for (const Pair& pair : before) {
    const double both[2] = {pair.source, pair.target};
    _pairs.AddPoint(both);
  }
  // A single pair is a touch, no stretch.
  if (before.size() < 2) {
    _pairs.Reset();
    return 0;
  }
  return int(before.size());
}

int QORProjectionCrvCrv::GetImage(double iOnSource, double& oOnTarget) {
  Ensure();
  const int number = _pairs.GetNumberOfPoints();
  if (number < 2) return -2;
  const double* pairs = _pairs.GetCoordinates();
  const double resolution = GetResolution();
  if (iOnSource < pairs[0] - resolution || iOnSource > pairs[2 * (number - 1)] + resolution) return -1;
  int next = 1;
  while (next + 1 < number && pairs[2 * next] < iOnSource) next++;
  const double a = pairs[2 * next - 2], b = pairs[2 * next];
  const double ratio = std::clamp((iOnSource - a) / (b - a), 0.0, 1.0);
  double target = pairs[2 * next - 1] + ratio * (pairs[2 * next + 1] - pairs[2 * next - 1]);
  if (ratio > 0 && ratio < 1 && !Solve(iOnSource, target)) return -1;
  double low, high;
  _limits[1].GetExtremities(low, high);
  oOnTarget = std::clamp(target, low, high);
  return 0;
}

int QORProjectionCrvCrv::GetImages(const QORMathSetOfPointsND& iOnSource, QORMathSetOfPointsND& oOnTarget) {
  oOnTarget.Reset();
  int status = 0;
  for (int i = 0; i < iOnSource.GetNumberOfPoints(); i++) {
    double image;
    const int found = GetImage(iOnSource.GetCoordinates()[i * iOnSource.GetDimension()], image);
    if (found == -2) return -2;
    if (found == 0)
      oOnTarget.AddPoint(&image);
    else
      status = -1;
  }
  return status;
}
