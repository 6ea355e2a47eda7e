#pragma once
#include <vector>

#include "Geometry/GeometryOperator.h"

/// Projects a curve on a surface, along the surface's normals or along a direction. The images run on the parameters of
/// the curve; there are several where the curve leaves the surface on the way.
class QORExport QORProjectionCrvSru : public QORGeometryOperator {
 public:
  QORProjectionCrvSru(QORCurve* iCurve, const QORCrvLimits& iLimits, QORSurface* iSurface,
                      const QORSurLimits& iSurfaceLimits, const QORMathDirection* iDirection);
  void SetTolerance(double iTolerance) { _tolerance = iTolerance, Changed(); }
  void SetCurve(QORCurve* iCurve, const QORCrvLimits& iLimits);

  int GetNumberOfCurves() { return Ensure(), int(_found.size()); }
  QORPCurve* GetCurve(int iRank, QORCrvLimits& oLimits);  // new in the factory of the surface

 private:
  int Compute() override;
  QORCurve* _curve;
  QORCrvLimits _limits;
  QORSurface* _surface;
  QORSurLimits _surfaceLimits;
  bool _directed;
  QORMathDirection _direction;
  double _tolerance;
  std::vector<QORPCurve*> _found;
};
QORExport QORProjectionCrvSru* QORPGMCreateProjection(QORCurve* iCurve, const QORCrvLimits& iLimits,
                                                      QORSurface* iSurface, const QORSurLimits& iSurfaceLimits,
                                                      const QORMathDirection* iDirection = 0, QORSkillValue iSkill = 1);

/// Finds the line or circle that a curve on a plane follows.
class QORExport QORCurveToCanonic : public QORGeometryOperator {
 public:
  QORCurveToCanonic(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORCurve* iCurve,
                    const QORCrvLimits& iLimits, QORPlane* iPlane);
  void SetTolerance(double iTolerance) { _tolerance = iTolerance, Changed(); }
  /// A new curve, on the plane when the given one lies in its parameters, and the stretch that answers to the given
  /// one; null when there is none within the tolerance.
  QORCurve* GetResult(QORCrvLimits& oLimits);

 private:
  int Compute() override;
  QORCurve* _curve;
  QORCrvLimits _limits;
  QORPlane* _plane;
  double _tolerance;
  QORCurve* _result = nullptr;
};
QORExport QORCurveToCanonic* QORCreateCurveToCanonic(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                                     QORCurve* iCurve, const QORCrvLimits& iLimits, QORPlane* iPlane,
                                                     int = 1);
