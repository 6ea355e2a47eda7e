#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <algorithm>
#include <cmath>
#include <gp_Pnt2d.hxx>
#include <gp_Vec2d.hxx>
#include <vector>

/// Chains of straight segments in (u, v), on which the outline of a grown skin is decided.
namespace skins {

constexpr const char* kNoRoom = "a strip of this length has no room here: it would fold, or run into the skin itself";
constexpr double kFarthest = 1e50;  // beyond it a place in (u, v) is none
constexpr int kSegments = 24;       // of a curved line

inline double LeftOf(gp_Pnt2d iFrom, gp_Pnt2d iTo, gp_Pnt2d iPlace) {
  return gp_Vec2d(iFrom, iTo) ^ gp_Vec2d(iFrom, iPlace);
}

inline gp_Pnt2d Between(gp_Pnt2d iFrom, gp_Pnt2d iTo, double iShare) {
  return gp_Pnt2d(iFrom.XY() * (1 - iShare) + iTo.XY() * iShare);
}

// Whether two segments cross, and at which shares. An end that lies on the other segment counts as being on its left,
// so a line that passes through a corner of another one crosses it once.
inline bool Cross(gp_Pnt2d iA, gp_Pnt2d iB, gp_Pnt2d iC, gp_Pnt2d iD, double& oFirst, double& oSecond) {
  const double c = LeftOf(iA, iB, iC), d = LeftOf(iA, iB, iD), a = LeftOf(iC, iD, iA), b = LeftOf(iC, iD, iB);
  if ((c >= 0) == (d >= 0) || (a >= 0) == (b >= 0)) return false;
  oFirst = a / (a - b);
  oSecond = c / (c - d);
  return true;
}

inline double ShareAt(const std::vector<double>& iShares, double iPosition) {
  const size_t rank = std::clamp<size_t>(size_t(std::max(0., iPosition)), 0, iShares.size() - 2);
  return std::lerp(iShares[rank], iShares[rank + 1], iPosition - double(rank));
}

}  // namespace skins
