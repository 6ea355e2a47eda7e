#include "Geometry/CurveSmoothing.h"

#include <algorithm>
#include <cstdlib>

#include "Base/Error.h"
#include "Feet/Feet.h"
#include "Geometry/OcctGeometry.h"
#include "Ground/SmoothSpline.h"

QORCurveSmoothing::QORCurveSmoothing(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                     const QORMathSetOfPointsND& iPoints)
    : QORGeometryOperator(QORVUXCheck(iFactory), iConfiguration) {
  _points.resize(iPoints.GetNumberOfPoints());
  for (size_t i = 0; i < _points.size(); i++) iPoints.GetPoint(int(i), _points[i]);
}

void QORCurveSmoothing::Constrain(int iPoint, const QORMathVector* iTangent) {
  if (iPoint < 1 || iPoint > int(_points.size())) return;
  std::erase_if(_constraints, [&](const Constraint& c) { return c.point == iPoint - 1; });
  const bool directed = iTangent && iTangent->SquareNorm() > 0;
  _constraints.push_back(
      {iPoint - 1, directed, directed ? QORMathVector(QORMathDirection(*iTangent)) : QORMathVector()});
  Changed();
}

int QORCurveSmoothing::Compute() {
  _curve = nullptr;
  _body = nullptr;
  _deviations[0] = _deviations[1] = 0;
  // Points that repeat each other say nothing new and would only weigh twice.
  QORSmoothSpline spline;
  std::vector<int> ranks;
  for (size_t i = 0; i < _points.size(); i++) {
    if (spline.points.empty() || spline.points.back().DistanceTo(_points[i]) > QORGetDefaultTolerance().GetNullLength())
      spline.points.push_back(_points[i]);
    ranks.push_back(int(spline.points.size()) - 1);
  }
  for (const Constraint& constraint : _constraints)
    spline.constraints.push_back({ranks[constraint.point], constraint.directed, constraint.tangent});
  for (int end : {0, int(spline.points.size()) - 1}) {
    const bool known = std::any_of(spline.constraints.begin(), spline.constraints.end(),
                                   [&](const QORSmoothSpline::Constraint& c) { return c.point == end; });
    if (_exactEnds && !known && end >= 0) spline.constraints.push_back({end});
  }
  spline.tolerance = _tolerance;
  spline.maximumArcs = std::max(_arcs, 1);
  const Handle(Geom_BSplineCurve) found = spline.Find();
  if (found.IsNull()) return 1;
  _curve = QOROcctGeometry::FindOrCreate(GetFactory(), found, 0, 0, 1);
  _deviations[0] = spline.maximumDeviation;
  _deviations[1] = spline.averageDeviation;
  return 0;
}

QORBody* QORCurveSmoothing::GetWireBody() {
  if (!GetSmoothCurve()) return nullptr;
  if (!_body) _body = GetFactory()->CreateWireBody(_curve);
  return _body;
}

QORBtoSmoothingOper* QORBtoCreateSmoothingOper(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                               const QORMathSetOfPointsND& iPoints) {
  return new QORBtoSmoothingOper(iFactory, iConfiguration, iPoints);
}

QORCbtMultiSmoothing* QORCbtCreateMultiSmoothing(QORGeoFactory* iFactory, const QORTopData* iData, int iNumber,
                                                 const QORMathSetOfPointsND* iSets, int) {
  if (iNumber != 1 || !iSets) return nullptr;
  return new QORCbtMultiSmoothing(iFactory, iData ? iData->GetSoftwareConfiguration() : nullptr, iSets[0]);
}

QORBtoSmoothingOperAdv* QORBtoCreateSmoothingOperAdv(QORGeoFactory* iFactory, const QORTopData* iData,
                                                     const QORMathSetOfPointsND& iPoints, int) {
  return new QORBtoSmoothingOperAdv(iFactory, iData ? iData->GetSoftwareConfiguration() : nullptr, iPoints);
}

QORFrFSmoothingOper* QORFrFCreateSmoothingOper(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                               const QORMathSetOfPointsND& iPoints) {
  return new QORFrFSmoothingOper(iFactory, iConfiguration, iPoints);
}

int QORFrFSmoothingOper::GetResult(int& oNumber, QORCurve**& oCurves) {
  oNumber = 0;
  oCurves = nullptr;
  QORCurve* curve = GetSmoothCurve();
  if (!curve) return 0;
  oCurves = static_cast<QORCurve**>(std::malloc(sizeof(QORCurve*)));
  oCurves[0] = curve;
  oNumber = 1;
  return 1;
}

// A curve made smoother.

QORSmoothCurve::QORSmoothCurve(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORCurve* iCurve,
                               const QORCrvLimits& iLimits, double iTolerance)
    : QORGeometryOperator(QORVUXCheck(iFactory), iConfiguration),
      _curve(QORVUXCheck(iCurve)),
      _limits(iLimits),
      _tolerance(iTolerance) {}

int QORSmoothCurve::Compute() {
  _result = nullptr;
  QORCrvLimits limits = _limits;
  if (limits.IsEmpty()) _curve->GetLimits(limits);
  double low, high;
  limits.GetExtremities(low, high);
  QORSmoothSpline spline;
  const std::vector<double> breaks = QORBreaksOf(_curve, low, high);
  const int perSpan = std::clamp(int(800 / breaks.size()), 4, 100);
  auto add = [&](double t) {
    QORMathPoint point;
    if (!_curve->EvalPoint(QORCrvParam(t), point)) return;
    spline.points.push_back(point);
    spline.params.push_back(t);
  };
  for (size_t span = 0; span + 1 < breaks.size(); span++)
    for (int i = 0; i < perSpan; i++) add(breaks[span] + (breaks[span + 1] - breaks[span]) * i / perSpan);
  add(breaks.back());
  spline.constraints = {{0}, {int(spline.points.size()) - 1}};
  spline.tolerance = _tolerance;
  spline.maximumArcs = 256;
  const Handle(Geom_BSplineCurve) found = spline.Find();
  if (found.IsNull() || spline.maximumDeviation > _tolerance) return 1;
  _result = QOROcctGeometry::FindOrCreate(GetFactory(), found, 0, 0, 1);
  return 0;
}

QORSmoothCurve* QORCreateSmoothCurve(QORGeoFactory* iFactory, QORCurve* iCurve, const QORCrvLimits& iLimits, int,
                                     double iTolerance, QORSoftwareConfiguration* iConfiguration) {
  return new QORSmoothCurve(iFactory, iConfiguration, iCurve, iLimits, iTolerance);
}
