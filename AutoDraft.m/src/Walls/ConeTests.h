#pragma once
// A wall that leans by an angle takes no more room than a cone of that angle round the pulling direction, which stands
// on its neutral line. These tests tell what is in there.
#include <array>
#include <vector>

#include "Maths/PointVector.h"

/// What lies within an angle of an axis, seen from an apex.
class QORAutoDraftConeTriangleIntersection {
 public:
  using Corners = std::array<QORMathPoint, 3>;
  QORAutoDraftConeTriangleIntersection(double iCosine, const QORMathVector& iAxis) : _cosine(iCosine), _axis(iAxis) {}
  bool ComputeConeTriangleIntersection(const QORMathPoint& iApex, const Corners& iTriangle) const;

 private:
  double DepthOf(const QORMathVector& iFromApex) const { return iFromApex * _axis - _cosine * iFromApex.Norm(); }
  double DepthAlong(const QORMathVector& iStart, const QORMathVector& iWay) const;

  double _cosine;
  QORMathVector _axis;  // of unit length
};

/// The same with an apex that goes from one place to another.
class QORAutoDraftConeSweep {
 public:
  using Corners = QORAutoDraftConeTriangleIntersection::Corners;
  QORAutoDraftConeSweep(double iCosine, const QORMathVector& iAxis) : _cone(iCosine, iAxis) {}
  /// After which share of the way the cone leaves triangles that make up a convex face, and that it meets at the start:
  /// 0 where it meets none there, 1 where it still meets one at the end.
  double ComputeSlideContact(const QORMathPoint& iStart, const QORMathPoint& iEnd,
                             const std::vector<Corners>& iFace) const;

 private:
  QORAutoDraftConeTriangleIntersection _cone;
};

/// How far a wall must go back to be free of a triangle. It ends at a depth below the apex of its cone: what lies
/// farther down is not in its way.
class QORAutoDraftConeTriangleDistance {
 public:
  using Corners = QORAutoDraftConeTriangleIntersection::Corners;
  QORAutoDraftConeTriangleDistance(double iCosine, const QORMathVector& iAxis, double iDepth)
      : _sweep(iCosine, iAxis), _axis(iAxis), _depth(iDepth) {}
  double ComputeSlideContact(const QORMathPoint& iStart, const QORMathPoint& iEnd, const Corners& iTriangle) const;

 private:
  QORAutoDraftConeSweep _sweep;
  QORMathVector _axis;
  double _depth;
};
