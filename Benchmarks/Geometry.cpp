// Places on curves and surfaces beside what OCCT offers for them, on splines with more and more knots.
#include <benchmark/benchmark.h>

#include <BRepBndLib.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <Bnd_OBB.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <GeomAPI_PointsToBSplineSurface.hxx>
#include <GeomAPI_ProjectPointOnSurf.hxx>
#include <Geom_BSplineSurface.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <cmath>

#include "Geometry/CurveInterpolation.h"
#include "Geometry/OcctBoxes.h"
#include "Geometry/OcctGeometry.h"
#include "Geometry/PointOnGeometry.h"

// The points lie 1 apart in both directions, with heights between -1 and 1. The surface has degree
// 3 both ways and approximates them to 1e-3, rather than passing exactly through them.
static Handle(Geom_BSplineSurface) Waves(int iPoints) {
  TColgp_Array2OfPnt points(1, iPoints, 1, iPoints);
  for (int i = 1; i <= iPoints; i++)
    for (int j = 1; j <= iPoints; j++) points(i, j) = gp_Pnt(i, j, std::sin(0.7 * i) * std::cos(0.5 * j));
  return GeomAPI_PointsToBSplineSurface(points, 3, 3, GeomAbs_C2, 1e-3).Surface();
}

// The fractional parts scatter the places over the whole grid, and the same round gives the same
// place to both benchmarks. With 5 points, round 1 gives x = 1 + 0.618 * 4 = 3.472 and y = 1 +
// 0.414 * 4 = 2.656. At height 0.5 a place may also lie below a crest.
static gp_Pnt Above(int iPoints, int iRound) {
  return gp_Pnt(1 + std::fmod(iRound * 0.618, 1) * (iPoints - 1), 1 + std::fmod(iRound * 0.414, 1) * (iPoints - 1),
                0.5);
}

static void NearestPlace(benchmark::State& state) {
  QORGeoFactory factory;
  const int points = int(state.range(0));
  QORSurface* surface = QOROcctGeometry::FindOrCreate(&factory, Waves(points));
  // Made once, outside the loop: only moving the point and asking for the distance are timed. The
  // OCCT benchmark below builds its projection anew for each point.
  QORInclusionPtSru inclusion(&factory, nullptr, {}, surface, 10);
  int round = 0;
  for (auto _ : state) {
    inclusion.SetPoint(QORFromOcct(Above(points, round++)));
    benchmark::DoNotOptimize(inclusion.GetDistance(1));
  }
}
BENCHMARK(NearestPlace)->Arg(5)->Arg(15)->Arg(40);

static void NearestPlaceOcct(benchmark::State& state) {
  const int points = int(state.range(0));
  const Handle(Geom_BSplineSurface) surface = Waves(points);
  int round = 0;
  for (auto _ : state)
    benchmark::DoNotOptimize(GeomAPI_ProjectPointOnSurf(Above(points, round++), surface).LowerDistance());
}
BENCHMARK(NearestPlaceOcct)->Arg(5)->Arg(15)->Arg(40);

static void Interpolation(benchmark::State& state) {
  QORMathSetOfPointsND points(3);
  for (int i = 0; i < state.range(0); i++) points.AddPoint(QORMathPoint(i, std::sin(0.3 * i), std::cos(0.2 * i)));
  for (auto _ : state) {
    // Making the curve and asking for its derivatives are both timed, so the solving counts in
    // whichever of them it happens.
    QORQuinticInterpolation curve(nullptr, nullptr, points);
    benchmark::DoNotOptimize(curve.GetFirstDerivatives());
  }
}
BENCHMARK(Interpolation)->Arg(10)->Arg(100)->Arg(1000);

static void InterpolationOcct(benchmark::State& state) {  // of degree 3
  const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, int(state.range(0)));
  // OCCT's array counts from 1, so these points lie on the same curve as above, but one step
  // further on.
  for (int i = 1; i <= points->Length(); i++) points->SetValue(i, gp_Pnt(i, std::sin(0.3 * i), std::cos(0.2 * i)));
  for (auto _ : state) {
    // Not periodic; 1e-7 is the tolerance for telling points apart. Nothing is solved before
    // Perform.
    GeomAPI_Interpolate curve(points, false, 1e-7);
    curve.Perform();
    benchmark::DoNotOptimize(curve.IsDone());
  }
}
BENCHMARK(InterpolationOcct)->Arg(10)->Arg(100)->Arg(1000);

static void OrientedBox(benchmark::State& state) {
  const TopoDS_Shape box = BRepPrimAPI_MakeBox(10, 20, 30);
  for (auto _ : state) {
    QORMathOBB found;
    benchmark::DoNotOptimize(QORFindOrientedBox(box, found));
  }
}
BENCHMARK(OrientedBox);

static void OrientedBoxOcct(benchmark::State& state) {
  const TopoDS_Shape box = BRepPrimAPI_MakeBox(10, 20, 30);
  for (auto _ : state) {
    Bnd_OBB found;
    // The flags ask for the exact geometry instead of a triangulation, for the optimal box, and
    // for no widening by the shape's tolerances.
    BRepBndLib::AddOBB(box, found, false, true, false);
    benchmark::DoNotOptimize(found);
  }
}
BENCHMARK(OrientedBoxOcct);

BENCHMARK_MAIN();
