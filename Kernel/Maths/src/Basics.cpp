/*
 * Numerical basics shared by the geometry classes: a guarded reciprocal, the default tolerances,
 * normalizing, angles and trace output. The angle and parallelism tests all rest on the cross and
 * dot products, whose ratio to the lengths gives sine and cosine, so their arguments need not be
 * unit.
 */
#include <algorithm>
#include <limits>

#include "Base/Error.h"
#include "Base/Trace.h"
#include "Maths/LinePlaneFrame.h"
#include "Maths/PointVector.h"
#include "Maths/Tolerance.h"

// False for 0, for NaN and for values so small that the reciprocal overflows; oInverse then keeps
// its old value. A reciprocal below the normal range of double is flushed to 0.
bool QORMathInverse(double iValue, double& oInverse) {
  const double inverse = 1 / iValue;
  if (!std::isfinite(inverse)) return false;
  oInverse = std::abs(inverse) < std::numeric_limits<double>::min() ? 0 : inverse;
  return true;
}

const QORTolerance& QORGetDefaultTolerance() {
  // Built on the first call with scale 1 and shared by all callers afterwards.
  static const QORTolerance tolerance;
  return tolerance;
}

void QORToleranceError(const QORTolerance&) {
  QORError::Throw(new QORVUXInternalError(0, "The tolerances of the model are in error", "QORMathematics"));
}

void QORMathVector::Normalize() {
  const double square = SquareNorm();
  // Leaves a vector that is already unit untouched, bit for bit.
  if (square == 1) return;
  if (square == 0) {
    // Squares of very small components vanish although the vector has a direction.
    const double largest = std::max({std::abs(_c[0]), std::abs(_c[1]), std::abs(_c[2])});
    *this = largest == 0 ? QORMathVector(1, 0, 0) : *this * (1 / std::max(largest, 1e-300));
    // (3e-200, 4e-200, 0) was scaled to (0.75, 1, 0) above; dividing by its norm 1.25 gives (0.6,
    // 0.8, 0).
    if (largest != 0) *this /= Norm();
    return;
  }
  *this /= std::sqrt(square);
}

// The arc tangent stays exact near 0 and pi, where the arc cosine loses half of the digits.
double QORMathVector::GetAngleTo(const QORMathVector& iOther) const {
  return std::atan2((*this ^ iOther).Norm(), *this * iOther);
}

double QORMathVector::GetAngleTo(const QORMathVector& iOther, const QORMathVector& iAxis) const {
  const double angle = GetAngleTo(iOther);
  // Parallel and opposite vectors have no cross product, so they give 0 or pi whatever the axis.
  if ((*this ^ iOther) * iAxis >= 0) return angle;
  const double turned = QOR2PI - angle;
  // For a tiny angle the difference rounds to 2 pi itself; returning 0 keeps the result below a
  // full turn.
  return turned < QOR2PI ? turned : 0;
}

double QORMathVector::AngleTo(const QORMathVector& iOther) const { return GetAngleTo(iOther) * QORRadianToDegree; }

bool QORMathVector::IsParallel(const QORMathVector& iOther, double iTolerance) const {
  return (*this ^ iOther).Norm() <= iTolerance * Norm() * iOther.Norm();
}

bool QORMathVector::IsOrthogonal(const QORMathVector& iOther, double iTolerance) const {
  return std::abs(*this * iOther) <= iTolerance * Norm() * iOther.Norm();
}

// Traces.

template <class Triple>
static QORVUXOutput& Write(QORVUXOutput& ioOut, const Triple& t) {
  return ioOut << "(" << t[0] << ", " << t[1] << ", " << t[2] << ")";
}

QORVUXOutput& operator<<(QORVUXOutput& ioOut, const QORMathPoint& iPoint) { return Write(ioOut, iPoint); }
QORVUXOutput& operator<<(QORVUXOutput& ioOut, const QORMathVector& iVector) { return Write(ioOut, iVector); }
QORVUXOutput& operator<<(QORVUXOutput& ioOut, const QORMathPlane& iPlane) {
  return ioOut << iPlane.GetOrigin() << " U " << iPlane.GetFirstDirection() << " V " << iPlane.GetSecondDirection();
}
