#include <algorithm>
#include <cmath>

#include "ParallelSteps.h"

ParallelPlan SplitOffsetsBySide(const QORRawColldouble& iOffsets, double iResolution) {
  ParallelPlan plan;
  double sum = 0;
  for (double offset : iOffsets) {
    plan.distances.push_back(sum += offset);
    plan.isGuide.push_back(std::abs(sum) <= iResolution);
  }
  const int count = int(plan.distances.size());
  std::vector<int> ranks(count);
  for (int i = 0; i < count; i++) ranks[i] = i;
  std::stable_sort(ranks.begin(), ranks.end(),
                   [&](int a, int b) { return std::abs(plan.distances[a]) < std::abs(plan.distances[b]); });
  plan.numbers.resize(count);
  int left = 0, right = 0;
  for (int rank : ranks) plan.numbers[rank] = plan.distances[rank] >= 0 ? ++left : --right;
  return plan;
}
