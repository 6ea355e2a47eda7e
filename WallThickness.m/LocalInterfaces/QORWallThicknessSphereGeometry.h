#pragma once
#include "Maths/Boxes.h"

class QORSurface;

/// Radii at which a sphere through a point, growing along a unit direction, first touches something; QORMathInfinite
/// when it never does.
class QORExport QORWallThicknessSphereGeometry {
 public:
  QORWallThicknessSphereGeometry(const QORMathPoint& iPoint, const QORMathVector& iDirection)
      : _point(iPoint), _direction(iDirection) {}
  double RadiusInsideBox(const QORMathBox& iBox) const;  // of a box round the point: the first of its six planes
  double RadiusToPoint(const QORMathPoint& iPoint) const;
  double RadiusToSegment(const QORMathPoint& iFrom, const QORMathPoint& iTo) const;
  double RadiusToTriangle(const QORMathPoint& iA, const QORMathPoint& iB, const QORMathPoint& iC,
                          bool* oInside = 0) const;  // whether it touches inside the triangle, not on its border
  /// Of a surface, near a place on it, which moves to where they touch. Infinite when that leads nowhere.
  double RadiusToSurface(const QORSurface& iSurface, double& ioU, double& ioV, QORMathPoint& oTouched) const;

 private:
  QORMathPoint _point;
  QORMathVector _direction;
};
