// What the kernel adds to the algorithms of OCCT: time and memory per face for bodies of growing size, and the share of
// the frame (copies, body, journal) in the time of whole operators. All should stay flat.
#include <benchmark/benchmark.h>
#include <malloc.h>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <gp.hxx>

#include <memory>

#include "BesideOcct.h"
#include "Maths/LinePlaneFrame.h"
#include "Support/Shapes.h"
#include "Support/Topology/Runs.h"
#include "Topology/BodyBuilding.h"
#include "Topology/Journal.h"
#include "Topology/OcctBridge.h"

// GetNbCells fills all four counts at once, and only the faces serve here, as the size by which
// costs are divided.
static int FacesOf(QORBody* iBody) {
  int vertices, edges, faces, volumes;
  iBody->GetNbCells(vertices, edges, faces, volumes);
  return faces;
}

/// A plate with n x n studs: 5 n² + 6 faces.
static void BodyFromShape(benchmark::State& ioState) {
  QORGeoFactory source;
  QORBody* plate = Shapes::StuddedPlate(&source, int(ioState.range(0)));
  const TopoDS_Shape shape = QOROcctBridge::ToOcct(plate);
  for (auto _ : ioState) {
    ioState.PauseTiming();
    auto factory = std::make_unique<QORGeoFactory>();
    // Without geometry and mesh, the copy has new topology over shared curves and surfaces. So
    // each round hands CreateBody a shape that no earlier round has converted, and the copying
    // stays outside the timing.
    const TopoDS_Shape fresh = BRepBuilderAPI_Copy(shape, false, false).Shape();
    ioState.ResumeTiming();
    benchmark::DoNotOptimize(QOROcctBridge::CreateBody(factory.get(), fresh));
    ioState.PauseTiming();
    // The body goes with its factory while the clock stands, so tearing it down is not counted as
    // conversion.
    factory.reset();
    ioState.ResumeTiming();
  }
  // The factory is made after this reading and still lives at the next one, so its own heap memory
  // counts along with that of the body.
  const size_t before = mallinfo2().uordblks;
  QORGeoFactory factory;
  QOROcctBridge::CreateBody(&factory, shape);
  ioState.counters["bytes per face"] = double(mallinfo2().uordblks - before) / FacesOf(plate);
  // An inverted rate is seconds per face: 86 faces in 100 rounds that take 0.43 s give 50 µs.
  ioState.counters["per face"] = benchmark::Counter(FacesOf(plate) * double(ioState.iterations()),
                                                    benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}
BENCHMARK(BodyFromShape)->Arg(4)->Arg(9)->Arg(20)->Unit(benchmark::kMillisecond);

// The frame is what remains of the processor time once the time inside OCCT's algorithms is taken
// off. Whatever the loop does counts towards it, also creating the operator and removing its
// result.
template <class Create>
static void MeasureFrame(benchmark::State& ioState, QORGeoFactory& ioFactory, QORBody* iBody, Create iCreate) {
  const double before = Runs::TimeInAlgorithms();
  const std::clock_t start = std::clock();
  for (auto _ : ioState) {
    QORVUXJournalList journal;
    std::unique_ptr<QORTopOperator> run(iCreate(QORTopData(nullptr, &journal)));
    run->Run();
    // Taking each result out again keeps the factory from filling up with bodies from round to
    // round.
    ioFactory.Remove(run->GetResult(), 1);
  }
  const double algorithm = Runs::TimeInAlgorithms() - before;
  const double frame = double(std::clock() - start) / CLOCKS_PER_SEC - algorithm;
  // With 2.2 s in all and 2 s of them in algorithms, the frame is 0.2 s, or 10 %. Over 10 rounds
  // and 86 faces that makes about 233 µs per face.
  ioState.counters["frame in % of OCCT"] = 100 * frame / algorithm;
  ioState.counters["us per face"] = 1e6 * frame / double(ioState.iterations()) / FacesOf(iBody);
}

static void Cut(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORBody* plate = Shapes::StuddedPlate(&factory, int(ioState.range(0)));
  QORBody* tool = Shapes::Box(&factory, 3, 3, 20, {-1, -1, -10});
  MeasureFrame(ioState, factory, plate, [&](const QORTopData& d) { return Runs::Cut(&factory, d, plate, tool); });
}
BENCHMARK(Cut)->Arg(4)->Arg(9)->Arg(20)->Unit(benchmark::kMillisecond);

static void Fillet(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORBody* plate = Shapes::StuddedPlate(&factory, int(ioState.range(0)));
  QORListPtrQOREdge edges;
  // One edge is rounded whatever the size of the plate, while the time per face is still taken
  // over all its faces.
  edges.Append(Shapes::EdgeAt(plate, {0, 0, -2.5}));
  MeasureFrame(ioState, factory, plate,
               [&](const QORTopData& d) { return Runs::Fillet(&factory, d, plate, edges, 1); });
}
BENCHMARK(Fillet)->Arg(4)->Arg(9)->Arg(20)->Unit(benchmark::kMillisecond);

static void Copy(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORBody* plate = Shapes::StuddedPlate(&factory, int(ioState.range(0)));
  Compare(
      ioState,
      [&] {
        QORCloneManager copies(&factory);
        copies.Add(plate);
        copies.Run();
        return static_cast<QORBody*>(copies.GetClone(plate));
      },
      [&] { return BRepBuilderAPI_Copy(QOROcctBridge::ToOcct(plate)).Shape(); });
}
BENCHMARK(Copy)->Arg(4)->Arg(9)->Arg(20)->Unit(benchmark::kMillisecond);

static void Turn(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORBody* plate = Shapes::StuddedPlate(&factory, int(ioState.range(0)));
  const QORMathTransformation turn(QORMathLine(QORMathPoint(0, 0, 0), QORMathDirection(0, 0, 1)), 0.7);
  gp_Trsf bareTurn;
  bareTurn.SetRotation(gp::OZ(), 0.7);
  // Both sides turn by 0.7 about the z axis. The last argument makes OCCT copy the geometry;
  // otherwise a rigid motion would merely set a new location on the shape.
  Compare(
      ioState,
      [&] {
        QORTransfoManager images(turn, &factory);
        images.Add(plate);
        images.Run();
        return static_cast<QORBody*>(images.ReadImage(plate));
      },
      [&] { return BRepBuilderAPI_Transform(QOROcctBridge::ToOcct(plate), bareTurn, true).Shape(); });
}
BENCHMARK(Turn)->Arg(4)->Arg(9)->Arg(20)->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
