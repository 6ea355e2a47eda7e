// Offsets, sweeps and projections beside the bare algorithm of OCCT on the same shapes, for shapes of growing size.
#include <BRepOffsetAPI_NormalProjection.hxx>
#include <BRepOffset_MakeOffset.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepPrimAPI_MakeRevol.hxx>
#include <BRepProj_Projection.hxx>
#include <optional>

#include "BesideOcct.h"
#include "Operators/Offset.h"
#include "Operators/Projection.h"
#include "Operators/Sweep.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"
#include "Topology/OcctBridge.h"

/// A plate with studs, all faces outwards.
static void Offset(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORBody* plate = Shapes::StuddedPlate(&factory, int(ioState.range(0)));
  Compare(
      ioState,
      [&] {
        QORVUXJournalList journal;
        return RunOnce(new QORThickPlus(QORTopData(nullptr, &journal), plate, -0.1));
      },
      [&] {
        BRepOffset_MakeOffset offset(QOROcctBridge::ToOcct(plate), 0.1, 1e-4, BRepOffset_Skin, false, false,
                                     GeomAbs_Intersection);
        return offset.Shape();
      });
}
BENCHMARK(Offset)->Arg(1)->Arg(4)->Arg(9)->Unit(benchmark::kMillisecond);

static QORBody* Zigzag(QORGeoFactory* iFactory, int iCount) {
  std::vector<QORMathPoint> corners;
  for (int i = 0; i <= iCount; i++) corners.push_back({double(i), i % 2 ? 1. : 0., 0});
  return Shapes::Polyline(iFactory, corners);
}

/// A zigzag wire swept to a folded screen.
static void Prism(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORBody* wire = Zigzag(&factory, int(ioState.range(0)));
  Compare(
      ioState,
      [&] {
        QORVUXJournalList journal;
        return RunOnce(
            QORCreateTopPrism(&factory, QORTopData(nullptr, &journal), wire, QORMathDirection(0, 0, 1), 0, 5));
      },
      [&] { return BRepPrimAPI_MakePrism(QOROcctBridge::ToOcct(wire), gp_Vec(0, 0, 5)).Shape(); });
}
BENCHMARK(Prism)->Arg(10)->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond);

/// The same wire turned to a bellows, by an angle in degrees. Each round has wires of its own: both sides leave
/// p-curves on the profile, which later rounds would have to pass.
static void Revol(benchmark::State& ioState) {
  std::optional<QORGeoFactory> factory;
  QORBody *wire = nullptr, *other = nullptr;
  auto prepare = [&] {
    factory.emplace();
    wire = Zigzag(&*factory, int(ioState.range(0)));
    other = Zigzag(&*factory, int(ioState.range(0)));
  };
  const double angle = double(ioState.range(1));
  const gp_Ax1 axis(gp_Pnt(0, -5, 0), gp_Dir(1, 0, 0));
  Compare(
      ioState,
      [&] {
        QORVUXJournalList journal;
        const QORMathAxis turning(QORMathPoint(0, -5, 0), QORMathDirection(1, 0, 0));
        return RunOnce(QORCreateTopRevol(&*factory, QORTopData(nullptr, &journal), wire, turning, 0, angle));
      },
      [&] { return BRepPrimAPI_MakeRevol(QOROcctBridge::ToOcct(other), axis, angle * M_PI / 180).Shape(); }, prepare);
}
BENCHMARK(Revol)->ArgsProduct({{10, 100, 1000}, {90, 360}})->Unit(benchmark::kMillisecond);

/// A line across all studs of a plate, straight down.
static void ProjectionAlong(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORBody* plate = Shapes::StuddedPlate(&factory, int(ioState.range(0)));
  const QORMathPoint middle = Measures::Middle(plate);
  QORBody* wire =
      Shapes::Polyline(&factory, {middle + QORMathVector(-1000, -990, 50), middle + QORMathVector(1000, 1010, 50)});
  const QORMathDirection down(0, 0, -1);
  Compare(
      ioState,
      [&] {
        QORVUXJournalList journal;
        return RunOnce(QORCreateTopProject(&factory, QORTopData(nullptr, &journal), wire, plate, &down));
      },
      [&] {
        return BRepProj_Projection(QOROcctBridge::ToOcct(wire), QOROcctBridge::ToOcct(plate), gp_Dir(0, 0, -1)).Shape();
      });
}
BENCHMARK(ProjectionAlong)->Arg(1)->Arg(4)->Arg(9)->Unit(benchmark::kMillisecond);

/// A polyline above a free-form face, square to it.
static void ProjectionNormal(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORBody* face = Shapes::SplineFace(&factory);
  std::vector<QORMathPoint> corners;
  for (int i = 0; i <= ioState.range(0); i++)
    corners.push_back({5 + 10. * i / double(ioState.range(0)), i % 2 ? 8. : 12., 5});
  QORBody* wire = Shapes::Polyline(&factory, corners);
  Compare(
      ioState,
      [&] {
        QORVUXJournalList journal;
        return RunOnce(QORCreateTopProject(&factory, QORTopData(nullptr, &journal), wire, face));
      },
      [&] {
        BRepOffsetAPI_NormalProjection projection(QOROcctBridge::ToOcct(face));
        projection.Add(QOROcctBridge::ToOcct(wire));
        projection.Build();
        return projection.Shape();
      });
}
BENCHMARK(ProjectionNormal)->Arg(1)->Arg(10)->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
