#pragma once
#include <functional>
#include <vector>

#include "Maths/PointVector.h"

class QORCurve;
class QORGeoFactory;
class QORSoftwareConfiguration;

/// Makes curves of a function from places on one curve to points in space.
class CurveFit {
 public:
  /// False where a place has no image.
  using Function = std::function<bool(double iPlace, QORMathPoint& oPoint)>;

  CurveFit(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, double iTolerance)
      : _factory(iFactory), _configuration(iConfiguration), _tolerance(iTolerance) {}

  /// One smooth curve over a stretch on which the function has no corner: a line or a circle where the images lie on
  /// one. Null when all images are one point, and when they make no curve: then IsPoint answers false.
  QORCurve* Fit(const Function& iFunction, double iFrom, double iTo);
  bool IsPoint() const { return _isPoint; }  // of the last stretch
  /// The places whose images the last curve was made from.
  const std::vector<double>& GetPlaces() const { return _places; }
  const std::vector<QORMathPoint>& GetImages() const { return _images; }

 private:
  bool Sample(const Function& iFunction, const std::vector<double>& iPlaces);
  QORCurve* FitLine() const;
  QORCurve* SwitchCurveToCanonic(QORCurve* iCurve) const;

  QORGeoFactory* _factory;
  QORSoftwareConfiguration* _configuration;
  double _tolerance;
  bool _isPoint = false;
  std::vector<double> _places;
  std::vector<QORMathPoint> _images;
};
