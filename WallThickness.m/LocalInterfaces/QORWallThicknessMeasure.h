#pragma once
#include "QORWallThicknessCollidablePolyhedron.h"

class QORWallThicknessSphereGeometry;

/// How thick the wall is at a place, and what ended the measure.
struct QORWallThicknessMeasure {
  double thickness = -1;                       // negative: nothing was found
  QORWallThicknessFace* firstFace = nullptr;   // where it was measured
  QORWallThicknessFace* secondFace = nullptr;  // the wall on the other side
  QORWallThicknessFace* besideSecond =
      nullptr;  // a face that begins at the very place where that one ended the measure
  /// Diameter of the sphere between both, when they face each other within 30 degrees; else negative.
  double wall = -1;
  double way = -1;  // of the ray, when it leaves through a side right opposite
};

/// The way through the matter along the inward normal. Any number of threads may use one.
class QORExport QORWallThicknessRayCaster {
 public:
  explicit QORWallThicknessRayCaster(const QORWallThicknessCollidablePolyhedron& iWalls) : _walls(iWalls) {}
  QORWallThicknessMeasure Measure(const QORWallThicknessCollisionQuery& iQuery) const;
  /// The same from the very place, which lies on edges: 0 when the ray leaves the matter there.
  QORWallThicknessMeasure MeasureAtCorner(const QORWallThicknessCollisionQuery& iQuery) const;

 private:
  const QORWallThicknessCollidablePolyhedron& _walls;
};

/// The diameter of the largest sphere in the matter that touches the surface at the place. Any number of threads may
/// use one; answers do not depend on what was asked before.
class QORExport QORWallThicknessSphereMaximizer {
 public:
  explicit QORWallThicknessSphereMaximizer(const QORWallThicknessCollidablePolyhedron& iWalls) : _walls(iWalls) {}
  QORWallThicknessMeasure Measure(const QORWallThicknessCollisionQuery& iQuery) const;

 private:
  /// Without the surface behind the triangle that stops the sphere; 0 for none.
  double FindRadius(const QORWallThicknessCollisionQuery& iQuery, double iMost, int& oStop) const;
  QORWallThicknessFace* FindFaceBeside(const QORMathPoint& iCentre, int iTriangle) const;
  double GetExactRadius(const QORWallThicknessSphereGeometry& iSphere, const QORWallThicknessCollisionQuery& iQuery,
                        int iTriangle, double iRadius) const;

  const QORWallThicknessCollidablePolyhedron& _walls;
};
