// The automatic fillet beside the bare OCCT fillet, on all edges of a box and of plates with more and more studs; up to
// 2,006 faces by itself, since the bare one takes minutes there.
#include "QORTopAutoFillet.h"

#include <BRepFilletAPI_MakeFillet.hxx>
#include <TopoDS.hxx>

#include "BesideOcct.h"
#include "Topology/OcctBridge.h"

static QORBody* MakePart(benchmark::State& ioState, QORGeoFactory* iFactory) {
  const int studs = int(ioState.range(0));
  QORBody* const part = studs ? Shapes::StuddedPlate(iFactory, studs) : Shapes::Box(iFactory, 10, 20, 30);
  QORListPtrQORCell faces;
  part->GetCells(2, faces);
  ioState.counters["faces"] = faces.Size();
  return part;
}

static constexpr double kRadius = 0.2;

static QORBody* Round(QORBody* iPart) {
  return RunOnce(QORCreateTopAutoFillet(iPart->GetFactory(), QORTopData(), iPart, kRadius, kRadius));
}

static void BesideOcct(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORBody* const part = MakePart(ioState, &factory);
  QORListPtrQORCell edges;
  part->GetCells(1, edges);
  Compare(
      ioState, [&] { return Round(part); },
      [&] {
        BRepFilletAPI_MakeFillet fillet(QOROcctBridge::ToOcct(part));
        for (QORCell* edge : edges) fillet.Add(kRadius, TopoDS::Edge(QOROcctBridge::ToOcct(edge)));
        fillet.Build();
        if (!fillet.IsDone()) ioState.SkipWithError("the bare fillet fails");
      });
}
BENCHMARK(BesideOcct)->ArgName("studs")->Arg(0)->Arg(2)->Arg(4)->Arg(6)->Unit(benchmark::kMillisecond);

static void Growth(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORBody* const part = MakePart(ioState, &factory);
  for (auto _ : ioState) factory.Remove(Round(part), 1);
}
BENCHMARK(Growth)->ArgName("studs")->Arg(5)->Arg(10)->Arg(20)->Iterations(1)->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
