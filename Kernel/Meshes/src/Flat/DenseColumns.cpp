#include "Flat/DenseColumns.h"

#include <algorithm>
#include <cmath>
#include <cstddef>

using std::ptrdiff_t;

#define QORInline [[gnu::always_inline]] inline

namespace {

/// Four columns at a time, with four terms at a time: what is loaded serves four times. Above the diagonal nothing that
/// is ever read is written.
QORInline void TakeProducts(double* ioTo, int iToStride, const double* iFrom, const double* iBy, int iFromStride,
                            int iRows, int iCount, int iTerms) {
  int j = 0;
  for (; j + 4 <= iCount; j += 4) {
    double *const a = ioTo + ptrdiff_t(j) * iToStride, *const b = a + iToStride, *const c = b + iToStride,
                  *const d = c + iToStride;
    int k = 0;
    for (; k + 4 <= iTerms; k += 4) {
      const double *const p = iFrom + ptrdiff_t(k) * iFromStride, *const q = p + iFromStride,
                          *const r = q + iFromStride, *const s = r + iFromStride;
      const double *const w = iBy + ptrdiff_t(k) * iFromStride + j, *const x = w + iFromStride,
                          *const y = x + iFromStride, *const z = y + iFromStride;
      const double w0 = w[0], w1 = w[1], w2 = w[2], w3 = w[3], x0 = x[0], x1 = x[1], x2 = x[2], x3 = x[3];
      const double y0 = y[0], y1 = y[1], y2 = y[2], y3 = y[3], z0 = z[0], z1 = z[1], z2 = z[2], z3 = z[3];
#pragma GCC ivdep
      for (int i = j; i < iRows; i++) {
        const double e = p[i], f = q[i], g = r[i], h = s[i];
        a[i] -= w0 * e + x0 * f + y0 * g + z0 * h;
        b[i] -= w1 * e + x1 * f + y1 * g + z1 * h;
        c[i] -= w2 * e + x2 * f + y2 * g + z2 * h;
        d[i] -= w3 * e + x3 * f + y3 * g + z3 * h;
      }
    }
    for (; k < iTerms; k++) {
      const double *const p = iFrom + ptrdiff_t(k) * iFromStride, *const w = iBy + ptrdiff_t(k) * iFromStride + j;
      const double w0 = w[0], w1 = w[1], w2 = w[2], w3 = w[3];
#pragma GCC ivdep
      for (int i = j; i < iRows; i++) {
        const double e = p[i];
        a[i] -= w0 * e, b[i] -= w1 * e, c[i] -= w2 * e, d[i] -= w3 * e;
      }
    }
  }
  for (; j < iCount; j++) {
    double* const a = ioTo + ptrdiff_t(j) * iToStride;
    for (int k = 0; k < iTerms; k++) {
      const double* const p = iFrom + ptrdiff_t(k) * iFromStride;
      const double w = iBy[ptrdiff_t(k) * iFromStride + j];
#pragma GCC ivdep
      for (int i = j; i < iRows; i++) a[i] -= w * p[i];
    }
  }
}

QORInline bool FactoriseInPlace(double* ioColumns, int iRows, int iCount) {
  constexpr int Width = 16;  // columns that stay in the fastest memory while the others learn of them
  for (int first = 0; first < iCount; first += Width) {
    const int last = std::min(first + Width, iCount);
    for (int j = first; j < last; j++) {
      double* const column = ioColumns + ptrdiff_t(j) * iRows;
      for (int k = first; k < j; k++) {
        const double* const former = ioColumns + ptrdiff_t(k) * iRows;
        const double by = former[j];
#pragma GCC ivdep
        for (int i = j; i < iRows; i++) column[i] -= by * former[i];
      }
      if (!(column[j] > 0)) return false;
      const double by = 1 / std::sqrt(column[j]);
      for (int i = j; i < iRows; i++) column[i] *= by;
    }
    const double* const from = ioColumns + ptrdiff_t(first) * iRows + last;
    TakeProducts(ioColumns + ptrdiff_t(last) * iRows + last, iRows, from, from, iRows, iRows - last, iCount - last,
                 last - first);
  }
  return true;
}

QORInline void SolveDown(const double* iColumns, int iRows, int iCount, double* ioValues) {
  for (int j = 0; j < iCount; j++, iColumns += iRows) {
    const double value = ioValues[j] /= iColumns[j];
#pragma GCC ivdep
    for (int i = j + 1; i < iRows; i++) ioValues[i] -= value * iColumns[i];
  }
}

QORInline void SolveUp(const double* iColumns, int iRows, int iCount, double* ioValues) {
  for (int j = iCount; j-- > 0;) {
    const double* const column = iColumns + ptrdiff_t(j) * iRows;
    double sums[4] = {0, 0, 0, 0};  // side by side, always in this order
    int i = j + 1;
    for (; i + 4 <= iRows; i += 4)
      for (int k = 0; k < 4; k++) sums[k] += column[i + k] * ioValues[i + k];
    for (; i < iRows; i++) sums[0] += column[i] * ioValues[i];
    ioValues[j] = (ioValues[j] - (sums[0] + sums[1] + sums[2] + sums[3])) / column[j];
  }
}

struct Work {
  decltype(&QORTakeProducts) takeProducts;
  decltype(&QORFactoriseColumns) factorise;
  decltype(&QORSolveDown) solveDown;
  decltype(&QORSolveUp) solveUp;
};

// The same code twice: most processors work on four numbers at once, but not all on which the library runs.
#define QORDefineWork(Name, ...)                                                                          \
  struct Name {                                                                                           \
    [[__VA_ARGS__]] static void Take(double* ioTo, int iToStride, const double* iFrom, const double* iBy, \
                                     int iFromStride, int iRows, int iCount, int iTerms) {                \
      TakeProducts(ioTo, iToStride, iFrom, iBy, iFromStride, iRows, iCount, iTerms);                      \
    }                                                                                                     \
    [[__VA_ARGS__]] static bool Factorise(double* ioColumns, int iRows, int iCount) {                     \
      return FactoriseInPlace(ioColumns, iRows, iCount);                                                  \
    }                                                                                                     \
    [[__VA_ARGS__]] static void Down(const double* iColumns, int iRows, int iCount, double* ioValues) {   \
      SolveDown(iColumns, iRows, iCount, ioValues);                                                       \
    }                                                                                                     \
    [[__VA_ARGS__]] static void Up(const double* iColumns, int iRows, int iCount, double* ioValues) {     \
      SolveUp(iColumns, iRows, iCount, ioValues);                                                         \
    }                                                                                                     \
    static constexpr Work work{Take, Factorise, Down, Up};                                                \
  }
QORDefineWork(Plain, gnu::optimize("O3"));
#ifdef __x86_64__
QORDefineWork(Wide, gnu::target("avx2,fma"), gnu::optimize("O3"));
const Work& work = __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma") ? Wide::work : Plain::work;
#else
const Work& work = Plain::work;
#endif

}  // namespace

void QORTakeProducts(double* ioTo, int iToStride, const double* iFrom, const double* iBy, int iFromStride, int iRows,
                     int iCount, int iTerms) {
  work.takeProducts(ioTo, iToStride, iFrom, iBy, iFromStride, iRows, iCount, iTerms);
}
bool QORFactoriseColumns(double* ioColumns, int iRows, int iCount) { return work.factorise(ioColumns, iRows, iCount); }
void QORSolveDown(const double* iColumns, int iRows, int iCount, double* ioValues) {
  work.solveDown(iColumns, iRows, iCount, ioValues);
}
void QORSolveUp(const double* iColumns, int iRows, int iCount, double* ioValues) {
  work.solveUp(iColumns, iRows, iCount, ioValues);
}
