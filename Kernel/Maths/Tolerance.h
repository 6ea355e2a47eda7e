#pragma once
#include "Base/Export.h"
#include "Maths/Constants.h"

// What a model calls "the same", "smooth" or "nothing". Whoever needs such a limit takes it from here, so that all
// operators agree on a part. Limits that derive from a size or a curvature stay where they are computed.

/// Closer points are one point, in mm.
constexpr double QORResolution = 1e-3;
/// Faces or curves that turn by less where they meet continue each other smoothly: half a degree.
constexpr double QORSmoothAngle = QORPI / 360;

/// The tolerances of a model, one fixed value for each role. Lengths grow with the scale of the model.
class QORExport QORTolerance {
 public:
  explicit QORTolerance(double iScale = 1.0) : _scale(iScale) {}

  double GetScale() const { return _scale; }                       // base length of steps and sags
  double GetResolution() const { return QORResolution * _scale; }  // closer points are one point
  double GetSmallLength() const { return 1e-5 * _scale; }          // finer length test
  double GetNullLength() const { return 1e-10 * _scale; }          // vectors and denominators that are as good as zero
  double GetSquareResolution() const { return GetResolution() * GetResolution(); }
  double GetSquareSmallLength() const { return GetSmallLength() * GetSmallLength(); }
  double GetSquareNullLength() const { return GetNullLength() * GetNullLength(); }
  double GetAngle() const { return 1e-3; }  // parallel, opposite
  double GetTangencyAngle() const { return QORSmoothAngle; }
  double GetFineAngle() const { return 1e-7; }
  double GetRatio() const { return 1e-6; }               // relative positions, deviation of unit vectors
  double GetRelativeFactor() const { return 1e-9; }      // relative part of every comparison
  double GetCurvature() const { return 1e-6 / _scale; }  // below it a surface is flat
  double GetArea() const { return 1e-3 * _scale * _scale; }
  double GetLarge() const { return QORMathInfinite; }  // start of a search for a minimum
  bool IsInError() const { return false; }

 private:
  double _scale;
};

/// The tolerances that hold where no factory is at hand.
QORExport const QORTolerance& QORGetDefaultTolerance();
/// Raises the error of a tolerance object that reports one.
[[noreturn]] QORExport void QORToleranceError(const QORTolerance& iTolerance);
