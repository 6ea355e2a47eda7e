/*
 * Operators that answer geometric questions about a point, curve or surface by storing the inputs,
 * computing into private members and handing the results out through getters. A setter replaces an
 * input and then calls Changed(); the getters written out here call Ensure() before they touch a
 * result, so inputs and results stay in step. One operator can therefore be asked about many
 * points in turn by calling SetPoint() and reading again. Results found under earlier inputs
 * should be copied out before the next setter. The free functions create the operators, with
 * overloads that choose between point and curve, or curve and surface.
 */
#pragma once
// Points against curves and surfaces: inclusion, projection, distance, intersection. Solutions count from 1 and come in
// increasing distance, those of intersections in increasing parameter of the first curve.
#include <vector>

#include "Geometry/GeometryOperator.h"
#include "Maths/PointVector.h"

/// Places of a curve where a point lies within a tolerance.
class QORExport QORInclusionPtCrv : public QORGeometryOperator {
 public:
  QORInclusionPtCrv(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, const QORMathPoint& iPoint,
                    QORCurve* iCurve, double iTolerance, const QORCrvLimits& iLimits = {});
  // The assignment binds tighter than the comma, so Changed() runs once the new point is in place.
  // A new setter needs the same call, or the getters may go on giving results for the old input.
  void SetPoint(const QORMathPoint& iPoint) { _point = iPoint, Changed(); }
  void SetLimits(const QORCrvLimits& iLimits) { _limits = iLimits, Changed(); }

  bool IsIncluded() { return GetNumberOfSolutions() > 0; }
  // The comma makes Ensure() finish before the size is read; the other way round, the count could
  // belong to earlier inputs.
  int GetNumberOfSolutions() { return Ensure(), int(_found.size()); }
  // Rank 1 reads index 0. Rank 0, or a rank above the count, makes at() throw std::out_of_range,
  // and oParam then keeps its value. Ask for the number of solutions first.
  void GetParam(int iRank, QORCrvParam& oParam) { Ensure(), oParam = _found.at(iRank - 1).param; }
  double GetDistance(int iRank) { return Ensure(), _found.at(iRank - 1).distance; }

  // Accepted, without effect.
  void SetOption(int) {}

 private:
  int Compute() override;
  // Place and distance share one entry, so that a rank means the same solution in GetParam() and
  // GetDistance().
  struct Solution {
    QORCrvParam param;
    double distance;
  };
  QORMathPoint _point;
  // Held by pointer, not copied: the curve has to live as long as the operator may still compute.
  QORCurve* _curve;
  // Set through the constructor only; another tolerance needs another operator.
  double _tolerance;
  QORCrvLimits _limits;
  std::vector<Solution> _found;
};

/// Places of a surface where a point lies within a tolerance.
class QORExport QORInclusionPtSru : public QORGeometryOperator {
 public:
  QORInclusionPtSru(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, const QORMathPoint& iPoint,
                    QORSurface* iSurface, double iTolerance);
  void SetPoint(const QORMathPoint& iPoint) { _point = iPoint, Changed(); }
  // The constructor takes no limits, so this is the way to restrict the search to a rectangle of
  // the surface.
  void SetLimits(const QORSurLimits& iLimits) { _limits = iLimits, Changed(); }

  bool IsIncluded() { return GetNumberOfSolutions() > 0; }
  int GetNumberOfSolutions() { return Ensure(), int(_found.size()); }
  void GetParam(int iRank, QORSurParam& oParam) { Ensure(), oParam = _found.at(iRank - 1).param; }
  double GetDistance(int iRank) { return Ensure(), _found.at(iRank - 1).distance; }

  // Accepted, without effect.
  void SetOption(int) {}

 private:
  int Compute() override;
  struct Solution {
    QORSurParam param;
    double distance;
  };
  QORMathPoint _point;
  QORSurface* _surface;
  double _tolerance;
  QORSurLimits _limits;
  std::vector<Solution> _found;
};

QORExport QORInclusionPtCrv* QORCreateInclusion(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                                const QORMathPoint& iPoint, QORCurve* iCurve, double iTolerance,
                                                QORSkillValue iSkill = 1);
// Here the limits come before the skill, whereas the overload above has the skill in that
// position.
QORExport QORInclusionPtCrv* QORCreateInclusion(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                                const QORMathPoint& iPoint, QORCurve* iCurve, double iTolerance,
                                                const QORCrvLimits& iLimits, QORSkillValue iSkill = 1);
/// Gives parameters of the reference curve, which is one of the edge curve's own.
QORExport QORInclusionPtCrv* QORCreateInclusion(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                                const QORMathPoint& iPoint, QOREdgeCurve* iEdgeCurve,
                                                QORCurve* iReference, double iTolerance, QORSkillValue iSkill = 1);
QORExport QORInclusionPtSru* QORCreateInclusion(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                                const QORMathPoint& iPoint, QORSurface* iSurface, double iTolerance,
                                                QORSkillValue iSkill = 1, int = 1);

/// Feet of a point on a curve: where the way to it stands at a right angle, or runs along a given direction.
class QORExport QORProjectionPtCrv : public QORGeometryOperator {
 public:
  QORProjectionPtCrv(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, const QORMathPoint& iPoint,
                     QORCurve* iCurve, const QORCrvLimits& iLimits, const QORMathDirection* iDirection);
  void SetPoint(const QORMathPoint& iPoint) { _point = iPoint, Changed(); }
  void SetLimits(const QORCrvLimits& iLimits) { _limits = iLimits, Changed(); }

  // May well be 0: a point beyond the end of a straight stretch has no foot on it at a right
  // angle. GetParam(1) and GetDistance(1) then throw.
  int GetNumberOfSolutions() { return Ensure(), int(_found.size()); }
  void GetParam(int iRank, QORCrvParam& oParam) { Ensure(), oParam = _found.at(iRank - 1).param; }
  double GetDistance(int iRank) { return Ensure(), _found.at(iRank - 1).distance; }
  QORPointOnCurve* GetPoint(int iRank);  // a new one

 private:
  int Compute() override;
  struct Solution {
    QORCrvParam param;
    double distance;
  };
  QORMathPoint _point;
  QORCurve* _curve;
  QORCrvLimits _limits;
  // Tells the two kinds of projection apart, as _direction is a value and cannot be null itself.
  bool _directed;
  QORMathDirection _direction;
  std::vector<Solution> _found;
};

// Without a direction, the default, feet are sought at a right angle to the curve.
QORExport QORProjectionPtCrv* QORCreateProjection(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                                  const QORMathPoint& iPoint, QORCurve* iCurve,
                                                  const QORCrvLimits& iLimits, const QORMathDirection* iDirection = 0,
                                                  QORSkillValue iSkill = 1);
QORExport QORProjectionPtCrv* QORCreateProjection(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                                  const QORMathPoint& iPoint, QORCurve* iCurve,
                                                  const QORMathDirection* iDirection = 0, QORSkillValue iSkill = 1);

/// Least distance from a point or a curve to a curve, ends included.
class QORExport QORDistanceMin : public QORGeometryOperator {
 public:
  QORDistanceMin(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, const QORMathPoint& iPoint,
                 QORCurve* iCurve);
  QORDistanceMin(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORCurve* iFirst,
                 QORCurve* iSecond);
  void SetPoint(const QORMathPoint& iPoint) { _point = iPoint, Changed(); }
  // Replaces the limits of the first curve only; those of the second stay as they were.
  void SetLimits(const QORCrvLimits& iLimits) { _limits[0] = iLimits, Changed(); }
  void SetLimits(const QORCrvLimits& iFirst, const QORCrvLimits& iSecond) {
    _limits[0] = iFirst, _limits[1] = iSecond, Changed();
  }

  // As ends count, there can be an answer where a projection has none. On the stretch from (0, 0)
  // to (10, 0), the point (13, 4) has no foot at a right angle, but its least distance is 5, to
  // the end at (10, 0).
  double GetDistance() { return Ensure(), _distance; }
  void GetParam(QORCrvParam& oParam) { Ensure(), oParam = _params[0]; }
  void GetParams(QORCrvParam& oFirst, QORCrvParam& oSecond) { Ensure(), oFirst = _params[0], oSecond = _params[1]; }

 private:
  int Compute() override;
  QORMathPoint _point;
  QORCurve* _curves[2];  // the second one is null for a point
  QORCrvLimits _limits[2];
  // Infinite until a computation puts a real distance here, so an unset result cannot pass for a
  // near one.
  double _distance = QORMathInfinite;
  QORCrvParam _params[2];
};

QORExport QORDistanceMin* QORCreateDistanceMin(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                               const QORMathPoint& iPoint, QORCurve* iCurve, QORSkillValue iSkill = 1);
QORExport QORDistanceMin* QORCreateDistanceMin(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                               QORCurve* iFirst, QORCurve* iSecond, QORSkillValue iSkill = 1);
// The type of the third argument picks the overload, and the skill may be left out. Arguments are
// taken by value, so a literal 0 meant as a null pointer arrives as an int and does not compile;
// nullptr does.
template <class... Arguments>
QORDistanceMin* QORPGMCreateDistanceMin(Arguments... iArguments) {
  return QORCreateDistanceMin(iArguments...);
}

/// Nearest place of a surface to a point, within a rectangle of parameters.
class QORExport QORDistanceMinLim : public QORGeometryOperator {
 public:
  QORDistanceMinLim(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, const QORMathPoint& iPoint,
                    QORSurface* iSurface, const QORSurLimits& iLimits);
  void SetPoint(const QORMathPoint& iPoint) { _point = iPoint, Changed(); }

  // To be asked before the distance and the place, since their getters do not look at it.
  int GetDiagnostic() { return Ensure(), _diagnostic; }  // 0 = good
  double GetDistance() { return Ensure(), _distance; }
  void GetParam(QORSurParam& oParam) { Ensure(), oParam = _param; }

 private:
  int Compute() override;
  QORMathPoint _point;
  QORSurface* _surface;
  // No setter here changes the rectangle; only the point can be exchanged.
  QORSurLimits _limits;
  // Starts as not good, so that success has to be stated by the computation.
  int _diagnostic = 1;
  double _distance = QORMathInfinite;
  QORSurParam _param;
};

QORExport QORDistanceMinLim* QORCreateDistanceMinLim(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                                     const QORMathPoint& iPoint, QORSurface* iSurface,
                                                     const QORSurLimits& iLimits, QORSkillValue iSkill = 1, int = 1);

/// Places where two curves, or a curve and a surface, meet within the resolution. Where they run together, one place
/// stands for the whole stretch.
class QORExport QORIntersection : public QORGeometryOperator {
 public:
  QORIntersection(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORCurve* iFirst,
                  QORCurve* iSecond);
  QORIntersection(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORCurve* iCurve,
                  QORSurface* iSurface);
  // Leaving out the second limits resets them to empty ones, which stand for the whole curve. This
  // differs from QORDistanceMin, where the call with one argument keeps the second limits.
  void SetLimits(const QORCrvLimits& iFirst, const QORCrvLimits& iSecond = {}) {
    _limits[0] = iFirst, _limits[1] = iSecond, Changed();
  }
  // Leaves the limits of the curves alone, so both overloads may be called in either order.
  void SetLimits(const QORSurLimits& iLimits) { _surfaceLimits = iLimits, Changed(); }

  int GetNumberOfSolutions() { return Ensure(), int(_found.size()); }
  void GetParam(int iCurve, int iRank, QORCrvParam& oParam) {  // curve 1 or 2
    // The comparison serves as the index: 2 gives params[1], and any other number gives params[0],
    // without an error.
    Ensure(), oParam = _found.at(iRank - 1).params[iCurve == 2];
  }
  void GetSurParam(int iRank, QORSurParam& oParam) { Ensure(), oParam = _found.at(iRank - 1).place; }
  QORPoint* GetPoint(int iRank);  // a new one

 private:
  int Compute() override;
  // One form for both kinds of intersection: params holds places on curves, place the one on a
  // surface.
  struct Solution {
    QORCrvParam params[2];
    QORSurParam place;
  };
  QORCurve* _curves[2];
  // Null unless a surface is given, which tells the two kinds of intersection apart.
  QORSurface* _surface = nullptr;
  QORCrvLimits _limits[2];
  QORSurLimits _surfaceLimits;
  std::vector<Solution> _found;
};

QORExport QORIntersection* QORCreateIntersection(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                                 QORCurve* iFirst, QORCurve* iSecond, QORSkillValue iSkill = 1);
QORExport QORIntersection* QORCreateIntersection(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                                 QORCurve* iCurve, QORSurface* iSurface, QORSkillValue iSkill = 1);
