#pragma once
// Smooth curves near points: within a tolerance of all of them, exactly through those that are constrained, without
// ripples, and with no more arcs than allowed. When the tolerance cannot be kept, the nearest such curve.
#include <vector>

#include "Base/TopData.h"
#include "Geometry/GeometryOperator.h"
#include "Maths/PointSets.h"

class QORBody;

/// What the forms below have in common. Points count from 1; of the settings only constraints, tolerance and number of
/// arcs steer the curve.
class QORExport QORCurveSmoothing : public QORGeometryOperator {
 public:
  QORCurveSmoothing(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                    const QORMathSetOfPointsND& iPoints);
  void SetArcs(int iMaximum, int = 2) { _arcs = iMaximum, Changed(); }
  void SetExactEnds(bool iYes) { _exactEnds = iYes, Changed(); }
  double GetMaxDeviation(int = 1) { return Ensure(), _deviations[0]; }
  double GetAverageDeviation(int = 1) { return Ensure(), _deviations[1]; }

  // Accepted, without effect.
  void SetParametrization(int) {}
  void SetDegree(int) {}

 protected:
  void Constrain(int iPoint, const QORMathVector* iTangent);
  void Tolerate(double iTolerance) { _tolerance = iTolerance, Changed(); }
  QORCurve* GetSmoothCurve() { return Ensure(), _curve; }  // null when the points make none
  QORBody* GetWireBody();                                  // of one edge, made once

 private:
  int Compute() override;
  struct Constraint {
    int point;
    bool directed;
    QORMathVector tangent;
  };
  std::vector<QORMathPoint> _points;
  std::vector<Constraint> _constraints;
  double _tolerance = 0.01, _deviations[2] = {0, 0};
  int _arcs = 64;
  bool _exactEnds = false;
  QORCurve* _curve = nullptr;
  QORBody* _body = nullptr;
};

class QORExport QORBtoSmoothingOper : public QORCurveSmoothing {
 public:
  using QORCurveSmoothing::QORCurveSmoothing;
  /// Kind 0: the curve passes through the point; 2: with this tangent.
  void SetPointConstraint(int iPoint, short, const QORMathVector* iTangent = 0, double = 1.0) {
    Constrain(iPoint, iTangent);
  }
  void SetTolerance(double iTolerance, int = 0) { Tolerate(iTolerance); }
  QORBody* GetResult() { return GetWireBody(); }

  // Accepted, without effect.
  void SetSmoothing(double, double, int = 0, bool = false) {}
};
QORExport QORBtoSmoothingOper* QORBtoCreateSmoothingOper(QORGeoFactory* iFactory,
                                                         QORSoftwareConfiguration* iConfiguration,
                                                         const QORMathSetOfPointsND& iPoints);

class QORExport QORCbtMultiSmoothing : public QORCurveSmoothing {
 public:
  using QORCurveSmoothing::QORCurveSmoothing;
  void SetPointConstraint(int, int iPoint) { Constrain(iPoint, nullptr); }  // of curve 1
  void SetTolerance(double iTolerance, int = 0, int = 0) { Tolerate(iTolerance); }
  void SetSmoothing(double, double, int, int iArcs, bool = true, bool = false) { SetArcs(iArcs); }
  QORCurve* GetCurve(int = 1) { return GetSmoothCurve(); }
  QORBody* GetResult() { return GetWireBody(); }  // the caller removes it
};
/// One set at a time: null for any other number.
QORExport QORCbtMultiSmoothing* QORCbtCreateMultiSmoothing(QORGeoFactory* iFactory, const QORTopData* iData,
                                                           int iNumber, const QORMathSetOfPointsND* iSets, int = 0);

class QORExport QORBtoSmoothingOperAdv : public QORCurveSmoothing {
 public:
  using QORCurveSmoothing::QORCurveSmoothing;
  void SetTolerance(double iTolerance, int = 1) { Tolerate(iTolerance); }
  void AddConstraint(int, const QORMathVector& iTangent, int iPoint, double = 1.0, int = 0, double = 0.0) {
    Constrain(iPoint, &iTangent);
  }
  QORBody* GetResult() { return GetWireBody(); }
};
QORExport QORBtoSmoothingOperAdv* QORBtoCreateSmoothingOperAdv(QORGeoFactory* iFactory, const QORTopData* iData,
                                                               const QORMathSetOfPointsND& iPoints, int = 0);

class QORExport QORFrFSmoothingOper : public QORCurveSmoothing {
 public:
  using QORCurveSmoothing::QORCurveSmoothing;
  void SetPointConstraint(int iPoint, int, const QORMathVector* iTangent = 0, double = 1.0) {
    Constrain(iPoint, iTangent);
  }
  void SetTolerance(double iTolerance) { Tolerate(iTolerance); }
  int GetResult(int& oNumber, QORCurve**& oCurves);  // 1 = done; the caller frees the array
};
QORExport QORFrFSmoothingOper* QORFrFCreateSmoothingOper(QORGeoFactory* iFactory,
                                                         QORSoftwareConfiguration* iConfiguration,
                                                         const QORMathSetOfPointsND& iPoints);

/// A smoother curve that stays within the tolerance of another one at equal parameters.
class QORExport QORSmoothCurve : public QORGeometryOperator {
 public:
  QORSmoothCurve(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORCurve* iCurve,
                 const QORCrvLimits& iLimits, double iTolerance);
  QORCurve* GetResult() { return Ensure(), _result; }

 private:
  int Compute() override;
  QORCurve* _curve;
  QORCrvLimits _limits;
  double _tolerance;
  QORCurve* _result = nullptr;
};
QORExport QORSmoothCurve* QORCreateSmoothCurve(QORGeoFactory* iFactory, QORCurve* iCurve, const QORCrvLimits& iLimits,
                                               int, double iTolerance, QORSoftwareConfiguration* iConfiguration);
