#pragma once
#include "Geometry/GeometryOperator.h"

/// Radius of a rolling ball.
class QORExport QORConstantFilletTool {
 public:
  QORConstantFilletTool(QORSoftwareConfiguration*, double iRadius) : _radius(iRadius) {}
  double GetRadius() const { return _radius; }

 private:
  double _radius;
};

/// Finds where balls touch surfaces, next to a start. Sides are ±1: +1 the one that the normal of the surface points
/// to. The contacts may lie outside the limits.
class QORExport QORConnectSphereReconverge : public QORGeometryOperator {
 public:
  /// One ball that touches three surfaces.
  QORConnectSphereReconverge(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORSurface* iFirst,
                             short iFirstSide, const QORSurLimits& iFirstLimits, const QORSurParam& iFirstStart,
                             QORSurface* iSecond, short iSecondSide, const QORSurLimits& iSecondLimits,
                             const QORSurParam& iSecondStart, QORSurface* iThird, short iThirdSide,
                             const QORSurLimits& iThirdLimits, const QORSurParam& iThirdStart,
                             const QORConstantFilletTool* iTool, int = 1);
  /// Two balls that touch a shared surface at one point: ball A between the first and the shared surface, ball B
  /// between the shared and the last one.
  QORConnectSphereReconverge(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORSurface* iFirst,
                             short iFirstSide, const QORSurLimits& iFirstLimits, const QORSurParam& iFirstStart,
                             const QORConstantFilletTool* iToolA, QORSurface* iShared, short iSharedSideA,
                             short iSharedSideB, const QORSurLimits& iSharedLimits, const QORSurParam& iSharedStart,
                             QORSurface* iLast, short iLastSide, const QORSurLimits& iLastLimits,
                             const QORSurParam& iLastStart, const QORConstantFilletTool* iToolB, int = 1);

  bool HasSolution() { return Ensure(), _solved; }
  void GetParam(int iRank, QORSurParam& oParam) { Ensure(), oParam = _places[iRank - 1]; }  // surfaces in input order

 private:
  int Compute() override;
  QORSurface* _surfaces[3];
  QORSurParam _starts[3], _places[3];
  /// Offset along the normal to the centre of a ball. Two equations of centres: in each a contact of its own meets the
  /// common one.
  struct Meeting {
    int surface, common;
    double offset, commonOffset;
  };
  Meeting _meetings[2];
  bool _solved = false;
};
