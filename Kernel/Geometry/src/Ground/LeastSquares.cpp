#include "Geometry/LeastSquares.h"

#include <cmath>

#include "Maths/Constants.h"

static double Norm(const std::vector<double>& iVector) {
  double square = 0;
  for (double x : iVector) square += x * x;
  return std::sqrt(square);
}

/// Solves a small symmetric positive system by Cholesky's method.
static bool Solve(std::vector<double> ioMatrix, std::vector<double>& ioRight) {
  const size_t n = ioRight.size();
  for (size_t i = 0; i < n; i++) {
    for (size_t j = 0; j <= i; j++) {
      double sum = ioMatrix[i * n + j];
      for (size_t k = 0; k < j; k++) sum -= ioMatrix[i * n + k] * ioMatrix[j * n + k];
      if (i == j) {
        if (!(sum > 0)) return false;
        ioMatrix[i * n + i] = std::sqrt(sum);
      } else {
        ioMatrix[i * n + j] = sum / ioMatrix[j * n + j];
      }
    }
    for (size_t k = 0; k < i; k++) ioRight[i] -= ioMatrix[i * n + k] * ioRight[k];
    ioRight[i] /= ioMatrix[i * n + i];
  }
  for (size_t i = n; i-- > 0;) {
    for (size_t k = i + 1; k < n; k++) ioRight[i] -= ioMatrix[k * n + i] * ioRight[k];
    ioRight[i] /= ioMatrix[i * n + i];
  }
  return true;
}

double QORSolveLeastSquares(const QORResiduals& iResiduals, std::vector<double>& ioUnknowns) {
  const size_t n = ioUnknowns.size();
  std::vector<double> residuals, jacobian;
  if (!iResiduals(ioUnknowns, residuals, jacobian)) return QORMathInfinite;
  double size = Norm(residuals), damping = 1e-6;
  bool gains = true;
  for (int round = 0; round < 200 && size > 1e-14 && gains; round++) {
    std::vector<double> matrix(n * n, 0.0), slope(n, 0.0);
    for (size_t row = 0; row < residuals.size(); row++)
      for (size_t i = 0; i < n; i++) {
        slope[i] -= jacobian[row * n + i] * residuals[row];
        for (size_t j = 0; j < n; j++) matrix[i * n + j] += jacobian[row * n + i] * jacobian[row * n + j];
      }
    double largest = 0;
    for (size_t i = 0; i < n; i++) largest = std::max(largest, matrix[i * n + i]);
    if (!(largest > 0)) break;
    bool better = false;
    // More damping makes the step shorter and turns it downhill.
    for (; damping < 1e8 && !better; damping *= better ? 1 : 10) {
      std::vector<double> damped = matrix, step = slope;
      for (size_t i = 0; i < n; i++) damped[i * n + i] += damping * (matrix[i * n + i] + 1e-9 * largest);
      if (!Solve(damped, step)) continue;
      std::vector<double> next = ioUnknowns, nextResiduals, nextJacobian;
      for (size_t i = 0; i < n; i++) next[i] += step[i];
      if (!iResiduals(next, nextResiduals, nextJacobian)) continue;
      const double nextSize = Norm(nextResiduals);
      if (!(nextSize < size)) {
        if (Norm(step) < 1e-13) return size;
        continue;
      }
      gains = nextSize < (1 - 1e-7) * size;  // else this is as small as they get
      ioUnknowns = next, residuals = nextResiduals, jacobian = nextJacobian, size = nextSize;
      better = true;
    }
    if (!better) break;
    damping = std::max(damping / 30, 1e-15);
  }
  return size;
}
