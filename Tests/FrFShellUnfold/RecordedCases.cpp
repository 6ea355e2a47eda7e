/*
 * A table of named cases, each with a function that builds its input shapes in the given factory
 * and returns an operator with its settings made but not yet run. The data argument is passed on
 * to the operator that is returned. The cases cover a shell unfold, a shell expansion and the
 * transfer of curves onto an expansion.
 */
#include <memory>

#include "QORTopFrFShellUnfold.h"
#include "QORTopShellExpansion.h"
#include "QORTopShellExpansionTransfer.h"
#include "Support/RecordedCase.h"
#include "Support/Shapes.h"

static const RecordedCase cases[] = {
    {"ShellUnfold",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       // A tube, torn along the edge on its x side and laid into the plane z = 0.
       QORBody* const tube = Shapes::TurnedSheet(factory, {{50, 0, 0}, {50, 0, 80}}, {0, 0, 1}, 2 * QORPI);
       QORTopShellUnfold* const unfold = QORCreateTopFrFShellUnfold(factory, data, tube);
       QORListPtrQOREdge torn;
       torn.Append(Shapes::EdgeAt(tube, {50, 0, 40}));
       unfold->SetEdgesToTear(torn);
       const QORMathPlane plane;
       unfold->SetTargetLocation(&plane);
       return unfold;
     }},
    {"ShellExpansion",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       // The profile steps from radius 1000 to 800 at x = 2000, so a flat ring joins the two
       // cylinders.
       QORTopShellExpansion* const expansion = QORCreateTopShellExpansion(
           factory, data,
           Shapes::TurnedSheet(factory, {{0, 1000, 0}, {2000, 1000, 0}, {2000, 800, 0}, {5000, 800, 0}}, {1, 0, 0},
                               QORPI / 2));
       expansion->SetReferenceVector({1, 0, 0});
       expansion->SetSymmetryNormal({0, 1, 0});
       return expansion;
     }},
    {"ShellExpansionTransfer",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       QORBody* const plating =
           Shapes::TurnedSheet(factory, {{0, 100, 0}, {200, 100, 0}, {200, 80, 0}, {500, 80, 0}}, {1, 0, 0}, QORPI / 2);
       const std::unique_ptr<QORTopShellExpansion> expansion(QORCreateTopShellExpansion(factory, {}, plating));
       // The transfer takes the finished drawing as input, so the expansion has to run here first.
       expansion->Run();
       QORTopShellExpansionTransfer* const transfer =
           QORCreateTopShellExpansionTransfer(factory, data, plating, expansion->GetResult());
       QORListPtrQORBody bodies;
       // Both lines lie on the plating: 60 and 80 give the radius of 100 before the step, 48 and
       // 64 the radius of 80 behind it.
       bodies.Append(Shapes::Polyline(factory, {{0, 60, 80}, {200, 60, 80}}));
       bodies.Append(Shapes::Polyline(factory, {{300, 48, 64}, {500, 48, 64}}));
       transfer->SetBodiesToTransfer(bodies, 0);
       return transfer;
     }},
};
