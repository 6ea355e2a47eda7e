#pragma once
// Where curves and surfaces come nearest to a point. Everything that projects, includes or measures distances of points
// works on these searches.
#include <functional>
#include <vector>

#include "Geometry/Objects.h"

struct QORCurveFoot {
  double param, distance;
};
struct QORSurfaceFoot {
  double u, v, distance;
};

/// Point and derivatives up to the second, at a parameter; false where undefined.
using QORCurveFunction = std::function<bool(double, QORMathPoint&, QORMathVector&, QORMathVector&)>;

/// Places where the way to the point stands at a right angle to the curve, nearest first. The breaks are the ends of
/// the stretch and the places between them where derivatives may jump. A curve equally far everywhere (a circle round
/// the point) has none.
std::vector<QORCurveFoot> QORFindFeet(const QORCurveFunction& iCurve, const std::vector<double>& iBreaks,
                                      const QORMathPoint& iPoint);
/// Places that are nearer than all around them, ends and corners included; the nearest first. There is always one.
std::vector<QORCurveFoot> QORFindNearest(const QORCurveFunction& iCurve, const std::vector<double>& iBreaks,
                                         const QORMathPoint& iPoint);

// The same on curves of the kernel, in their parameters.
QORCurveFunction QORFunctionOf(const QORCurve* iCurve);
std::vector<double> QORBreaksOf(const QORCurve* iCurve, double iLow, double iHigh);
std::vector<QORCurveFoot> QORFindFeet(const QORCurve* iCurve, double iLow, double iHigh, const QORMathPoint& iPoint);
std::vector<QORCurveFoot> QORFindNearest(const QORCurve* iCurve, double iLow, double iHigh, const QORMathPoint& iPoint);

/// Places of a surface, within a rectangle and its border, that are nearer than all around them; the nearest first.
std::vector<QORSurfaceFoot> QORFindNearest(const QORSurface* iSurface, const QORSurLimits& iLimits,
                                           const QORMathPoint& iPoint);
