#pragma once
#include "Base/Export.h"
#include "Maths/PointVector.h"
#include "Maths/Tolerance.h"

/// What signatures measure on random points p and the directions N there, and how candidates are ranked.
///
/// The distances with a letter at the end count only where the points lie as told, and are 0 elsewhere. P for a point:
/// the other one lies behind its tangent plane or on it. N: it lies before it. For the second point the sides change.
class QORExport SignatureGeneratorUtilsBase {
 public:
  static const double MaxA2Value, MaxTiltValue, MaxGMCValue;

  static double D2(const QORMathPoint& iP1, const QORMathPoint& iP2) { return iP1.DistanceTo(iP2); }
  static double A2(const QORMathDirection& iN1, const QORMathDirection& iN2) { return iN1.GetAngleTo(iN2); }
  static double D2P(const QORMathPoint& iP1, const QORMathPoint& iP2, const QORMathDirection& iN1,
                    const QORMathDirection& iN2, const QORTolerance& iTolerance);  // P and P
  static double D2PP(const QORMathPoint& iP1, const QORMathPoint& iP2, const QORMathDirection& iN1,
                     const QORMathDirection& iN2, const QORTolerance& iTolerance);  // the same
  static double D2N(const QORMathPoint& iP1, const QORMathPoint& iP2, const QORMathDirection& iN1,
                    const QORMathDirection& iN2, const QORTolerance& iTolerance);  // P and N
  static double D2_PN(const QORMathPoint& iP1, const QORMathPoint& iP2, const QORMathDirection& iN1,
                      const QORMathDirection& iN2, const QORTolerance& iTolerance);  // the same
  static double D2_NP(const QORMathPoint& iP1, const QORMathPoint& iP2, const QORMathDirection& iN1,
                      const QORMathDirection& iN2, const QORTolerance& iTolerance);  // N and P
  static double D2NP(const QORMathPoint& iP1, const QORMathPoint& iP2, const QORMathDirection& iN1,
                     const QORMathDirection& iN2, const QORTolerance& iTolerance);  // one of each, either way
  static double D2NN(const QORMathPoint& iP1, const QORMathPoint& iP2, const QORMathDirection& iN1,
                     const QORMathDirection& iN2, const QORTolerance& iTolerance);  // N and N
  /// Area over squared perimeter of the triangle that three directions make on the unit sphere.
  static double GMC(const QORMathDirection& iN1, const QORMathDirection& iN2, const QORMathDirection& iN3);
  static double INVD2(const QORMathPoint& iP1, const QORMathPoint& iP2, const QORTolerance& iTolerance);  // ln(1 / d²)
  /// Angle between the direction and the way out from the centre.
  static double Tilt(const QORMathPoint& iP, const QORMathDirection& iN, const QORMathPoint& iCentre,
                     const QORTolerance& iTolerance);
  // A field that falls with the squared distance from the centre: its part along N and that across; 0 at the centre.
  static double PushForce(const QORMathPoint& iP, const QORMathDirection& iN, const QORMathPoint& iCentre, double iMass,
                          const QORTolerance& iTolerance);
  static double ShearForce(const QORMathPoint& iP, const QORMathDirection& iN, const QORMathPoint& iCentre,
                           double iMass, const QORTolerance& iTolerance);

  /// A candidate by its position in a list of the caller, and its score: the smaller, the more similar.
  struct QORExport ShapeMatchData {
    ShapeMatchData(unsigned int iIndex, double iValue) : index(iIndex), value(iValue) {}
    // For QORRawCollPV::QuickSort: ascending, equal within the relative tolerance, nulls last.
    static int Compare(const void* iFirst, const void* iSecond);
    static int Compare1(const ShapeMatchData* iFirst, const ShapeMatchData* iSecond);
    unsigned int index;
    double value;
  };

 private:
  static long AreaPerimeterSolver(const QORMathDirection iNormals[3], double& oArea, double& oPerimeter);
  static long AreaPerimeterSolver(const QORMathDirection& iN1, const QORMathDirection& iN2, const QORMathDirection& iN3,
                                  double& oArea, double& oPerimeter);
};
