// Ten parallels of a whole border at once, beside OCCT's offset of a plane wire, which knows no other skins.
#include <BRepOffsetAPI_MakeOffset.hxx>
#include <BRepTools.hxx>
#include <BRepTools_WireExplorer.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>

#include "BesideOcct.h"
#include "Meshes/GeodesicField.h"
#include "Operators/ParallelRow.h"
#include "Support/Shapes.h"
#include "Topology/OcctBridge.h"

namespace {

constexpr int kRow = 10;
constexpr double kTooth = 10;

/// A plate with a comb of teeth along one side.
std::vector<QORMathPoint> Comb(int iTeeth) {
  // Two teeth give 2 + 4 * 2 = 10 corners: along the foot to x = 40, then back over teeth that
  // reach y = 60 and gaps that end at y = 40.
  std::vector<QORMathPoint> corners{{0, 0, 0}, {2 * iTeeth * kTooth, 0, 0}};
  for (int i = iTeeth; i > 0; i--)
    for (const auto& [x, y] : {std::pair(2 * i, 6), {2 * i - 1, 6}, {2 * i - 1, 4}, {2 * i - 2, 4}})
      corners.push_back({x * kTooth, y * kTooth, 0});
  return corners;
}

void Parallels(benchmark::State& ioState) {
  QORGeoFactory factory;
  const std::vector<QORMathPoint> corners = Comb(int(ioState.range(0)));
  QORBody* const plate = Shapes::FlatFace(&factory, corners);
  std::vector<QORMathPoint> middles;
  // A point halfway along each side stands for that side; the modulo closes the outline from its
  // last corner to the first.
  for (size_t i = 0; i < corners.size(); i++) {
    const QORMathPoint& next = corners[(i + 1) % corners.size()];
    middles.push_back(corners[i] + (next - corners[i]) * 0.5);
  }
  QORBody* const border = Shapes::WireOf(plate, middles);
  std::vector<QORTopParallelRow::Line> lines;
  // The distances run from 0.4 to 4, less than half a tooth: two sides 10 apart still leave 2
  // between their last parallels.
  for (int i = 1; i <= kRow; i++) lines.push_back({0.4 * i});
  Compare(
      ioState, [&] { return RunOnce(QORCreateTopParallelRow(&factory, {}, plate, border, lines)); },
      [&] {
        TopoDS_Shape last;
        for (const QORTopParallelRow::Line& line : lines) {
          BRepOffsetAPI_MakeOffset offset(
              TopoDS::Face(TopExp_Explorer(QOROcctBridge::ToOcct(plate), TopAbs_FACE).Current()));
          // The negative sign turns the offset into the face.
          offset.Perform(-line.distance);
          last = offset.Shape();
        }
        return last;
      });
}
BENCHMARK(Parallels)->Arg(2)->Arg(8)->Arg(32)->Unit(benchmark::kMillisecond);

/// Over a square grid from one of its sides: the time for each triangle shows how it grows.
void DistanceField(benchmark::State& ioState) {
  const int size = int(ioState.range(0));
  QORGeodesicField::Mesh mesh;
  mesh.nbVertices = (size + 1) * (size + 1);
  for (int j = 0; j < size; j++)
    for (int i = 0; i < size; i++) {
      // In a grid of 64 the first square has the corners 0, 1, 66 and 65, and its diagonal runs
      // from a to c.
      const int a = j * (size + 1) + i, b = a + 1, c = b + size + 1, d = c - 1;
      for (int corner : {a, b, c, a, c, d}) mesh.corners.push_back(corner);
      // Lengths of the sides in the order of the corners above: ab, bc, ca, then ac, cd, da.
      for (double length : {1.0, 1.0, std::sqrt(2), std::sqrt(2), 1.0, 1.0}) mesh.lengths.push_back(length);
    }
  std::vector<int> guide;
  for (int i = 0; i <= size; i++) guide.push_back(i);
  for (auto _ : ioState) benchmark::DoNotOptimize(QORGeodesicField(mesh, guide, size / 10.0));
  // Inverted, the rate is the seconds for one triangle; if it stays level while the grid grows,
  // the time is linear in their number.
  ioState.counters["per triangle"] = benchmark::Counter(
      2.0 * size * size, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
BENCHMARK(DistanceField)->RangeMultiplier(2)->Range(64, 512)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
