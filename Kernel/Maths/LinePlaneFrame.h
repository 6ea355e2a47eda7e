#pragma once
#include "Maths/PointVector.h"

class QORMathPlane;

/// A straight line; its point at t is origin + t · direction, the direction having the length it was given.
class QORExport QORMathLine {
 public:
  QORMathLine() : _direction(QORMathI) {}
  QORMathLine(const QORMathPoint& iOrigin, const QORMathVector& iDirection)
      : _origin(iOrigin), _direction(iDirection) {}
  QORMathLine(const QORMathPoint& iAt0, const QORMathPoint& iAt1) : _origin(iAt0), _direction(iAt1 - iAt0) {}
  virtual ~QORMathLine() = default;

  const QORMathPoint& GetOrigin() const { return _origin; }
  const QORMathVector& GetDirection() const { return _direction; }
  void SetOrigin(const QORMathPoint& iOrigin) { _origin = iOrigin; }
  void SetDirection(const QORMathVector& iDirection) { _direction = iDirection; }
  void Set(const QORMathPoint& iOrigin, const QORMathVector& iDirection);
  void Set(const QORMathPoint& iAt0, const QORMathPoint& iAt1) { Set(iAt0, iAt1 - iAt0); }

  QORMathPoint EvalPoint(double iParam) const { return _origin + _direction * iParam; }
  double GetParam(const QORMathPoint& iPoint) const;  // of the foot of the point
  QORMathPoint Project(const QORMathPoint& iPoint) const { return EvalPoint(GetParam(iPoint)); }
  double DistanceTo(const QORMathPoint& iPoint) const { return iPoint.DistanceTo(Project(iPoint)); }
  /// Distance of the infinite lines and the parameters of their nearest points; oFound 0 when they are parallel.
  double DistanceTo(const QORMathLine& iOther, double& oParam, double& oOther, int& oFound) const;
  /// Meeting of two pieces: 0 none, 1 one point, 2 they overlap (the parameters are those of the first common point).
  int Intersect(const QORMathLine& iOther, double iLow, double iHigh, double iOtherLow, double iOtherHigh,
                double iTolerance, double& oParam, double& oOther) const;

 private:
  QORMathPoint _origin;
  QORMathVector _direction;
};

/// A plane with coordinates: origin + u · U + v · V. The directions keep the length and the angle they were given.
class QORExport QORMathPlane {
 public:
  QORMathPlane() : _u(QORMathI), _v(QORMathJ) {}
  QORMathPlane(const QORMathPoint& iOrigin, const QORMathDirection& iNormal);
  QORMathPlane(const QORMathPoint& iOrigin, const QORMathVector& iU, const QORMathVector& iV)
      : _origin(iOrigin), _u(iU), _v(iV) {}

  // S_OK, or E_FAIL on aligned directions or points: then the plane stays as it was.
  long Set(const QORMathPoint& iOrigin, const QORMathVector& iU, const QORMathVector& iV);
  long Set(const QORMathPoint& iOrigin, const QORMathPoint& iAtU, const QORMathPoint& iAtV);
  long SetVectors(const QORMathVector& iU, const QORMathVector& iV) { return Set(_origin, iU, iV); }
  void SetOrigin(const QORMathPoint& iOrigin) { _origin = iOrigin; }
  void Invert(int iDirection);  // 1: U, 2: V runs the other way

  const QORMathPoint& GetOrigin() const { return _origin; }
  const QORMathVector& GetFirstDirection() const { return _u; }
  const QORMathVector& GetSecondDirection() const { return _v; }
  QORMathDirection GetNormal() const { return _u ^ _v; }

  QORMathPoint EvalPoint(double iU, double iV) const { return _origin + _u * iU + _v * iV; }
  void Project(const QORMathPoint& iPoint, double& oU, double& oV) const;
  QORMathPoint Project(const QORMathPoint& iPoint) const { return iPoint - GetNormal() * SignedDistanceTo(iPoint); }
  double SignedDistanceTo(const QORMathPoint& iPoint) const { return (iPoint - _origin) * GetNormal(); }
  double DistanceTo(const QORMathPoint& iPoint) const { return std::abs(SignedDistanceTo(iPoint)); }
  bool Intersect(const QORMathPlane& iOther, QORMathLine& oLine) const;  // false when parallel; so for the next one
  bool Intersect(const QORMathLine& iLine, double& oParam) const;

 private:
  QORMathPoint _origin;
  QORMathVector _u, _v;
};

/// An axis system: an origin and three directions, kept as given.
class QORExport QORMathAxis {
 public:
  QORMathAxis() : _axes{QORMathI, QORMathJ, QORMathK} {}
  QORMathAxis(const QORMathPoint& iOrigin, const QORMathDirection& iK);  // I and J are chosen
  QORMathAxis(const QORMathPoint& iOrigin, const QORMathVector& iI, const QORMathVector& iJ, const QORMathVector& iK)
      : _origin(iOrigin), _axes{iI, iJ, iK} {}
  void Set(const QORMathPoint& iOrigin, const QORMathVector& iI, const QORMathVector& iJ, const QORMathVector& iK) {
    *this = QORMathAxis(iOrigin, iI, iJ, iK);
  }
  void SetOrigin(const QORMathPoint& iOrigin) { _origin = iOrigin; }

  const QORMathPoint& GetOrigin() const { return _origin; }
  const QORMathVector& GetI() const { return _axes[0]; }
  const QORMathVector& GetJ() const { return _axes[1]; }
  const QORMathVector& GetK() const { return _axes[2]; }

 private:
  QORMathPoint _origin;
  QORMathVector _axes[3];
};

QORExport extern const QORMathAxis QORMathOIJK;  // the axis system of the model

class QORExport QORMath3x3Matrix {
 public:
  explicit QORMath3x3Matrix(double iDiagonal = 1) : _columns{{iDiagonal, 0, 0}, {0, iDiagonal, 0}, {0, 0, iDiagonal}} {}
  QORMath3x3Matrix(const QORMathVector& iFirst, const QORMathVector& iSecond, const QORMathVector& iThird)
      : _columns{iFirst, iSecond, iThird} {}

  const QORMathVector& GetColumn(int iColumn) const { return _columns[iColumn]; }  // from 0
  double GetDeterminant() const { return (_columns[0] ^ _columns[1]) * _columns[2]; }
  QORMathVector operator*(const QORMathVector& v) const {
    return _columns[0] * v[0] + _columns[1] * v[1] + _columns[2] * v[2];
  }
  QORMath3x3Matrix operator*(const QORMath3x3Matrix& m) const {
    return {*this * m._columns[0], *this * m._columns[1], *this * m._columns[2]};
  }
  /// Of a symmetric matrix: values ascending, unit vectors with their first non-zero component positive.
  void EigenVectors(int& oCount, double oValues[3], int oValid[3], QORMathVector oVectors[3], int& oDone) const;

 private:
  QORMathVector _columns[3];
};

/// A matrix and a translation: p → M·p + T. Vectors take the matrix only.
class QORExport QORMathTransformation {
 public:
  QORMathTransformation() = default;  // identity
  QORMathTransformation(const QORMath3x3Matrix& iMatrix, const QORMathVector& iTranslation)
      : _matrix(iMatrix), _translation(iTranslation) {}
  QORMathTransformation(const QORMathLine& iAxis, double iAngle);  // rotation
  void Set(const QORMathAxis& iFrom, const QORMathAxis& iTo);      // rigid: both frames are made orthonormal first

  const QORMath3x3Matrix& GetMatrix() const { return _matrix; }
  const QORMathVector& GetTranslation() const { return _translation; }

  QORMathTransformation operator*(const QORMathTransformation& iFirst) const;  // the right one acts first
  QORMathPoint operator*(const QORMathPoint& iPoint) const;
  QORMathVector operator*(const QORMathVector& iVector) const { return _matrix * iVector; }
  QORMathPlane operator*(const QORMathPlane& iPlane) const;
  int ApplyToAxis(QORMathAxis& ioAxis) const;         // 0; its directions are made unit again
  int Invert(QORMathTransformation& oInverse) const;  // 0, else there is no inverse
  bool IsIdentity() const;

 private:
  QORMath3x3Matrix _matrix;
  QORMathVector _translation;
};

/// t → a·t + b.
class QORExport QORMathTransformation1D {
 public:
  explicit QORMathTransformation1D(double iScale = 1, double iShift = 0) : _scale(iScale), _shift(iShift) {}
  double GetScale() const { return _scale; }
  double GetShift() const { return _shift; }
  double operator*(double iValue) const { return _scale * iValue + _shift; }

 private:
  double _scale, _shift;
};

/// (u, v) → M·(u, v) + T.
class QORExport QORMathTransformation2D {
 public:
  QORMathTransformation2D() = default;  // identity
  QORMathTransformation2D(double iUU, double iUV, double iVU, double iVV, double iU, double iV)
      : _m{iUU, iUV, iVU, iVV}, _t{iU, iV} {}
  QORMathPoint2D operator*(const QORMathPoint2D& p) const {
    return {_m[0] * p.GetU() + _m[1] * p.GetV() + _t[0], _m[2] * p.GetU() + _m[3] * p.GetV() + _t[1]};
  }
  bool IsIdentity() const;

 private:
  double _m[4] = {1, 0, 0, 1}, _t[2] = {0, 0};
};

/// The circle through three points.
class QORExport QORMathCircleArc2D {
 public:
  /// Raises when the points lie on a line.
  QORMathCircleArc2D(const QORMathPoint2D& iFirst, const QORMathPoint2D& iSecond, const QORMathPoint2D& iThird);
  const QORMathPoint2D& GetCenter() const { return _center; }
  double GetRadius() const { return _radius; }

 private:
  QORMathPoint2D _center;
  double _radius;
};
