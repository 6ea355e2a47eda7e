/*
 * Table of named cases, each with a function that builds an operator from a given factory and
 * data. Nothing is made until that function is called, and the operator comes back set up but not
 * yet run.
 */
#include "QORFuzzySurfaceOffsetOper.h"
#include "QORFuzzyTopoSimplifyOper.h"
#include "Support/RecordedCase.h"
#include "Support/Shapes.h"

static const RecordedCase cases[] = {
    {"FuzzyOffset",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       // No type of operation is set here, so this case covers the operator's own default.
       auto* const offset = new QORFuzzySurfaceOffsetOper(data, Shapes::SplineFace(factory));
       offset->SetClientOffsetValue(5);
       offset->SetDeviationAllowed(0.5);
       return offset;
     }},
    {"FuzzyThickSurface",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       auto* const offset = new QORFuzzySurfaceOffsetOper(data, Shapes::RectangleWithHole(factory));
       offset->SetClientOffsetValue(2);
       offset->SetDeviationAllowed(0.3);
       offset->SetTypeOfOperation(PolyThickSurface);
       return offset;
     }},
    {"FuzzySimplify",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       return QORCreateFuzzyTopoSimplifyOper(factory, data, Shapes::BentStripATurnApart(factory), 0.2);
     }},
};
