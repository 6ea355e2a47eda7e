#include "QORTopWallThickness.h"
#include "Support/RecordedCase.h"
#include "Support/Shapes.h"

static const RecordedCase cases[] = {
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
