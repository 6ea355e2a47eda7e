/*
 * Redefines the spline surface under a sheet and checks that the topology on it follows. A grid
 * that does not fit the knots must raise an error first. Then the border is measured, the surface
 * takes a stretched and lifted grid, and soundness, box, border length and edge ends are compared
 * with what that grid implies. The same surface pointer and edge list serve before and after the
 * change.
 */
#include <gtest/gtest.h>

#include "Base/Error.h"
#include "Maths/Boxes.h"
#include "Maths/PointSets.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"

// The faces on a surface that is redefined change with it, and their edges and vertices stay on them.
TEST(SurfaceChange, FacesFollowTheirSurface) {
  QORGeoFactory factory;
  QORBody* sheet = Shapes::SplineFace(&factory);
  QORListPtrQORCell faces, edges, vertices;
  sheet->GetCells(2, faces);
  auto* surface = dynamic_cast<QORNupbsSurface*>(faces[1]->CastToFace()->GetSurface());
  ASSERT_TRUE(surface);
  const QORKnotVector *u, *v;
  surface->GetKnotVectors(u, v);
  // Copied by value, since u and v point to knots handed out by the very surface that Redefine
  // changes.
  const QORKnotVector knots[2] = {*u, *v};
  QORMathGridOfPoints grid(u->GetNumberOfControlPoints(), v->GetNumberOfControlPoints());
  for (int i = 0; i < u->GetNumberOfControlPoints(); i++)
    for (int j = 0; j < v->GetNumberOfControlPoints(); j++) {
      // The surface counts its control points from 1, the grid from 0.
      QORMathPoint point;
      surface->GetControlPoint(i + 1, j + 1, point);
      grid.SetPoint(i, j, {point[0], point[1], 3 * point[2] + 100});  // three times as high, and lifted
    }
  QORMathGridOfPoints tooSmall(2, 2);
  try {
    surface->Redefine(knots[0], knots[1], 0, tooSmall);
    FAIL() << "knots and points do not fit";
  } catch (QORError* error) {
    error->Flush();
  }
  sheet->GetCells(1, edges);
  auto border = [&] {
    double length = 0;
    for (QORCell* edge : edges) length += edge->CastToEdge()->GetLength();
    return length;
  };
  const double before = border();
  surface->Redefine(knots[0], knots[1], 0, grid, 0, 0);

  EXPECT_TRUE(sheet->IsSound());
  QORMathBox box;
  ASSERT_EQ(sheet->GetBox(box), 0);
  // The old face reached from about -1.3 to 3 over a square with sides of 20.
  EXPECT_GT(box.GetLow()[2], 95);
  // Heights z become 3z + 100, so -1.3 goes to 96.1 and 3 to 109, just beyond the two bounds.
  EXPECT_GT(box.GetHigh()[2], 108);
  EXPECT_GT(border(), before + 1);
  for (QORCell* cell : edges) {
    QOREdge* edge = cell->CastToEdge();
    for (short side : {1, -1}) {
      QORCrvParam param;
      QORMathPoint end, corner;
      ASSERT_EQ(edge->GetParam(side, param), 0);
      ASSERT_TRUE(edge->GetCurve()->EvalPoint(param, end));
      (side > 0 ? edge->GetStartVertex() : edge->GetEndVertex())->GetMathPoint(corner);
      EXPECT_LT(end.DistanceTo(corner), 1e-5);
      QORSurParam place;
      EXPECT_TRUE(surface->GetParamOf(end, place));
    }
  }
}
