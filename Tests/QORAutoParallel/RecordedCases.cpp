/*
 * A table of named cases, in which a function builds the input and returns a configured operator
 * that has not run yet.
 */
#include "QORTopAutoParallel.h"
#include "Support/RecordedCase.h"
#include "Support/Shapes.h"

static const RecordedCase cases[] = {
    {"ParallelsOverBentSheet",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       QORBody* const sheet = Shapes::BentSheet(factory);
       QORBody* const guide = Shapes::Polyline(factory, {{10, 0, 0}, {14, 10, 0}, {10, 20, 0}});
       // Static, so that the tool outlives this call: the returned operator was made with a bare
       // pointer to it.
       static const std::unique_ptr<QORDistanceTool> distance(
           QORCreateTopGeodesicDistanceTool(factory, data, 1, nullptr));
       QORTopAutoParallel* const parallels = QORCreateTopAutoParallel(factory, data, sheet, guide, distance.get());
       parallels->SetConstantOffset(4, 8);
       return parallels;
     }},
};
