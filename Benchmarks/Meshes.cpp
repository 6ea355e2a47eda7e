// Meshes and searches on them, beside what OCCT, Embree and brute force make of the same. Sizes are triangles; the last
// argument is the number of threads. `items_per_second` counts triangles of meshes and queries of searches.
#include <benchmark/benchmark.h>
#include <tbb/parallel_for.h>
#include <tbb/task_arena.h>

#include <BRepBuilderAPI_Copy.hxx>
#include <BRepMesh_IncrementalMesh.hxx>
#include <cmath>
#include <map>

#include "EmbreeScene.h"
#include "Maths/Boxes.h"
#include "Meshes/Tessellation.h"
#include "Meshes/TriangleTree.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"
#include "Topology/Body.h"
#include "Topology/OcctBridge.h"

namespace {

using Triangle = QORTriangleTree::Triangle;
// The values also serve as the argument shown as "ball": 0 for the part, 1 for the ball.
enum { Part, Ball };  // a ball is the worst case for spheres: all its triangles touch them

// The first call makes both bodies, whichever is asked for, and later calls return the same ones.
// Scenes and tessellations thus work on one shape.
QORBody* Body(int iShape) {
  static QORGeoFactory factory;
  static QORBody* const ball = Shapes::Sphere(&factory, 10);
  static QORBody* const part = [] {
    // The first path with this text in it wins. Without one, a plate with studs takes its place,
    // so the benchmarks run without the real part, but their figures are then those of another
    // shape.
    for (const std::string& path : Parts::List())
      if (path.find("24051") != std::string::npos) return Parts::Read(&factory, path);
    return Shapes::StuddedPlate(&factory, 8);
  }();
  return iShape == Ball ? ball : part;
}

double Diagonal(QORBody* iBody) {
  QORMathBox box;
  iBody->GetBox(box);
  return box.GetDiagonal();
}

/// Triangles of about the wished number, and a query at the middle of some of them.
struct Scene {
  // The number in each triangle is that of the mesh, from 1. The next two lists and most run in
  // parallel: index i means the same query in all three.
  std::vector<Triangle> triangles;
  std::vector<QORMathPoint> points;
  std::vector<QORMathVector> inwards;
  std::unique_ptr<QORTriangleTree> tree;
  std::vector<double> most;  // largest radius that the ray leaves
  // The constructor derives sag and near from size, so size has to stay declared before them.
  double size, sag, near;
  std::unique_ptr<EmbreeScene> embree;

  Scene(int iShape, int iCount) : size(Diagonal(Body(iShape))), sag(0.001 * size), near(1e-6 * size) {
    // The number of triangles grows with the inverse square of the step, hence the root below. A
    // ball of 1000000 gets the factor 0.1 and so a step of 0.2 % of the diagonal.
    const double area = iShape == Ball ? 10000 : 23000;  // triangles at a step of 2 %
    QORTessSettings settings(sag, 0.02 * size * std::sqrt(area / iCount), M_PI / 4, 0, 2, 3, "benchmark");
    QORIPolyMesh* mesh = QORPolyMeshImpl::New();
    QORTessPolyMeshTessellator().Compute(Body(iShape), settings, mesh, nullptr, "benchmark");
    for (int t = 1, corners[3]; t <= mesh->GetMaxTriangle(); t++) {
      QORMathPoint p[3];
      mesh->GetTriangle(t, corners);
      for (int k = 0; k < 3; k++) mesh->GetPosition(corners[k], p[k]);
      triangles.push_back({p[0], p[1], p[2], t});
    }
    // The corners have been copied by now, so the mesh can go.
    mesh->Release();
    tree = std::make_unique<QORTriangleTree>(triangles);
    // Keeps the queries to 40000 at most, spread over the whole mesh: 100000 triangles give a
    // stride of 3 and 33334 queries, 10000 give one for each.
    for (size_t i = 0; i < triangles.size(); i += triangles.size() / 40000 + 1) {
      const Triangle& t = triangles[i];
      // The weights leave 0.35 for the first corner, so the point lies well inside the triangle,
      // away from edges and corners.
      points.push_back(t.a + (t.b - t.a) * 0.31 + (t.c - t.a) * 0.34);
      // The factors are in reverse order, which turns the normal of a triangle that runs
      // counter-clockwise seen from outside into the body.
      inwards.push_back(QORMathDirection((t.c - t.a) ^ (t.b - t.a)));
      QORTriangleTree::Hit hit;
      // A sphere that touches both the point and the wall across has half the ray's length as
      // radius; sag is added as slack. A ray of length 4 gives 2 + sag, and one without a hit half
      // the diagonal.
      most.push_back((tree->CastRay(points.back(), inwards.back(), hit, near) ? hit.length : size) / 2 + sag);
    }
    embree = std::make_unique<EmbreeScene>(triangles);
  }
};

// The number of threads is no part of the key, so runs that differ only in it share a scene.
// Callers fetch it before their timed loop, which keeps the building out of the result.
const Scene& GetScene(const benchmark::State& iState) {
  static std::map<std::pair<int, int>, std::unique_ptr<Scene>> scenes;
  auto& scene = scenes[{int(iState.range(0)), int(iState.range(1))}];
  if (!scene) scene = std::make_unique<Scene>(int(iState.range(0)), int(iState.range(1)));
  return *scene;
}

/// Runs queries in blocks, as a caller would who keeps something from one to the next.
template <class Job>
void Measure(benchmark::State& ioState, int iQueries, Job iJob) {
  // The number of blocks is rounded up and the last one cut short: 2000 queries make 8 blocks, the
  // last from 1792 to 2000.
  constexpr int Block = 256;
  // The arena limits the parallel loop to the threads of the argument.
  tbb::task_arena arena(int(ioState.range(2)));
  for (auto _ : ioState)
    arena.execute([&] {
      tbb::parallel_for(0, (iQueries + Block - 1) / Block,
                        [&](int block) { iJob(block * Block, std::min(iQueries, (block + 1) * Block)); });
    });
  ioState.SetItemsProcessed(ioState.iterations() * iQueries);
}

void BM_Rays(benchmark::State& ioState) {
  const Scene& scene = GetScene(ioState);
  Measure(ioState, int(scene.points.size()), [&](int from, int to) {
    // Each block has its own hit, so threads don't write to the same one.
    QORTriangleTree::Hit hit;
    for (int i = from; i < to; i++)
      benchmark::DoNotOptimize(scene.tree->CastRay(scene.points[i], scene.inwards[i], hit, scene.near));
  });
}

void BM_RaysEmbree(benchmark::State& ioState) {
  const Scene& scene = GetScene(ioState);
  Measure(ioState, int(scene.points.size()), [&](int from, int to) {
    for (int i = from; i < to; i++)
      benchmark::DoNotOptimize(scene.embree->CastRay(scene.points[i], scene.inwards[i], scene.near));
  });
}

void BM_Spheres(benchmark::State& ioState) {
  const Scene& scene = GetScene(ioState);
  Measure(ioState, int(scene.points.size()), [&](int from, int to) {
    // Carried from query to query within a block, but never between blocks, which may run at the
    // same time.
    int stop = 0;
    for (int i = from; i < to; i++)
      benchmark::DoNotOptimize(
          scene.tree->GetLargestSphere(scene.points[i], scene.inwards[i], scene.sag, scene.most[i], stop));
  });
}

void BM_SpheresEmbree(benchmark::State& ioState) {
  const Scene& scene = GetScene(ioState);
  // At most 2000 queries, spread evenly: with 33334 points the stride is 16. The bounds of a block
  // count queries, so both are multiplied by it.
  const int some = std::min(int(scene.points.size()), 2000), stride = int(scene.points.size()) / some;
  Measure(ioState, some, [&](int from, int to) {
    for (int i = from * stride; i < to * stride; i += stride)
      benchmark::DoNotOptimize(
          scene.embree->GetLargestSphere(scene.points[i], scene.inwards[i], scene.sag, scene.most[i]));
  });
}

void BM_SpheresBruteForce(benchmark::State& ioState) {
  const Scene& scene = GetScene(ioState);
  // So few queries fit in one block, so more threads would gain nothing. Each goes through all
  // triangles and hands the radius on from one to the next.
  const int some = 20, stride = int(scene.points.size()) / some;
  Measure(ioState, some, [&](int from, int to) {
    for (int i = from; i < to; i++) {
      double radius = scene.most[i * stride];
      for (const Triangle& triangle : scene.triangles)
        QORTriangleTree::Shrink(triangle, scene.points[i * stride], scene.inwards[i * stride], scene.sag, radius);
      benchmark::DoNotOptimize(radius);
    }
  });
}

void BM_Nearest(benchmark::State& ioState) {
  const Scene& scene = GetScene(ioState);
  // The search starts 2 % of the diagonal outside the surface, against the inward direction.
  Measure(ioState, int(scene.points.size()), [&](int from, int to) {
    QORTriangleTree::Hit hit;
    for (int i = from; i < to; i++)
      benchmark::DoNotOptimize(scene.tree->GetNearest(scene.points[i] - scene.inwards[i] * (0.02 * scene.size), hit));
  });
}

void BM_BuildTree(benchmark::State& ioState) {
  const Scene& scene = GetScene(ioState);
  tbb::task_arena arena(int(ioState.range(2)));
  // The time includes taking the tree down again.
  for (auto _ : ioState) arena.execute([&] { QORTriangleTree tree(scene.triangles); });
  ioState.SetItemsProcessed(ioState.iterations() * scene.triangles.size());
}

void BM_Tessellate(benchmark::State& ioState) {
  QORBody* body = Body(int(ioState.range(0)));
  const double size = Diagonal(body), step = 0.02 * size * std::sqrt(23000.0 / double(ioState.range(1)));
  tbb::task_arena arena(int(ioState.range(2)));
  int64_t count = 0;
  for (auto _ : ioState) {
    QORIPolyMesh* mesh = QORPolyMeshImpl::New();
    QORTessSettings settings(0.001 * size, step, M_PI / 4, 0, 2, 3, "benchmark");
    arena.execute([&] { QORTessPolyMeshTessellator().Compute(body, settings, mesh, nullptr, "benchmark"); });
    // Counts the triangles really made, as the step meets the wished number only roughly.
    count += mesh->GetNbTriangles();
    mesh->Release();
  }
  ioState.SetItemsProcessed(count);
}

/// The first mesh only: neither conforming nor with a longest side.
void BM_TessellateOcct(benchmark::State& ioState) {
  QORBody* body = Body(int(ioState.range(0)));
  const double sag = 0.001 * Diagonal(body);
  for (auto _ : ioState) {
    // OCCT stores the mesh in the faces and would find it there on the next pass. A new copy
    // without mesh makes each pass do the whole work; the geometry is shared.
    const TopoDS_Shape copy = BRepBuilderAPI_Copy(QOROcctBridge::ToOcct(body), false, false).Shape();
    BRepMesh_IncrementalMesh(copy, sag, false, M_PI / 4, false);
  }
}

// Two shapes, three sizes and two numbers of threads make 12 runs. Real time is used because work
// on other threads doesn't show in the processor time of the main one.
void Sizes(benchmark::internal::Benchmark* ioBenchmark) {
  for (int shape : {Part, Ball})
    for (int count : {10000, 100000, 1000000})
      for (int threads : {1, 8}) ioBenchmark->Args({shape, count, threads});
  ioBenchmark->ArgNames({"ball", "triangles", "threads"})->UseRealTime()->Unit(benchmark::kMillisecond);
}

// Leaves out the largest size, since brute force costs triangles times queries.
void OneThread(benchmark::internal::Benchmark* ioBenchmark) {
  for (int shape : {Part, Ball})
    for (int count : {10000, 100000}) ioBenchmark->Args({shape, count, 1});
  ioBenchmark->ArgNames({"ball", "triangles", "threads"})->UseRealTime()->Unit(benchmark::kMillisecond);
}

}  // namespace

BENCHMARK(BM_Tessellate)->Apply(Sizes);
// The 0 and the 1 only fill the places of the other arguments: the function reads just the shape
// and meshes on one thread.
BENCHMARK(BM_TessellateOcct)->Args({Part, 0, 1})->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(BM_BuildTree)->Apply(Sizes);
BENCHMARK(BM_Rays)->Apply(Sizes);
BENCHMARK(BM_RaysEmbree)->Apply(Sizes);
BENCHMARK(BM_Spheres)->Apply(Sizes);
BENCHMARK(BM_SpheresEmbree)->Apply(Sizes);
BENCHMARK(BM_SpheresBruteForce)->Apply(OneThread);
BENCHMARK(BM_Nearest)->Apply(Sizes);

BENCHMARK_MAIN();
