#include "Geometry/Parameters.h"

#include <algorithm>

#include "Base/Stream.h"
#include "Geometry/Objects.h"

/// The comparison of the kernel: relative for large values, absolute for small ones.
static bool IsBelow(double iFirst, double iSecond, double iTolerance) {
  const double factor = QORGetDefaultTolerance().GetRelativeFactor();
  return iSecond - iFirst > std::max(std::abs(iFirst), std::abs(iSecond)) * factor + iTolerance;
}

// Curves.

void QORCrvParam::SetParam(double iRatio, const QORCrvParam& iLow, const QORCrvParam& iHigh) {
  *this = QORCrvParam(iLow._value + iRatio * (iHigh._value - iLow._value), iLow._curve, iLow._arc);
}

void QORCrvParam::SetParam(double iRatio, const QORCrvLimits& iLimits) {
  SetParam(iRatio, iLimits.GetLow(), iLimits.GetHigh());
}

void QORCrvLimits::Set(const QORCrvParam& iLow, const QORCrvParam& iHigh, int iVerify) {
  _low = iLow;
  _high = iHigh;
  _empty = false;
  if (!iVerify) return;
  if (_low.GetParam() > _high.GetParam()) std::swap(_low, _high);
  QORCrvLimits own;
  if (!_low.GetCurve() || _low.GetCurve()->GetLimits(own) != 0) return;
  auto clamped = [&](const QORCrvParam& iParam) {
    return QORCrvParam(std::clamp(iParam.GetParam(), own._low.GetParam(), own._high.GetParam()), iParam.GetCurve(),
                       iParam.GetArc());
  };
  _low = clamped(_low);
  _high = clamped(_high);
}

void QORCrvLimits::GetExtremities(double& oLow, double& oHigh) const {
  oLow = _low.GetParam();
  oHigh = _high.GetParam();
}

void QORCrvLimits::AddInside(const QORCrvParam& iParam) {
  if (_empty) {
    Set(iParam, iParam);
    return;
  }
  if (iParam.GetParam() < _low.GetParam()) _low = iParam;
  if (iParam.GetParam() > _high.GetParam()) _high = iParam;
}

bool QORCrvLimits::IsContaining(const QORCrvParam& iParam, double iTolerance) const {
  return !_empty && !IsBelow(iParam.GetParam(), _low.GetParam(), iTolerance) &&
         !IsBelow(_high.GetParam(), iParam.GetParam(), iTolerance);
}

// Surfaces.

void QORSurParam::SetParam(double iRatioU, double iRatioV, const QORSurParam& iLow, const QORSurParam& iHigh) {
  *this = QORSurParam(iLow._u + iRatioU * (iHigh._u - iLow._u), iLow._v + iRatioV * (iHigh._v - iLow._v), iLow._surface,
                      iLow._patchU, iLow._patchV);
}

void QORSurParam::SetParam(double iRatioU, double iRatioV, const QORSurLimits& iLimits) {
  SetParam(iRatioU, iRatioV, iLimits.GetLow(), iLimits.GetHigh());
}

void QORSurLimits::Set(const QORSurParam& iLow, const QORSurParam& iHigh, int iVerify) {
  _low = iLow;
  _high = iHigh;
  _empty = false;
  if (!iVerify) return;
  const QORSurface* surface = iLow.GetSurface();
  double low[2] = {iLow.GetU(), iLow.GetV()}, high[2] = {iHigh.GetU(), iHigh.GetV()}, period[2] = {0, 0};
  QORSurLimits own;
  const bool known = surface && surface->GetLimits(own) == 0;
  if (known) surface->GetPeriod(period[0], period[1]);
  const double ownLow[2] = {own._low.GetU(), own._low.GetV()}, ownHigh[2] = {own._high.GetU(), own._high.GetV()};
  for (int i = 0; i < 2; i++) {
    if (period[i] > 0) {
      // Across the seam the rectangle runs on.
      if (high[i] < low[i]) high[i] += period[i] * std::ceil((low[i] - high[i]) / period[i]);
      high[i] = std::min(high[i], low[i] + period[i]);
      continue;
    }
    if (low[i] > high[i]) std::swap(low[i], high[i]);
    if (!known) continue;
    low[i] = std::clamp(low[i], ownLow[i], ownHigh[i]);
    high[i] = std::clamp(high[i], ownLow[i], ownHigh[i]);
  }
  _low.Set(low[0], low[1]);
  _high.Set(high[0], high[1]);
}

void QORSurLimits::GetExtremities(double& oLowU, double& oLowV, double& oHighU, double& oHighV) const {
  oLowU = _low.GetU(), oLowV = _low.GetV();
  oHighU = _high.GetU(), oHighV = _high.GetV();
}

bool QORSurLimits::IsContaining(const QORSurParam& iParam, double iTolerance) const {
  return IsIntersecting(QORSurLimits(iParam, iParam), iTolerance);
}

bool QORSurLimits::IsIntersecting(const QORSurLimits& iOther, double iTolerance) const {
  if (_empty || iOther._empty) return false;
  double period[2] = {0, 0};
  if (_low.GetSurface()) _low.GetSurface()->GetPeriod(period[0], period[1]);
  auto meet = [&](double low, double high, double otherLow, double otherHigh, double period) {
    // Another turn of a periodic surface is the same place.
    for (int turn = period > 0 ? -1 : 0; turn <= (period > 0 ? 1 : 0); turn++)
      if (!IsBelow(otherHigh + turn * period, low, iTolerance) && !IsBelow(high, otherLow + turn * period, iTolerance))
        return true;
    return false;
  };
  return meet(_low.GetU(), _high.GetU(), iOther._low.GetU(), iOther._high.GetU(), period[0]) &&
         meet(_low.GetV(), _high.GetV(), iOther._low.GetV(), iOther._high.GetV(), period[1]);
}

// Knots.

QORKnotVector::QORKnotVector(int iDegree, int iNumberOfKnots, const double* iKnots, const int* iMultiplicities)
    : _degree(iDegree),
      _knots(iKnots, iKnots + iNumberOfKnots),
      _multiplicities(iMultiplicities, iMultiplicities + iNumberOfKnots) {}

QORKnotVector::QORKnotVector(const QORKnotVector& iOther, double iScale, double iShift, const QORTolerance& iTolerance)
    : _degree(iOther._degree) {
  for (size_t i = 0; i < iOther._knots.size(); i++) {
    const double knot = iOther._knots[i] * iScale + iShift;
    if (!_knots.empty() && std::abs(knot - _knots.back()) < iTolerance.GetNullLength()) {
      _multiplicities.back() = std::min(_multiplicities.back() + iOther._multiplicities[i], _degree + 1);
      continue;
    }
    _knots.push_back(knot);
    _multiplicities.push_back(iOther._multiplicities[i]);
  }
  if (iScale < 0) {
    std::reverse(_knots.begin(), _knots.end());
    std::reverse(_multiplicities.begin(), _multiplicities.end());
  }
}

int QORKnotVector::GetNumberOfControlPoints() const {
  int sum = -_degree - 1;
  for (int multiplicity : _multiplicities) sum += multiplicity;
  return sum;
}

constexpr QORCrvEvalCommand QORCrvEvalCommand::EvalPoint(1);
constexpr QORCrvEvalCommand QORCrvEvalCommand::EvalFirstDerivative(2);
constexpr QORCrvEvalCommand QORCrvEvalCommand::EvalSecondDerivative(4);
constexpr QORCrvEvalCommand QORCrvEvalCommand::EvalUpToSecondDerivative(7);

// Streams.

void QORVUXStream::WriteCrvParam(const QORCrvParam& iParam, const char* iLabel) {
  WriteDouble(iParam.GetParam(), iLabel);
  WriteLong(iParam.GetArc());
}

bool QORVUXStream::ReadCrvParam(QORCrvParam& ioParam, QORCurve* iCurve, const char* iLabel) {
  double value;
  int arc = 1;
  if (!ReadDouble(value, iLabel)) return false;
  ReadLong(arc);
  ioParam = QORCrvParam(value, iCurve, arc);
  return true;
}

void QORVUXStream::WriteSurParam(const QORSurParam& iParam, const char* iLabel) {
  int patches[2];
  iParam.GetPatch(patches[0], patches[1]);
  WriteDouble(iParam.GetU(), iLabel);
  WriteDouble(iParam.GetV());
  WriteLong(patches, 2);
}

bool QORVUXStream::ReadSurParam(QORSurParam& ioParam, QORSurface* iSurface, const char* iLabel) {
  double u, v = 0;
  int patches[2] = {1, 1};
  if (!ReadDouble(u, iLabel)) return false;
  ReadDouble(v);
  ReadLong(patches, 2);
  ioParam = QORSurParam(u, v, iSurface, patches[0], patches[1]);
  return true;
}
