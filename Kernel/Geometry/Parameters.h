#pragma once
#include <vector>

#include "Base/Collection.h"
#include "Maths/PointVector.h"
#include "Maths/Tolerance.h"

class QORCrvLimits;
class QORCurve;
class QORSurface;
class QORSurLimits;

/// A place on a curve. Parameters are lengths in mm: r·angle on a circle, arc length on average on any other curve.
class QORExport QORCrvParam {
 public:
  QORCrvParam() = default;
  explicit QORCrvParam(double iValue, const QORCurve* iCurve = 0, int iArc = 1)
      : _value(iValue), _curve(iCurve), _arc(iArc) {}

  double GetParam() const { return _value; }
  const QORCurve* GetCurve() const { return _curve; }
  int GetArc() const { return _arc; }
  // The place at a ratio (0 … 1, but it may lie outside) of the way from low to high.
  void SetParam(double iRatio, const QORCrvParam& iLow, const QORCrvParam& iHigh);
  void SetParam(double iRatio, const QORCrvLimits& iLimits);

  bool operator==(const QORCrvParam& iOther) const {
    return _value == iOther._value && _curve == iOther._curve && _arc == iOther._arc;
  }
  bool operator!=(const QORCrvParam& iOther) const { return !(*this == iOther); }
  bool operator<(const QORCrvParam& iOther) const {
    return _arc != iOther._arc ? _arc < iOther._arc : _value < iOther._value;
  }

 private:
  double _value = 0;
  const QORCurve* _curve = nullptr;
  int _arc = 1;
};

/// A stretch of a curve. Empty ones stand for the whole curve where they are passed.
class QORExport QORCrvLimits {
 public:
  QORCrvLimits() = default;
  /// iVerify 1: sorted and clamped to the curve.
  QORCrvLimits(const QORCrvParam& iLow, const QORCrvParam& iHigh, int iVerify = 0) { Set(iLow, iHigh, iVerify); }
  void Set(const QORCrvParam& iLow, const QORCrvParam& iHigh, int iVerify = 0);

  const QORCrvParam& GetLow() const { return _low; }
  const QORCrvParam& GetHigh() const { return _high; }
  void GetExtremities(double& oLow, double& oHigh) const;
  void AddInside(const QORCrvParam& iParam);  // grows to hold it
  bool IsEmpty() const { return _empty; }
  double GetLength() const { return _empty ? 0 : _high.GetParam() - _low.GetParam(); }
  bool IsContaining(const QORCrvParam& iParam, double iTolerance = 0) const;

 private:
  QORCrvParam _low, _high;
  bool _empty = true;
};

/// A place on a surface, by lengths as well.
class QORExport QORSurParam {
 public:
  QORSurParam() = default;
  explicit QORSurParam(double iU, double iV, const QORSurface* iSurface = 0, int iPatchU = 1, int iPatchV = 1)
      : _u(iU), _v(iV), _surface(iSurface), _patchU(iPatchU), _patchV(iPatchV) {}

  double GetU() const { return _u; }
  double GetV() const { return _v; }
  const QORSurface* GetSurface() const { return _surface; }
  void GetPatch(int& oU, int& oV) const { oU = _patchU, oV = _patchV; }
  void Set(double iU, double iV) { _u = iU, _v = iV; }
  void SetParam(double iRatioU, double iRatioV, const QORSurLimits& iLimits);
  void SetParam(double iRatioU, double iRatioV, const QORSurParam& iLow, const QORSurParam& iHigh);

  bool operator==(const QORSurParam& iOther) const {
    return _u == iOther._u && _v == iOther._v && _surface == iOther._surface && _patchU == iOther._patchU &&
           _patchV == iOther._patchV;
  }
  bool operator!=(const QORSurParam& iOther) const { return !(*this == iOther); }

 private:
  double _u = 0, _v = 0;
  const QORSurface* _surface = nullptr;
  int _patchU = 1, _patchV = 1;
};

/// A rectangle of parameters. On periodic surfaces it runs on across the seam: high = low + span.
class QORExport QORSurLimits {
 public:
  QORSurLimits() = default;
  /// iVerify 1: sorted and clamped to the surface.
  QORSurLimits(const QORSurParam& iLow, const QORSurParam& iHigh, int iVerify = 0) { Set(iLow, iHigh, iVerify); }
  void Set(const QORSurParam& iLow, const QORSurParam& iHigh, int iVerify = 0);

  const QORSurParam& GetLow() const { return _low; }
  const QORSurParam& GetHigh() const { return _high; }
  void GetExtremities(double& oLowU, double& oLowV, double& oHighU, double& oHighV) const;
  void GetExtremities(QORSurParam& oLow, QORSurParam& oHigh) const { oLow = _low, oHigh = _high; }
  bool IsEmpty() const { return _empty; }
  bool IsContaining(const QORSurParam& iParam, double iTolerance = 0) const;
  bool IsIntersecting(const QORSurLimits& iOther, double iTolerance = 0) const;

 private:
  QORSurParam _low, _high;
  bool _empty = true;
};

QORDeclareListVal(QORCrvParam);
QORDeclareListVal(QORSurParam);
QORDeclareListPtr(QORCrvLimits);

/// Degree, knots and multiplicities of one direction of a spline.
class QORExport QORKnotVector {
 public:
  QORKnotVector(int iDegree, int iNumberOfKnots, const double* iKnots, const int* iMultiplicities);
  /// Each knot × scale + shift; knots that come closer than the resolution become one.
  QORKnotVector(const QORKnotVector& iOther, double iScale, double iShift, const QORTolerance& iTolerance);

  int GetDegree() const { return _degree; }
  int GetNumberOfControlPoints() const;
  int GetNumberOfKnots() const { return int(_knots.size()); }
  double GetKnot(int iRank) const { return _knots[iRank - 1]; }
  int GetMultiplicity(int iRank) const { return _multiplicities[iRank - 1]; }
  const double* GetKnots() const { return _knots.data(); }
  const int* GetMultiplicities() const { return _multiplicities.data(); }

 private:
  int _degree;
  std::vector<double> _knots;
  std::vector<int> _multiplicities;
};

/// What to evaluate on a curve.
class QORExport QORCrvEvalCommand {
 public:
  static const QORCrvEvalCommand EvalPoint, EvalFirstDerivative, EvalSecondDerivative, EvalUpToSecondDerivative;
  constexpr explicit QORCrvEvalCommand(int iBits) : _bits(iBits) {}
  int GetOrder() const { return _bits >= 4 ? 2 : _bits >= 2 ? 1 : 0; }  // of the highest derivative
  int GetBits() const { return _bits; }                                 // 1 point, 2 first, 4 second derivative

 private:
  int _bits;
};

/// Point and derivatives at one place of a curve; what was not asked for is 0.
class QORExport QORCrvEvalLocal {
 public:
  const QORMathPoint& GetPoint() const { return _point; }
  const QORMathVector& GetFirstDeriv() const { return _first; }
  const QORMathVector& GetSecondDeriv() const { return _second; }
  void GetPoint(QORMathPoint& oPoint) const { oPoint = _point; }
  void GetFirstDeriv(QORMathVector& oVector) const { oVector = _first; }
  void GetSecondDeriv(QORMathVector& oVector) const { oVector = _second; }
  void Set(const QORMathPoint& iPoint, const QORMathVector& iFirst = {}, const QORMathVector& iSecond = {}) {
    _point = iPoint, _first = iFirst, _second = iSecond;
  }

 private:
  QORMathPoint _point;
  QORMathVector _first, _second;
};

/// Evaluations at several places, counted from 1.
class QORExport QORCrvEvalResult {
 public:
  int GetNumber() const { return int(_locals.size()); }
  const QORCrvEvalLocal& operator[](int iPosition) const { return _locals[iPosition - 1]; }
  void Set(std::vector<QORCrvEvalLocal> iLocals) { _locals = std::move(iLocals); }

 private:
  std::vector<QORCrvEvalLocal> _locals;
};
