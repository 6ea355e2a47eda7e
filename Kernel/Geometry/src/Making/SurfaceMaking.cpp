#include "Geometry/SurfaceMaking.h"

#include <Geom_ElementarySurface.hxx>
#include <algorithm>

#include "Base/Error.h"
#include "Feet/Feet.h"
#include "Geometry/OcctGeometry.h"
#include "Making/SurfaceFitting.h"

// Identity.

QORIdenticalSurSur::QORIdenticalSurSur(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                       QORSurface* iFirst, QORSurface* iSecond)
    : QORGeometryOperator(iFactory, iConfiguration), _first(iFirst), _second(iSecond) {}

QORIdenticalSurSur* QORCreateIdentical(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                       QORSurface* iFirst, QORSurface* iSecond, QORSkillValue iSkill) {
  if (!iFirst || !iSecond) return nullptr;
  return QORCreated(new QORIdenticalSurSur(iFactory, iConfiguration, iFirst, iSecond), iSkill);
}

namespace {

/// The surface in space, below fillets and the like.
Handle(Geom_Surface) CarrierOf(QORSurface* iSurface) { return QOROcctGeometry::GetSurface(iSurface); }

bool IsEndless(const Handle(Geom_Surface) & iSurface) {
  return iSurface->IsKind(STANDARD_TYPE(Geom_ElementarySurface));
}

/// Places between the ends of the limits where two different surfaces would differ.
std::vector<QORMathPoint> PointsOf(const QORSurface* iSurface, const QORSurLimits& iLimits) {
  std::vector<QORMathPoint> points;
  constexpr int steps = 9;
  for (int i = 0; i <= steps; i++)
    for (int j = 0; j <= steps; j++) {
      QORSurParam place;
      QORMathPoint point;
      place.SetParam(double(i) / steps, double(j) / steps, iLimits);
      if (iSurface->EvalPoint(place, point)) points.push_back(point);
    }
  return points;
}

/// A stretch of an endless surface that shows all that sets it apart: one turn round, as long as it is wide.
QORSurLimits SampleLimits(const QORSurface* iSurface) {
  QORSurLimits limits;
  iSurface->GetLimits(limits);
  double low[2], high[2], period[2];
  limits.GetExtremities(low[0], low[1], high[0], high[1]);
  iSurface->GetPeriod(period[0], period[1]);
  const double size = period[0] > 0 ? period[0] : 100;
  for (int i = 0; i < 2; i++)
    if (high[i] - low[i] > 1e5) {
      const double middle = std::clamp(0.0, low[i], high[i]);
      low[i] = std::max(low[i], middle - size), high[i] = std::min(high[i], middle + size);
    }
  return QORSurLimits(iSurface->CreateParam(low[0], low[1]), iSurface->CreateParam(high[0], high[1]));
}

/// All of it, whatever its own limits are.
QORSurLimits NaturalLimits(const QORSurface* iSurface) {
  double bounds[4], factors[2];
  QOROcctGeometry::GetSurface(iSurface)->Bounds(bounds[0], bounds[1], bounds[2], bounds[3]);
  QOROcctGeometry::GetFactors(iSurface, factors[0], factors[1]);
  auto end = [&](int i) { return std::clamp(bounds[i] * factors[i / 2], -1e6, 1e6); };
  return QORSurLimits(iSurface->CreateParam(end(0), end(2)), iSurface->CreateParam(end(1), end(3)));
}

bool LiesOn(const QORSurface* iFirst, const QORSurface* iSecond, double iTolerance) {
  const bool endless = IsEndless(QOROcctGeometry::GetSurface(iSecond));
  const QORSurLimits limits = endless ? NaturalLimits(iSecond) : QORSurLimits();
  for (const QORMathPoint& point : PointsOf(iFirst, SampleLimits(iFirst))) {
    const std::vector<QORSurfaceFoot> nearest = QORFindNearest(iSecond, limits, point);
    if (nearest.empty() || nearest.front().distance > iTolerance) return false;
  }
  return true;
}

}  // namespace

int QORIdenticalSurSur::Compute() {
  const Handle(Geom_Surface) first = CarrierOf(_first), second = CarrierOf(_second);
  _identical = false;
  if (first.IsNull() || second.IsNull()) return E_FAIL;
  _identical = first == second;
  if (_identical) return 0;
  const double resolution = GetResolution();
  // An endless surface cannot lie on one with ends; the other way decides.
  const bool firstEnds = !IsEndless(first), secondEnds = !IsEndless(second);
  _identical = (firstEnds || !secondEnds ? LiesOn(_first, _second, resolution) : true) &&
               (secondEnds || !firstEnds ? LiesOn(_second, _first, resolution) : true);
  return 0;
}

// Recognition.

QORSurfaceToCanonic::QORSurfaceToCanonic(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                         QORSurface* iSurface, double iTolerance)
    : QORGeometryOperator(iFactory, iConfiguration), _surface(QORVUXCheck(iSurface)), _tolerance(iTolerance) {}

QORSurfaceToCanonic* QORCreateSurfaceToCanonic(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                               QORSurface* iSurface, double iTolerance, QORSkillValue iSkill) {
  return QORCreated(new QORSurfaceToCanonic(iFactory, iConfiguration, iSurface, iTolerance), iSkill);
}

bool QORSurfaceToCanonic::GetRuleDirection(QORMathDirection& oDirection) {
  Ensure();
  if (_isRuled) oDirection = _rule;
  return _isRuled;
}

int QORSurfaceToCanonic::Compute() {
  _found = nullptr;
  _isRuled = false;
  QORSurLimits limits = _limits;
  if (limits.IsEmpty()) limits = SampleLimits(_surface);
  std::vector<QORSurfaceSample> samples;
  constexpr int steps = 12;
  for (int i = 0; i <= steps; i++)
    for (int j = 0; j <= steps; j++) {
      QORSurParam place;
      QORSurfaceSample sample;
      place.SetParam(double(i) / steps, double(j) / steps, limits);
      if (_surface->EvalPoint(place, sample.point) && _surface->EvalNormal(place, sample.normal))
        samples.push_back(sample);
    }
  if (samples.size() < 9) return 1;
  if (_ruled) {
    QORMathVector direction;
    _isRuled = QORFindRuling(samples, direction);
    if (_isRuled) _rule = direction;
  }

  // The simplest kind that fits is the answer.
  struct Fit {
    Kind kind;
    Handle(Geom_Surface) (*find)(const std::vector<QORSurfaceSample>&, double);
  };
  static constexpr Fit fits[] = {
      {Plane, QORFitPlane}, {Cylinder, QORFitCylinder}, {Cone, QORFitCone}, {Torus, QORFitTorus}};
  for (const Fit& fit : fits) {
    if (_kinds && !(_kinds & fit.kind)) continue;
    const Handle(Geom_Surface) found = fit.find(samples, _tolerance);
    if (found.IsNull()) continue;
    // Over as much of it as the samples cover.
    double low[2] = {QORMathInfinite, QORMathInfinite}, high[2] = {-QORMathInfinite, -QORMathInfinite};
    QORSurface* made = QOROcctGeometry::FindOrCreate(QORVUXCheck(GetFactory()), found);
    double period[2];
    made->GetPeriod(period[0], period[1]);
    double last[2] = {0, 0};
    for (const QORSurfaceSample& sample : samples) {
      const QORSurfaceFoot foot = QORFindNearest(made, {}, sample.point).front();
      double place[2] = {foot.u, foot.v};
      for (int i = 0; i < 2; i++) {
        // Samples are neighbours: a jump by a turn is the seam.
        if (period[i] > 0 && high[i] > -QORMathInfinite)
          place[i] -= period[i] * std::round((place[i] - last[i]) / period[i]);
        last[i] = place[i];
        low[i] = std::min(low[i], place[i]), high[i] = std::max(high[i], place[i]);
      }
    }
    for (int i = 0; i < 2; i++)
      if (period[i] > 0) high[i] = std::min(high[i], low[i] + period[i]);
    made->SetLimits(QORSurLimits(made->CreateParam(low[0], low[1]), made->CreateParam(high[0], high[1])));
    _found = made;
    return 0;
  }
  return 1;
}

QORApproxStrategy* QORCreateApproxStrategy(int iMaximumDegree, int iMaximumSegments, int iKeepDegree,
                                           int iKeepSegmentation, double iTolerance, double, double,
                                           int iKeepParametrisation, int) {
  return new QORApproxStrategy{iMaximumDegree,         iMaximumSegments, iKeepDegree != 0,
                               iKeepSegmentation != 0, iTolerance,       iKeepParametrisation != 0};
}
