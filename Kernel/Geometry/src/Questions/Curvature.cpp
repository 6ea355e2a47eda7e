#include <algorithm>

#include "Base/Error.h"
#include "Feet/ArcLength.h"
#include "Feet/Feet.h"
#include "Geometry/Measure.h"

// Length.

QORMassProperties1D::QORMassProperties1D(QORSoftwareConfiguration*, QORCurve* iCurve, const QORCrvLimits& iLimits)
    : _curve(QORVUXCheck(iCurve)), _limits(iLimits) {
  if (_limits.IsEmpty()) _curve->GetLimits(_limits);
}

double QORMassProperties1D::GetLength() const {
  return std::abs(GetLengthFromParams(_limits.GetLow(), _limits.GetHigh()));
}

double QORMassProperties1D::GetLengthFromParams(const QORCrvParam& iFrom, const QORCrvParam& iTo) const {
  return QORArcLength(_curve, iFrom.GetParam(), iTo.GetParam());
}

void QORMassProperties1D::GetParamFromLength(const QORCrvParam& iFrom, double iLength, QORCrvParam& oParam) const {
  oParam = _curve->CreateParam(QORParamAtLength(_curve, iFrom.GetParam(), iLength));
}

QORDynMassProperties1D* QORDynCreateMassProperties1D(QORCurve* iCurve, const QORCrvLimits& iLimits) {
  return new QORDynMassProperties1D(nullptr, iCurve, iLimits);
}

// Curvature of surfaces, by their fundamental forms.

double GaussianCurvature(const QORMathVector& iU, const QORMathVector& iV, const QORMathVector& iUU,
                         const QORMathVector& iUV, const QORMathVector& iVV) {
  const QORMathVector across = iU ^ iV;
  const double area = across.SquareNorm();  // E·G - F²
  return ((iUU * across) * (iVV * across) - std::pow(iUV * across, 2)) / (area * area);
}

void ComputePrincipalCurvatures(const QORMathVector& iU, const QORMathVector& iV, const QORMathVector& iUU,
                                const QORMathVector& iUV, const QORMathVector& iVV, double& oFirst, double& oSecond,
                                QORMathVector& oFirstDirection, QORMathVector& oSecondDirection) {
  const QORMathVector across = iU ^ iV;
  const double area = across.Norm();
  const QORMathVector normal = across / area;
  // In an orthonormal frame x, y of the tangent plane the bends are a symmetric matrix (a b; b c).
  const double speed = iU.Norm(), skew = iU * iV / speed, height = area / speed;  // v = skew·x + height·y
  const QORMathVector x = iU / speed, y = normal ^ x;
  const double uu = iUU * normal, uv = iUV * normal, vv = iVV * normal;
  const double a = uu / (speed * speed), b = (uv / speed - a * skew) / height;
  const double c = (vv - a * skew * skew - 2 * b * skew * height) / (height * height);
  const double middle = (a + c) / 2, spread = std::hypot((a - c) / 2, b);
  oFirst = middle + spread;
  oSecond = middle - spread;
  const double angle = spread > 0 ? std::atan2(b, (a - c) / 2) / 2 : 0;
  oFirstDirection = x * std::cos(angle) + y * std::sin(angle);
  oSecondDirection = normal ^ oFirstDirection;
}

QORLocalAnalysis2D::QORLocalAnalysis2D(const QORSurface* iSurface, const QORSurParam& iPlace) {
  QORMathVector uu, uv, vv;
  if (!QORVUXCheck(iSurface)->EvalNormal(iPlace, _normal) || !iSurface->EvalFirstDeriv(iPlace, _u, _v) ||
      !iSurface->EvalSecondDeriv(iPlace, uu, uv, vv))
    QORError::Throw(new QORVUXInternalError(0, "The surface has no normal here", "QORMathematics"));
  _bends[0] = uu * _normal, _bends[1] = uv * _normal, _bends[2] = vv * _normal;
  _direction = _u;
}

void QORLocalAnalysis2D::GetMinMaxCurvature(double& oMin, double& oMax) const {
  QORMathVector first, second;
  ComputePrincipalCurvatures(_u, _v, _normal * _bends[0], _normal * _bends[1], _normal * _bends[2], oMax, oMin, first,
                             second);
}

bool QORLocalAnalysis2D::ProjectVector(const QORMathVector& iVector) {
  const QORMathVector flat = iVector - _normal * (iVector * _normal);
  if (!(flat.Norm() > QORGetDefaultTolerance().GetRatio() * iVector.Norm())) return false;
  _direction = flat;
  return true;
}

double QORLocalAnalysis2D::GetCurvatureAlongDirection() const {
  // The direction as a·Su + b·Sv.
  const QORMathVector across = _u ^ _v;
  const double a = (_direction ^ _v) * across / across.SquareNorm(),
               b = (_u ^ _direction) * across / across.SquareNorm();
  return (a * a * _bends[0] + 2 * a * b * _bends[1] + b * b * _bends[2]) / _direction.SquareNorm();
}

// Curvature of curves.

QORMaxCurveCurvature::QORMaxCurveCurvature(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                           QORCurve* iCurve, const QORCrvLimits& iLimits)
    : QORGeometryOperator(iFactory, iConfiguration), _curve(QORVUXCheck(iCurve)), _limits(iLimits) {}

int QORMaxCurveCurvature::Compute() {
  QORCrvLimits limits = _limits;
  if (limits.IsEmpty()) _curve->GetLimits(limits);
  double low, high;
  limits.GetExtremities(low, high);
  auto at = [&](double t) {
    QORCrvEvalLocal local;
    if (!_curve->Eval(QORCrvParam(t), QORCrvEvalCommand::EvalUpToSecondDerivative, local)) return 0.0;
    const double speed = local.GetFirstDeriv().Norm();
    return speed > 1e-9 ? (local.GetFirstDeriv() ^ local.GetSecondDeriv()).Norm() / (speed * speed * speed) : 0.0;
  };
  _curvature = 0;
  const std::vector<double> breaks = QORBreaksOf(_curve, low, high);
  for (size_t span = 0; span + 1 < breaks.size(); span++) {
    constexpr int steps = 24;
    // Just inside the span: at a knot the bend may jump.
    const double margin = 1e-9 * (breaks[span + 1] - breaks[span]);
    const double from = breaks[span] + margin, step = (breaks[span + 1] - breaks[span] - 2 * margin) / steps;
    int best = 0;
    double most = -1;
    for (int i = 0; i <= steps; i++)
      if (const double curvature = at(from + i * step); curvature > most) most = curvature, best = i;
    // Three places closing in on the top between the neighbours.
    double t = from + best * step;
    for (double reach = step; reach > 1e-9 * step; reach /= 2)
      for (double next : {t - reach, t + reach})
        if (next >= from && next <= from + steps * step)
          if (const double curvature = at(next); curvature > most) most = curvature, t = next;
    _curvature = std::max(_curvature, most);
  }
  if (_curvature < 1e-12) _curvature = 0;
  return 0;
}

QORMaxCurveCurvature* QORCreateMaxCurveCurvature(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                                 QORCurve* iCurve, const QORCrvLimits& iLimits) {
  return new QORMaxCurveCurvature(iFactory, iConfiguration, iCurve, iLimits);
}
