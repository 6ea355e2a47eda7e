/*
 * Each named case builds a mid-surface operator on a fresh solid, sets its maximum thickness,
 * either automatic or given as 3, and returns it without running it, which is left to the caller.
 */
#include "QORAutoMidSurfaceOpe.h"
#include "Support/RecordedCase.h"
#include "ThinSolids.h"

static const RecordedCase cases[] = {
    {"MidSurfaceOfBox",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       auto* const middle = QORCreateAutoMidSurfaceOperator(factory, data, ThinSolids::OpenBox(factory));
       middle->SetAutoMaxThickness(1);
       return middle;
     }},
    {"MidSurfaceOfRibbedPlate",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       auto* const middle = QORCreateAutoMidSurfaceOperator(factory, data, Shapes::RibbedPlate(factory, 3));
       middle->SetMaxThickness(3);
       return middle;
     }},
};
