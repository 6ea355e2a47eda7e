/*
 * Holds a table of named cases. Each one builds its input bodies in the factory it is given,
 * creates one operator with the data it is given, feeds that operator and returns it without
 * running it. Only the helper join in the morphing case is run here, because its result is the
 * morphing input.
 */
#include "Geometry/Curves.h"
#include "Operators/Assemble.h"
#include "QORCheckLayersOpe.h"
#include "QORMultipleSkinOffsetOpe.h"
#include "QORTopPolyMorphingOpe.h"
#include "Support/RecordedCase.h"
#include "Support/Shapes.h"

namespace {

QORBody* Sheet(QORGeoFactory* iFactory, double iX, double iZ = 0) {
  return Shapes::Sheet(iFactory, {iX, 0, iZ}, {50, 0, 0}, {0, 100, 0});
}

const RecordedCase cases[] = {
    {"LayersChecked",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       auto* const check = QORCreateCheckLayersOpe(factory, data);
       check->AddLayerIntersections(Sheet(factory, 0), "Outer", 1);
       // The rib stands upright at x = 25 and reaches from z = -10 to 10, so it crosses the outer
       // sheet along y = 20 to 80.
       check->AddLayerIntersections(Shapes::Sheet(factory, {25, 20, -10}, {0, 60, 0}, {0, 0, 20}), "Rib", 2);
       check->AddLayerOffsetability(Shapes::TurnedSheet(factory, {{3, 0, 0}, {3, 0, 20}}, QORMathDirection(0, 0, 1), 3),
                                    "Bend", 10);
       return check;
     }},
    {"SkinsOffset",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       auto* const offset = QORCreateMultipleSkinOffsetOpe(factory, data);
       offset->AppendArea(Sheet(factory, 0), 2, nullptr);
       // Hangs down from the edge x = 50 of the first sheet, so skins with the offsets 2 and 5
       // meet at a right angle.
       offset->AppendArea(Shapes::Sheet(factory, {50, 0, 0}, {0, 0, -50}, {0, 100, 0}), 5, nullptr);
       return offset;
     }},
    {"SkinMorphed",  // one half rises to the other, which is lifted
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       QORListPtrQORBody sheets;
       sheets.Append(Sheet(factory, 0)), sheets.Append(Sheet(factory, 50));
       const std::unique_ptr<QORHybAssemble> join(QORCreateNewTopAssemble(factory, QORTopData(), sheets));
       join->Run();
       auto* const morph = QORCreateTopPolyMorphingOpe(factory, data, join->GetResult());
       for (QORFace* face : join->GetResult()->GetFaces()) {
         const QORPMInputFace input(face);
         morph->AppendInputFaces({&input});
       }
       for (QOREdge* edge : join->GetResult()->GetEdges()) {
         QORPMInputEdge samples(edge);
         QORCrvLimits limits;
         edge->GetLimits(limits);
         // The division has to be a floating one; with integers the first 20 samples would all
         // fall on the start of the edge.
         for (int i = 0; i <= 20; i++) {
           QORCrvParam param;
           QORMathPoint place;
           param.SetParam(i / 20., limits), edge->GetCurve()->EvalPoint(param, place);
           // x = 30 goes to z = 3 and x = 50 to z = 5, where it stays up to x = 100. The height
           // depends on the place alone, so edges agree where they meet.
           samples.AddPoint(param, {place[0], place[1], std::min(5., place[0] / 10)});
         }
         morph->AppendInputEdges({&samples});
       }
       return morph;
     }},
};

}  // namespace
