// The automatic fillet beside the bare OCCT fillet, on all edges of a box and of plates with more and more studs; up to
// 2,006 faces by itself, since the bare one takes minutes there. How its time grows with the faces, there and on
// plates full of hard places.
#include "QORTopAutoFillet.h"

#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakeWedge.hxx>
#include <TopoDS.hxx>

#include <cmath>
#include <map>

#include "BesideOcct.h"
#include "SharpEdges.h"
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

/// On each field a block with a ledge lower than the ball, a post that touches its wall, a fin thinner than the ball,
/// and a pyramid whose foot runs into it. No two fields have the same measures: nothing is known from the one before.
static QORBody* HardPlate(QORGeoFactory* iFactory, int iCount) {
  TopTools_ListOfShape plate, things;
  plate.Append(BRepPrimAPI_MakeBox(gp_Pnt(0, 0, -5), 14. * iCount, 14. * iCount, 5).Shape());
  for (int i = 0; i < iCount * iCount; i++) {
    const double x = 14. * (i % iCount) + 3, y = 14. * (i / iCount) + 3, more = 0.3 * std::fmod(0.618 * i, 1);
    const auto at = [&](double right, double back) { return gp_Pnt(x + right, y + back, 0); };
    things.Append(BRepPrimAPI_MakeBox(at(0, 0), 5, 5 + more, 3 + more).Shape());
    things.Append(BRepPrimAPI_MakeBox(at(-1.5 - more, 0), 2, 3, 0.1).Shape());
    things.Append(BRepPrimAPI_MakeCylinder(gp_Ax2(at(5, 1.5), gp::DZ()), 1.5, 2 + more).Shape());
    things.Append(BRepPrimAPI_MakeBox(at(1 + more, -2), 0.3, 3, 3 + more).Shape());
    things.Append(BRepPrimAPI_MakeWedge(gp_Ax2(at(1, 8.5), -gp::DY(), gp::DX()), 4, 3 + more, 4, 2, 2, 2, 2).Shape());
  }
  BRepAlgoAPI_Fuse fuse;
  fuse.SetArguments(plate), fuse.SetTools(things);
  fuse.Build();
  fuse.SimplifyResult();
  return Shapes::FromOcct(iFactory, fuse.Shape());
}

/// Processor time with that of the workers: for each edge, and as a power of the faces since the smallest of its kind.
static void Growth(benchmark::State& ioState, QORBody* (*iMake)(QORGeoFactory*, int)) {
  QORGeoFactory factory;
  QORBody* const part = iMake(&factory, int(ioState.range(0)));
  const double faces = part->GetFaces().Size(), start = CpuSeconds();
  for (auto _ : ioState) Round(part);
  const double seconds = CpuSeconds() - start;
  static std::map<decltype(iMake), std::pair<double, double>> smallest;
  const auto [fewest, least] = smallest.try_emplace(iMake, faces, seconds).first->second;
  ioState.counters["faces"] = faces;
  ioState.counters["ms/edge"] = 1e3 * seconds / SharpEdges(part).Size();
  if (faces > fewest) ioState.counters["power"] = std::log(seconds / least) / std::log(faces / fewest);
}
BENCHMARK_CAPTURE(Growth, plain, Shapes::StuddedPlate)
    ->ArgName("studs")
    ->Arg(5)
    ->Arg(10)
    ->Arg(20)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Growth, hard, HardPlate)
    ->ArgName("fields")
    ->Arg(2)
    ->Arg(4)
    ->Arg(7)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
