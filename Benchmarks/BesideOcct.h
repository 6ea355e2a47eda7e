#pragma once
// Operators beside the bare algorithms of OCCT on the same shapes.
#include <benchmark/benchmark.h>

#include <ctime>
#include <memory>

#include "Topology/Operator.h"

/// "times OCCT" is the processor time of the first against that of the second.
template <class Ours, class Bare>
void Compare(benchmark::State& ioState, Ours iOurs, Bare iBare) {
  double ours = 0, bare = 0;
  auto timed = [](double& sum, auto work) {
    const std::clock_t start = std::clock();
    work();
    sum += double(std::clock() - start) / CLOCKS_PER_SEC;
  };
  for (auto _ : ioState) {
    timed(ours, iOurs);
    ioState.PauseTiming();
    timed(bare, iBare);
    ioState.ResumeTiming();
  }
  ioState.counters["times OCCT"] = ours / bare;
}

inline QORBody* RunOnce(QORTopOperator* iOperator) {
  std::unique_ptr<QORTopOperator> owner(iOperator);
  owner->Run();
  return owner->GetResult();
}
