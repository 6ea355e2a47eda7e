#pragma once
// Curves and surfaces of OCCT for tests that may not include it.
#include <memory>
#include <vector>

#include "Geometry/Factory.h"
#include "Maths/Boxes.h"

/// A curve that belongs to no factory yet.
class QORExport TestCurve {
 public:
  static TestCurve Circle(double iRadius);                 // round z
  static TestCurve Ellipse(double iMajor, double iMinor);  // major axis along x
  static TestCurve Corner();                               // (0, 0) to (10, 0) to (10, 10), one curve
  static TestCurve Spline(const std::vector<QORMathPoint>& iPoles, double iLow, double iHigh);  // one Bézier piece
  QORCurve* In(QORGeoFactory* iFactory) const;                // the one object of the factory for it
  static void AddTo(QOREdgeCurve* ioEdge, QORCurve* iCurve);  // which runs on the same parameter

 private:
  friend class TestSurface;
  std::shared_ptr<void> _geom;
};

class QORExport TestSurface {
 public:
  static TestSurface Torus(double iMajor, double iMinor);  // round z
  static TestSurface Cone(double iRadius, double iHalfAngle);
  /// One Bézier patch over [0, 1]²; v runs first.
  static TestSurface Patch(int iNumberU, int iNumberV, const std::vector<QORMathPoint>& iPoles);
  static TestSurface Extrusion(const TestCurve& iCurve);   // along z
  static TestSurface Revolution(const TestCurve& iCurve);  // round z
  static TestSurface Offset(const TestSurface& iSurface, double iDistance);

  QORSurface* In(QORGeoFactory* iFactory) const;
  QORSurface* In(QORGeoFactory* iFactory, double iVLow, double iVHigh) const;  // used over this range

 private:
  std::shared_ptr<void> _geom;
};

/// A plate with holes, moved somewhere. The turn moves seams and the axes of its planes, not the plate.
struct TestHole {
  double x, y, radius;
};
QORExport QORMathOBB TestPlateBox(const std::vector<QORMathPoint>& iOutline, const std::vector<TestHole>& iHoles,
                                  double iThickness, double iTurn, const QORMathTransformation& iMoved);
