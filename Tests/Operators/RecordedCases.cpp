/*
 * Holds a table of named cases, each with a function that builds its input shapes in the factory
 * it is given and returns an operator on them. The functions do not run the operator; that is left
 * to the caller, who also supplies the data it is created with. Factory and data therefore have to
 * stay alive until the caller is done with the operator.
 */
#include "Operators/Assemble.h"
#include "Operators/Offset.h"
#include "Operators/Simplify.h"
#include "Operators/Trim.h"
#include "Support/RecordedCase.h"
#include "Support/Shapes.h"

static const RecordedCase cases[] = {
    {"AssembleFourPlates",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       QORListPtrQORBody plates;
       // Corners at 0 and 10 both ways give four plates of 10 by 10 that meet edge to edge in a
       // square of 20 by 20.
       for (double x : {0., 10.})
         for (double y : {0., 10.}) plates.Append(Shapes::Plate(factory, {x, y, 0}, {10, 0, 0}, {0, 10, 0}));
       return QORCreateTopAssemble(factory, data, plates);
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
       // The wall stands at x = 12 from z = -5 to 10 and crosses the floor over its full width, so
       // the floor is parted into strips of 12 and 8.
       QORBody* const wall = Shapes::Plate(factory, {12, 0, -5}, {0, 20, 0}, {0, 0, 15});
       return QORCreateTopTrimShell(factory, data, floor, wall, QORHybKeepPlusPlus);
     }},
};
