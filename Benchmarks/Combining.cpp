// Bodies cut by and joined with each other, beside the bare algorithm of OCCT that does the same: for plates with more
// and more studs, and for a real part (0). "times OCCT" is the whole operator with its journal against the algorithm
// alone, which checks nothing, names no cells and leaves it to its caller which pieces he keeps.
#include <BOPAlgo_Builder.hxx>
#include <BOPAlgo_Splitter.hxx>
#include <BOPTools_AlgoTools.hxx>
#include <BRepAlgoAPI_Common.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Defeaturing.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepAlgoAPI_Section.hxx>
#include <BRep_Builder.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>

#include "BesideOcct.h"
#include "Maths/Boxes.h"
#include "Operators/Assemble.h"
#include "Operators/Domains.h"
#include "Operators/GeneralFuse.h"
#include "Operators/Intersect.h"
#include "Operators/Simplify.h"
#include "Operators/Split.h"
#include "Operators/Trim.h"
#include "Support/Shapes.h"
#include "Topology/OcctBridge.h"

namespace {

/// A part, a plate upright through its middle, and a box with a corner there.
struct Scene {
  QORGeoFactory factory;
  QORBody *part, *plate, *box;

  explicit Scene(int iStuds) : part(PartOf(&factory, iStuds)) {
    QORMathBox room;
    part->GetBox(room);
    const QORMathPoint middle = room.GetBoxCenter() + QORMathVector(0.1, 0.1, 0.1);
    const QORMathVector half = (room.GetHigh() - room.GetLow()) * 0.6, y(0, half[1], 0), z(0, 0, half[2]);
    plate = Shapes::Plate(&factory, middle - y - z, y * 2, z * 2);
    box = Shapes::Box(&factory, half[0], half[1], half[2], middle);
  }
  QORBody* Skin() {
    QORListPtrQORCell faces;
    part->GetCells(2, faces);
    return RunOnce(QORCreateExtractCellsOpe(&factory, QORTopData(), part, faces));
  }
  template <class Make>
  QORBody* Run(Make iMake) {
    QORVUXJournalList journal;
    return RunOnce(iMake(QORTopData(nullptr, &journal)));
  }
};

template <class Algorithm>
TopoDS_Shape Perform(QORBody* iObject, QORBody* iTool) {
  Algorithm algorithm;
  algorithm.AddArgument(QOROcctBridge::ToOcct(iObject));
  if constexpr (std::is_same_v<Algorithm, BOPAlgo_Splitter>)
    algorithm.AddTool(QOROcctBridge::ToOcct(iTool));
  else
    algorithm.AddArgument(QOROcctBridge::ToOcct(iTool));
  algorithm.SetNonDestructive(true);
  algorithm.Perform();
  return algorithm.Shape();
}

/// The bare Booleans take an object and a tool.
template <class Algorithm>
TopoDS_Shape Combine(QORBody* iObject, QORBody* iTool) {
  TopTools_ListOfShape objects, tools;
  objects.Append(QOROcctBridge::ToOcct(iObject));
  tools.Append(QOROcctBridge::ToOcct(iTool));
  Algorithm algorithm;
  algorithm.SetArguments(objects);
  algorithm.SetTools(tools);
  algorithm.SetNonDestructive(true);
  algorithm.Build();
  return algorithm.Shape();
}

template <int Type, class Algorithm>
void Boolean(benchmark::State& ioState) {
  Scene scene(int(ioState.range(0)));
  Compare(
      ioState,
      [&] {
        return scene.Run([&](const QORTopData& data) {
          return QORPGMCreateDynBoolean(&scene.factory, data, Type, scene.part, scene.box);
        });
      },
      [&] { return Combine<Algorithm>(scene.part, scene.box); });
}
void Union(benchmark::State& ioState) { Boolean<1, BRepAlgoAPI_Fuse>(ioState); }
void CommonPart(benchmark::State& ioState) { Boolean<2, BRepAlgoAPI_Common>(ioState); }
void Difference(benchmark::State& ioState) { Boolean<3, BRepAlgoAPI_Cut>(ioState); }

/// The wires in which a plate cuts a part.
void Section(benchmark::State& ioState) {
  Scene scene(int(ioState.range(0)));
  Compare(
      ioState,
      [&] {
        return scene.Run([&](const QORTopData& data) {
          return QORCreateTopIntersect(&scene.factory, data, scene.part, scene.plate);
        });
      },
      [&] { return Combine<BRepAlgoAPI_Section>(scene.part, scene.plate); });
}

/// The plate inside the part.
void PlateInSolid(benchmark::State& ioState) {
  Scene scene(int(ioState.range(0)));
  Compare(
      ioState,
      [&] {
        return scene.Run([&](const QORTopData& data) {
          return QORCreateRelimitByVolume(&scene.factory, data, scene.plate, scene.part);
        });
      },
      [&] { return Combine<BRepAlgoAPI_Common>(scene.plate, scene.part); });
}

/// The skin of the part on one side of the plate. OCCT gives both.
void SkinBySkin(benchmark::State& ioState) {
  Scene scene(int(ioState.range(0)));
  QORBody* const skin = scene.Skin();
  Compare(
      ioState,
      [&] {
        return scene.Run([&](const QORTopData& data) {
          return QORCreateTopSplitShell(&scene.factory, data, skin, scene.plate, QORHybKeepPlusPlus);
        });
      },
      [&] { return Perform<BOPAlgo_Splitter>(skin, scene.plate); });
}

/// Both trimmed by each other and joined.
void TwoSkins(benchmark::State& ioState) {
  Scene scene(int(ioState.range(0)));
  QORBody* const skin = scene.Skin();
  Compare(
      ioState,
      [&] {
        return scene.Run([&](const QORTopData& data) {
          return QORCreateTopTrimShell(&scene.factory, data, skin, scene.plate, QORHybKeepPlusPlus);
        });
      },
      [&] { return Perform<BOPAlgo_Builder>(skin, scene.plate); });
}

/// The faces of the part cut along the plate, nothing goes.
void Imprint(benchmark::State& ioState) {
  Scene scene(int(ioState.range(0)));
  QORBody* const skin = scene.Skin();
  Compare(
      ioState,
      [&] {
        return scene.Run(
            [&](const QORTopData& data) { return QORCreateTopDisconnect(&scene.factory, data, skin, scene.plate); });
      },
      [&] { return Perform<BOPAlgo_Splitter>(skin, scene.plate); });
}

/// Part and box, divided by each other.
void SharedCells(benchmark::State& ioState) {
  Scene scene(int(ioState.range(0)));
  QORListPtrQORBody both;
  both.Append(scene.part);
  both.Append(scene.box);
  Compare(
      ioState,
      [&] {
        return scene.Run([&](const QORTopData& data) { return QORCreateCompatibleForHJU(&scene.factory, data, both); });
      },
      [&] { return Perform<BOPAlgo_Builder>(scene.part, scene.box); });
}

/// Every other face as a body. OCCT has no such algorithm, but the steps of one: connected blocks, each a shell whose
/// faces agree.
void Extraction(benchmark::State& ioState) {
  Scene scene(int(ioState.range(0)));
  QORListPtrQORCell faces, some;
  scene.part->GetCells(2, faces);
  for (int i = 1; i <= faces.Size(); i += 2) some.Append(faces[i]);
  Compare(
      ioState,
      [&] {
        return scene.Run(
            [&](const QORTopData& data) { return QORCreateExtractCellsOpe(&scene.factory, data, scene.part, some); });
      },
      [&] {
        BRep_Builder builder;
        TopoDS_Compound all, shells;
        builder.MakeCompound(all);
        builder.MakeCompound(shells);
        for (QORCell* face : some) builder.Add(all, QOROcctBridge::ToOcct(face));
        TopTools_ListOfShape blocks;
        BOPTools_AlgoTools::MakeConnexityBlocks(all, TopAbs_EDGE, TopAbs_FACE, blocks);
        for (const TopoDS_Shape& block : blocks) {
          TopoDS_Shell shell;
          builder.MakeShell(shell);
          for (TopoDS_Iterator face(block); face.More(); face.Next()) builder.Add(shell, face.Value());
          BOPTools_AlgoTools::OrientFacesOnShell(shell);
          builder.Add(shells, shell);
        }
        return shells;
      });
}

/// A stud taken away, the plate closed beneath it.
void RemovedStud(benchmark::State& ioState) {
  Scene scene(int(ioState.range(0)));
  QORListPtrQORFace stud;
  for (const QORMathPoint& place : {QORMathPoint(5, 5, 3), {3, 5, 1}, {7, 5, 1}, {5, 3, 1}, {5, 7, 1}})
    stud.Append(Shapes::FaceAt(scene.part, place));
  Compare(
      ioState,
      [&] {
        return scene.Run(
            [&](const QORTopData& data) { return new QORTopRemoveFace(&scene.factory, data, scene.part, stud); });
      },
      [&] {
        BRepAlgoAPI_Defeaturing removal;
        removal.SetShape(QOROcctBridge::ToOcct(scene.part));
        for (QORFace* face : stud) removal.AddFaceToRemove(QOROcctBridge::ToOcct(face));
        removal.Build();
        return removal.Shape();
      });
}

void Sizes(benchmark::internal::Benchmark* ioBenchmark) {
  ioBenchmark->ArgName("studs")->Arg(0)->Arg(4)->Arg(9)->Arg(20)->Unit(benchmark::kMillisecond);
}
BENCHMARK(Union)->Apply(Sizes);
BENCHMARK(CommonPart)->Apply(Sizes);
BENCHMARK(Difference)->Apply(Sizes);
BENCHMARK(Section)->Apply(Sizes);
BENCHMARK(PlateInSolid)->Apply(Sizes);
BENCHMARK(SkinBySkin)->Apply(Sizes);
BENCHMARK(TwoSkins)->Apply(Sizes);
BENCHMARK(Imprint)->Apply(Sizes);
BENCHMARK(SharedCells)->Apply(Sizes);
BENCHMARK(Extraction)->Apply(Sizes);
BENCHMARK(RemovedStud)->ArgName("studs")->Arg(4)->Arg(9)->Arg(20)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
