#pragma once
#include <vector>

#include "QORWallThicknessCollidablePolyhedron.h"

class QORWallThicknessSphereGeometry;

/// How thick the wall is at a place, and what ended the measure.
struct QORWallThicknessMeasure {
  double thickness = -1;                       // negative: nothing was found
  QORWallThicknessFace* firstFace = nullptr;   // where it was measured
  QORWallThicknessFace* secondFace = nullptr;  // the wall on the other side
  /// Diameter of the sphere between both, when they face each other within 30 degrees; else negative.
  double wall = -1;
  double room = -1;  // what the wall would be if nothing beside it stopped the sphere, or right before an edge there
  double way = -1;   // of the ray, when it leaves through a side right opposite
  QORMathVector touch{};  // unit, from the centre of a sphere to what stops it beside the other side; else zero
};
/// All faces that end the measure at the very same place. The first one decides how thick the wall is.
using QORWallThicknessMeasureList = std::vector<QORWallThicknessMeasure>;

/// The way through the matter along the inward normal. Any number of threads may use one.
class QORExport QORWallThicknessRayMeasurer {
 public:
  explicit QORWallThicknessRayMeasurer(const QORWallThicknessCollidablePolyhedron& iWalls) : _walls(iWalls) {}
  QORWallThicknessMeasure Measure(const QORWallThicknessRayQuery& iQuery) const;
  /// The same from the very place, which lies on edges: 0 when the ray leaves the matter there.
  QORWallThicknessMeasure MeasureAtCorner(const QORWallThicknessRayQuery& iQuery) const;

 private:
  const QORWallThicknessCollidablePolyhedron& _walls;
};

/// The diameter of the largest sphere in the matter that touches the surface at the place. Any number of threads may
/// use one; answers do not depend on what was asked before.
class QORExport QORWallThicknessSphereMeasurer {
 public:
  explicit QORWallThicknessSphereMeasurer(const QORWallThicknessCollidablePolyhedron& iWalls) : _walls(iWalls) {}
  QORWallThicknessMeasureList Measure(const QORWallThicknessSphereQuery& iQuery) const;
  /// The wall beside a place whose sphere is stopped before it reaches the other side; without a wall when there is
  /// none.
  QORWallThicknessMeasureList MeasureBeside(QORWallThicknessSphereQuery iQuery) const;
  /// The wall right before an edge that stops the sphere of a place; without a wall when none does.
  QORWallThicknessMeasureList MeasureBeforeEdge(const QORWallThicknessSphereQuery& iQuery) const;
  /// The thinnest wall that ends at an edge on the other side, as at the tip of a groove, no farther beside the place
  /// than the reach; without one when none is thinner than the last length.
  QORWallThicknessMeasureList MeasureBeforeEdges(const QORWallThicknessSphereQuery& iQuery, double iReach,
                                                 double iMost) const;

 private:
  /// oStop: the triangle that stops the sphere, 0 for none; oTouch: the unit way from the centre to it.
  double FindRadius(const QORWallThicknessSphereQuery& iQuery, double iMost, int& oStop, QORMathVector& oTouch) const;
  double GetMost(const QORWallThicknessSphereQuery& iQuery, const QORWallThicknessMeasure& iRay) const;
  bool IsOnEdge(int iTriangle, const QORMathVector& iTouch) const;
  QORWallThicknessMeasureList MeasureTo(const QORMathPoint& iEdge, QORWallThicknessSphereQuery iQuery) const;
  bool Move(const QORMathPoint& iCentre, QORWallThicknessSphereQuery& ioQuery) const;
  QORWallThicknessFace* FindOpposite(const QORWallThicknessSphereQuery& iQuery, double iRadius) const;
  /// Without the surface behind the triangle that stops the sphere; 0 for none.
  double ShrinkSphere(const QORWallThicknessSphereQuery& iQuery, double iMost, int& oStop) const;
  QORWallThicknessFace* FindFaceBeside(const QORMathPoint& iCentre, int iTriangle) const;
  double GetExactRadius(const QORWallThicknessSphereGeometry& iSphere, const QORWallThicknessSphereQuery& iQuery,
                        int iTriangle, double iRadius) const;

  const QORWallThicknessCollidablePolyhedron& _walls;
};
