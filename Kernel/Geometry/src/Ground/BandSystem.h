#pragma once
#include <algorithm>
#include <cmath>
#include <vector>

/// Symmetric positive system with a band below the diagonal. Fill it, factor it once, solve it for any right side.
class QORBandSystem {
 public:
  QORBandSystem(size_t iSize, size_t iWidth) : _size(iSize), _width(iWidth), _rows(iSize * (iWidth + 1), 0.0) {}

  /// Entries above the diagonal are ignored: each pair of unknowns may be added twice.
  void Add(size_t iRow, size_t iColumn, double iValue) {
    if (iColumn <= iRow) At(iRow, iColumn) += iValue;
  }

  bool Factor() {  // Cholesky; false when the system is singular
    for (size_t i = 0; i < _size; i++) {
      const size_t from = Start(i);
      for (size_t j = from; j <= i; j++) {
        double sum = At(i, j);
        for (size_t k = std::max(from, Start(j)); k < j; k++) sum -= At(i, k) * At(j, k);
        if (j < i)
          At(i, j) = sum / At(j, j);
        else if (!(sum > 0))
          return false;
        else
          At(i, i) = std::sqrt(sum);
      }
    }
    return true;
  }

  void Solve(std::vector<double>& ioRight) const {
    for (size_t i = 0; i < _size; i++) {
      for (size_t k = Start(i); k < i; k++) ioRight[i] -= At(i, k) * ioRight[k];
      ioRight[i] /= At(i, i);
    }
    for (size_t i = _size; i-- > 0;) {
      ioRight[i] /= At(i, i);
      for (size_t k = Start(i); k < i; k++) ioRight[k] -= At(i, k) * ioRight[i];
    }
  }

 private:
  size_t Start(size_t iRow) const { return iRow > _width ? iRow - _width : 0; }
  double& At(size_t iRow, size_t iColumn) { return _rows[iRow * (_width + 1) + _width + iColumn - iRow]; }
  double At(size_t iRow, size_t iColumn) const { return _rows[iRow * (_width + 1) + _width + iColumn - iRow]; }

  size_t _size, _width;
  std::vector<double> _rows;
};
