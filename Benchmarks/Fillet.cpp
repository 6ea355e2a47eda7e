// Fillets beside the bare OCCT fillet on the same edges: a box, plates with more and more studs, and a real gear where
// there is one; and a single edge on a plate of 2,000 faces.
#include "Operators/Fillet.h"

#include <benchmark/benchmark.h>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <TopoDS.hxx>
#include <memory>

#include "Support/Parts.h"
#include "Support/Shapes.h"
#include "Topology/OcctBridge.h"

namespace {

// The edges are those of the body, to be rounded with one radius. A null body means that there is
// nothing to measure.
struct Example {
  QORBody* body = nullptr;
  QORListPtrQOREdge edges;
  double radius = 0;
};

// The number chooses the body: 0 a box with radius 6, above 0 a studded plate with radius 0.5,
// below 0 a part from the list. If several parts match, the last one read is taken; if none does,
// the body stays null.
Example Make(QORGeoFactory* factory, int studs) {
  Example example;
  if (studs == 0) {
    example = {Shapes::Box(factory, 100, 60, 40), {}, 6};
  } else if (studs > 0) {
    example = {Shapes::StuddedPlate(factory, studs), {}, 0.5};
  } else {
    for (const std::string& part : Parts::List())
      if (part.find("30419") != std::string::npos) example = {Parts::Read(factory, part), {}, 0.145082};
  }
  if (!example.body) return example;
  QORListPtrQORCell cells;
  example.body->GetCells(1, cells);
  for (QORCell* cell : cells) {
    QORMathVector way;
    // The direction at the start stands for the whole edge. With a unit tangent an upright gives 1
    // and a level edge 0, so 0.5 parts them clearly. Box and part keep all their edges.
    cell->CastToEdge()->EvalTangentAtVertex(cell->CastToEdge()->GetStartVertex(), way);
    // Of a studded plate the uprights: the bare fillet cannot do all.
    if (studs <= 0 || std::abs(way[2]) > 0.5) example.edges.Append(cell->CastToEdge());
  }
  return example;
}

void Fillet(benchmark::State& state) {
  QORGeoFactory factory;
  const Example example = Make(&factory, int(state.range(0)));
  if (!example.body) return state.SkipWithError("no parts here");
  // Radius and list live outside the loop because the list holds only the address of the radius,
  // which each ribbon needs again.
  QORDynFilletRadius radius(example.radius);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  for (auto _ : state) {
    QORDynEdgeFilletRibbon ribbon(example.edges, radii, 1, {});
    const std::unique_ptr<QORDynAdvancedFillet> fillet(QORCreateDynAdvancedFillet(&factory, {}, example.body));
    fillet->Append(&ribbon);
    fillet->Run();
    // Without this the results would pile up in the factory from one round to the next. The time
    // for it is part of what is measured.
    factory.Remove(fillet->GetResult(), 1);
  }
}

void BareFillet(benchmark::State& state) {
  QORGeoFactory factory;
  const Example example = Make(&factory, int(state.range(0)));
  if (!example.body) return state.SkipWithError("no parts here");
  // Converted before the loop, so that the time for the body does not count against the bare
  // fillet.
  const TopoDS_Shape shape = QOROcctBridge::ToOcct(example.body);
  for (auto _ : state) {
    // Made anew in each round, since it collects edges and keeps its result. The edges added have
    // to be edges of the shape it was made with.
    BRepFilletAPI_MakeFillet fillet(shape);
    for (QOREdge* edge : example.edges) fillet.Add(example.radius, TopoDS::Edge(QOROcctBridge::ToOcct(edge)));
    fillet.Build();
    if (!fillet.IsDone()) state.SkipWithError("the bare fillet fails");
  }
}

// What one edge costs on a large part shows what is done for all of its faces.
void OneEdge(benchmark::State& state) {
  QORGeoFactory factory;
  QORBody* const plate = Shapes::StuddedPlate(&factory, 20);
  QORDynFilletRadius radius(0.5);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORListPtrQOREdge edge;
  // Found once, before the clock runs: the search for the edge is no part of the fillet.
  edge.Append(Shapes::EdgeAt(plate, {3, 3, 1.5}));
  for (auto _ : state) {
    QORDynEdgeFilletRibbon ribbon(edge, radii, 1, {});
    const std::unique_ptr<QORDynAdvancedFillet> fillet(QORCreateDynAdvancedFillet(&factory, {}, plate));
    fillet->Append(&ribbon);
    fillet->Run();
    factory.Remove(fillet->GetResult(), 1);
  }
}

void BareOneEdge(benchmark::State& state) {
  QORGeoFactory factory;
  QORBody* const plate = Shapes::StuddedPlate(&factory, 20);
  const TopoDS_Shape shape = QOROcctBridge::ToOcct(plate);
  // The same plate, place and radius as in OneEdge. Here the edge too is converted beforehand, so
  // the loop holds nothing but the fillet.
  const TopoDS_Edge edge = TopoDS::Edge(QOROcctBridge::ToOcct(Shapes::EdgeAt(plate, {3, 3, 1.5})));
  for (auto _ : state) {
    BRepFilletAPI_MakeFillet fillet(shape);
    fillet.Add(0.5, edge);
    fillet.Build();
    if (!fillet.IsDone()) state.SkipWithError("the bare fillet fails");
  }
}

BENCHMARK(OneEdge)->Unit(benchmark::kMillisecond);
BENCHMARK(BareOneEdge)->Unit(benchmark::kMillisecond);
// Both fillets get the same numbers, so that their rows can be compared: the box, two plates and,
// with -1, the part.
BENCHMARK(Fillet)->ArgName("studs")->Arg(0)->Arg(2)->Arg(6)->Arg(-1)->Unit(benchmark::kMillisecond);
BENCHMARK(BareFillet)->ArgName("studs")->Arg(0)->Arg(2)->Arg(6)->Arg(-1)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
