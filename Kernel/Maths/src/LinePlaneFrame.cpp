/*
 * Computes positions and intersections of lines and planes, and builds and applies
 * transformations. Line parameters count in multiples of the direction vector, so lengths and
 * tolerances are converted before they are compared with parameters. A transformation multiplies
 * by its matrix and then adds its translation; points take both parts, directions the matrix
 * alone. The eigenvector solver and the completion of a normal to a full frame rest on Open
 * CASCADE.
 */
#include "Maths/LinePlaneFrame.h"

#include <algorithm>
#include <gp_Ax2.hxx>
#include <math_Jacobi.hxx>

#include "Base/Error.h"
#include "Maths/Tolerance.h"

const QORMathAxis QORMathOIJK;

// Line.

void QORMathLine::Set(const QORMathPoint& iOrigin, const QORMathVector& iDirection) {
  _origin = iOrigin;
  _direction = iDirection;
}

double QORMathLine::GetParam(const QORMathPoint& iPoint) const {
  const double square = _direction.SquareNorm();
  // Foot of the perpendicular: for direction (2,0,0) and offset (3,1,0) it is 6/4 = 1.5. A zero
  // direction gives 0.
  return square > 0 ? (iPoint - _origin) * _direction / square : 0;
}

double QORMathLine::DistanceTo(const QORMathLine& iOther, double& oParam, double& oOther, int& oFound) const {
  // oFound tells whether the nearest points are unique. Parallel lines have no such pair, so the
  // own origin and its foot on the other line stand in.
  oFound = !_direction.IsParallel(iOther._direction);
  if (!oFound) {
    oParam = 0;
    oOther = iOther.GetParam(_origin);
  } else {
    const QORMathVector between = iOther._origin - _origin, normal = _direction ^ iOther._direction;
    // The cross product removes the other line's share, and the product with the normal removes
    // the gap between the lines. With directions X and Y and between = (3,-2,5) the parameters are
    // 3 and 2, at distance 5.
    oParam = (between ^ iOther._direction) * normal / normal.SquareNorm();
    oOther = (between ^ _direction) * normal / normal.SquareNorm();
  }
  return EvalPoint(oParam).DistanceTo(iOther.EvalPoint(oOther));
}

// Returns 0 for no contact, 1 for a point and 2 for a common stretch, of which the start is
// reported. The outputs change only when the result is not 0.
int QORMathLine::Intersect(const QORMathLine& iOther, double iLow, double iHigh, double iOtherLow, double iOtherHigh,
                           double iTolerance, double& oParam, double& oOther) const {
  const double length = _direction.Norm(), otherLength = iOther._direction.Norm();
  if (length == 0 || otherLength == 0) return 0;
  // Limits may come in either order, but std::clamp below needs them ascending.
  if (iLow > iHigh) std::swap(iLow, iHigh);
  if (iOtherLow > iOtherHigh) std::swap(iOtherLow, iOtherHigh);
  double param, other;
  int crossing;
  if (DistanceTo(iOther, param, other, crossing) > iTolerance) return 0;
  // The tolerance is a length: 0.001 is 0.0005 in parameters when the direction has length 2.
  const double margin = iTolerance / length, otherMargin = iTolerance / otherLength;
  if (crossing) {
    if (param < iLow - margin || param > iHigh + margin || other < iOtherLow - otherMargin ||
        other > iOtherHigh + otherMargin)
      return 0;
    // A hit within the margin outside a range is pulled back to its limit.
    oParam = std::clamp(param, iLow, iHigh);
    oOther = std::clamp(other, iOtherLow, iOtherHigh);
    return 1;
  }
  // On one line: the stretch that both cover.
  const double first = GetParam(iOther.EvalPoint(iOtherLow)), last = GetParam(iOther.EvalPoint(iOtherHigh));
  // The other line may run the opposite way, hence min and max of its ends. Ranges 0 to 5 and 3 to
  // 8 share 3 to 5.
  const double from = std::max(iLow, std::min(first, last)), to = std::min(iHigh, std::max(first, last));
  if (to < from - margin) return 0;
  // Ranges that miss each other by less than the margin leave from beyond iHigh, so it is clamped.
  oParam = std::clamp(from, iLow, iHigh);
  oOther = std::clamp(iOther.GetParam(EvalPoint(oParam)), iOtherLow, iOtherHigh);
  return to > from + margin ? 2 : 1;
}

// Plane.

QORMathPlane::QORMathPlane(const QORMathPoint& iOrigin, const QORMathDirection& iNormal) : _origin(iOrigin) {
  // gp_Ax2 chooses the X direction itself and forms a right-handed frame, so _u ^ _v points along
  // the normal.
  const gp_Ax2 frame(gp_Pnt(), gp_Dir(iNormal[0], iNormal[1], iNormal[2]));
  _u = {frame.XDirection().X(), frame.XDirection().Y(), frame.XDirection().Z()};
  _v = {frame.YDirection().X(), frame.YDirection().Y(), frame.YDirection().Z()};
}

long QORMathPlane::Set(const QORMathPoint& iOrigin, const QORMathVector& iU, const QORMathVector& iV) {
  const QORTolerance& tolerance = QORGetDefaultTolerance();
  // Checked before anything is assigned, so a refused call leaves the plane as it was.
  if (iU.Norm() <= tolerance.GetNullLength() || iV.Norm() <= tolerance.GetNullLength() || iU.IsParallel(iV))
    return E_FAIL;
  *this = QORMathPlane(iOrigin, iU, iV);
  return S_OK;
}

long QORMathPlane::Set(const QORMathPoint& iOrigin, const QORMathPoint& iAtU, const QORMathPoint& iAtV) {
  // Coincident points or three points on a line end up as short or parallel directions and fail
  // there.
  return Set(iOrigin, iAtU - iOrigin, iAtV - iOrigin);
}

void QORMathPlane::Invert(int iDirection) {
  // Any value but 1 selects the second direction. Flipping one of the two also reverses their
  // cross product.
  QORMathVector& direction = iDirection == 1 ? _u : _v;
  direction = -direction;
}

void QORMathPlane::Project(const QORMathPoint& iPoint, double& oU, double& oV) const {
  // The directions need not be orthogonal: least squares.
  const QORMathVector offset = iPoint - _origin;
  const double uu = _u * _u, uv = _u * _v, vv = _v * _v, u = _u * offset, v = _v * offset;
  // Zero only for parallel or zero directions, which Set refuses. Example: u = (1,0,0), v =
  // (1,1,0) and offset (3,2,5) give determinant 1, oU = 1 and oV = 2; the 5 across the plane drops
  // out.
  const double determinant = uu * vv - uv * uv;
  oU = (u * vv - v * uv) / determinant;
  oV = (v * uu - u * uv) / determinant;
}

bool QORMathPlane::Intersect(const QORMathPlane& iOther, QORMathLine& oLine) const {
  const QORMathDirection normal = GetNormal(), other = iOther.GetNormal();
  // Coinciding planes are refused as well, and oLine stays unchanged.
  if (normal.IsParallel(other)) return false;
  // The point of the line nearest to the own origin, found within the own plane.
  const QORMathDirection direction = normal ^ other;
  // Lies in the own plane and at right angles to the line. Its product with the other normal
  // cannot be 0 here, since the planes are not parallel.
  const QORMathVector across = direction ^ normal;
  oLine.Set(_origin + across * ((iOther._origin - _origin) * other / (across * other)), direction);
  return true;
}

bool QORMathPlane::Intersect(const QORMathLine& iLine, double& oParam) const {
  const QORMathDirection normal = GetNormal();
  // Also refuses a line that lies in the plane, where no single parameter exists.
  if (iLine.GetDirection().IsOrthogonal(normal)) return false;
  oParam = (_origin - iLine.GetOrigin()) * normal / (iLine.GetDirection() * normal);
  return true;
}

QORMathAxis::QORMathAxis(const QORMathPoint& iOrigin, const QORMathDirection& iK) {
  const QORMathPlane plane(iOrigin, iK);
  *this = QORMathAxis(iOrigin, plane.GetFirstDirection(), plane.GetSecondDirection(), iK);
}

// Matrices and transformations.

void QORMath3x3Matrix::EigenVectors(int& oCount, double oValues[3], int oValid[3], QORMathVector oVectors[3],
                                    int& oDone) const {
  oCount = oDone = 0;
  oValid[0] = oValid[1] = oValid[2] = 0;
  math_Matrix matrix(1, 3, 1, 3);
  for (int row = 0; row < 3; row++)
    for (int column = 0; column < 3; column++) matrix(row + 1, column + 1) = _columns[column][row];
  // The Jacobi method needs a symmetric matrix.
  const math_Jacobi solver(matrix);
  if (!solver.IsDone()) return;
  int order[3] = {1, 2, 3};
  // Ascending order is part of the contract: the plane fit takes the last two vectors as the
  // directions of largest spread.
  std::stable_sort(order, order + 3, [&](int a, int b) { return solver.Value(a) < solver.Value(b); });
  math_Vector found(1, 3);
  for (int i = 0; i < 3; i++) {
    oValues[i] = solver.Value(order[i]);
    solver.Vector(order[i], found);
    QORMathVector vector(found(1), found(2), found(3));
    vector.Normalize();
    // Noise must not decide the sense.
    for (int c = 0; c < 3; c++)
      if (std::abs(vector[c]) > 1e-9) {
        // An eigenvector is valid in both senses, so its first component beyond noise is made
        // positive: (-0.6, 0.8, 0) becomes (0.6, -0.8, 0).
        if (vector[c] < 0) vector = -vector;
        break;
      }
    oVectors[i] = vector;
    oValid[i] = 1;
  }
  oCount = 3;
  oDone = 1;
}

static QORMath3x3Matrix Transposed(const QORMath3x3Matrix& m) {
  const QORMathVector &a = m.GetColumn(0), &b = m.GetColumn(1), &c = m.GetColumn(2);
  // The braces list columns, so the rows of m become columns. For an orthonormal matrix this is
  // also the inverse.
  return {{a[0], b[0], c[0]}, {a[1], b[1], c[1]}, {a[2], b[2], c[2]}};
}

/// Unit and orthogonal, I as it was, the hand kept.
static QORMath3x3Matrix Orthonormal(const QORMathAxis& iAxis) {
  const QORMathDirection i = iAxis.GetI();
  const QORMathDirection k = i ^ iAxis.GetJ();
  const QORMathVector j = k ^ i;
  // i ^ j yields a right-handed k; it is turned round when the given K points the other way, so a
  // left-handed system stays left-handed.
  return {i, j, k * iAxis.GetK() < 0 ? -k : QORMathVector(k)};
}

QORMathTransformation::QORMathTransformation(const QORMathLine& iAxis, double iAngle) {
  const QORMathDirection k = iAxis.GetDirection();
  auto turned = [&](const QORMathVector& v) {
    // Rodrigues' rotation, with the angle in radians: the part along k stays, the part across it
    // turns.
    return v * std::cos(iAngle) + (k ^ v) * std::sin(iAngle) + k * ((k * v) * (1 - std::cos(iAngle)));
  };
  _matrix = QORMath3x3Matrix(turned(QORMathI), turned(QORMathJ), turned(QORMathK));
  const QORMathVector origin = iAxis.GetOrigin() - QORMathPoint();
  // Keeps the points of the axis fixed. Half a turn about a Z axis through (1,0,0) gives the
  // translation (2,0,0).
  _translation = origin - _matrix * origin;
}

void QORMathTransformation::Set(const QORMathAxis& iFrom, const QORMathAxis& iTo) {
  // Leads from iFrom to its own coordinates and on to iTo. Lengths of the axes are ignored, and
  // systems of different hand give a reflection.
  _matrix = Orthonormal(iTo) * Transposed(Orthonormal(iFrom));
  _translation = (iTo.GetOrigin() - QORMathPoint()) - _matrix * (iFrom.GetOrigin() - QORMathPoint());
}

QORMathTransformation QORMathTransformation::operator*(const QORMathTransformation& iFirst) const {
  // iFirst acts first, so its translation goes through this matrix too.
  return {_matrix * iFirst._matrix, _matrix * iFirst._translation + _translation};
}

QORMathPoint QORMathTransformation::operator*(const QORMathPoint& iPoint) const {
  return QORMathPoint() + (_matrix * (iPoint - QORMathPoint()) + _translation);
}

QORMathPlane QORMathTransformation::operator*(const QORMathPlane& iPlane) const {
  return {*this * iPlane.GetOrigin(), _matrix * iPlane.GetFirstDirection(), _matrix * iPlane.GetSecondDirection()};
}

int QORMathTransformation::ApplyToAxis(QORMathAxis& ioAxis) const {
  // Makes the axes unit length again after a scaling matrix, but does not restore right angles
  // after a shear.
  auto unit = [this](const QORMathVector& v) { return QORMathVector(QORMathDirection(_matrix * v)); };
  ioAxis.Set(*this * ioAxis.GetOrigin(), unit(ioAxis.GetI()), unit(ioAxis.GetJ()), unit(ioAxis.GetK()));
  return 0;
}

int QORMathTransformation::Invert(QORMathTransformation& oInverse) const {
  const QORMathVector &a = _matrix.GetColumn(0), &b = _matrix.GetColumn(1), &c = _matrix.GetColumn(2);
  const double determinant = _matrix.GetDeterminant(), size = a.Norm() * b.Norm() * c.Norm();
  // Relative to the column lengths, so a uniform scale of 1e-5 is still invertible although its
  // determinant is 1e-15. On failure the result is 1 and oInverse is untouched.
  if (!(std::abs(determinant) > 1e-12 * size)) return 1;
  // These cross products are the rows of the inverse, hence the transposition.
  const QORMath3x3Matrix inverse = Transposed({(b ^ c) / determinant, (c ^ a) / determinant, (a ^ b) / determinant});
  oInverse = QORMathTransformation(inverse, -(inverse * _translation));
  return 0;
}

bool QORMathTransformation::IsIdentity() const {
  const QORTolerance& tolerance = QORGetDefaultTolerance();
  const QORMathVector axes[3] = {QORMathI, QORMathJ, QORMathK};
  for (int i = 0; i < 3; i++)
    if ((_matrix.GetColumn(i) - axes[i]).Norm() > tolerance.GetRelativeFactor()) return false;
  return _translation.Norm() <= tolerance.GetSmallLength();
}

bool QORMathTransformation2D::IsIdentity() const {
  // Compares exactly, unlike the version in space: a full turn with rounding left in its sine is
  // no identity.
  return _m[0] == 1 && _m[1] == 0 && _m[2] == 0 && _m[3] == 1 && _t[0] == 0 && _t[1] == 0;
}

QORMathCircleArc2D::QORMathCircleArc2D(const QORMathPoint2D& iFirst, const QORMathPoint2D& iSecond,
                                       const QORMathPoint2D& iThird) {
  const double bu = iSecond.GetU() - iFirst.GetU(), bv = iSecond.GetV() - iFirst.GetV();
  const double cu = iThird.GetU() - iFirst.GetU(), cv = iThird.GetV() - iFirst.GetV();
  // The cross product is twice the signed area of the triangle. Comparing it with the longer
  // square makes the test for a line independent of size.
  const double b = bu * bu + bv * bv, c = cu * cu + cv * cv, cross = bu * cv - bv * cu;
  if (!(std::abs(cross) > QORGetDefaultTolerance().GetRelativeFactor() * std::max(b, c)))
    QORError::Throw(new QORVUXInternalError(0, "Three points on a line make no circle", "QORMathematics"));
  // Centre relative to the first point: (0,0), (2,0), (0,2) give b = c = cross = 4, so u = v = 1
  // and the radius is the root of 2.
  const double u = (cv * b - bv * c) / (2 * cross), v = (bu * c - cu * b) / (2 * cross);
  _center = QORMathPoint2D(iFirst.GetU() + u, iFirst.GetV() + v);
  _radius = std::hypot(u, v);
}
