// A skin that is offset by 2 and 4 in turn, with bands between, beside what one would do with OCCT: offset the plates,
// rule faces between their borders, sew. That has a crease along every band; the operator has none.
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepFill.hxx>
#include <BRepOffset_MakeOffset.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Vertex.hxx>

#include "BesideOcct.h"
#include "Operators/Assemble.h"
#include "QORHybridVariableOffsetOpe.h"
#include "Support/Shapes.h"
#include "Topology/OcctBridge.h"

namespace {

constexpr double kWidth = 60, kStep = 30;

/// Strips along x, the odd ones variable.
struct Strips {
  // So many bands need one plate more: iBands = 1 gives strips 0, 1 and 2, from x = 0 to 90.
  // Neighbours meet along a common border and are assembled into one body.
  explicit Strips(int iBands) {
    for (int i = 0; i <= 2 * iBands; i++)
      strips.Append(Shapes::Sheet(&factory, {i * kStep, 0, 0}, {kStep, 0, 0}, {0, kWidth, 0}));
    base = RunOnce(QORCreateNewTopAssemble(&factory, QORTopData(), strips));
  }
  // Plates are the even strips: 0, 4, 8 get 2, and 2, 6, 10 get 4. For odd strips the result is
  // not used.
  static double ValueOf(int iStrip) { return iStrip % 4 ? 4 : 2; }

  QORGeoFactory factory;
  QORListPtrQORBody strips;
  QORBody* base;
};

// Both ends must lie at iX, which rules out the borders along x. Plates are offset along z, so
// their borders keep their x. Without a match the edge is null.
TopoDS_Edge EdgeAt(const TopoDS_Shape& iStrip, double iX) {
  for (TopExp_Explorer edge(iStrip, TopAbs_EDGE); edge.More(); edge.Next()) {
    const gp_Pnt first = BRep_Tool::Pnt(TopExp::FirstVertex(TopoDS::Edge(edge.Current()))),
                 last = BRep_Tool::Pnt(TopExp::LastVertex(TopoDS::Edge(edge.Current())));
    if (std::abs(first.X() - iX) + std::abs(last.X() - iX) < 1e-6) return TopoDS::Edge(edge.Current());
  }
  return {};
}

void VariableOffset(benchmark::State& ioState) {
  Strips skin(int(ioState.range(0)));
  Compare(
      ioState,
      [&] {
        QORVUXJournalList journal;
        std::unique_ptr<QORHybridVariableOffsetOpe> offset(
            QORCreateTopHybridVariableOffset(QORTopData(nullptr, &journal), skin.base));
        for (int i = 0; i < skin.strips.Size(); i++) {
          const double value = Strips::ValueOf(i);
          // The list counts from 1, the strips from 0. An odd strip passes no value, which marks
          // it as a band.
          offset->AppendSubBody(skin.strips[i + 1], 1, {}, i % 2 ? nullptr : &value);
        }
        return RunOnce(offset.release());
      },
      [&] {
        // Kept beyond each pass, since the next band starts from the plate before.
        std::vector<TopoDS_Shape> plates;
        BRepBuilderAPI_Sewing sewing(1e-3);
        for (int i = 0; i < skin.strips.Size(); i += 2) {
          BRepOffset_MakeOffset offset(QOROcctBridge::ToOcct(skin.strips[i + 1]), Strips::ValueOf(i), 1e-4);
          plates.push_back(offset.Shape());
          sewing.Add(plates.back());
          // From the second plate on, a band closes the gap behind it. For i = 2 it runs from x =
          // 30 on plate 0 to x = 60 on plate 2.
          if (i)
            sewing.Add(
                BRepFill::Face(EdgeAt(plates[plates.size() - 2], (i - 1) * kStep), EdgeAt(plates.back(), i * kStep)));
        }
        sewing.Perform();
        return sewing.SewedShape();
      });
}
BENCHMARK(VariableOffset)->Arg(1)->Arg(4)->Arg(16)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
