#pragma once
// Lengths, curvatures and defects of curves and surfaces.
#include <vector>

#include "Geometry/GeometryOperator.h"
#include "Geometry/SurfaceChecker.h"
#include "Maths/PointVector.h"

/// Arc length along a curve.
class QORExport QORMassProperties1D {
 public:
  QORMassProperties1D(QORSoftwareConfiguration*, QORCurve* iCurve, const QORCrvLimits& iLimits = {});
  virtual ~QORMassProperties1D() = default;
  double GetLength() const;                                                            // within the limits
  double GetLengthFromParams(const QORCrvParam& iFrom, const QORCrvParam& iTo) const;  // negative when it runs back
  void GetParamFromLength(const QORCrvParam& iFrom, double iLength, QORCrvParam& oParam) const;

 private:
  const QORCurve* _curve;
  QORCrvLimits _limits;
};

class QORExport QORDynMassProperties1D : public QORMassProperties1D {
 public:
  using QORMassProperties1D::QORMassProperties1D;
};
QORExport QORDynMassProperties1D* QORDynCreateMassProperties1D(QORCurve* iCurve, const QORCrvLimits& iLimits);

/// Curvatures of a surface at a place; positive where it bends towards its normal. Raises where it has no normal.
class QORExport QORLocalAnalysis2D {
 public:
  QORLocalAnalysis2D(const QORSurface* iSurface, const QORSurParam& iPlace);
  void GetMinMaxCurvature(double& oMin, double& oMax) const;
  /// Chooses the direction for the next call; false when nothing of the vector lies in the tangent plane.
  bool ProjectVector(const QORMathVector& iVector);
  double GetCurvatureAlongDirection() const;  // at first along u

 private:
  QORMathVector _u, _v, _normal, _direction;
  double _bends[3];  // components of the second derivatives along the normal: uu, uv, vv
};

QORExport double GaussianCurvature(const QORMathVector& iU, const QORMathVector& iV, const QORMathVector& iUU,
                                   const QORMathVector& iUV, const QORMathVector& iVV);
/// The larger one first, with their unit directions; positive towards Su × Sv.
QORExport void ComputePrincipalCurvatures(const QORMathVector& iU, const QORMathVector& iV, const QORMathVector& iUU,
                                          const QORMathVector& iUV, const QORMathVector& iVV, double& oFirst,
                                          double& oSecond, QORMathVector& oFirstDirection,
                                          QORMathVector& oSecondDirection);

class QORExport QORMaxCurveCurvature : public QORGeometryOperator {
 public:
  QORMaxCurveCurvature(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORCurve* iCurve,
                       const QORCrvLimits& iLimits);
  double GetMaxCurvature() { return Ensure(), _curvature; }  // 0 on a line

 private:
  int Compute() override;
  QORCurve* _curve;
  QORCrvLimits _limits;
  double _curvature = 0;
};
QORExport QORMaxCurveCurvature* QORCreateMaxCurveCurvature(QORGeoFactory* iFactory,
                                                           QORSoftwareConfiguration* iConfiguration, QORCurve* iCurve,
                                                           const QORCrvLimits& iLimits);

/// How far a surface can be offset to either side before it folds.
class QORExport QORMaxOffset : public QORGeometryOperator {
 public:
  QORMaxOffset(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORSurface* iSurface,
               const QORSurLimits& iLimits);
  // Flag 2: limited on this side. Thresholds carry the sign of their side.
  int GetPositiveFlag() { return Ensure(), _sides[0].flag; }
  int GetNegativeFlag() { return Ensure(), _sides[1].flag; }
  double GetPositiveThreshold() { return Ensure(), _sides[0].threshold; }
  double GetNegativeThreshold() { return Ensure(), _sides[1].threshold; }
  QORSurParam GetPositiveUV() { return Ensure(), _sides[0].place; }  // where it is reached
  QORSurParam GetNegativeUV() { return Ensure(), _sides[1].place; }
  /// At one place, on the side of the probe's sign: 2 when limited there, with the signed limit.
  int EvalLocal(const QORSurParam& iPlace, double iProbe, double& oLimit) const;

 private:
  int Compute() override;
  struct Side {
    int flag = 0;
    double threshold = QORMathInfinite;
    QORSurParam place;
  };
  QORSurface* _surface;
  QORSurLimits _limits;
  Side _sides[2];  // positive, negative
};

/// Finds places where the normal of a surface is reversed against most of it.
class QORExport QORTwistAnalysis : public QORGeometryOperator {
 public:
  QORTwistAnalysis(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORSurface* iSurface,
                   const QORSurLimits& iLimits);
  void SetSearchAllTwist(int iAll) { _all = iAll, Changed(); }  // off: the first one found ends the search
  bool IsTwisted() { return Ensure(), !_found.empty(); }
  bool GetTwistUV(double& oU, double& oV);                   // false when there is none
  void GetTwistUVs(int& oFound, QORRawColldouble& ioPairs);  // u, v, u, v …

 protected:
  int Compute() override;

 private:
  QORSurface* _surface;
  QORSurLimits _limits;
  int _all = 0;
  std::vector<QORSurParam> _found;
};
QORExport QORTwistAnalysis* QORCreateTwistAnalysis(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                                   QORSurface* iSurface, const QORSurLimits& iLimits);

/// Sides of a surface that shrink to a point.
class QORExport QORIsPointedSurface {
 public:
  QORIsPointedSurface(const QORSurface* iSurface, const QORSurLimits& iLimits, double iTolerance);
  bool IsPointed() const { return !_poles.empty(); }
  int GetNumberOfPoles() const { return int(_poles.size()); }     // 2 at most
  void GetPole(int iRank, QORSurParam& oPlace, int& oIso) const;  // iso 1: the side at constant v, 2: at constant u

 private:
  struct Pole {
    QORSurParam place;
    int iso;
  };
  std::vector<Pole> _poles;
};

/// How well the curves of an edge fit each other and the surfaces that meet there.
class QORExport QOREdgeCurveQuality {
 public:
  QOREdgeCurveQuality(QORGeoFactory*, QORSoftwareConfiguration*, QOREdgeCurve* iCurve, QORPoint* iStart, QORPoint* iEnd,
                      QORPCurve* iFirst, QORPCurve* iSecond);
  QOREdgeCurveQuality(QORGeoFactory* iFactory, QOREdgeCurve* iCurve, QORPoint* iStart, QORPoint* iEnd,
                      QORPCurve* iFirst = 0, QORPCurve* iSecond = 0)
      : QOREdgeCurveQuality(iFactory, nullptr, iCurve, iStart, iEnd, iFirst, iSecond) {}
  void ComputeMinMaxAngle(double& oMin, double& oMax) const;  // between the surfaces of both curves, 0 = tangent
  double ComputeGlobalMaxGap(int = 0, int = 0) const;         // largest distance between any two of its curves

 private:
  QOREdgeCurve* _curve;
  double _low, _high;
  QORPCurve* _sides[2];
};
