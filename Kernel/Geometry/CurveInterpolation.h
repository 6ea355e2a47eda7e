#pragma once
#include <memory>
#include <vector>

#include "Geometry/GeometryOperator.h"
#include "Maths/PointSets.h"

struct QORQuinticSpline;

/// The smooth curve of degree 5 through all points. Where nothing is imposed it has four continuous derivatives, else
/// two. Points on a line give a line.
class QORExport QORQuinticInterpolation : public QORGeometryOperator {
 public:
  /// Flags, one for each point: 0 free; 1 tangent imposed, its length does not count; 3 first and second derivative
  /// imposed. Without flags everything that is given is imposed. Without parameters: distances along the polyline.
  QORQuinticInterpolation(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                          const QORMathSetOfPointsND& iPoints, const double* iParams = 0,
                          const QORMathSetOfPointsND* iFirst = 0, const QORMathSetOfPointsND* iSecond = 0,
                          const int* iFlags = 0);
  ~QORQuinticInterpolation() override;
  void SetFlags(const int* iFlags);

  // Null when there are fewer than two distinct points, or parameters that do not increase.
  QORCurve* GetResult(QORGeoFactory* iFactory, int = 1);                            // of points in space
  QORPCurve* CreatePCurve(QORGeoFactory* iFactory, QORSurface* iSurface, int = 1);  // of points (u, v)
  double* GetParameters();  // of the points; the caller frees the array
  // At the points; the operator keeps the sets. Null without a curve.
  const QORMathSetOfPointsND* GetFirstDerivatives();
  const QORMathSetOfPointsND* GetSecondDerivatives();

 private:
  int Compute() override;
  bool IsStraight() const;

  QORMathSetOfPointsND _points, _first, _second;
  std::vector<double> _params;
  std::vector<int> _flags;
  std::unique_ptr<QORQuinticSpline> _spline;  // null: there is no curve
  QORMathSetOfPointsND _firstFound, _secondFound;
  std::vector<double> _paramsFound;  // one for each given point; repeated points share theirs
};

QORExport QORQuinticInterpolation* QORCreateCrvQuinticInterpolation(
    QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, const QORMathSetOfPointsND& iPoints,
    const double* iParams = 0, const QORMathSetOfPointsND* iFirst = 0, const QORMathSetOfPointsND* iSecond = 0,
    const int* iFlags = 0, int = 1);
QORExport QORQuinticInterpolation* QORCreateCrvQuinticInterpolation(
    QORSoftwareConfiguration* iConfiguration, const QORMathSetOfPointsND& iPoints, const double* iParams = 0,
    const QORMathSetOfPointsND* iFirst = 0, const QORMathSetOfPointsND* iSecond = 0, const int* iFlags = 0, int = 1);
QORExport QORQuinticInterpolation* QORCreateCrvQuinticInterpolation(const QORMathSetOfPointsND& iPoints, int = 1);
