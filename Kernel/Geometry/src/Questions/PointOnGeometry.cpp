#include "Geometry/PointOnGeometry.h"

#include <algorithm>

#include "Base/Error.h"
#include "Feet/CurvePairs.h"
#include "Feet/CurveSurface.h"
#include "Feet/Feet.h"
#include "Geometry/OcctGeometry.h"

static void GetRange(const QORCurve* iCurve, const QORCrvLimits& iLimits, double& oLow, double& oHigh) {
  QORCrvLimits limits = iLimits;
  if (limits.IsEmpty()) iCurve->GetLimits(limits);
  limits.GetExtremities(oLow, oHigh);
  if (oLow > oHigh) std::swap(oLow, oHigh);
}

// Inclusion.

QORInclusionPtCrv::QORInclusionPtCrv(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                     const QORMathPoint& iPoint, QORCurve* iCurve, double iTolerance,
                                     const QORCrvLimits& iLimits)
    : QORGeometryOperator(iFactory, iConfiguration),
      _point(iPoint),
      _curve(QORVUXCheck(iCurve)),
      _tolerance(iTolerance),
      _limits(iLimits) {}

int QORInclusionPtCrv::Compute() {
  _found.clear();
  double low, high;
  GetRange(_curve, _limits, low, high);
  for (const QORCurveFoot& foot : QORFindNearest(_curve, low, high, _point))
    if (foot.distance <= _tolerance) _found.push_back({_curve->CreateParam(foot.param), foot.distance});
  return 0;
}

QORInclusionPtSru::QORInclusionPtSru(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                     const QORMathPoint& iPoint, QORSurface* iSurface, double iTolerance)
    : QORGeometryOperator(iFactory, iConfiguration),
      _point(iPoint),
      _surface(QORVUXCheck(iSurface)),
      _tolerance(iTolerance) {}

int QORInclusionPtSru::Compute() {
  _found.clear();
  for (const QORSurfaceFoot& foot : QORFindNearest(_surface, _limits, _point))
    if (foot.distance <= _tolerance) _found.push_back({_surface->CreateParam(foot.u, foot.v), foot.distance});
  return 0;
}

QORInclusionPtCrv* QORCreateInclusion(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                      const QORMathPoint& iPoint, QORCurve* iCurve, double iTolerance,
                                      QORSkillValue iSkill) {
  return QORCreateInclusion(iFactory, iConfiguration, iPoint, iCurve, iTolerance, QORCrvLimits(), iSkill);
}

QORInclusionPtCrv* QORCreateInclusion(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                      const QORMathPoint& iPoint, QORCurve* iCurve, double iTolerance,
                                      const QORCrvLimits& iLimits, QORSkillValue iSkill) {
  return QORCreated(new QORInclusionPtCrv(iFactory, iConfiguration, iPoint, iCurve, iTolerance, iLimits), iSkill);
}

QORInclusionPtCrv* QORCreateInclusion(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                      const QORMathPoint& iPoint, QOREdgeCurve* iEdgeCurve, QORCurve* iReference,
                                      double iTolerance, QORSkillValue iSkill) {
  // The edge's own stretch counts, not all of the curve that carries it.
  QORCurve* reference = iReference ? iReference : QORVUXCheck(iEdgeCurve)->GetReferenceCurve();
  QORCrvLimits own, limits;
  QORVUXCheck(iEdgeCurve)->GetLimits(own);
  QORCrvParam low, high;
  iEdgeCurve->TransferParam(own.GetLow(), reference, low);
  iEdgeCurve->TransferParam(own.GetHigh(), reference, high);
  limits.Set(std::min(low, high), std::max(low, high));
  return QORCreateInclusion(iFactory, iConfiguration, iPoint, reference, iTolerance, limits, iSkill);
}

QORInclusionPtSru* QORCreateInclusion(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                      const QORMathPoint& iPoint, QORSurface* iSurface, double iTolerance,
                                      QORSkillValue iSkill, int) {
  return QORCreated(new QORInclusionPtSru(iFactory, iConfiguration, iPoint, iSurface, iTolerance), iSkill);
}

// Projection.

QORProjectionPtCrv::QORProjectionPtCrv(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                       const QORMathPoint& iPoint, QORCurve* iCurve, const QORCrvLimits& iLimits,
                                       const QORMathDirection* iDirection)
    : QORGeometryOperator(iFactory, iConfiguration),
      _point(iPoint),
      _curve(QORVUXCheck(iCurve)),
      _limits(iLimits),
      _directed(iDirection),
      _direction(iDirection ? *iDirection : QORMathDirection()) {}

int QORProjectionPtCrv::Compute() {
  _found.clear();
  double low, high;
  GetRange(_curve, _limits, low, high);
  const double resolution = GetResolution();
  std::vector<QORMathPoint> places;  // one place counts once, also at the seam of a closed curve
  auto add = [&](double t) {
    QORMathPoint place;
    if (!_curve->EvalPoint(QORCrvParam(t), place)) return;
    for (const QORMathPoint& known : places)
      if (known.DistanceTo(place) <= resolution) return;
    places.push_back(place);
    _found.push_back({_curve->CreateParam(t), place.DistanceTo(_point)});
  };
  const QORCurveFunction curve = QORFunctionOf(_curve);
  if (_directed) {
    // Seen along the direction, the point lies on the curve.
    auto flat = [&](const QORMathVector& v) { return v - _direction * (_direction * v); };
    const QORCurveFunction shadow = [&](double t, QORMathPoint& oPlace, QORMathVector& oFirst, QORMathVector& oSecond) {
      if (!curve(t, oPlace, oFirst, oSecond)) return false;
      oPlace = _point + flat(oPlace - _point), oFirst = flat(oFirst), oSecond = flat(oSecond);
      return true;
    };
    for (const QORCurveFoot& foot : QORFindNearest(shadow, QORBreaksOf(_curve, low, high), _point))
      if (foot.distance <= resolution) add(foot.param);
  } else {
    for (const QORCurveFoot& foot : QORFindFeet(_curve, low, high, _point)) add(foot.param);
    // A foot shortly beyond an end counts as that end.
    for (double end : {low, high}) {
      QORMathPoint place;
      QORMathVector first, second;
      if (!curve(end, place, first, second)) continue;
      const QORMathVector way = place - _point;
      const double bend = first * first + way * second, beyond = bend != 0 ? -(way * first) / bend : QORMathInfinite;
      if (std::abs(beyond) <= resolution && (end == low ? beyond <= 0 : beyond >= 0)) add(end);
    }
  }
  std::stable_sort(_found.begin(), _found.end(),
                   [](const Solution& a, const Solution& b) { return a.distance < b.distance; });
  return 0;
}

QORPointOnCurve* QORProjectionPtCrv::GetPoint(int iRank) {
  QORCrvParam param;
  GetParam(iRank, param);
  return QORVUXCheck(GetFactory())->CreatePointOnCurve(_curve, param);
}

QORProjectionPtCrv* QORCreateProjection(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                        const QORMathPoint& iPoint, QORCurve* iCurve, const QORCrvLimits& iLimits,
                                        const QORMathDirection* iDirection, QORSkillValue iSkill) {
  return QORCreated(new QORProjectionPtCrv(iFactory, iConfiguration, iPoint, iCurve, iLimits, iDirection), iSkill);
}

QORProjectionPtCrv* QORCreateProjection(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                        const QORMathPoint& iPoint, QORCurve* iCurve,
                                        const QORMathDirection* iDirection, QORSkillValue iSkill) {
  return QORCreateProjection(iFactory, iConfiguration, iPoint, iCurve, QORCrvLimits(), iDirection, iSkill);
}

// Distance.

QORDistanceMin::QORDistanceMin(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                               const QORMathPoint& iPoint, QORCurve* iCurve)
    : QORGeometryOperator(iFactory, iConfiguration), _point(iPoint), _curves{QORVUXCheck(iCurve), nullptr} {}

QORDistanceMin::QORDistanceMin(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORCurve* iFirst,
                               QORCurve* iSecond)
    : QORGeometryOperator(iFactory, iConfiguration), _curves{QORVUXCheck(iFirst), QORVUXCheck(iSecond)} {}

int QORDistanceMin::Compute() {
  _distance = QORMathInfinite;
  if (_curves[1]) {
    const std::vector<QORCurvePair> pairs = QORFindNearestPairs(_curves[0], _limits[0], _curves[1], _limits[1]);
    if (pairs.empty()) return E_FAIL;
    _distance = pairs.front().distance;
    _params[0] = _curves[0]->CreateParam(pairs.front().first);
    _params[1] = _curves[1]->CreateParam(pairs.front().second);
    return 0;
  }
  double low, high;
  GetRange(_curves[0], _limits[0], low, high);
  const QORCurveFoot nearest = QORFindNearest(_curves[0], low, high, _point).front();
  if (!(nearest.distance < QORMathInfinite)) return E_FAIL;
  _distance = nearest.distance;
  _params[0] = _curves[0]->CreateParam(nearest.param);
  return 0;
}

QORDistanceMin* QORCreateDistanceMin(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                     const QORMathPoint& iPoint, QORCurve* iCurve, QORSkillValue iSkill) {
  return QORCreated(new QORDistanceMin(iFactory, iConfiguration, iPoint, iCurve), iSkill);
}

QORDistanceMin* QORCreateDistanceMin(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                     QORCurve* iFirst, QORCurve* iSecond, QORSkillValue iSkill) {
  return QORCreated(new QORDistanceMin(iFactory, iConfiguration, iFirst, iSecond), iSkill);
}

QORDistanceMinLim::QORDistanceMinLim(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                     const QORMathPoint& iPoint, QORSurface* iSurface, const QORSurLimits& iLimits)
    : QORGeometryOperator(iFactory, iConfiguration),
      _point(iPoint),
      _surface(QORVUXCheck(iSurface)),
      _limits(iLimits) {}

int QORDistanceMinLim::Compute() {
  _diagnostic = 1;
  const std::vector<QORSurfaceFoot> nearest = QORFindNearest(_surface, _limits, _point);
  if (nearest.empty() || !(nearest.front().distance < QORMathInfinite)) return E_FAIL;
  _diagnostic = 0;
  _distance = nearest.front().distance;
  _param = _surface->CreateParam(nearest.front().u, nearest.front().v);
  return 0;
}

QORDistanceMinLim* QORCreateDistanceMinLim(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                           const QORMathPoint& iPoint, QORSurface* iSurface,
                                           const QORSurLimits& iLimits, QORSkillValue iSkill, int) {
  return QORCreated(new QORDistanceMinLim(iFactory, iConfiguration, iPoint, iSurface, iLimits), iSkill);
}

// Intersection.

QORIntersection::QORIntersection(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORCurve* iFirst,
                                 QORCurve* iSecond)
    : QORGeometryOperator(iFactory, iConfiguration), _curves{QORVUXCheck(iFirst), QORVUXCheck(iSecond)} {}

QORIntersection::QORIntersection(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORCurve* iCurve,
                                 QORSurface* iSurface)
    : QORGeometryOperator(iFactory, iConfiguration),
      _curves{QORVUXCheck(iCurve), nullptr},
      _surface(QORVUXCheck(iSurface)) {}

int QORIntersection::Compute() {
  _found.clear();
  const double resolution = GetResolution();
  if (_curves[1]) {
    for (const QORCurvePair& pair : QORFindNearestPairs(_curves[0], _limits[0], _curves[1], _limits[1]))
      if (pair.distance <= resolution)
        _found.push_back({{_curves[0]->CreateParam(pair.first), _curves[1]->CreateParam(pair.second)}, {}});
  } else {
    for (const QORMeeting& meeting : QORFindMeetings(_curves[0], _limits[0], _surface, _surfaceLimits, resolution))
      _found.push_back({{_curves[0]->CreateParam(meeting.t), {}}, _surface->CreateParam(meeting.u, meeting.v)});
  }
  std::stable_sort(_found.begin(), _found.end(),
                   [](const Solution& a, const Solution& b) { return a.params[0] < b.params[0]; });
  return 0;
}

QORPoint* QORIntersection::GetPoint(int iRank) {
  QORCrvParam param;
  QORMathPoint place;
  GetParam(1, iRank, param);
  _curves[0]->EvalPoint(param, place);
  return QORVUXCheck(GetFactory())->CreatePoint(place);
}

QORIntersection* QORCreateIntersection(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                       QORCurve* iFirst, QORCurve* iSecond, QORSkillValue iSkill) {
  return QORCreated(new QORIntersection(iFactory, iConfiguration, iFirst, iSecond), iSkill);
}

QORIntersection* QORCreateIntersection(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                       QORCurve* iCurve, QORSurface* iSurface, QORSkillValue iSkill) {
  return QORCreated(new QORIntersection(iFactory, iConfiguration, iCurve, iSurface), iSkill);
}
