#include "UnFoldedAero/ToolkitUtilities.h"

#include <memory>

#include "Geometry/Curves.h"
#include "Geometry/Measure.h"
#include "Maths/Boxes.h"
#include "Operators/Primitives.h"
#include "UnFoldedAero/GeomTools.h"
#include "UnFoldedAero/TopoTools.h"
#include "WireTrack.h"

long QORUnFoldedAeroToolkitUtilities::CalcWireLength(QORBody* iWire, double& oLength) {
  if (!iWire) return E_FAIL;
  oLength = 0;
  QORListPtrQORCell edges;
  iWire->GetCells(1, edges);
  for (QORCell* edge : edges) oLength += edge->CastToEdge()->GetLength();
  return S_OK;
}

void QORUnFoldedAeroToolkitUtilities::MaxWireCurvature(QORBody* iWire, double& oCurvature, const QORTopData& iData) {
  oCurvature = 0;
  QORListPtrQORCell edges;
  QORVUXCheck(iWire)->GetCells(1, edges);
  for (QORCell* edge : edges) {
    QORCrvLimits limits;
    edge->CastToEdge()->GetLimits(limits);
    const std::unique_ptr<QORMaxCurveCurvature> curvature(QORCreateMaxCurveCurvature(
        iWire->GetFactory(), iData.GetSoftwareConfiguration(), edge->CastToEdge()->GetCurve(), limits));
    oCurvature = std::max(oCurvature, curvature->GetMaxCurvature());
  }
}

long QORUnFoldedAeroToolkitUtilities::DistanceTo(const QORMathBox& iBox1, const QORMathBox& iBox2, double& oDistance) {
  oDistance = iBox1.GetBoxCenter().DistanceTo(iBox2.GetBoxCenter());
  return S_OK;
}

long QORUnFoldedAeroToolkitUtilities::FindEquivalentPointOnWire(QORGeoFactory* iFactory, QORBody* iWire1,
                                                                QORBody* iWire2, QORUnFoldedVertex* iVertex1,
                                                                QORBody*& oPlane, QORUnFoldedVertex*& oVertex2,
                                                                const QORTopData& iData) {
  oPlane = nullptr, oVertex2 = nullptr;
  QOREdge* edge;
  QORCurve* curve;
  QORCrvParam param;
  if (!iFactory || !iWire2 || QORUnFoldedAeroGeomTools::EvalPointLyingOnWire(iVertex1, iWire1, edge, curve, param) < 0)
    return E_FAIL;
  QORMathPoint point;
  curve->EvalPoint(param, point);
  QORBody* const foot = QORCreateVertex(iFactory, QORTopData(iData.GetSoftwareConfiguration()), point);
  QORUnFoldedAeroGeomTools::CreatePlaneNrmlToCrvPnt(iFactory, iWire1, foot, oPlane, iData);
  iFactory->Remove(foot, 1);
  const std::unique_ptr<QORUnFoldedAeroReportLaw> law(
      QORCreateUnFoldedAeroIsotopologicalReportLaw(iFactory, iData.GetSoftwareConfiguration(), iWire1, iWire2));
  return law ? law->FindEquivalentPointFromWire1ToWire2(iVertex1, oVertex2) : E_FAIL;
}

long QORUnFoldedAeroToolkitUtilities::FollowTopologicalInformationsForVertex(QORGeoFactory* iFactory, QORBody* iPoint,
                                                                             QORBody*& ioImage, QORBody* iStartShell,
                                                                             QORBody* iTargetShell,
                                                                             const QORTopData& iData) {
  QORVertex* vertex;
  QORMathPoint image;
  if (!iFactory || !iStartShell || !iTargetShell || QORUnFoldedAeroGeomTools::GetVertex(iPoint, vertex) < 0 ||
      QORUnFoldedAeroGeomTools::GetMathPoint(ioImage, image) < 0)
    return E_FAIL;
  QORListPtrQORCell edges, borders;
  QORUnFoldedAeroTopoTools::FindLyingOnSupportFromBody(vertex, iStartShell, edges);
  if (!edges.Size()) return S_OK;
  QORUnFoldedAeroTopoTools::FindBorderCellsFromBody(iTargetShell, borders);
  double least = 2 * iFactory->GetResolution();
  QORMathPoint best = image;
  for (QORCell* border : borders) {
    QOREdgeCurve* const curve = border->CastToEdge()->GetCurve();
    QORCrvParam param;
    curve->GetParamOf(image, param);
    QORMathPoint foot;
    curve->EvalPoint(param, foot);
    if (const double distance = foot.DistanceTo(image); distance <= least) least = distance, best = foot;
  }
  if (best.DistanceTo(image) == 0) return S_OK;
  iFactory->Remove(ioImage, 1);
  ioImage = QORCreateVertex(iFactory, iData, best);
  return S_OK;
}
