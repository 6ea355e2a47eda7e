#include "QORWallThicknessSphereMethod.h"

#include <tbb/task_arena.h>

#include <algorithm>

#include "Base/ParallelFor.h"
#include "Geometry/Measure.h"
#include "Geometry/Surfaces.h"
#include "QORWallThicknessFrontierSupportSet.h"
#include "Topology/Objects.h"
#include "WallThicknessSwitches.h"

long QORWallThicknessSphereMethod::Analyse(QORWallThicknessGlobalAnalysisDomain& iDomain) {
  const int threads =
      QORMathDebug::integerGetEnv("VUXMULTITHREAD") > 0 ? QORMathDebug::integerGetEnv("QORWallThickness_NbThreads") : 0;
  if (threads < 1) return QORWallThicknessMethod::Analyse(iDomain);
  if (wallThicknessSwitches.traces)
    WallThicknessTrace("") << "WallThicknessSphereMaximizer: Nb Threads = " << threads << "\n";
  return tbb::task_arena(threads).execute([&] { return QORWallThicknessMethod::Analyse(iDomain); });
}

std::unique_ptr<QORWallThicknessVolumeMeasurer> QORWallThicknessSphereMethod::CreateMeasurer(double iSag,
                                                                                             double iMaxLength) const {
  return std::make_unique<QORWallThicknessSphereMaximizer>(GetOracle(), iSag, iMaxLength);
}

/// By vertex, of the triangles round it.
static std::vector<double> GetLongestSides(const QORIPolyMesh& iMesh) {
  std::vector<double> longest(size_t(iMesh.GetMaxVertex()) + 1, 0);
  for (int triangle = 1, corners[3]; triangle <= iMesh.GetMaxTriangle(); triangle++) {
    if (iMesh.GetTriangle(triangle, corners) != S_OK) continue;
    QORMathPoint places[3];
    for (const int k : {0, 1, 2}) iMesh.GetPosition(corners[k], places[k]);
    const double side =
        std::max({places[0].DistanceTo(places[1]), places[1].DistanceTo(places[2]), places[2].DistanceTo(places[0])});
    for (const int corner : corners) longest[size_t(corner)] = std::max(longest[size_t(corner)], side);
  }
  return longest;
}

void QORWallThicknessSphereMaximizer::MeasurePolyhedra(const std::vector<QORWallThicknessPolyhedron*>& ioMeshes,
                                                       const QORWallThicknessCollidablePolyhedron& iWalls,
                                                       const QORWallThicknessFrontierSupportSet& iSupports) {
  QORParallelFor(0, ioMeshes.size(), [&](size_t i) {
    MeasureVertices(*ioMeshes[i], [&](int vertex) {
      QORWallThicknessMeasureList measures = MaximizeSphere(*ioMeshes[i], vertex, iWalls);
      if (iSupports.IsInCorner(measures, ioMeshes[i]->GetSag())) measures.front().wall = -1;
      return measures;
    });
  });
  std::vector<Place> stopped;  // before they reach the other side
  for (QORWallThicknessPolyhedron* mesh : ioMeshes)
    for (int vertex = 1; vertex <= mesh->GetMesh()->GetMaxVertex(); vertex++) {
      const QORWallThicknessPolyhedronVertexAttribute* const attribute = mesh->GetVertexAttribute(vertex);
      if (!attribute) continue;
      const QORWallThicknessMeasure& measure = attribute->GetMeasures().front();
      if (measure.wall >= 0) NoteWall(measure.wall);
      if (measure.room >= 0 && (measure.wall < 0 || measure.room < measure.wall))
        stopped.push_back({measure.room, mesh, vertex});
    }
  FindWalls(stopped, [&](const Place& place) {
    return FindWall(place.mesh->GetVertexAttribute(place.vertex)->GetMeasures(), *place.mesh, place.vertex, iWalls,
                    iSupports);
  });
  NoteWall(FindWallsBeforeEdges(ioMeshes, iWalls, iSupports, GetThinnest()));
}

static QORWallThicknessSphereQuery GetSphereQuery(const QORWallThicknessPolyhedron& iPolyhedron, int iVertex,
                                                  const QORTolerance& iTolerance);

/// Between the vertices of a mesh a groove may come nearer to a side with its tip than anything that they have met.
double QORWallThicknessSphereMaximizer::FindWallsBeforeEdges(const std::vector<QORWallThicknessPolyhedron*>& ioMeshes,
                                                             const QORWallThicknessCollidablePolyhedron& iWalls,
                                                             const QORWallThicknessFrontierSupportSet& iSupports,
                                                             double iMost) {
  constexpr double kAhead = 4;  // times the way to the next vertex: what is farther off stops the spheres of both
  std::vector<double> thinnest(ioMeshes.size(), iMost);
  QORParallelFor(0, ioMeshes.size(), [&](size_t i) {
    QORWallThicknessPolyhedron& mesh = *ioMeshes[i];
    const std::vector<double> sides = GetLongestSides(*mesh.GetMesh());
    for (int vertex = 1; vertex <= mesh.GetMesh()->GetMaxVertex(); vertex++) {
      QORWallThicknessPolyhedronVertexAttribute* const attribute = mesh.GetVertexAttribute(vertex);
      if (!attribute || attribute->GetKind() == QORWallThicknessPolyhedronVertexAttribute::Sharp) continue;
      const double reach = sides[size_t(vertex)];
      const QORWallThicknessMeasureList found = QORWallThicknessSphereMeasurer(iWalls).MeasureBeforeEdges(
          GetSphereQuery(mesh, vertex, iWalls.GetOracle()->Tolerance()), reach, std::min(thinnest[i], kAhead * reach));
      if (found.front().wall < 0 || iSupports.IsInCorner(found, mesh.GetSag())) continue;
      thinnest[i] = found.front().wall;
      QORWallThicknessMeasureList measures = attribute->GetMeasures();
      measures.front().wall = thinnest[i];
      attribute->SetMeasures(measures);
    }
  });
  return std::ranges::min(thinnest);
}

/// Of the most curved line through the place, when the matter lies on its inner side: no larger sphere touches there.
static bool ComputeCurvatureRadius(const QORTessPolyMeshVertexUV& iPlace, const QORMathVector& iDirection,
                                   const QORTolerance& iTolerance, double& oRadius) {
  const QORSurface* surface = iPlace.face->GetSurface();
  if (!surface) return false;
  double curvature = 0;
  // A surface has no curvature in its singular points.
  const auto error = QORTry([&] {
    const QORSurParam place = surface->CreateParam(iPlace.u, iPlace.v);
    double least, most;
    QORLocalAnalysis2D(surface, place).GetMinMaxCurvature(least, most);
    QORMathVector normal;
    surface->EvalNormal(place, normal);
    curvature = normal * iDirection < 0 ? -least : most;
  });
  if (error || !(curvature >= iTolerance.GetCurvature())) return false;
  oRadius = 1 / curvature;
  return true;
}

static QORWallThicknessSphereQuery GetSphereQuery(const QORWallThicknessPolyhedron& iPolyhedron, int iVertex,
                                                  const QORTolerance& iTolerance) {
  QORWallThicknessSphereQuery query = iPolyhedron.GetQuery(iVertex);
  const QORTessPolyMeshVertexUV& place = *iPolyhedron.GetVertexAttribute(iVertex)->GetRecord()->GetFace(1);
  double radius;
  if (ComputeCurvatureRadius(place, query.direction, iTolerance, radius)) query.radius = std::min(query.radius, radius);
  return query;
}

QORWallThicknessMeasureList QORWallThicknessSphereMaximizer::MaximizeSphere(
    const QORWallThicknessPolyhedron& iPolyhedron, int iVertex, const QORWallThicknessCollidablePolyhedron& iWalls) {
  if (iPolyhedron.GetVertexAttribute(iVertex)->GetKind() == QORWallThicknessPolyhedronVertexAttribute::Sharp)
    return {{0, iPolyhedron.GetQuery(iVertex).ownFace, nullptr}};
  return QORWallThicknessSphereMeasurer(iWalls).Measure(
      GetSphereQuery(iPolyhedron, iVertex, iWalls.GetOracle()->Tolerance()));
}

double QORWallThicknessSphereMaximizer::FindWall(const QORWallThicknessMeasureList& iSphere,
                                                 const QORWallThicknessPolyhedron& iPolyhedron, int iVertex,
                                                 const QORWallThicknessCollidablePolyhedron& iWalls,
                                                 const QORWallThicknessFrontierSupportSet& iSupports) {
  const auto wallOf = [&](const QORWallThicknessMeasureList& measures) {
    const double wall = measures.front().wall;
    return wall >= 0 && !iSupports.IsInCorner(measures, iPolyhedron.GetSag()) ? wall : -1;
  };
  const double here = wallOf(iSphere), room = iSphere.front().room;
  if (room < 0 || (here >= 0 && room >= here)) return here;
  const QORWallThicknessSphereMeasurer measurer(iWalls);
  const QORWallThicknessSphereQuery query = GetSphereQuery(iPolyhedron, iVertex, iWalls.GetOracle()->Tolerance());
  double least = here;
  for (const double wall : {wallOf(measurer.MeasureBeside(query)), wallOf(measurer.MeasureBeforeEdge(query))})
    if (wall >= 0 && (least < 0 || wall < least)) least = wall;
  return least;
}

bool QORWallThicknessSphereMaximizer::IsCloseToSharpEdge(const QORWallThicknessPolyhedron& iPolyhedron,
                                                         const int* iCorners,
                                                         const QORWallThicknessFrontierSupportSet& iSupports) const {
  return std::any_of(iCorners, iCorners + 3, [&](int corner) {
    const QORWallThicknessPolyhedronVertexAttribute& vertex = *iPolyhedron.GetVertexAttribute(corner);
    return vertex.GetKind() == QORWallThicknessPolyhedronVertexAttribute::Sharp ||
           iSupports.IsInCorner(vertex.GetMeasures(), iPolyhedron.GetSag());
  });
}
