// Cutting and joining beside the bare algorithm of OCCT on the same shapes, for parts of growing size. "times OCCT" is
// the whole operator with its journal against the algorithm alone.
#include <benchmark/benchmark.h>
#include <BOPAlgo_Splitter.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <ShapeUpgrade_UnifySameDomain.hxx>

#include "BesideOcct.h"
#include "Maths/Boxes.h"
#include "Operators/Assemble.h"
#include "Operators/Simplify.h"
#include "Operators/Split.h"
#include "Support/Shapes.h"
#include "Topology/OcctBridge.h"

/// A skin through the middle of all studs of every other row.
static void SolidBySkin(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORBody* plate = Shapes::StuddedPlate(&factory, int(ioState.range(0)));
  QORMathBox box;
  plate->GetBox(box);
  QORMathPoint low = box.GetLow(), high = box.GetHigh();
  double x = (low.GetX() + high.GetX()) / 2 + 0.1;
  QORBody* skin = Shapes::Plate(&factory, {x, low.GetY() - 1, low.GetZ() - 1}, {0, high.GetY() - low.GetY() + 2, 0},
                                {0, 0, high.GetZ() - low.GetZ() + 2});
  Compare(
      ioState,
      [&] {
        QORVUXJournalList journal;
        return RunOnce(QORCreateSplitBySkin(&factory, QORTopData(nullptr, &journal), plate, skin));
      },
      [&] {
        BOPAlgo_Splitter splitter;
        splitter.AddArgument(QOROcctBridge::ToOcct(plate));
        splitter.AddTool(QOROcctBridge::ToOcct(skin));
        splitter.SetNonDestructive(true);
        splitter.Perform();
        return splitter.Shape();
      });
}
BENCHMARK(SolidBySkin)->Arg(4)->Arg(9)->Arg(20)->Unit(benchmark::kMillisecond);

/// All faces of a plate, each a body that shares nothing, put together again.
static void FacesToShell(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORBody* plate = Shapes::StuddedPlate(&factory, int(ioState.range(0)));
  QORListPtrQORCell faces;
  plate->GetCells(2, faces);
  QORListPtrQORBody bodies;
  for (QORCell* face : faces) bodies.Append(Shapes::Copy(&factory, face));
  Compare(
      ioState,
      [&] {
        QORVUXJournalList journal;
        return RunOnce(QORCreateTopAssemble(&factory, QORTopData(nullptr, &journal), bodies));
      },
      [&] {
        BRepBuilderAPI_Sewing sewing(1e-3);
        for (QORBody* body : bodies) sewing.Add(QOROcctBridge::ToOcct(body));
        sewing.Perform();
        return sewing.SewedShape();
      });
}
BENCHMARK(FacesToShell)->Arg(4)->Arg(9)->Arg(20)->Unit(benchmark::kMillisecond);

/// A plate cut into four and put together again, where faces and edges in pieces become whole.
static void PiecesToFaces(benchmark::State& ioState) {
  QORGeoFactory factory;
  QORBody* plate = Shapes::StuddedPlate(&factory, int(ioState.range(0)));
  QORMathBox box;
  plate->GetBox(box);
  const QORMathPoint middle = box.GetBoxCenter();
  const QORMathVector room = box.GetHigh() - box.GetLow();
  const QORMathVector x(room[0], 0, 0), y(0, room[1], 0), z(0, 0, room[2]);
  for (const QORMathVector& along : {x, y}) {
    QORBody* skin = Shapes::Plate(&factory, middle - along - z, along * 2, z * 2);
    QORBody* halves[2];
    for (const bool behind : {true, false}) {
      auto* split = QORCreateSplitBySkin(&factory, QORTopData(), plate, skin);
      split->SetKeepBehind(behind);
      halves[behind] = RunOnce(split);
    }
    plate = RunOnce(QORPGMCreateDynBoolean(&factory, QORTopData(), 1, halves[0], halves[1]));
  }
  Compare(
      ioState,
      [&] {
        QORVUXJournalList journal;
        return RunOnce(QORCreateTopSimplify(&factory, QORTopData(nullptr, &journal), plate));
      },
      [&] {
        ShapeUpgrade_UnifySameDomain unify(QOROcctBridge::ToOcct(plate), true, true, false);
        unify.SetSafeInputMode(true);
        unify.Build();
        return unify.Shape();
      });
}
BENCHMARK(PiecesToFaces)->Arg(4)->Arg(9)->Arg(20)->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
