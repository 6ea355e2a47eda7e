// Records the cases below anew: halvo-record-cases [folder, preset: Cases]. Cases that other programs recorded stay as
// they are.
#include <cstdio>
#include <memory>
#include <string>

#include "Base/Error.h"
#include "Geometry/Parameters.h"
#include "Harness/Record.h"
#include "Maths/PointSets.h"
#include "Operators/Assemble.h"
#include "Operators/Offset.h"
#include "Operators/Simplify.h"
#include "Operators/Trim.h"
#include "QORFilletWithBlend.h"
#include "QORTopAutoFilletOnPlies.h"
#include "QORTopGridToNupbsSurOperator.h"
#include "QORTopWallThickness.h"
#include "Support/Shapes.h"

namespace {

using Make = QORTopOperator* (*)(QORGeoFactory*, const QORTopData&);

struct Case {
  const char* name;
  Make make;
};

const Case cases[] = {
    {"AssembleFourPlates",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       QORListPtrQORBody plates;
       for (double x : {0., 10.})
         for (double y : {0., 10.}) plates.Append(Shapes::Plate(factory, {x, y, 0}, {10, 0, 0}, {0, 10, 0}));
       return QORCreateTopAssemble(factory, data, plates);
     }},
    {"FilletOnPlies",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       QORBody* const bracket = Shapes::LBracket(factory);
       const double radii[] = {0.4, 0.6};
       QORListPtrQORFace keep;
       keep.Append(Shapes::FaceAt(bracket, {20, 10, 0}));
       return QORCreateTopAutoFilletOnPlies(factory, data, bracket, radii, radii, keep);
     }},
    {"FilletWithBlend",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       QORListPtrQORBody sheets;
       sheets.Append(Shapes::Plate(factory, {0, 0, 0}, {20, 0, 0}, {0, 10, 0}));
       sheets.Append(Shapes::Plate(factory, {0, 0, 10}, {20, 0, 0}, {0, 0, -10}));
       const std::unique_ptr<QORTopOperator> assemble(QORCreateTopAssemble(factory, QORTopData(), sheets));
       assemble->Run();
       QORListPtrQOREdge edges;
       edges.Append(Shapes::EdgeAt(assemble->GetResult(), {10, 0, 0}));
       return QORCreateFilletWithBlend(factory, data, assemble->GetResult(), edges, 2);
     }},
    {"GridToSurface",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       // A flat patch with one control point lifted.
       QORMathGridOfPoints grid(4, 4);
       for (int i = 0; i < 4; i++)
         for (int j = 0; j < 4; j++) grid.SetPoint(i, j, {10. * i, 10. * j, i == 1 && j == 2 ? 8. : 0.});
       const double ends[] = {0, 30};
       const int times[] = {4, 4};
       const QORKnotVector knots(3, 2, ends, times);
       QORBody* const patch = Shapes::SplineFace(factory);
       return QORCreateTopGridToNupbsSurOperator(factory, data, patch, Shapes::FaceAt(patch, {}), grid, &knots, &knots);
     }},
    {"OffsetBracket",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       return new QORThickPlus(data, Shapes::LBracket(factory), -0.5);
     }},
    {"OffsetRibbedPlate",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       return new QORThickPlus(data, Shapes::RibbedPlate(factory), 0.5);
     }},
    {"SimplifySplitBar",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       return QORCreateTopSimplify(factory, data, Shapes::SplitBar(factory));
     }},
    {"SplitFreeForm",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       QORBody* const wall = Shapes::Plate(factory, {12, -5, -5}, {0, 30, 0}, {0, 0, 15});
       return QORCreateTopSplitShell(factory, data, Shapes::SplineFace(factory), wall, QORHybKeepPlusPlus);
     }},
    {"ThickenFreeForm",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       return new QORThickSurfacePlus(data, Shapes::SplineFace(factory), 0, 2);
     }},
    {"TrimCrossingPlates",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       QORBody* const floor = Shapes::Plate(factory, {0, 0, 0}, {20, 0, 0}, {0, 20, 0});
       QORBody* const wall = Shapes::Plate(factory, {12, 0, -5}, {0, 20, 0}, {0, 0, 15});
       return QORCreateTopTrimShell(factory, data, floor, wall, QORHybKeepPlusPlus);
     }},
    {"WallThicknessRay",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       QORTopWallThickness3D* const walls =
           QORCreateTopWallThickness3D(factory, data, Shapes::StuddedPlate(factory, 2));
       walls->UseNormalRayMethod();
       walls->SetTessellationSettings(.05, 3);
       return walls;
     }},
    {"WallThicknessSphere",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       QORTopWallThickness3D* const walls = QORCreateTopWallThickness3D(factory, data, Shapes::RibbedPlate(factory, 1));
       walls->SetTessellationSettings(.05, 3);
       return walls;
     }},
};

}  // namespace

int main(int count, char** arguments) {
  const std::string folder = count > 1 ? arguments[1] : "Cases";
  for (const Case& one : cases) {
    QORGeoFactory factory;
    QORVUXJournalList journal;
    std::unique_ptr<QORTopOperator> operation;
    QORError* const error = VUXTkCompatCtx::Run([&] {
      operation.reset(one.make(&factory, QORTopData(nullptr, &journal)));
      QORVUXReplayRecord::Run(*operation, (folder + "/" + one.name + ".case").c_str());
    });
    if (error) {
      std::fprintf(stderr, "%s: %s\n", one.name, error->GetMessageText().CastToCharPtr());
      error->Flush();
      return 1;
    }
  }
}
