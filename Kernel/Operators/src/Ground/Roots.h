#pragma once
#include <algorithm>
#include <numeric>
#include <vector>

namespace cutting {

/// Numbers from 0 that become one, group by group. A group goes by its lowest number.
class Roots {
 public:
  explicit Roots(size_t iCount) : _up(iCount) { std::iota(_up.begin(), _up.end(), 0); }
  int Of(int i) {
    while (_up[i] != i) i = _up[i] = _up[_up[i]];
    return i;
  }
  /// False when they were one already.
  bool Unite(int i, int k) {
    const int a = Of(i), b = Of(k);
    _up[std::max(a, b)] = std::min(a, b);
    return a != b;
  }

 private:
  std::vector<int> _up;
};

}  // namespace cutting
