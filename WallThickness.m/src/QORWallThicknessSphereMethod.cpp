#include "QORWallThicknessSphereMethod.h"

#include <tbb/task_arena.h>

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

QORWallThicknessMeasure QORWallThicknessSphereMethod::Measure(
    const QORWallThicknessPolyhedron& iPolyhedron, int iVertex,
    const QORWallThicknessCollidablePolyhedron& iWalls) const {
  const QORWallThicknessPolyhedronVertexAttribute& vertex = *iPolyhedron.GetVertexAttribute(iVertex);
  QORWallThicknessCollisionQuery query = iPolyhedron.GetQuery(iVertex);
  if (vertex.GetKind() == QORWallThicknessPolyhedronVertexAttribute::Sharp) return {0, query.ownFace, nullptr};
  double radius;
  if (ComputeCurvatureRadius(*vertex.GetRecord()->GetFace(1), query.direction, radius))
    query.radius = std::min(query.radius, radius);
  return QORWallThicknessSphereMaximizer(iWalls).Measure(query);
}

bool QORWallThicknessSphereMethod::ComputeCurvatureRadius(const QORTessPolyMeshVertexUV& iPlace,
                                                          const QORMathVector& iDirection, double& oRadius) const {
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
  if (error || !(curvature >= GetOracle()->Tolerance().GetCurvature())) return false;
  oRadius = 1 / curvature;
  return true;
}

bool QORWallThicknessSphereMethod::IsCloseToSharpEdge(const QORWallThicknessPolyhedron& iPolyhedron,
                                                      const int* iCorners,
                                                      const QORWallThicknessFrontierSupportSet& iSupports) const {
  return std::any_of(iCorners, iCorners + 3, [&](int corner) {
    const QORWallThicknessPolyhedronVertexAttribute& vertex = *iPolyhedron.GetVertexAttribute(corner);
    return vertex.GetKind() == QORWallThicknessPolyhedronVertexAttribute::Sharp ||
           iSupports.IsInCorner(vertex.GetMeasure(), iPolyhedron.GetSag());
  });
}
