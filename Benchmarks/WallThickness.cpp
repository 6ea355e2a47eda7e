// Walls measured by spheres and by rays, beside Embree alone and brute force on the same triangles. The first four run
// the whole operator, meshes included: items are triangles. The others ask what a vertex asks: items are vertices.
#include <benchmark/benchmark.h>
#include <tbb/parallel_for.h>
#include <tbb/task_arena.h>

#include <cmath>
#include <map>

#include "Base/Configuration.h"
#include "EmbreeScene.h"
#include "Maths/Boxes.h"
#include "Persistence/PersistentBody.h"
#include "QORTopWallThickness.h"
#include "QORWallThicknessCollidablePolyhedron.h"
#include "QORWallThicknessFrontierSupportSet.h"
#include "QORWallThicknessPolyhedralBody.h"
#include "QORWallThicknessPolyhedron.h"
#include "QORWallThicknessVolume.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"
#include "Topology/Objects.h"

namespace {

using Triangle = QORTriangleTree::Triangle;
// The values are also the first argument of each benchmark, shown as "ball": 0 for the part, 1 for
// the ball.
enum { Part, Ball };  // a ball is the worst case for spheres: it is touched everywhere

QORGeoFactory factory;

// Both shapes are made at the first call and kept, so all benchmarks measure the same bodies. If
// no listed path matches, a studded plate stands in for the part.
QORBody* Body(int iShape) {
  static QORBody* const ball = Shapes::Sphere(&factory, 10);
  static QORBody* const part = [] {
    for (const std::string& path : Parts::List())
      if (path.find("24051") != std::string::npos) return Parts::Read(&factory, path);
    return Shapes::StuddedPlate(&factory, 8);
  }();
  return iShape == Ball ? ball : part;
}

/// How fine a mesh must be to have about so many triangles.
struct Settings {
  double sag, step;
  Settings(int iShape, int iTriangles) {
    QORMathBox box;
    Body(iShape)->GetBox(box);
    const double atTwoPercent = iShape == Ball ? 10000 : 23000;
    // The number of triangles grows with the inverse square of the step. A ball has about 10000 at
    // two percent of the diagonal, so a million needs a tenth of that step, 0.2 percent. The sag
    // stays the same for all counts.
    step = .02 * box.GetDiagonal() * std::sqrt(atTwoPercent / iTriangles);
    sag = .001 * box.GetDiagonal();
  }
};

void Run(benchmark::State& ioState, QORTopWallThickness3D::MethodType iMethod) {
  const int shape = int(ioState.range(0));
  const Settings settings(shape, int(ioState.range(1)));
  // Running the operator inside this arena holds its parallel work to the number of threads asked
  // for.
  tbb::task_arena arena(int(ioState.range(2)));
  int64_t triangles = 0;
  for (auto _ : ioState) {
    const std::unique_ptr<QORTopWallThickness3D> operation(
        QORCreateTopWallThickness3D(&factory, QORTopData(), Body(shape)));
    operation->SetTessellationSettings(settings.sag, settings.step);
    if (iMethod == QORTopWallThickness3D::NormalRayMethod) operation->UseNormalRayMethod();
    arena.execute([&] { operation->Run(); });
    const std::unique_ptr<QORWallThicknessPolyhedralBody> body(operation->DetachResultingPolyhedralBody());
    // Detached, the body belongs to this loop. Its triangles are summed over all rounds, so the
    // total needs no factor for the iterations.
    for (int i = 1; i <= body->GetNbFaces(); i++) triangles += body->GetFace(i)->GetMesh()->GetNbTriangles();
  }
  ioState.SetItemsProcessed(triangles);
}

void BM_SphereMethod(benchmark::State& ioState) { Run(ioState, QORTopWallThickness3D::SphereMethod); }
void BM_RayMethod(benchmark::State& ioState) { Run(ioState, QORTopWallThickness3D::NormalRayMethod); }

/// The walls of a body, ready to be asked, and the places at which the operator asks.
struct Scene {
  // The order of these members matters: the oracle takes the addresses of the configuration, the
  // thread context and the names, so they must be made before it and destroyed after it.
  QORSoftwareConfiguration configuration;
  QORPersistentCellFactory names{&configuration};
  QORAutoBaseThreadContext thread{&factory};
  QORTopOracle oracle{&configuration, *factory.GetTolerance(), &thread, &names};
  std::unique_ptr<QORWallThicknessVolume> volume;
  const QORWallThicknessCollidablePolyhedron* walls = nullptr;
  std::vector<QORWallThicknessSphereQuery> queries;
  std::vector<Triangle> triangles;
  std::unique_ptr<EmbreeScene> embree;
  const Settings settings;

  Scene(int iShape, int iTriangles) : settings(iShape, iTriangles) {
    QORBody* body = Body(iShape);
    volume.reset(QORWallThicknessVolume::New(&oracle, body, body->GetDomain(1)->GetCell(1)));
    QORWallThicknessFrontierSupportSet* supports = nullptr;
    QORWallThicknessCollidablePolyhedron* made = nullptr;
    QORAutoBaseProgressBar progress(&oracle);
    volume->GetSupportsAndCollidable(progress, settings.sag, supports, made);
    walls = made;
    // Each polyhedron lasts for one pass only, so its queries and triangles are copied out. Sharp
    // vertices ask nothing, but their triangles still count as walls.
    for (QORBody* component : supports->GetComponentBodies()) {
      const std::unique_ptr<QORWallThicknessPolyhedron> polyhedron(
          QORWallThicknessPolyhedronFactory(&oracle, volume->GetCells())
              .CreatePolyhedron(component, settings.sag, settings.step));
      const QORIPolyMesh& mesh = *polyhedron->GetMesh();
      for (int v = 1; v <= mesh.GetMaxVertex(); v++)
        if (polyhedron->GetVertexAttribute(v)->GetKind() != QORWallThicknessPolyhedronVertexAttribute::Sharp)
          queries.push_back(polyhedron->GetQuery(v));
      for (int t = 1, corners[3]; t <= mesh.GetMaxTriangle(); t++) {
        QORMathPoint p[3];
        mesh.GetTriangle(t, corners);
        for (int k = 0; k < 3; k++) mesh.GetPosition(corners[k], p[k]);
        // Numbers start at 1 and run on across all components, so each is the place in the list
        // plus one.
        triangles.push_back({p[0], p[1], p[2], int(triangles.size()) + 1});
      }
    }
    embree = std::make_unique<EmbreeScene>(triangles);
  }
};

// Scenes are kept by shape and triangle count, not by threads, so runs with 1 and 8 threads ask
// the same one. Ask fetches it before its timed loop, which keeps the building out of the
// measurement.
const Scene& GetScene(const benchmark::State& iState) {
  static std::map<std::pair<int, int>, std::unique_ptr<Scene>> scenes;
  auto& scene = scenes[{int(iState.range(0)), int(iState.range(1))}];
  if (!scene) scene = std::make_unique<Scene>(int(iState.range(0)), int(iState.range(1)));
  return *scene;
}

/// Asks about so many of the places, in blocks of neighbours.
template <class Job>
void Ask(benchmark::State& ioState, int iPlaces, Job iJob) {
  constexpr int Block = 64;
  const Scene& scene = GetScene(ioState);
  // 40000 places make 625 blocks, 256 make 4, and 64 just one. At least one block remains even for
  // a small mesh.
  const int places = int(scene.queries.size()), blocks = std::max(1, std::min(iPlaces, places) / Block);
  tbb::task_arena arena(int(ioState.range(2)));
  for (auto _ : ioState)
    arena.execute([&] {
      tbb::parallel_for(0, blocks, [&](int block) {
        // Blocks are spread evenly over the whole list: with 100000 places and 625 blocks they
        // start at 0, 160, 320, and each asks 64 neighbours. The product is taken in 64 bits, as
        // it may exceed an int for large meshes.
        const int from = int(int64_t(block) * places / blocks);
        for (int i = from; i < std::min(from + Block, places); i++) iJob(scene, scene.queries[size_t(i)]);
      });
    });
  ioState.SetItemsProcessed(ioState.iterations() * blocks * Block);
  ioState.counters["triangles"] = double(scene.triangles.size());
}

using Query = QORWallThicknessSphereQuery;

void BM_Rays(benchmark::State& ioState) {
  Ask(ioState, 40000, [](const Scene& scene, const Query& query) {
    // The measurer is made anew for each query, so its construction is part of the time.
    benchmark::DoNotOptimize(QORWallThicknessRayMeasurer(*scene.walls).Measure(query));
  });
}
void BM_RaysEmbree(benchmark::State& ioState) {
  Ask(ioState, 40000, [](const Scene& scene, const Query& query) {
    benchmark::DoNotOptimize(scene.embree->CastRay(query.origin, query.direction, 2 * scene.settings.sag));
  });
}
void BM_Spheres(benchmark::State& ioState) {
  Ask(ioState, 40000, [](const Scene& scene, const Query& query) {
    benchmark::DoNotOptimize(QORWallThicknessSphereMeasurer(*scene.walls).Measure(query));
  });
}
// The ray gives the first bound: a sphere that touches the wall here and the one opposite has half
// the way as its radius. One sag is added as a margin, so a way of 10 with a sag of 0.1 starts at
// 5.1.
void BM_SpheresEmbree(benchmark::State& ioState) {
  Ask(ioState, 256, [](const Scene& scene, const Query& query) {
    const double sag = scene.settings.sag, way = scene.embree->CastRay(query.origin, query.direction, 2 * sag);
    benchmark::DoNotOptimize(scene.embree->GetLargestSphere(query.origin, query.direction, sag, way / 2 + sag));
  });
}
// The radius starts from the same bound, and each triangle may shrink it further. Every query goes
// through all triangles, hence the few places; they form a single block, which one thread works
// through.
void BM_SpheresBruteForce(benchmark::State& ioState) {
  Ask(ioState, 64, [](const Scene& scene, const Query& query) {
    const double sag = scene.settings.sag, way = scene.embree->CastRay(query.origin, query.direction, 2 * sag);
    double radius = way / 2 + sag;
    for (const Triangle& triangle : scene.triangles)
      QORTriangleTree::Shrink(triangle, query.origin, query.direction, sag, radius);
    benchmark::DoNotOptimize(radius);
  });
}

// Twelve runs for each benchmark. The order of the arguments is what Run, GetScene and Ask read as
// range 0, 1 and 2. Real time is needed because the work is spread over threads, which the
// processor time of the main thread would miss.
void Sizes(benchmark::internal::Benchmark* ioBenchmark) {
  for (int shape : {Part, Ball})
    for (int count : {10000, 100000, 1000000})
      for (int threads : {1, 8}) ioBenchmark->Args({shape, count, threads});
  ioBenchmark->ArgNames({"ball", "triangles", "threads"})->UseRealTime()->Unit(benchmark::kMillisecond);
}

}  // namespace

BENCHMARK(BM_SphereMethod)->Apply(Sizes);
BENCHMARK(BM_RayMethod)->Apply(Sizes);
BENCHMARK(BM_Rays)->Apply(Sizes);
BENCHMARK(BM_RaysEmbree)->Apply(Sizes);
BENCHMARK(BM_Spheres)->Apply(Sizes);
BENCHMARK(BM_SpheresEmbree)->Apply(Sizes);
BENCHMARK(BM_SpheresBruteForce)->Apply(Sizes);

BENCHMARK_MAIN();
