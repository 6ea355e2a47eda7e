/*
 * Value types for geometry: vectors, unit vectors, points in space and points with two
 * coordinates. The arithmetic operators compute a new object from the coordinates, and assigning
 * forms such as += store that result back. Vectors and points are separate types: the difference
 * of two points is a vector, and a point plus a vector is a point. A direction is brought to unit
 * length when it is constructed, while sums and multiples of directions are plain vectors until
 * they are converted back, which normalizes them again.
 */
#pragma once
#include <cmath>

#include "Base/Collection.h"
#include "Base/Export.h"
#include "Maths/Constants.h"

class QORExport QORMathVector {
 public:
  // A single number converts implicitly, so 5 passes as (5, 0, 0) where a vector is expected.
  constexpr QORMathVector(double iX = 0, double iY = 0, double iZ = 0) : _c{iX, iY, iZ} {}

  constexpr double GetX() const { return _c[0]; }
  constexpr double GetY() const { return _c[1]; }
  constexpr double GetZ() const { return _c[2]; }
  constexpr double operator[](int iAxis) const { return _c[iAxis]; }  // from 0
  const double* GetCoords() const { return _c; }
  void SetCoord(double iX, double iY, double iZ) { *this = QORMathVector(iX, iY, iZ); }

  constexpr QORMathVector operator+(const QORMathVector& v) const {
    return {_c[0] + v._c[0], _c[1] + v._c[1], _c[2] + v._c[2]};
  }
  constexpr QORMathVector operator-(const QORMathVector& v) const {
    return {_c[0] - v._c[0], _c[1] - v._c[1], _c[2] - v._c[2]};
  }
  constexpr QORMathVector operator-() const { return {-_c[0], -_c[1], -_c[2]}; }
  constexpr QORMathVector operator*(double s) const { return {_c[0] * s, _c[1] * s, _c[2] * s}; }
  // Nothing is tested here: s must not be 0, or the components become infinite or NaN.
  constexpr QORMathVector operator/(double s) const { return {_c[0] / s, _c[1] / s, _c[2] / s}; }
  constexpr double operator*(const QORMathVector& v) const {  // dot product
    return _c[0] * v._c[0] + _c[1] * v._c[1] + _c[2] * v._c[2];
  }
  // In C++ ^ binds weaker than +, * and comparisons, so write (a ^ b) * c. Right-handed: (1, 0, 0)
  // ^ (0, 1, 0) gives (0, 0, 1).
  constexpr QORMathVector operator^(const QORMathVector& v) const {  // cross product
    return {_c[1] * v._c[2] - _c[2] * v._c[1], _c[2] * v._c[0] - _c[0] * v._c[2], _c[0] * v._c[1] - _c[1] * v._c[0]};
  }
  QORMathVector& operator+=(const QORMathVector& v) { return *this = *this + v; }
  QORMathVector& operator-=(const QORMathVector& v) { return *this = *this - v; }
  QORMathVector& operator*=(double s) { return *this = *this * s; }
  QORMathVector& operator/=(double s) { return *this = *this / s; }

  constexpr double SquareNorm() const { return *this * *this; }
  double Norm() const { return std::sqrt(SquareNorm()); }
  /// Makes it unit; the zero vector becomes (1, 0, 0).
  void Normalize();
  double GetAngleTo(const QORMathVector& iOther) const;                              // 0 … pi
  double GetAngleTo(const QORMathVector& iOther, const QORMathVector& iAxis) const;  // 0 … 2 pi, counted about the axis
  double AngleTo(const QORMathVector& iOther) const;                                 // in degrees, 0 … 180
  // The tolerance bounds the sine of the angle, whatever the lengths. A zero vector passes as
  // parallel, and as orthogonal too.
  bool IsParallel(const QORMathVector& iOther, double iTolerance = 1e-6) const;      // opposite counts as parallel
  bool IsOrthogonal(const QORMathVector& iOther, double iTolerance = 1e-6) const;

 private:
  double _c[3];
};

constexpr QORMathVector operator*(double s, const QORMathVector& v) { return v * s; }

/// A vector that is always unit, by the rule of QORMathVector::Normalize.
class QORExport QORMathDirection : public QORMathVector {
 public:
  constexpr QORMathDirection() : QORMathVector(1, 0, 0) {}
  QORMathDirection(double iX, double iY, double iZ) : QORMathVector(iX, iY, iZ) { Normalize(); }
  QORMathDirection(const QORMathVector& iVector) : QORMathVector(iVector) { Normalize(); }
  // Hides the setter of the base, which would store the values as given; (0, 3, 4) becomes (0,
  // 0.6, 0.8) here.
  void SetCoord(double iX, double iY, double iZ) { *this = QORMathDirection(iX, iY, iZ); }

  enum AxisName { I, J, K };
  // Exactly one comparison yields 1, so the result is unit without Normalize, which is not
  // constexpr.
  constexpr QORMathDirection(AxisName iAxis) : QORMathVector(iAxis == I, iAxis == J, iAxis == K) {}

  // Changing a direction in place would break its unit length; compute a vector with + or * and
  // convert that instead.
  QORMathVector& operator+=(const QORMathVector&) = delete;
  QORMathVector& operator-=(const QORMathVector&) = delete;
  QORMathVector& operator*=(double) = delete;
  QORMathVector& operator/=(double) = delete;
};

// Being constexpr, these hold their values before any dynamic initialization runs, so other static
// objects may use them.
inline constexpr QORMathDirection QORMathI(QORMathDirection::I), QORMathJ(QORMathDirection::J),
    QORMathK(QORMathDirection::K);

class QORExport QORMathPoint {
 public:
  constexpr QORMathPoint(double iX = 0, double iY = 0, double iZ = 0) : _c{iX, iY, iZ} {}

  constexpr double GetX() const { return _c[0]; }
  constexpr double GetY() const { return _c[1]; }
  constexpr double GetZ() const { return _c[2]; }
  constexpr double operator[](int iAxis) const { return _c[iAxis]; }  // from 0
  const double* GetCoords() const { return _c; }
  void SetCoord(double iX, double iY, double iZ) { *this = QORMathPoint(iX, iY, iZ); }

  constexpr QORMathVector operator-(const QORMathPoint& p) const {
    return {_c[0] - p._c[0], _c[1] - p._c[1], _c[2] - p._c[2]};
  }
  constexpr QORMathPoint operator+(const QORMathVector& v) const { return {_c[0] + v[0], _c[1] + v[1], _c[2] + v[2]}; }
  constexpr QORMathPoint operator-(const QORMathVector& v) const { return {_c[0] - v[0], _c[1] - v[1], _c[2] - v[2]}; }
  // Enough for comparing distances, and saves the square root; compare it with a squared
  // tolerance.
  constexpr double SquareDistanceTo(const QORMathPoint& p) const { return (*this - p).SquareNorm(); }
  double DistanceTo(const QORMathPoint& p) const { return (*this - p).Norm(); }

 private:
  double _c[3];
};

class QORExport QORMathPoint2D {
 public:
  constexpr QORMathPoint2D(double iU = 0, double iV = 0) : _u(iU), _v(iV) {}
  constexpr double GetU() const { return _u; }
  constexpr double GetV() const { return _v; }
  void SetCoord(double iU, double iV) { *this = QORMathPoint2D(iU, iV); }
  double DistanceTo(const QORMathPoint2D& p) const { return std::hypot(_u - p._u, _v - p._v); }

 private:
  double _u, _v;
};

QORDeclareListVal(QORMathPoint);
QORDeclareListVal(QORMathVector);
QORDeclareListVal(QORMathDirection);
