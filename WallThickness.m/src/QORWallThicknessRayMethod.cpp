#include "QORWallThicknessRayMethod.h"

#include <algorithm>
#include <unordered_map>
#include <vector>

#include "Base/Configuration.h"
#include "Base/ParallelFor.h"
#include "Geometry/Geometry.h"
#include "QORWallThicknessFrontierSupportSet.h"
#include "QORWallThicknessSphereMethod.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

std::unique_ptr<QORWallThicknessVolumeMeasurer> QORWallThicknessRayMethod::CreateMeasurer(double iSag,
                                                                                          double iMaxLength) const {
  return std::make_unique<QORWallThicknessRayCaster>(GetOracle(), iSag, iMaxLength);
}

void QORWallThicknessRayCaster::CastRays(QORWallThicknessPolyhedron& ioPolyhedron,
                                         const QORWallThicknessCollidablePolyhedron& iWalls) const {
  constexpr double kMost = 100000;
  const QORWallThicknessRayMeasurer measurer(iWalls);
  MeasureVertices(ioPolyhedron, [&](int vertex) -> QORWallThicknessMeasureList {
    const QORWallThicknessRayQuery query = ioPolyhedron.GetQuery(vertex);
    QORTessPolyMeshVertexAttribute& places = *ioPolyhedron.GetVertexAttribute(vertex)->GetRecord();
    bool isBlocked = false;
    for (int i = 1; i <= places.GetNbEdges() && !isBlocked; i++)
      isBlocked = IsBlockedAtConcaveEdge(ioPolyhedron.GetCells(), query.direction, *places.GetEdge(i));
    // At a corner the matter may go on behind a third face.
    if (isBlocked && !places.GetVertex()) return {{0, query.ownFace, nullptr}};
    QORWallThicknessMeasure measure = isBlocked ? measurer.MeasureAtCorner(query) : measurer.Measure(query);
    if (!(measure.thickness > 0 && measure.thickness <= kMost)) measure.thickness = 0;
    return {measure};
  });
}

void QORWallThicknessRayCaster::MeasurePolyhedra(const std::vector<QORWallThicknessPolyhedron*>& ioMeshes,
                                                 const QORWallThicknessCollidablePolyhedron& iWalls,
                                                 const QORWallThicknessFrontierSupportSet& iSupports) {
  QORParallelFor(0, ioMeshes.size(), [&](size_t i) { CastRays(*ioMeshes[i], iWalls); });
  std::vector<Place> through, askew;  // by the side through which the ray leaves
  for (QORWallThicknessPolyhedron* mesh : ioMeshes)
    for (int vertex = 1; vertex <= mesh->GetMesh()->GetMaxVertex(); vertex++) {
      QORWallThicknessPolyhedronVertexAttribute* const attribute = mesh->GetVertexAttribute(vertex);
      if (!attribute) continue;
      QORWallThicknessMeasure measure = attribute->GetMeasures().front();
      if (measure.wall >= 0)
        through.push_back({measure.wall, mesh, vertex});
      else if (measure.thickness >= 0)
        askew.push_back({measure.thickness / 2, mesh, vertex});  // a sphere there is hardly smaller
      measure.wall = -1;
      attribute->SetMeasures({measure});
    }
  AskSpheres(through, iWalls, iSupports);
  AskSpheres(askew, iWalls, iSupports);
  std::vector<Place> behind = FindBehind(through, askew);
  AskSpheres(behind, iWalls, iSupports);
  NoteWall(QORWallThicknessSphereMaximizer::FindWallsBeforeEdges(ioMeshes, iWalls, iSupports, GetThinnest()));
}

/// Beside the round rim of a cup, rays from within find a thin wall that leans too much for the spheres there. Those
/// from outside run past it, below its floor: no ray tells that spheres find it from that side.
std::vector<QORWallThicknessRayCaster::Place> QORWallThicknessRayCaster::FindBehind(
    const std::vector<Place>& iThrough, const std::vector<Place>& iAskew) const {
  std::unordered_map<const QORWallThicknessFace*, double> leastBehind;
  for (const Place& place : iThrough) {
    const QORWallThicknessMeasure& measure = place.mesh->GetVertexAttribute(place.vertex)->GetMeasures().front();
    if (place.least < GetThinnest() && measure.wall < 0) leastBehind.try_emplace(measure.secondFace, place.least);
  }
  std::vector<Place> behind;
  for (const std::vector<Place>* places : {&iThrough, &iAskew})
    for (const Place& place : *places)
      if (const auto found = leastBehind.find(place.mesh->GetQuery(place.vertex).ownFace);
          found != leastBehind.end() && place.least >= GetThinnest())
        behind.push_back({found->second, place.mesh, place.vertex});
  return behind;
}

void QORWallThicknessRayCaster::AskSpheres(std::vector<Place>& ioPlaces,
                                           const QORWallThicknessCollidablePolyhedron& iWalls,
                                           const QORWallThicknessFrontierSupportSet& iSupports) {
  FindWalls(ioPlaces, [&](const Place& place) {
    const QORWallThicknessMeasureList sphere =
        QORWallThicknessSphereMaximizer::MaximizeSphere(*place.mesh, place.vertex, iWalls);
    return QORWallThicknessSphereMaximizer::FindWall(sphere, *place.mesh, place.vertex, iWalls, iSupports);
  });
}

bool QORWallThicknessRayCaster::IsBlockedAtConcaveEdge(const QORWallThicknessCells& iCells,
                                                       const QORMathVector& iDirection,
                                                       const QORTessPolyMeshVertexEdge& iPlace) const {
  const QORWallThicknessEdgeAttribute& edge = *QORVUXCheck(iCells.FindEdge(iPlace.edge));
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
