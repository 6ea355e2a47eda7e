#include "QORWallThicknessRayMethod.h"

#include "Base/Configuration.h"
#include "Geometry/Geometry.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

QORWallThicknessMeasure QORWallThicknessRayMethod::Measure(const QORWallThicknessPolyhedron& iPolyhedron, int iVertex,
                                                           const QORWallThicknessCollidablePolyhedron& iWalls) const {
  constexpr double kMost = 100000;
  const QORWallThicknessCollisionQuery query = iPolyhedron.GetQuery(iVertex);
  QORTessPolyMeshVertexAttribute& places = *iPolyhedron.GetVertexAttribute(iVertex)->GetRecord();
  const QORWallThicknessRayMeasurer measurer(iWalls);
  bool isBlocked = false;
  for (int i = 1; i <= places.GetNbEdges() && !isBlocked; i++)
    isBlocked = IsBlockedAtEdge(iPolyhedron.GetCells(), query.direction, *places.GetEdge(i));
  // At a corner the matter may go on behind a third face.
  if (isBlocked && !places.GetVertex()) return {0, query.ownFace, nullptr};
  QORWallThicknessMeasure measure = isBlocked ? measurer.MeasureAtCorner(query) : measurer.Measure(query);
  if (!(measure.thickness > 0 && measure.thickness <= kMost)) measure.thickness = 0;
  return measure;
}

bool QORWallThicknessRayMethod::IsBlockedAtEdge(const QORWallThicknessCells& iCells, const QORMathVector& iDirection,
                                                const QORTessPolyMeshVertexEdge& iPlace) const {
  const QORWallThicknessEdge& edge = *QORVUXCheck(iCells.FindEdge(iPlace.edge));
  const double tolerance = GetOracle()->Tolerance().GetRatio();
  const QORTopMathEvalToolKit evaluation(iPlace.edge->GetFactory(), GetOracle()->GetSoftwareConfiguration());
  const QORCrvParam place(iPlace.w);
  struct Side {
    QORMathVector normal;    // into the matter
    QORMathVector intoFace;  // square to the edge
  };
  Side sides[2];
  QORMathVector tangent;
  if (evaluation.EvalTangent(iPlace.edge, place, tangent) < 0) return false;
  for (int i : {0, 1}) {
    const QORWallThicknessFace* face = i ? edge.second : edge.first;
    QORMathVector normal;
    if (!face || evaluation.EvalNormalOnEdge(face->GetFace(), iPlace.edge, place, normal) < 0) return false;
    sides[i].normal = normal * face->GetOrientation();
    sides[i].intoFace =
        (normal ^ tangent) * iPlace.edge->GetSide(face->GetFace());  // loops have their face on the left
  }
  auto isAgainst = [&](const QORMathVector& iVector) { return iDirection * iVector < -tolerance; };
  if (!isAgainst(sides[0].normal) && !isAgainst(sides[1].normal)) return false;
  // Where the edge is concave, there is matter on the other side of that face, too.
  return !QORTopCheckRibVersion(QORVUXVersionLevel_WTA_RestoreThicknessAlongConcaveEdges,
                                GetOracle()->GetSoftwareConfiguration()) ||
         !(isAgainst(sides[0].intoFace) || isAgainst(sides[1].intoFace));
}
