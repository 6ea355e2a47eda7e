#include <algorithm>

#include "Base/Result.h"
#include "Maths/Functions.h"

int QORVUXTransfo2D::ReverseEval(double iU, double iV, int iOrder, double iDU, double iDV, double& oX, double& oY,
                                 double& oDX, double& oDY) {
  if (iOrder == 1) return ReverseEvalPoint(iU, iV, oX, oY);
  if (iOrder == 2) return ReverseEvalFirstDeriv(iU, iV, iDU, iDV, oDX, oDY);
  return 0;
}

namespace {

/// Columns: images of the directions x and y.
bool GetJacobian(QORVUXTransfo2D& iTransformation, double iX, double iY, double oColumns[2][2]) {
  double unused;
  return iTransformation.Eval(iX, iY, 2, 1, 0, unused, unused, oColumns[0][0], oColumns[0][1]) >= 0 &&
         iTransformation.Eval(iX, iY, 2, 0, 1, unused, unused, oColumns[1][0], oColumns[1][1]) >= 0;
}

bool Solve(const double iColumns[2][2], double iA, double iB, double& oX, double& oY) {
  const double determinant = iColumns[0][0] * iColumns[1][1] - iColumns[1][0] * iColumns[0][1];
  if (!(std::abs(determinant) > 1e-12)) return false;
  oX = (iA * iColumns[1][1] - iB * iColumns[1][0]) / determinant;
  oY = (iB * iColumns[0][0] - iA * iColumns[0][1]) / determinant;
  return true;
}

}  // namespace

int QORVUXTransfo2D::ReverseEvalPoint(double iU, double iV, double& oX, double& oY) {
  double x = iU, y = iV, unused;
  auto gap = [&](double atX, double atY, double& u, double& v) {
    if (Eval(atX, atY, 1, 0, 0, u, v, unused, unused) < 0) return QORMathInfinite;
    u = iU - u, v = iV - v;
    return std::hypot(u, v);
  };
  double u, v;
  double distance = gap(x, y, u, v);
  for (int step = 0; step < 50 && distance > _tolerance.GetNullLength(); step++) {
    double columns[2][2], dx, dy;
    // Numeric derivatives: implementations may give those of the point and not of the direction that it carries.
    const double h = 1e-4 * _tolerance.GetScale();
    double a, b, c, d;
    if (gap(x + h, y, a, b) >= QORMathInfinite || gap(x, y + h, c, d) >= QORMathInfinite) return E_FAIL;
    columns[0][0] = (u - a) / h, columns[0][1] = (v - b) / h;
    columns[1][0] = (u - c) / h, columns[1][1] = (v - d) / h;
    if (!Solve(columns, u, v, dx, dy)) return E_FAIL;
    // Half the step as long as it does not bring us nearer.
    double factor = 1, nextU = 0, nextV = 0, next = QORMathInfinite;
    for (; factor > 1e-6; factor /= 2)
      if ((next = gap(x + factor * dx, y + factor * dy, nextU, nextV)) < distance) break;
    if (!(next < distance)) break;
    x += factor * dx, y += factor * dy;
    u = nextU, v = nextV, distance = next;
  }
  if (distance > _tolerance.GetSmallLength()) return E_FAIL;
  oX = x, oY = y;
  return 0;
}

int QORVUXTransfo2D::ReverseEvalFirstDeriv(double iU, double iV, double iDU, double iDV, double& oDX, double& oDY) {
  double x, y, columns[2][2];
  if (ReverseEvalPoint(iU, iV, x, y) < 0 || !GetJacobian(*this, x, y, columns)) return E_FAIL;
  return Solve(columns, iDU, iDV, oDX, oDY) ? 0 : int(E_FAIL);
}
