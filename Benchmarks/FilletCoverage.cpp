// How many sharp edges of real parts can be rounded, each with the largest radius between 0.1 and 0.5 % of the part's
// diagonal that fits: share of the edges, mean share of the largest radius, and whether the result is sound.
#include <benchmark/benchmark.h>
#include <BRepBndLib.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <cmath>
#include <filesystem>

#include "Geometry/Factory.h"
#include "Operators/FilletShape.h"
#include "Support/Parts.h"
#include "Topology/Body.h"
#include "Topology/OcctBridge.h"

namespace {

void Coverage(benchmark::State& state, const std::string& part) {
  QORGeoFactory factory;
  const TopoDS_Shape solid = QOROcctBridge::ToOcct(Parts::Read(&factory, part));
  Bnd_Box box;
  BRepBndLib::Add(solid, box);
  const double size = std::sqrt(box.SquareExtent());
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(solid, TopAbs_EDGE, edges);
  QORFilletWish wish{{}, 0.005 * size, 0.001 * size};
  for (int i = 1; i <= edges.Extent(); i++) wish.edges.push_back(edges(i));

  QORFilletOutcome outcome;
  for (auto _ : state) outcome = QORFilletShape(solid, {wish});
  double rounded = 0, share = 0;
  for (const double radius : outcome.radii[0])
    if (radius > 0) rounded++, share += radius / wish.largest;
  bool sound = BRepCheck_Analyzer(outcome.shape).IsValid();
  for (TopExp_Explorer it(outcome.shape, TopAbs_SHELL); it.More(); it.Next())
    sound = sound && BRep_Tool::IsClosed(it.Current());
  state.counters["edges"] = rounded + double(outcome.faults.size());
  state.counters["rounded %"] = 100 * rounded / (rounded + double(outcome.faults.size()));
  state.counters["radius %"] = rounded > 0 ? 100 * share / rounded : 0;
  state.counters["sound"] = sound;
}

}  // namespace

int main(int count, char** arguments) {
  benchmark::Initialize(&count, arguments);
  for (const std::string& part : Parts::List())
    benchmark::RegisterBenchmark(std::filesystem::path(part).stem().c_str(), Coverage, part)
        ->Iterations(1)
        ->Unit(benchmark::kSecond);
  benchmark::RunSpecifiedBenchmarks();
}
