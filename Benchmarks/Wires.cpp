// Wires and what spans them, beside the algorithm of OCCT that does the same, for wires and parts of growing size.
#include <BOPAlgo_Splitter.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepOffsetAPI_MakeFilling.hxx>
#include <BRepOffsetAPI_MakeOffset.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_Line.hxx>
#include <HLRAppli_ReflectLines.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Wire.hxx>
#include <cmath>

#include "BesideOcct.h"
#include "Geometry/OcctGeometry.h"
#include "Operators/Fill.h"
#include "Operators/Parallel.h"
#include "Operators/Primitives.h"
#include "Operators/Split.h"
#include "Operators/Wires.h"
#include "Topology/OcctBridge.h"

namespace {

/// Closed, round a middle at (0, 0), its corners in turn near and far, up and down.
QORBody* Star(QORGeoFactory* iFactory, int iCorners, double iHeight) {
  std::vector<QORMathPoint> corners;
  for (int i = 0; i <= iCorners; i++) {
    const double angle = 2 * M_PI * (i % iCorners) / iCorners, radius = i % 2 ? 80 : 100;
    corners.push_back({radius * std::cos(angle), radius * std::sin(angle), i % 2 ? iHeight : 0});
  }
  return Shapes::Polyline(iFactory, corners);
}

/// One wire on lines that follow each other.
void Join(benchmark::State& ioState) {
  QORGeoFactory factory;
  std::vector<QORCurve*> lines;
  std::vector<Handle(Geom_Curve)> bare;
  QORMathPoint from(0, 0, 0);
  for (int i = 1; i <= ioState.range(0); i++) {
    const QORMathPoint to(i, i % 2, 0);
    lines.push_back(factory.CreateLine(from, to));
    bare.push_back(new Geom_Line(QORToOcct(from), gp_Vec(QORToOcct(from), QORToOcct(to))));
    from = to;
  }
  Compare(
      ioState,
      [&] {
        QORVUXJournalList journal;
        return RunOnce(QORCreateTopWire(&factory, QORTopData(nullptr, &journal), int(lines.size()), lines.data(),
                                        nullptr, nullptr));
      },
      [&] {
        BRepBuilderAPI_MakeWire wire;
        TopoDS_Vertex start = BRepBuilderAPI_MakeVertex(gp_Pnt(0, 0, 0));
        for (const auto& line : bare) {
          const TopoDS_Vertex end = BRepBuilderAPI_MakeVertex(line->Value(std::sqrt(2)));
          wire.Add(BRepBuilderAPI_MakeEdge(line, start, end, 0, std::sqrt(2)));
          start = end;
        }
        return wire.Wire();
      });
}

/// An edge through points.
void Spline(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORMathSetOfPointsND points;
  const Handle(TColgp_HArray1OfPnt) bare = new TColgp_HArray1OfPnt(1, int(ioState.range(0)));
  for (int i = 0; i < bare->Length(); i++) {
    const QORMathPoint point(i, std::sin(0.3 * i), std::cos(0.2 * i));
    points.AddPoint(point);
    bare->SetValue(i + 1, QORToOcct(point));
  }
  Compare(
      ioState, [&] { return factory.CreateWireBody(factory.CreateCurve(points)); },
      [&] {
        GeomAPI_Interpolate curve(bare, false, 1e-7);
        curve.Perform();
        return BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(curve.Curve())).Wire();
      });
}

/// At a distance of 1 inside a flat outline.
void Parallel(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORBody* const guide = Star(&factory, int(ioState.range(0)), 0);
  QORBody* const sheet = Shapes::Plate(&factory, {-150, -150, 0}, {300, 0, 0}, {0, 300, 0});
  Compare(
      ioState,
      [&] {
        QORVUXJournalList journal;
        const QORTopData data(nullptr, &journal);
        const std::unique_ptr<QORDistanceTool> distance(
            QORCreateTopEuclidianDistanceTool(&factory, data, 1, factory.CreateConstantLaw(1)));
        const std::unique_ptr<QORExtrapolParallelTool> tool(
            CreateExtrapolParallelTool(&factory, data, distance.get(), sheet, 0));
        return RunOnce(QORCreateTopParallel(tool.get(), guide));
      },
      [&] {
        TopExp_Explorer wire(QOROcctBridge::ToOcct(guide), TopAbs_WIRE);
        BRepOffsetAPI_MakeOffset parallel(TopoDS::Wire(wire.Current()), GeomAbs_Arc);
        parallel.Perform(-1);
        return parallel.Shape();
      });
}

/// One face inside a contour that is not flat.
void Fill(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORBody* const contour = Star(&factory, int(ioState.range(0)), 10);
  QORListPtrQORBody contours;
  contours.Append(contour);
  Compare(
      ioState,
      [&] {
        QORVUXJournalList journal;
        return RunOnce(QORCreatePowerFill(&factory, QORTopData(nullptr, &journal), contours));
      },
      [&] {
        BRepOffsetAPI_MakeFilling filling;
        for (TopExp_Explorer edge(QOROcctBridge::ToOcct(contour), TopAbs_EDGE); edge.More(); edge.Next())
          filling.Add(TopoDS::Edge(edge.Current()), GeomAbs_C0);
        filling.Build();
        return filling.Shape();
      });
}

/// A wire cut by a plate through its middle. OCCT leaves both sides.
void WireByPlate(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORBody* const wire = Star(&factory, int(ioState.range(0)), 10);
  QORBody* const plate = Shapes::Plate(&factory, {1, -150, -150}, {0, 300, 0}, {0, 0, 300});
  Compare(
      ioState,
      [&] {
        QORVUXJournalList journal;
        return RunOnce(QORCreateTopSplitWire(&factory, QORTopData(nullptr, &journal), wire, plate, QORHybKeepPlusPlus));
      },
      [&] {
        BOPAlgo_Splitter splitter;
        splitter.AddArgument(QOROcctBridge::ToOcct(wire));
        splitter.AddTool(QOROcctBridge::ToOcct(plate));
        splitter.SetNonDestructive(true);
        splitter.Perform();
        return splitter.Shape();
      });
}

/// The outline of a real part (0), or of a ball or a ring (1, 2), as seen from above.
void Silhouette(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORBody* const part = ioState.range(0) == 0   ? PartOf(&factory, 0)
                        : ioState.range(0) == 1 ? Shapes::Sphere(&factory, 10)
                                                : Shapes::Torus(&factory, 20, 5);
  const QORListPtrQORFace faces = part->GetFaces();
  const QORMathDirection up(0.3, 0.2, 1);
  Compare(
      ioState,
      [&] {
        QORVUXJournalList journal;
        return RunOnce(QORCreateTopReflectLine(&factory, QORTopData(nullptr, &journal), faces, up, M_PI / 2));
      },
      [&] {
        HLRAppli_ReflectLines lines(QOROcctBridge::ToOcct(part));
        lines.SetAxes(up[0], up[1], up[2], 0, 0, 0, 0, 1, 0);
        lines.Perform();
        return lines.GetResult();
      });
}

BENCHMARK(Join)->Arg(10)->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond);
BENCHMARK(Spline)->Arg(10)->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond);
BENCHMARK(Parallel)->Arg(10)->Arg(100)->Unit(benchmark::kMillisecond);
BENCHMARK(Fill)->Arg(4)->Arg(8)->Arg(16)->Unit(benchmark::kMillisecond);
BENCHMARK(WireByPlate)->Arg(10)->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond);
BENCHMARK(Silhouette)->DenseRange(0, 2)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
