#include "Ground/NearestPlaces.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Geometry/Surfaces.h"

/// Step by step to the foot of a point.
static void MoveTo(const QORMathPoint& iPoint, QORSurface* iSurface, QORSurParam& ioPlace) {
  QORMathPoint foot;
  QORMathVector u, v;
  for (int step = 0; step < 20; step++) {
    iSurface->EvalPoint(ioPlace, foot);
    iSurface->EvalFirstDeriv(ioPlace, u, v);
    const QORMathVector off = iPoint - foot;
    const double uu = u * u, uv = u * v, vv = v * v, size = uu * vv - uv * uv;
    if (!(size > 1e-12)) break;
    const double du = ((off * u) * vv - (off * v) * uv) / size, dv = ((off * v) * uu - (off * u) * uv) / size;
    ioPlace.Set(ioPlace.GetU() + du, ioPlace.GetV() + dv);
    if (std::abs(du) + std::abs(dv) < 1e-10) break;
  }
}

QORMathPoint PointAt(QOREdge* iEdge, double iShare, QORMathVector* oAlong) {
  QORCrvLimits limits;
  QORCrvParam param;
  QORMathPoint point;
  iEdge->GetLimits(limits);
  param.SetParam(iShare, limits.GetLow(), limits.GetHigh());
  iEdge->GetCurve()->EvalPoint(param, point);
  if (oAlong) iEdge->GetCurve()->EvalTangent(param, *oAlong);
  return point;
}

QORMathPoint NearestOn(QOREdge* iEdge, const QORMathPoint& iPoint) {
  constexpr int kSteps = 8;
  constexpr unsigned kLine = 0x3500003;  // most edges are straight, and take no search
  QORCrvLimits limits;
  iEdge->GetLimits(limits);
  QORCurve* const curve = iEdge->GetCurve();
  const auto pointAt = [&](double share, QORMathVector* along = nullptr) {
    QORCrvParam param;
    QORMathPoint point;
    param.SetParam(share, limits.GetLow(), limits.GetHigh());
    curve->EvalPoint(param, point);
    if (along) curve->EvalFirstDeriv(param, *along);
    return point;
  };
  if (curve->GetReferenceCurve()->GetType() == kLine) {
    const QORMathPoint start = pointAt(0);
    const QORMathVector way = pointAt(1) - start;
    return start + way * std::clamp((iPoint - start) * way / way.SquareNorm(), 0., 1.);
  }
  double best = 0, least = QORMathInfinite;
  for (int i = 0; i <= kSteps; i++)
    if (const double way = pointAt(double(i) / kSteps).DistanceTo(iPoint); way < least)
      least = way, best = double(i) / kSteps;
  for (int step = 0; step < 20; step++) {
    QORMathVector along;
    const QORMathVector off = iPoint - pointAt(best, &along);
    const double next = std::clamp(best + (off * along) / (along * along) / limits.GetLength(), 0., 1.);
    if (std::abs(std::exchange(best, next) - next) < 1e-12) break;
  }
  return pointAt(best);
}

QORSurParam MiddleOf(QORFace* iFace) {
  QORSurLimits limits;
  QORSurParam place;
  // A plane needs no place to begin at, and may have hundreds of edges to look at for it.
  if (!dynamic_cast<QORPlane*>(iFace->GetSurface())) {
    iFace->GetLimits(limits);
    place.SetParam(.5, .5, limits);
  }
  return place;
}

QORSurParam NearestOn(QORFace* iFace, const QORMathPoint& iPoint) {
  return NearestOn(iFace->GetSurface(), iPoint, MiddleOf(iFace));
}

QORSurParam NearestOn(QORSurface* iSurface, const QORMathPoint& iPoint, QORSurParam iFrom) {
  MoveTo(iPoint, iSurface, iFrom);
  return iFrom;
}
