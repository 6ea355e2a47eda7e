/*
 * Holds a table of named cases that each build their input and return an operator that has not
 * been run: two transfers between a flat sheet and a bent one, a projection between wires and the
 * cutting of a wire by planes. In both transfers the body lies on the first support and is to be
 * carried to the second.
 */
#include "Operators/Primitives.h"
#include "QORProjectionWireWire.h"
#include "QORTopCompensation.h"
#include "QORTopUnFoldedAeroOperator.h"
#include "Support/RecordedCase.h"
#include "Support/Shapes.h"

static const RecordedCase cases[] = {
    {"UnfoldedAero",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       // A round hole in the flat pattern goes onto a quarter bend; the pattern is compensated by 3°.
       QORTopUnFoldedAeroOperator* const transfer = QORCreateTopUnFoldedAeroOperator(factory, data);
       // With the axis through the origin the bend has radius 50 and is 78.5 long, against 80 for
       // the flat sheet. The hole ends at y = 45, well inside both.
       transfer->SetSurfSupports(Shapes::Sheet(factory, {0, 0, 0}, {100, 0, 0}, {0, 80, 0}),
                                 Shapes::TurnedSheet(factory, {{0, 0, -50}, {100, 0, -50}}, {1, 0, 0}, QORPI / 2));
       transfer->SetRefCurves(Shapes::Polyline(factory, {{0, 0, 0}, {100, 0, 0}}),
                              Shapes::Polyline(factory, {{0, 0, -50}, {100, 0, -50}}));
       transfer->SetMAPVectors({0, 1, 0}, {0, 1, 0});
       transfer->SetWhichSens(2);
       QORRawColldouble angles, places;
       angles.Append(QORPI / 60);
       // One angle goes with an empty list of places. Both lists have the same type, so swapping
       // them would still compile.
       transfer->SetCompensation(1, angles, places);
       transfer->SetBodyToTransform(Shapes::Circle(factory, 15, {40, 30, 0}));
       return transfer;
     }},
    {"UnfoldedAeroOnSpines",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       // Back from the flange; lengths are measured square to a spine that runs beside the bend line.
       QORTopUnFoldedAeroOperator* const transfer = QORCreateTopUnFoldedAeroOperator(factory, data);
       QORBody* const line = Shapes::Polyline(factory, {{0, 0, 0}, {100, 0, 0}});
       QORBody* const spine = Shapes::Polyline(factory, {{0, 30, 0}, {100, 30, 0}});
       transfer->SetSurfSupports(Shapes::Sheet(factory, {0, 0, 0}, {100, 0, 0}, {0, 0, 80}),
                                 Shapes::Sheet(factory, {0, 0, 0}, {100, 0, 0}, {0, 80, 0}));
       transfer->SetRefCurves(line, line);
       transfer->SetSpnCurves(spine, spine);
       transfer->SetDistanceToProject(5);
       transfer->SetWhichSens(1);
       // The wire stands 1 off the flange at y = 0, less than the distance of 5 set above.
       transfer->SetBodyToTransform(Shapes::Polyline(factory, {{10, 1, 10}, {50, 1, 60}, {90, 1, 10}}));
       return transfer;
     }},
    {"ProjectionWireWire",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       // The second wire spans the corner of the first: the point nearest to its start is (20, 0),
       // on the first leg, and to its end about (62.1, 4.8), on the second.
       QORTopOperator* const projection =
           QORCreateProjectionWireWire(factory, data, Shapes::Polyline(factory, {{0, 0, 0}, {50, 0, 0}, {100, 20, 0}}),
                                       Shapes::Polyline(factory, {{20, 10, 0}, {60, 10, 0}}));
       return projection;
     }},
    {"WireDisconnection",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       QORBody* const wire = Shapes::Polyline(factory, {{0, 50, 0}, {100, 50, 0}});
       QORListPtrQORIVUXObject planes;
       // The planes cross the wire at x = 30 and 70, which divides it into 30, 40 and 30, and they
       // reach 10 beyond the sheet at either side.
       for (const double x : {30., 70.}) planes.Append(Shapes::Sheet(factory, {x, -10, -10}, {0, 120, 0}, {0, 0, 20}));
       return QORCreateDisconnectWireFromSetOfPlane(
           factory, data, wire, Shapes::Sheet(factory, {0, 0, 0}, {100, 0, 0}, {0, 100, 0}), wire, &planes);
     }},
};
