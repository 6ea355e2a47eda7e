// Questions to bodies beside the algorithm of OCCT that answers the same one: for plates with more and more studs, and
// for a real part (0).
#include <BOPAlgo_CheckerSI.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepClass3d_SolidClassifier.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepGProp.hxx>
#include <BRepLib_CheckCurveOnSurface.hxx>
#include <GProp_GProps.hxx>
#include <ShapeAnalysis_FreeBounds.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Vertex.hxx>
#include <vector>

#include "BesideOcct.h"
#include "Geometry/OcctGeometry.h"
#include "Maths/Boxes.h"
#include "Operators/Check.h"
#include "Operators/Domains.h"
#include "Operators/Measure.h"
#include "Operators/Position.h"
#include "Support/Shapes.h"
#include "Topology/OcctBridge.h"
#include "Topology/Queries.h"

namespace {

// One operator gives both values on the first side, while OCCT integrates twice, over the surfaces
// and over the volume. The sum is passed on so that the compiler can't drop the calls.
void AreaAndVolume(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORBody* const part = PartOf(&factory, int(ioState.range(0)));
  Compare(
      ioState,
      [&] {
        const std::unique_ptr<QORDynMassProperties3D> mass(QORDynCreateMassProperties3D(QORTopData(), part));
        benchmark::DoNotOptimize(mass->GetArea() + mass->GetVolume());
      },
      [&] {
        GProp_GProps area, volume;
        BRepGProp::SurfaceProperties(QOROcctBridge::ToOcct(part), area);
        BRepGProp::VolumeProperties(QOROcctBridge::ToOcct(part), volume);
      });
}

/// From a box beside the part.
void DistanceToBox(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORBody* const part = PartOf(&factory, int(ioState.range(0)));
  QORMathBox room;
  part->GetBox(room);
  const QORMathPoint low = room.GetLow(), high = room.GetHigh();
  // The box is 1 thick and as wide and high as the part's own box, 5 beyond its high x side. If
  // the part ends at x = 40, it starts at 45, so the two never touch and the distance is at least
  // 5.
  QORBody* const box = Shapes::Box(&factory, 1, high[1] - low[1], high[2] - low[2], {high[0] + 5, low[1], low[2]});
  Compare(
      ioState,
      [&] {
        const std::unique_ptr<QORDistanceMinBodyBody> distance(
            QORCreateDistanceMinTopo(&factory, QORTopData(), part, box));
        distance->Run();
      },
      [&] { BRepExtrema_DistShapeShape(QOROcctBridge::ToOcct(part), QOROcctBridge::ToOcct(box)); });
}

// Spreads 100 points without chance, so that both sides answer the same questions. The last digit
// of i gives x, the tens give y by integer division, and z climbs with i: point 37 lies at 0.73,
// 0.33 and 0.37 of the size. No fraction reaches 1, so the points stay in the box; point 0 lies on
// its bottom.
std::vector<QORMathPoint> PointsRound(QORBody* iPart) {
  QORMathBox room;
  iPart->GetBox(room);
  const QORMathVector size = room.GetHigh() - room.GetLow();
  std::vector<QORMathPoint> points;
  for (int i = 0; i < 100; i++)
    points.push_back(room.GetLow() +
                     QORMathVector(size[0] * (i % 10 + 0.3) / 10, size[1] * (i / 10 + 0.3) / 10, size[2] * i / 100));
  return points;
}

/// From 100 points in the box round the part to its skin.
void DistanceToPoints(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORBody* const part = PartOf(&factory, int(ioState.range(0)));
  const std::vector<QORMathPoint> points = PointsRound(part);
  Compare(
      ioState,
      [&] {
        // One operator serves all points, so its creation is counted once for 100 questions.
        const std::unique_ptr<QORDistancePointBody> distance(QORCreateDistancePointBody(part, QORTopData()));
        for (const QORMathPoint& point : points) distance->SetPoint(point), distance->Run();
      },
      [&] {
        BRepExtrema_DistShapeShape distance;
        // The part is loaded once and only the vertex changes, as with the operator above. Perform
        // has to follow each LoadS2.
        distance.LoadS1(QOROcctBridge::ToOcct(part->GetDomain(1)));
        for (const QORMathPoint& point : points) {
          distance.LoadS2(BRepBuilderAPI_MakeVertex(QORToOcct(point)).Vertex());
          distance.Perform();
        }
      });
}

/// 100 points in the box round the part: inside or outside.
void Position(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORBody* const part = PartOf(&factory, int(ioState.range(0)));
  const std::vector<QORMathPoint> points = PointsRound(part);
  QORListPtrQORCell volumes;
  // Lists count from 1. Both sides ask about the first volume alone, so the part needs at least
  // one, and points in a further volume don't count as inside.
  part->GetCells(3, volumes);
  Compare(
      ioState,
      [&] {
        QORPositionPtClientVol position;
        position.SetVolume(volumes[1]->CastToVolume());
        for (const QORMathPoint& point : points) position.SetPoint(point), position.Run();
      },
      [&] {
        // The classifier is also built once for all points. A point within 1e-3 of a face counts
        // as on it, neither inside nor outside.
        BRepClass3d_SolidClassifier position(QOROcctBridge::ToOcct(volumes[1]));
        for (const QORMathPoint& point : points) position.Perform(QORToOcct(point), 1e-3);
      });
}

/// How far the curves of all edges lie from their faces.
void Gaps(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORBody* const part = PartOf(&factory, int(ioState.range(0)));
  Compare(
      ioState,
      [&] {
        const std::unique_ptr<QORComputeGap> gap(QORCreateComputeGap(&factory, QORTopData(), part));
        gap->SetVertexMode(0);
        gap->Run();
      },
      [&] {
        // Edges are visited face by face, so an edge between two faces is measured twice, once
        // against each surface.
        for (TopExp_Explorer face(QOROcctBridge::ToOcct(part), TopAbs_FACE); face.More(); face.Next())
          for (TopExp_Explorer edge(face.Current(), TopAbs_EDGE); edge.More(); edge.Next()) {
            BRepLib_CheckCurveOnSurface gap(TopoDS::Edge(edge.Current()), TopoDS::Face(face.Current()));
            gap.Perform();
          }
      });
}

/// Wrong cells, and cells that cross: OCCT has one algorithm for each.
void Check(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORBody* const part = PartOf(&factory, int(ioState.range(0)));
  Compare(
      ioState,
      [&] {
        const std::unique_ptr<QORCheckerBody> checker(QORCreateBodyChecker(&factory, QORTopData(), part));
        checker->Run();
      },
      [&] {
        // The first OCCT pass judges the cells and the second looks for those that cross. Their
        // times add up against the single run of the checker.
        benchmark::DoNotOptimize(BRepCheck_Analyzer(QOROcctBridge::ToOcct(part)).IsValid());
        BOPAlgo_CheckerSI crossings;
        TopTools_ListOfShape shapes;
        shapes.Append(QOROcctBridge::ToOcct(part));
        crossings.SetArguments(shapes);
        // Keeps the algorithm from changing the shape it is given, so that later passes find the
        // same input.
        crossings.SetNonDestructive(true);
        crossings.Perform();
      });
}

/// Free borders of every other face.
void Border(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORBody* const part = PartOf(&factory, int(ioState.range(0)));
  QORListPtrQORCell faces, some;
  part->GetCells(2, faces);
  // Takes faces 1, 3, 5 and so on, which leaves open borders where a neighbour is left out. The
  // skin is made before Compare, and both sides get the same one.
  for (int i = 1; i <= faces.Size(); i += 2) some.Append(faces[i]);
  QORBody* const skin = RunOnce(QORCreateExtractCellsOpe(&factory, QORTopData(), part, some));
  Compare(
      ioState,
      [&] {
        // A new journal for each run, so that entries don't pile up from one pass to the next.
        // OCCT gets no tolerance below, so it goes by shared edges and sews nothing.
        QORVUXJournalList journal;
        return RunOnce(QORCreateTopBoundary(&factory, QORTopData(nullptr, &journal), skin));
      },
      [&] { return ShapeAnalysis_FreeBounds(QOROcctBridge::ToOcct(skin), false, true); });
}

// Each number is a run of its own and reaches PartOf through range(0).
void Sizes(benchmark::internal::Benchmark* ioBenchmark) {
  ioBenchmark->ArgName("studs")->Arg(0)->Arg(4)->Arg(9)->Arg(20)->Unit(benchmark::kMillisecond);
}
BENCHMARK(AreaAndVolume)->Apply(Sizes);
BENCHMARK(DistanceToBox)->Apply(Sizes);
BENCHMARK(DistanceToPoints)->Apply(Sizes);
BENCHMARK(Position)->Apply(Sizes);
BENCHMARK(Gaps)->Apply(Sizes);
BENCHMARK(Check)->Apply(Sizes);
BENCHMARK(Border)->Apply(Sizes);

}  // namespace

// Stands outside the namespace because it defines main, which runs what the lines above have
// registered.
BENCHMARK_MAIN();
