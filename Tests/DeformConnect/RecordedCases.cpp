/*
 * Gives the table of recorded cases its one entry, a function that builds the operator in the
 * caller's factory and hands it back without running it.
 */
#include "QORDeformAndConnectOpe.h"
#include "Support/RecordedCase.h"
#include "Support/Shapes.h"

static const RecordedCase cases[] = {
    {"DeformAndConnect",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {  // the rim of an open box is spread
       QORBody* const box = Shapes::OpenBox(factory);
       QORListPtrQORFace sides;
       for (const QORMathPoint& place :
            {QORMathPoint(0, 5, 5), QORMathPoint(10, 5, 5), QORMathPoint(5, 0, 5), QORMathPoint(5, 10, 5)})
         sides.Append(Shapes::FaceAt(box, place));
       // The rim, 10 x 10 at z = 10, goes to a closed square of 14 x 14 at z = 12.
       return QORCreateDeformAndConnectOpe(
           factory, data, box, sides, Shapes::WireOf(box, {{5, 0, 10}, {10, 5, 10}, {5, 10, 10}, {0, 5, 10}}),
           Shapes::Polyline(factory, {{-2, -2, 12}, {12, -2, 12}, {12, 12, 12}, {-2, 12, 12}, {-2, -2, 12}}));
     }},
};
