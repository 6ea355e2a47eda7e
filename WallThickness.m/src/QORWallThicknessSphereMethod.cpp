#include "QORWallThicknessSphereMethod.h"

#include <tbb/task_arena.h>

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

void QORWallThicknessSphereMaximizer::MeasurePolyhedra(const std::vector<QORWallThicknessPolyhedron*>& ioMeshes,
                                                       const QORWallThicknessCollidablePolyhedron& iWalls,
                                                       const QORWallThicknessFrontierSupportSet&) {
  QORParallelFor(0, ioMeshes.size(), [&](size_t i) {
    MeasureVertices(*ioMeshes[i], [&](int vertex) { return MaximizeSphere(*ioMeshes[i], vertex, iWalls); });
  });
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

QORWallThicknessMeasureList QORWallThicknessSphereMaximizer::MaximizeSphere(
    const QORWallThicknessPolyhedron& iPolyhedron, int iVertex, const QORWallThicknessCollidablePolyhedron& iWalls) {
  const QORWallThicknessPolyhedronVertexAttribute& vertex = *iPolyhedron.GetVertexAttribute(iVertex);
  QORWallThicknessSphereQuery query = iPolyhedron.GetQuery(iVertex);
  if (vertex.GetKind() == QORWallThicknessPolyhedronVertexAttribute::Sharp) return {{0, query.ownFace, nullptr}};
  double radius;
  if (ComputeCurvatureRadius(*vertex.GetRecord()->GetFace(1), query.direction, iWalls.GetOracle()->Tolerance(), radius))
    query.radius = std::min(query.radius, radius);
  return QORWallThicknessSphereMeasurer(iWalls).Measure(query);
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
