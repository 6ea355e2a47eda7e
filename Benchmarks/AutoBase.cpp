// How the phases of the engine grow with the number of faces, driven by the least fillet of its tests.
#include <benchmark/benchmark.h>

#include "AutoBase/MinimalFillet.h"

// The order counts: RunPhase compares these values to decide which steps to run, and they must
// follow the order of its steps.
enum Phase { Supports, Frontiers, Skeleton, Building };

/// A plate with n x n studs; its fillets are far smaller than they.
static void RunPhase(benchmark::State& ioState, Phase iPhase) {
  const int studs = int(ioState.range(0));
  for (auto _ : ioState) {
    ioState.PauseTiming();
    {
      Engine engine;
      MinimalFillet::Tool tool(&engine.oracle, .2);
      tool.createsZones = iPhase == Building;
      MinimalFillet::Operation operation(&engine.oracle, tool);
      QORPersistentBody* const plate = engine.Named(Shapes::StuddedPlate(&engine.factory, studs));
      QORListPtrQORAutoBaseAtomicOperation shells;
      const auto step = [&](Phase iStep, auto iRun) {
        // Earlier phases run with the clock paused, since a phase needs their results; later ones
        // are skipped. For Skeleton, Supports and Frontiers run untimed and Building does not run.
        if (iStep > iPhase) return;
        if (iStep == iPhase) ioState.ResumeTiming();
        iRun();
        if (iStep == iPhase) ioState.PauseTiming();
      };
      step(Supports, [&] { operation.SetInputBody(plate, shells), operation.AddAtomicOperations(shells); });
      step(Frontiers, [&] { operation.RunAtomicOperations(); });
      step(Skeleton, [&] { operation.GenerateBuildableObjects(); });
      step(Building, [&] { operation.BuildObjects(nullptr); });
    }
    // Stands after the inner block, so tearing down the engine and the operation is not timed.
    ioState.ResumeTiming();
  }
  // Complexity is fitted over the faces, 5 for each stud and 6 for the plate: 4 gives 86, 16 gives
  // 1286.
  ioState.SetComplexityN(5 * studs * studs + 6);
}

BENCHMARK_CAPTURE(RunPhase, supports, Supports)
    ->DenseRange(4, 16, 4)
    ->Complexity(benchmark::oNLogN)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(RunPhase, frontiers, Frontiers)
    ->DenseRange(4, 16, 4)
    ->Complexity(benchmark::oNLogN)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(RunPhase, skeleton, Skeleton)
    ->DenseRange(4, 16, 4)
    ->Complexity(benchmark::oNLogN)
    ->Unit(benchmark::kMillisecond);
// Takes far smaller plates than the other phases: 11, 26 and 51 faces.
BENCHMARK_CAPTURE(RunPhase, building, Building)
    ->DenseRange(1, 3, 1)
    ->Complexity(benchmark::oNLogN)
    ->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
