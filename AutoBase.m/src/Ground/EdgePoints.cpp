/*
 * Turns an edge into a row of points by tessellating its curve within the limits of the edge, and
 * orders them in the direction of the edge.
 */
#include "AutoBase/EdgePoints.h"

#include <algorithm>

#include "Geometry/CurveTessellator.h"
#include "Topology/Objects.h"

std::vector<QORMathPoint> QORPointsAlong(QOREdge* iEdge, double iSag) {
  // Ten degrees, a bound on the angle beside the sag given by the caller.
  constexpr double kAngle = QORPI / 18;
  short along = 1;
  QORCurve* const curve = iEdge->GetCurve(&along);
  QORCrvLimits limits;
  iEdge->GetLimits(limits);
  QORCurveTessellator tessellator(iSag, kAngle);
  tessellator.AddCurve(curve, limits);
  tessellator.Run();
  QORMathSetOfPointsND *points = nullptr, *parameters = nullptr;
  tessellator.GetCurve(curve, points, parameters);
  std::vector<QORMathPoint> row(points ? size_t(points->GetNumberOfPoints()) : 0);
  for (size_t i = 0; i < row.size(); i++) points->GetPoint(int(i), row[i]);
  // The tessellator follows the curve, so the row is turned round when the edge runs against it.
  if (along < 0) std::ranges::reverse(row);
  return row;
}
