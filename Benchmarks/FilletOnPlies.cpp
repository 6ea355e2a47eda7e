// The fillet on plies beside the bare OCCT fillet, on shapes whose edges that one rounds in a single call; and how much
// of real parts is rounded, with radii from 0.1 to 0.5 % of their diagonal, and how much of that with the nominal one.
#include "QORTopAutoFilletOnPlies.h"

#include <benchmark/benchmark.h>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <TopoDS.hxx>
#include <filesystem>
#include <memory>

#include "Maths/Boxes.h"
#include "Support/Measures.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"
#include "Topology/Journal.h"
#include "Topology/OcctBridge.h"
#include "Topology/Queries.h"
#include "Topology/Smoothness.h"

namespace {

// A null body means that the example isn't to be had here; both benchmarks then skip it with an
// error.
struct Example {
  QORBody* body;
  double radius;
};

// The numbers are those of DenseRange at the end, 0 to 2. Any number but 0 and 1 leads to the
// search among the parts, where the first path that matches wins.
Example Make(QORGeoFactory* factory, int number) {
  if (number == 0) return {Shapes::Box(factory, 100, 60, 40), 5};
  if (number == 1) return {Shapes::BentSheet(factory), .5};
  for (const std::string& part : Parts::List())
    if (part.find("30419") != std::string::npos) return {Parts::Read(factory, part), 0.145082};
  return {nullptr, 0};
}

std::unique_ptr<QORTopAutoFilletOnPlies> Create(QORGeoFactory* factory, QORBody* body, double smallest, double largest,
                                                QORVUXJournalList* journal = nullptr) {
  const double radii[] = {smallest, largest};
  return std::unique_ptr<QORTopAutoFilletOnPlies>(
      QORCreateTopAutoFilletOnPlies(factory, QORTopData(nullptr, journal), body, radii, radii, {}));
}

// Convex edges come first, then concave ones. It asks the operator before any run, so these are
// edges of the body as it was given.
QORListPtrQOREdge SharpEdges(QORTopAutoFilletOnPlies& fillet) {
  QORListPtrQOREdge convex, concave;
  fillet.GetEdgesToFillet(convex, concave);
  convex.Append(concave);
  return convex;
}

void FilletOnPlies(benchmark::State& state) {
  QORGeoFactory factory;
  const Example example = Make(&factory, int(state.range(0)));
  if (!example.body) return state.SkipWithError("no parts here");
  for (auto _ : state) {
    // The nominal radius lies in the middle of the range: 5 for the box gives 4.5 to 5.5. The
    // operator is made anew in each round, so its making is timed too.
    const auto fillet = Create(&factory, example.body, .9 * example.radius, 1.1 * example.radius);
    fillet->Run();
    if (fillet->GetRemainingSharpEdgesCount()) state.SkipWithError("edges stay sharp");
    // The factory outlives the rounds, so without this their results would pile up in it.
    factory.Remove(fillet->GetResult(), 1);
  }
}

void BareFillet(benchmark::State& state) {
  QORGeoFactory factory;
  const Example example = Make(&factory, int(state.range(0)));
  if (!example.body) return state.SkipWithError("no parts here");
  const TopoDS_Shape shape = QOROcctBridge::ToOcct(example.body);
  // This operator is never run. It only names the edges, outside the timed loop, so that its radii
  // 1 and 2 round nothing; the bare fillet takes the example's own radius.
  const QORListPtrQOREdge edges = SharpEdges(*Create(&factory, example.body, 1, 2));
  for (auto _ : state) {
    BRepFilletAPI_MakeFillet fillet(shape);
    for (QOREdge* edge : edges) fillet.Add(example.radius, TopoDS::Edge(QOROcctBridge::ToOcct(edge)));
    fillet.Build();
    if (!fillet.IsDone()) state.SkipWithError("the bare fillet fails");
  }
}

// Only an edge between exactly two faces can be sharp; a free border counts as not sharp. The list
// of faces counts from 1.
bool IsSharp(QOREdge* edge, QORBody* body) {
  QORListPtrQORFace faces;
  TopologicalBasic::GetBnddFaces(edge, body, faces);
  return faces.Size() == 2 && QORIsSharp(edge, faces[1], faces[2]);
}

// An edge counts as rounded when no sharp piece of it is left.
void Coverage(benchmark::State& state, const std::string& part) {
  QORGeoFactory factory;
  QORBody* const body = Parts::Read(&factory, part);
  QORMathBox box;
  body->GetBox(box);
  for (auto _ : state) {
    // Declared before the fillet that writes to it, so that it is destroyed after it.
    QORVUXJournalList journal;
    // A diagonal of 200 gives radii from 0.2 to 1.
    const auto fillet = Create(&factory, body, .001 * box.GetDiagonal(), .005 * box.GetDiagonal(), &journal);
    const QORListPtrQOREdge edges = SharpEdges(*fillet);
    fillet->Run();
    QORBody* const result = fillet->GetResult();
    int rounded = 0;
    for (QOREdge* edge : edges) {
      QORListPtrQORGeometry images;
      journal.FindLasts(edge, images);
      // Images that are no edges, such as faces, don't count as sharp. An edge without any image
      // counts as rounded, since none_of holds for an empty list.
      rounded += std::ranges::none_of(images, [&](QORGeometry* image) {
        auto* const left = dynamic_cast<QOREdge*>(image);
        return left && IsSharp(left, result);
      });
    }
    state.counters["edges"] = edges.Size();
    state.counters["rounded %"] = 100. * rounded / edges.Size();
    QORListPtrQORFace nominal, others, none;
    fillet->GetFacesCreatedByRun(nominal, others, none);
    // With 6 nominal faces and 2 others this is 75. The 1 keeps the divisor from zero when the run
    // made neither, which gives 0. The third list is left out of the share.
    state.counters["nominal %"] = 100. * nominal.Size() / std::max(1, nominal.Size() + others.Size());
    state.counters["sound"] = Measures::IsValid(result);
  }
}

BENCHMARK(FilletOnPlies)->ArgName("example")->DenseRange(0, 2)->Unit(benchmark::kMillisecond);
BENCHMARK(BareFillet)->ArgName("example")->DenseRange(0, 2)->Unit(benchmark::kMillisecond);

}  // namespace

int main(int count, char** arguments) {
  benchmark::Initialize(&count, arguments);
  // The parts are known only at run time, so they are registered here, before the run starts. One
  // iteration is enough, since the counters matter more than the time.
  for (const std::string& part : Parts::List())
    benchmark::RegisterBenchmark(("Coverage/" + std::filesystem::path(part).stem().string()).c_str(), Coverage, part)
        ->Iterations(1)
        ->Unit(benchmark::kSecond);
  benchmark::RunSpecifiedBenchmarks();
}
