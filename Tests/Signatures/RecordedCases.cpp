/*
 * Builds named operators on small shapes made on the spot, one function per case.
 */
#include "Geometry/Parameters.h"
#include "Maths/PointSets.h"
#include "QORTopGridToNupbsSurOperator.h"
#include "Support/RecordedCase.h"
#include "Support/Shapes.h"

static const RecordedCase cases[] = {
    {"GridToSurface",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       // A flat patch with one control point lifted.
       QORMathGridOfPoints grid(4, 4);
       for (int i = 0; i < 4; i++)
         for (int j = 0; j < 4; j++) grid.SetPoint(i, j, {10. * i, 10. * j, i == 1 && j == 2 ? 8. : 0.});
       const double ends[] = {0, 30};
       const int times[] = {4, 4};
       // Cubic, with each end of 0 to 30 taken four times: 8 knots less 3 less 1 give the 4
       // control points that the grid has each way.
       const QORKnotVector knots(3, 2, ends, times);
       QORBody* const patch = Shapes::SplineFace(factory);
       return QORCreateTopGridToNupbsSurOperator(factory, data, patch, Shapes::FaceAt(patch, {}), grid, &knots, &knots);
     }},
};
