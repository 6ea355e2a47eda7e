#include "CurveFit.h"

#include <atomic>
#include <cmath>
#include <memory>

#include "Base/ParallelFor.h"
#include "Geometry/CurveInterpolation.h"
#include "Geometry/CurveOnSurface.h"
#include "Geometry/Factory.h"

namespace {

/// The point that lies farthest from the line through both ends.
double GetBow(const std::vector<QORMathPoint>& iPoints, size_t& oFarthest) {
  const QORMathLine line(iPoints.front(), iPoints.back());
  double most = 0;
  for (size_t i = 1; i + 1 < iPoints.size(); i++)
    if (const double distance = line.DistanceTo(iPoints[i]); distance > most) most = distance, oFarthest = i;
  return most;
}

}  // namespace

bool CurveFit::Sample(const Function& iFunction, const std::vector<double>& iPlaces) {
  std::vector<QORMathPoint> images(iPlaces.size());
  std::atomic<bool> all = true;
  QORParallelFor(0, iPlaces.size(), [&](size_t i) {
    if (all && !iFunction(iPlaces[i], images[i])) all = false;
  });
  _places = iPlaces, _images = std::move(images);
  return all;
}

QORCurve* CurveFit::FitLine() const {
  size_t farthest;
  if (GetBow(_images, farthest) > _tolerance) return nullptr;
  const QORMathVector along = _images.back() - _images.front();
  for (size_t i = 1; i < _images.size(); i++)
    if ((_images[i] - _images[i - 1]) * along < 0) return nullptr;
  return _factory->CreateLine(_images.front(), _images.back());
}

/// Only images in one plane can lie on a circle.
QORCurve* CurveFit::SwitchCurveToCanonic(QORCurve* iCurve) const {
  size_t farthest = 0;
  if (GetBow(_images, farthest) <= _tolerance) return nullptr;
  const QORMathVector normal = (_images[farthest] - _images.front()) ^ (_images.back() - _images.front());
  const QORMathPlane plane(_images.front(), QORMathDirection(normal));
  for (const QORMathPoint& image : _images)
    if (plane.DistanceTo(image) > _tolerance) return nullptr;
  QORPlane* const surface = _factory->CreatePlane(plane);
  QORCrvLimits limits;
  iCurve->GetLimits(limits);
  const std::unique_ptr<QORCurveToCanonic> recognition(
      QORCreateCurveToCanonic(_factory, _configuration, iCurve, limits, surface));
  recognition->SetTolerance(_tolerance);
  QORCrvLimits found;
  QORCurve* const circle = recognition->GetResult(found);
  if (circle) circle->SetLimits(found);
  _factory->Remove(surface, 0);
  return circle;
}

QORCurve* CurveFit::Fit(const Function& iFunction, double iFrom, double iTo) {
  constexpr size_t First = 8, Most = 4096;
  std::vector<double> places;
  for (size_t i = 0; i <= First; i++) places.push_back(iFrom + (iTo - iFrom) * double(i) / First);
  _isPoint = false;
  if (!Sample(iFunction, places)) return nullptr;
  double length = 0;
  for (size_t i = 1; i < _images.size(); i++) length += _images[i].DistanceTo(_images[i - 1]);
  _isPoint = length < _factory->GetResolution();
  if (_isPoint) return nullptr;
  if (QORCurve* const line = FitLine()) return line;

  while (true) {
    QORMathSetOfPointsND points(3, int(_images.size()));
    std::vector<double> params;  // in rising order
    for (size_t i = 0; i < _images.size(); i++) {
      points.AddPoint(_images[i]);
      params.push_back(std::abs(_places[i] - iFrom));
    }
    const std::unique_ptr<QORQuinticInterpolation> interpolation(
        QORCreateCrvQuinticInterpolation(_factory, _configuration, points, params.data()));
    interpolation->Run();
    QORCurve* const curve = interpolation->GetResult(_factory);
    if (!curve) return nullptr;

    // Halfway between the places the curve must still run where the images lie.
    std::vector<double> halves;
    for (size_t i = 1; i < _places.size(); i++) halves.push_back((_places[i - 1] + _places[i]) / 2);
    const std::vector<double> known = _places;
    const std::vector<QORMathPoint> images = _images;
    if (!Sample(iFunction, halves)) return nullptr;
    const std::vector<QORMathPoint> between = std::move(_images);
    QORCrvLimits limits;
    curve->GetLimits(limits);
    double low, high;
    limits.GetExtremities(low, high);
    const double speed = (high - low) / params.back();
    bool good = true;
    std::vector<double> nextPlaces;
    std::vector<QORMathPoint> nextImages;
    for (size_t i = 0; i < known.size(); i++) {
      nextPlaces.push_back(known[i]), nextImages.push_back(images[i]);
      if (i == halves.size()) break;
      QORMathPoint point;
      QORMathVector tangent;
      const QORCrvParam at = curve->CreateParam(low + speed * (params[i] + params[i + 1]) / 2);
      curve->EvalPoint(at, point), curve->EvalTangent(at, tangent);
      const QORMathVector gap = between[i] - point;
      if ((gap - tangent * (gap * tangent)).Norm() <= _tolerance) continue;
      good = false;
      nextPlaces.push_back(halves[i]), nextImages.push_back(between[i]);
    }
    _places = std::move(nextPlaces), _images = std::move(nextImages);
    QORCurve* const circle = good ? SwitchCurveToCanonic(curve) : nullptr;
    if (good && !circle) return curve;
    _factory->Remove(curve, 0);
    if (good || _places.size() > Most) return circle;  // null where no number of points is enough
  }
}
