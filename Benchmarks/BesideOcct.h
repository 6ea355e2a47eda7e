#pragma once
// Operators beside the bare algorithms of OCCT on the same shapes.
#include <benchmark/benchmark.h>

#include <ctime>
#include <functional>
#include <memory>
#include <type_traits>

#include "Geometry/Factory.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"
#include "Topology/Body.h"
#include "Topology/Operator.h"

/// "times OCCT" is the processor time of the first against that of the second. What they give lives on beyond the call,
/// as with any caller: removing it is not part of the comparison, nor is what prepares a round.
template <class Ours, class Bare>
void Compare(benchmark::State& ioState, Ours iOurs, Bare iBare, const std::function<void()>& iPrepare = {}) {
  double ours = 0, bare = 0;
  auto timed = [](double& sum, auto work) {
    const std::clock_t start = std::clock();
    auto stop = [&] { sum += double(std::clock() - start) / CLOCKS_PER_SEC; };
    if constexpr (std::is_void_v<decltype(work())>) {
      work();
      stop();
    } else {
      auto result = work();
      stop();
      if constexpr (std::is_same_v<decltype(result), QORBody*>)
        if (result) result->GetFactory()->Remove(result, 1);
    }
  };
  for (auto _ : ioState) {
    if (iPrepare) {
      ioState.PauseTiming();
      iPrepare();
      ioState.ResumeTiming();
    }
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

/// A plate with n x n studs, 5 n² + 6 faces; for 0 a real part of 170 faces where there is one, else a plate as large.
inline QORBody* PartOf(QORGeoFactory* iFactory, int iStuds) {
  if (iStuds) return Shapes::StuddedPlate(iFactory, iStuds);
  for (const std::string& part : Parts::List())
    if (part.find("134103") != std::string::npos) return Parts::Read(iFactory, part);
  return Shapes::StuddedPlate(iFactory, 6);
}
