/*
 * Builds small operators under fixed names, each from a factory and the operator data handed to
 * it, and returns them without running them. The three offset cases put plane sheets side by side,
 * join them into one base surface and give every area a value or none. The other two make the
 * split and the constraints computer directly, without an offset around them. Inputs are made anew
 * at each call from constant sizes, so a name stands for the same operator each time.
 */
#include "Operators/Assemble.h"
#include "Operators/Domains.h"
#include "QORHybridVariableOffsetOpe.h"
#include "QORhvoConstraintsComputerOpe.h"
#include "QORhvoSplitOpe.h"
#include "Support/RecordedCase.h"
#include "Support/Shapes.h"

namespace {

QORBody* Strip(QORGeoFactory* iFactory, double iFrom, double iTo) {
  return Shapes::Sheet(iFactory, {iFrom, 0, 0}, {iTo - iFrom, 0, 0}, {0, 60, 0});
}

/// Areas beside each other; one without a value goes over from one neighbour to the other.
QORHybridVariableOffsetOpe* Offset(const QORTopData& iData, const QORListPtrQORBody& iAreas,
                                   const std::vector<const double*>& iValues) {
  // Joined first, since the offset wants one base surface. The areas handed on below are still the
  // separate sheets, not faces of the joined body.
  const std::unique_ptr<QORHybAssemble> join(QORCreateNewTopAssemble(iAreas[1]->GetFactory(), QORTopData(), iAreas));
  join->Run();
  QORHybridVariableOffsetOpe* const offset = QORCreateTopHybridVariableOffset(iData, join->GetResult());
  // The body list counts from 1, the values from 0.
  for (int i = 1; i <= iAreas.Size(); i++) offset->AppendSubBody(iAreas[i], 1, {}, iValues[i - 1]);
  return offset;
}

// Values are passed by address, null meaning a variable area, so they need names that outlive the
// calls.
const double two = 2, three = 3, four = 4;

const RecordedCase cases[] = {
    {"HybridOffsetCorner",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       QORListPtrQORBody areas;
       areas.Append(Strip(factory, 0, 100));
       // Shares the edge x = 0 with the floor; the floor looks up and the wall along +x, both into
       // the corner.
       areas.Append(Shapes::Sheet(factory, {0, 0, 0}, {0, 60, 0}, {0, 0, 100}));
       return Offset(data, areas, {&two, &three});
     }},
    {"HybridOffsetBand",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       QORListPtrQORBody areas;
       areas.Append(Strip(factory, 0, 30)), areas.Append(Strip(factory, 30, 70)), areas.Append(Strip(factory, 70, 100));
       return Offset(data, areas, {&two, nullptr, &four});
     }},
    {"HybridOffsetThickSurface",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       QORListPtrQORBody areas;
       areas.Append(Strip(factory, 0, 30)), areas.Append(Strip(factory, 30, 70)), areas.Append(Strip(factory, 70, 100));
       QORHybridVariableOffsetOpe* const offset = Offset(data, areas, {&two, nullptr, &four});
       offset->SetThickSurfaceMode(1);
       return offset;
     }},
    {"HybridOffsetSplit",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       // The cutter at x = 30 runs from y = -10 to 70, 10 past the strip at both ends. Side 1
       // keeps x = 30 to 100.
       QORhvoSplitOpe* const split = QORCreateHVOSplit(factory, data, Strip(factory, 0, 100),
                                                       Shapes::Sheet(factory, {30, -10, -10}, {0, 80, 0}, {0, 0, 20}));
       split->SetSideSelect(1);
       return split;
     }},
    {"HybridOffsetConstraints",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       QORhvoConstraintsInput input;
       // The base and both shells are separate sheets that meet by their places: 0 to 40 is
       // constant with 2, 40 to 100 is variable.
       input.baseSurface = Strip(factory, 0, 100);
       input.constantShells = {{Strip(factory, 0, 40), 1, two}};
       input.variableShells = {{Strip(factory, 40, 100), 1, 0}};
       return new QORhvoConstraintsComputerOpe(factory, data, input);
     }},
};

}  // namespace
