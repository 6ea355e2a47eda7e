#pragma once
// Which of two results of rounding the same edges is better? Two levels ask here: the kernel's fillet for its attempts
// (Search/FilletAttempt.h there), and the automatic fillet for the forms in which it has had a part rounded, as without
// features that are kept (Run/RoundingAttempt.h there).
//
// A sound result is better than one that is not, which takes long to find out: ask only where it decides. Of two that
// are alike in that, the one is better that has
//
//   lost   fewer edges that have come to nothing, and where these are as many,
//   flaws  less that is wrong, by its length: what is sharp, and each edge by the part of its radius that it lacks
#include <algorithm>
#include <cstddef>

struct QORFilletScore {
  size_t lost = 0;
  double flaws = 0;

  void AddEdge(double iLength, double iAsked, double iGot) { flaws += iLength * (1 - std::min(1., iGot / iAsked)); }
  void AddSharp(double iLength) { flaws += iLength; }
  bool IsBetterThan(const QORFilletScore& iOther, double iResolution) const {
    return lost < iOther.lost || (lost == iOther.lost && flaws < iOther.flaws - iResolution);
  }
};
