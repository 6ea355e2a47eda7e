#pragma once
#include <vector>

#include "Geometry/Objects.h"

struct QORCurvePair {
  double first, second, distance;
};

/// Places of two curves that are nearer to each other than all around them; the nearest first. Parallel stretches give
/// one pair each.
std::vector<QORCurvePair> QORFindNearestPairs(const QORCurve* iFirst, const QORCrvLimits& iFirstLimits,
                                              const QORCurve* iSecond, const QORCrvLimits& iSecondLimits);
