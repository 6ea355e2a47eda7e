#pragma once
#include <memory>
#include <vector>

#include "Base/TopData.h"
#include "Geometry/GeometryOperator.h"
#include "Maths/PointSets.h"

/// Makes one edge curve of two curves that run beside each other, each on parameters of its own.
class QORExport QOREdgeCurveComputation : public QORGeometryOperator {
 public:
  QOREdgeCurveComputation(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORCurve* iFirst,
                          QORCurve* iSecond);
  void SetMaxGap(double iGap) { _gap = iGap, Changed(); }
  /// The first pair is the stretch on the first curve, the second one answers to it on the other curve.
  void SetLimits(const QORCrvParam& iFrom, const QORCrvParam& iTo, const QORCrvParam& iOtherFrom,
                 const QORCrvParam& iOtherTo);
  /// The first curve is its reference. Null when the curves are farther apart than the gap.
  QOREdgeCurve* GetResult() { return Ensure(), _result; }

 private:
  int Compute() override;
  QORCurve* _curves[2];
  double _gap = 0.01;
  std::vector<double> _limits;  // all four, or none
  QOREdgeCurve* _result = nullptr;
};
QORExport QOREdgeCurveComputation* QORCreateEdgeCurveComputation(QORGeoFactory* iFactory,
                                                                 QORSoftwareConfiguration* iConfiguration,
                                                                 QORCurve* iFirst, QORCurve* iSecond);

/// Stretches where two curves run together within a tolerance, each longer than the resolution:
///
///   for (tool->BeginningConfusion(); tool->NextConfusion();) tool->GetConfusionLimits(first, second);
class QORExport QORTryConfusionCrvCrv : public QORGeometryOperator {
 public:
  QORTryConfusionCrvCrv(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORCurve* iFirst,
                        QORCurve* iSecond, const QORCrvLimits& iFirstLimits, const QORCrvLimits& iSecondLimits,
                        double iTolerance);
  bool BeginningConfusion() { return Ensure(), _current = 0, !_found.empty(); }
  bool NextConfusion() { return Ensure(), ++_current <= int(_found.size()); }
  void GetConfusionLimits(QORCrvLimits& oFirst, QORCrvLimits& oSecond);

 private:
  int Compute() override;
  QORCurve* _curves[2];
  QORCrvLimits _limits[2];
  double _tolerance;
  struct Stretch {
    QORCrvLimits limits[2];
  };
  std::vector<Stretch> _found;
  int _current = 0;
};
QORExport QORTryConfusionCrvCrv* QORCreateTryConfusionCrvCrv(QORGeoFactory* iFactory,
                                                             QORSoftwareConfiguration* iConfiguration, QORCurve* iFirst,
                                                             QORCurve* iSecond, const QORCrvLimits& iFirstLimits,
                                                             const QORCrvLimits& iSecondLimits, double iTolerance);

/// Puts curves in line, head to tail within a tolerance.
class QORExport QORCurvesArrange : public QORGeometryOperator {
 public:
  QORCurvesArrange(const QORTopData* iData, const QORListPtrQORCurve& iCurves, const QORListPtrQORCrvLimits& iLimits,
                   double iTolerance, const short* iGivenOrientations = 0, int = 1);
  // Of a curve, by its place in the list.
  int GetRank(int iCurve) { return Ensure(), _ranks.at(iCurve - 1); }
  short GetOrientation(int iCurve) { return Ensure(), _orientations.at(iCurve - 1); }  // -1: run backwards

 private:
  int Compute() override;           // 0; 1 when the curves do not make one chain
  std::vector<QORMathPoint> _ends;  // start and end of each curve
  std::vector<short> _given, _orientations;
  std::vector<int> _ranks;
  double _tolerance;
};

/// Carries a curve over to another one, place by place: each goes where the way between stands at a right angle to the
/// target, or runs along a direction.
class QORExport QORProjectionCrvCrv : public QORGeometryOperator {
 public:
  QORProjectionCrvCrv(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORCurve* iSource,
                      const QORCrvLimits& iSourceLimits, QORCurve* iTarget, const QORCrvLimits& iTargetLimits,
                      const QORMathDirection* iDirection = 0);
  void SetStart(const QORCrvParam& iOnSource, const QORCrvParam& iOnTarget);  // near a pair that belongs together
  /// Ends of the target behind which nothing follows: an end of the source that reaches beyond one by less than the
  /// resolution is taken along.
  void SetWireEnds(bool iLow, bool iHigh) { _wireEnds[0] = iLow, _wireEnds[1] = iHigh, Changed(); }
  void SetTargetLimits(const QORCrvLimits& iLimits) { _limits[1] = iLimits, Changed(); }

  // Run: 0 none; -1, -2 the curves cannot be evaluated or followed; else the number of pairs.
  QORMathSetOfPointsND* GetResult() { return Ensure(), &_pairs; }  // (source, target), in the order of the source
  int GetInitIndex() { return Ensure(), _init; }                   // of the pair at the start, from 0
  /// Why the pairs end: 1 end of the source, 2 end of the target, 3 the way between turns sideways, 0 not known.
  void GetDiagnostics(int& oLow, int& oHigh) { Ensure(), oLow = _diagnostics[0], oHigh = _diagnostics[1]; }
  /// 0; -1 when some places have no image: these are left out; -2 when there are no pairs at all.
  int GetImages(const QORMathSetOfPointsND& iOnSource, QORMathSetOfPointsND& oOnTarget);
  int GetImage(double iOnSource, double& oOnTarget);

 private:
  int Compute() override;
  struct Pair {
    double source, target;
  };
  bool Solve(double iOnSource, double& ioOnTarget, double* oSlope = 0) const;
  bool SolveSource(double iOnTarget, double iFrom, double iTo, double& oOnSource) const;
  bool FindStart(Pair& oStart) const;
  int March(const Pair& iStart, int iSense, std::vector<Pair>& ioPairs) const;  // the diagnostic
  QORCurve* _curves[2];
  QORCrvLimits _limits[2];
  bool _directed;
  QORMathDirection _direction;
  double _start[2] = {QORdoubleMax, QORdoubleMax};
  bool _wireEnds[2] = {false, false};
  QORMathSetOfPointsND _pairs;
  int _init = 0, _diagnostics[2] = {0, 0};
};
