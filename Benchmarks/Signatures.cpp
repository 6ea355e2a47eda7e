// Faces of similar bodies, for bodies of growing size. Beyond the sampling of the signatures the time for each face
// should stay flat.
#include <benchmark/benchmark.h>

#include <memory>

#include "Base/Configuration.h"
#include "Base/Trace.h"
#include "Operators/Assemble.h"
#include "QORTopFacesMapInSimilarBodies.h"
#include "Signatures/ShapeLibrary.h"
#include "Support/Shapes.h"

namespace {

QORBody* Without(QORBody* iPlate, QORBody* iBlock) {
  const std::unique_ptr<QORTopOperator> cut(
      QORPGMCreateDynBoolean(iPlate->GetFactory(), QORTopData(), 3, iPlate, iBlock));
  cut->Run();
  return cut->GetResult();
}

/// A plate with n x n studs, 5 n² + 6 faces, and a copy of it.
struct Plates {
  QORGeoFactory factory;
  QORSoftwareConfiguration newest;
  QORTopData data{&newest};
  QORBody *plate, *copy;
  int faces;

  Plates(benchmark::State& iState, bool iAreChanged) {
    QORVUXOutput::SetCurrent(nullptr);
    plate = Shapes::StuddedPlate(&factory, int(iState.range(0)));
    copy = Shapes::Moved(&factory, plate, {3, 4, 5}, {1, 2, 3}, 0.8);
    if (iAreChanged) {  // a pocket below, which the copy does not have; and a corner that the plate alone has
      copy = Shapes::Moved(&factory, Without(plate, Shapes::Box(&factory, 2, 2, 10, {-1, -1, -7})), {3, 4, 5},
                           {1, 2, 3}, 0.8);
      plate = Without(plate, Shapes::Box(&factory, 3, 4, 2, {12, 15, -6}));
    }
    int vertices, edges, volumes;
    plate->GetNbCells(vertices, edges, faces, volumes);
  }
  std::unique_ptr<QORTopFacesMapInSimilarBodies> CreateMap() {
    return std::unique_ptr<QORTopFacesMapInSimilarBodies>(
        QORCreateTopFacesMapInSimilarBodies(&factory, &data, plate, copy));
  }
  void CountPerFace(benchmark::State& ioState) const {
    ioState.counters["per face"] = benchmark::Counter(faces * double(ioState.iterations()),
                                                      benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
  }
};

void Sampling(benchmark::State& ioState) {
  Plates plates(ioState, false);
  QORListPtrQORCell all;
  plates.plate->GetCells(2, all);
  for (auto _ : ioState) {
    ShapeLibrary* library = ShapeLibrary::New(10000, 32, &plates.data);
    library->AddBody(plates.plate);
    library->MeasureFaces(plates.plate, all);
    library->Release();
  }
  plates.CountPerFace(ioState);
}

void MovedCopy(benchmark::State& ioState) {
  Plates plates(ioState, false);
  for (auto _ : ioState) plates.CreateMap()->Run();
  plates.CountPerFace(ioState);
}

/// Further runs of one operator: the first one has done the sampling.
void ChangedCopyBeyondSampling(benchmark::State& ioState) {
  Plates plates(ioState, true);
  const auto map = plates.CreateMap();
  map->Run();
  for (auto _ : ioState) map->Run();
  plates.CountPerFace(ioState);
}

}  // namespace

// 86, 986 and 4811 faces.
BENCHMARK(Sampling)->Arg(4)->Arg(14)->Arg(31)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(MovedCopy)->Arg(4)->Arg(14)->Arg(31)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(ChangedCopyBeyondSampling)->Arg(4)->Arg(14)->Arg(31)->Unit(benchmark::kMillisecond)->UseRealTime();

BENCHMARK_MAIN();
