/*
 * Holds a table that pairs the name of a case with a function, which makes the input with the
 * given factory and returns an operator that is set up but not yet run. Junction edges are picked
 * by points on the skins, so plates and points must move together.
 */
#include <array>

#include "QORMidSurfaceJunctionSolverOpe.h"
#include "Support/RecordedCase.h"
#include "Support/Shapes.h"

static const RecordedCase cases[] = {
    {"JunctionSolverTray",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {  // a bottom, two sides and a step
       QORBody* const skins = factory->CreateBody();
       const std::array<QORMathVector, 3> plates[] = {{{{2, 0, 1}, {46, 0, 0}, {0, 40, 0}}},
                                                      {{{1, 0, 2}, {0, 40, 0}, {0, 0, 28}}},
                                                      {{{49, 0, 2}, {0, 40, 0}, {0, 0, 28}}},
                                                      {{{60, 0, 40}, {20, 0, 0}, {0, 40, 0}}}};
       for (auto& [corner, u, v] : plates)
         skins->AddDomain(Shapes::Plate(factory, QORMathPoint() + corner, u, v)->GetDomain(1));
       FreezeQORBody(skins);
       auto edgeAt = [skins](const QORMathPoint& point) {
         QORListPtrQOREdge edges;
         edges.Append(Shapes::EdgeAt(skins, point));
         return edges;
       };
       auto* const solver = QORCreateMidSurfaceJunctionSolverOperator(factory, &data, skins);
       // For x = 1 the bottom's border at x = 2, z = 1 meets the side's foot at z = 2; for x = 49
       // the border is at 48.
       for (double x : {1., 49.}) {
         const QORListPtrQOREdge edges[] = {edgeAt({x < 25 ? 2. : 48., 20, 1}), edgeAt({x, 20, 2})};
         const double lengths[] = {1.25, 1.25};
         solver->AppendJunction(QORMidSurfaceJunctionInput(edges, lengths));
       }
       // Joins the side's top, z = 2 + 28 = 30, to the step's near border.
       QORMidSurfaceJunctionInput step;
       step.AddConnection(edgeAt({49, 20, 30}), 0, QORMSJSBlendG1, 1);
       step.AddConnection(edgeAt({60, 20, 40}), 0, QORMSJSBlendG1, 1);
       solver->AppendJunction(step);
       return solver;
     }},
};
