// Curved skins laid flat, beside the usual way to do it, as rigid as possible from the same start. Counters: the mean
// strain of all sides, and the worst one. Then the whole operator, from the body to the flat body with its journal.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <memory>

#include "Meshes/Flattening.h"
#include "Meshes/RigidDeformation.h"
#include "QORTopFrFShellUnfold.h"
#include "Support/Shapes.h"

namespace {

/// A square sheet of 1000, pressed into a dome with a dent.
struct Dome {
  // Three coordinates per vertex in both lists, in the same order, so that one set of corners
  // serves the dome and its flat start. Corners are vertex indices from 0, three per triangle.
  std::vector<double> xyz, start;
  std::vector<int> corners;
  int count;  // of vertices along a side

  // A side of n vertices gives 2 (n - 1)² triangles. 5000 gives 51 vertices and exactly 5000
  // triangles; 100000 is cut to 224 vertices and 99458 triangles. Fewer than 2 would leave one
  // vertex and a division by zero below.
  explicit Dome(int iTriangles) : count(int(std::sqrt(iTriangles / 2.0)) + 1) {
    for (int i = 0; i < count; i++)
      for (int k = 0; k < count; k++) {
        const double u = double(i) / (count - 1), v = double(k) / (count - 1);
        // The first term rises to 200 in the middle. The second reaches 125 at u = 0 and turns
        // negative once 3u passes a right angle, near u = 0.52, which makes the dent.
        xyz.insert(xyz.end(), {1000 * u, 1000 * v, 800 * u * (1 - u) + 500 * v * (1 - v) * std::cos(3 * u)});
        start.insert(start.end(), {1000 * u, 1000 * v, 0});
        // The last row and column have vertices but begin no square.
        if (i + 1 == count || k + 1 == count) continue;
        // Vertices run along k first, so b is the neighbour of a in the next row. The two
        // triangles share the diagonal from a to b + 1 and have the same orientation.
        const int a = i * count + k, b = a + count;
        corners.insert(corners.end(), {a, b, b + 1, a, b + 1, a + 1});
      }
  }
  int Vertices() const { return count * count; }
  int Triangles() const { return int(corners.size()) / 3; }

  void Report(benchmark::State& ioState, const std::vector<double>& iFlat) const {
    double mean = 0, worst = 0;
    for (size_t i = 0; i < corners.size(); i++) {
      // The third corner of a triangle wraps round to its first. Sides inside the sheet are met
      // twice, once from each triangle, and weigh double in the mean.
      const size_t a = size_t(corners[i]), b = size_t(corners[i % 3 == 2 ? i - 2 : i + 1]);
      const double folded =
          std::hypot(xyz[3 * b] - xyz[3 * a], xyz[3 * b + 1] - xyz[3 * a + 1], xyz[3 * b + 2] - xyz[3 * a + 2]);
      const double flat = std::hypot(iFlat[2 * b] - iFlat[2 * a], iFlat[2 * b + 1] - iFlat[2 * a + 1]);
      // Stretching and squeezing count alike: 100 laid out as 110, or 110 as 100, both give 0.1.
      const double strain = std::max(flat / folded, folded / flat) - 1;
      mean += strain / double(corners.size()), worst = std::max(worst, strain);
    }
    ioState.counters["mean"] = mean, ioState.counters["worst"] = worst;
  }
};

void Flattening(benchmark::State& ioState) {
  const Dome dome(int(ioState.range(0)));
  std::vector<double> flat(2 * size_t(dome.Vertices()));
  for (auto _ : ioState) {
    QORParamOperator flattening(dome.corners.data(), nullptr, dome.xyz.data(), dome.Triangles(), dome.Vertices());
    if (flattening.Run() != 0) return ioState.SkipWithError("not flattened");
    for (int v = 0; v < dome.Vertices(); v++)
      flattening.GetUVforVertex(v, flat[2 * size_t(v)], flat[2 * size_t(v) + 1]);
  }
  dome.Report(ioState, flat);
}

void AsRigidAsPossible(benchmark::State& ioState) {
  const Dome dome(int(ioState.range(0)));
  std::vector<double> flat(2 * size_t(dome.Vertices()));
  for (auto _ : ioState) {
    const QORVar<YRMDynMesh> folded =
        new YRMDynMesh(dome.Vertices(), dome.Triangles(), dome.xyz.data(), dome.corners.data());
    const QORVar<YRMDynMesh> start =
        new YRMDynMesh(dome.Vertices(), dome.Triangles(), dome.start.data(), dome.corners.data());
    const QORVar<YRMDynDeformation> deformation = new YRMDynDeformation(folded, start);
    folded->Release(), start->Release(), deformation->Release();  // the handles keep them
    deformation->SetNbIterations(1000);
    deformation->SetTolerance(1e-3);
    deformation->Run(flat.data());
  }
  dome.Report(ioState, flat);
}

void WholeUnfold(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORBody* const skin = Shapes::SplineFace(&factory);
  int triangles = 0, vertices;
  for (auto _ : ioState) {
    QORVUXJournalList journal;
    const std::unique_ptr<QORTopShellUnfold> unfold(QORCreateTopFrFShellUnfold(&factory, {nullptr, &journal}, skin));
    unfold->Run();
    // Asked within the loop, as the operator ends with each round; the counter shows the last one.
    unfold->GetMeshSize(triangles, vertices);
  }
  ioState.counters["triangles"] = triangles;
}

BENCHMARK(Flattening)->Arg(5000)->Arg(20000)->Arg(100000)->Unit(benchmark::kMillisecond);
BENCHMARK(AsRigidAsPossible)->Arg(5000)->Arg(20000)->Unit(benchmark::kMillisecond);
BENCHMARK(WholeUnfold)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
