/*
 * Measures wires and boxes, and carries points and wire ends that sit on an edge of a start shell
 * over to the border of a target shell. The carrying runs in fixed steps: test the start shell,
 * gather the target border into a temporary body, look for the nearest place on it, then replace
 * the point or the sample. A place that is too far away is no error: the input stays as it was and
 * the call still returns S_OK. Temporary bodies are built without a journal and removed before
 * returning.
 */
#include "UnFoldedAero/ToolkitUtilities.h"

#include <memory>

#include "Geometry/Curves.h"
#include "Geometry/Measure.h"
#include "Geometry/Points.h"
#include "Maths/Boxes.h"
#include "Operators/Measure.h"
#include "Operators/Primitives.h"
#include "QORUnFoldedAeroCompositeWire.h"
#include "UnFoldedAero/GeomTools.h"
#include "UnFoldedAero/TopoTools.h"

// Adds to ioLength instead of setting it, so the caller must give it a starting value and can sum
// several wires. With ioLength at 10 and edges of 2 and 3, the result is 15.
long QORUnFoldedAeroToolkitUtilities::CalcWireLength(QORBody* iWire, double& ioLength) {
  if (!iWire) return E_FAIL;
  QORListPtrQORCell edges;
  iWire->GetCells(1, edges);
  for (QORCell* edge : edges) ioLength += edge->CastToEdge()->GetLength();
  return S_OK;
}

// Takes the greatest of the maxima found edge by edge, each within the limits of its edge. A wire
// without edges gives 0.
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

// Measures between box centres, not the gap between the boxes: boxes spanning 0 to 2 and 2 to 4
// along one axis touch, yet give 2.
long QORUnFoldedAeroToolkitUtilities::DistanceTo(const QORMathBox& iBox1, const QORMathBox& iBox2, double& oDistance) {
  oDistance = iBox1.GetBoxCenter().DistanceTo(iBox2.GetBoxCenter());
  return S_OK;
}

long QORUnFoldedAeroToolkitUtilities::FindEquivalentPointOnWire(QORGeoFactory* iFactory, QORBody* iWire1,
                                                                QORBody* iWire2, QORUnFoldedVertex* iVertex1,
                                                                QORBody*& oPlane, QORUnFoldedVertex*& oVertex2,
                                                                const QORTopData& iData) {
  // Both outputs are cleared before the first test, so an early failure leaves null pointers. The
  // plane is made before the law, so oPlane can be filled even when the law gives no vertex.
  oPlane = nullptr, oVertex2 = nullptr;
  QOREdge* edge;
  QORCurve* curve;
  QORCrvParam param;
  if (!iFactory || !iWire2 || QORUnFoldedAeroGeomTools::EvalPointLyingOnWire(iVertex1, iWire1, edge, curve, param) < 0)
    return E_FAIL;
  QORMathPoint point;
  curve->EvalPoint(param, point);
  // The vertex exists only to tell the plane construction where to stand, so it is built without a
  // journal and removed straight afterwards.
  QORBody* const foot = QORCreateVertex(iFactory, QORTopData(iData.GetSoftwareConfiguration()), point);
  QORUnFoldedAeroGeomTools::CreatePlaneNrmlToCrvPnt(iFactory, iWire1, foot, oPlane, iData);
  iFactory->Remove(foot, 1);
  const std::unique_ptr<QORUnFoldedAeroReportLaw> law(
      QORCreateUnFoldedAeroIsotopologicalReportLaw(iFactory, iData.GetSoftwareConfiguration(), iWire1, iWire2));
  return law ? law->FindEquivalentPointFromWire1ToWire2(iVertex1, oVertex2) : E_FAIL;
}

long QORUnFoldedAeroToolkitUtilities::ExtractPointListFromMacroPoint(QORListPtrQORPoint& ioPoints,
                                                                     QORMacroPoint* iMacroPoint) {
  // Appends to what the list already holds. A macro point without a first point leaves the list
  // alone and still counts as success.
  if (QORPoint* const point = QORVUXCheck(iMacroPoint)->GetPoint(1)) ioPoints.Append(point);
  return S_OK;
}

// ---------------------------------------------------------------- ends on borders

namespace {

// Holds for any edge of the shell, inner or border. A vertex at the end of an edge counts too,
// because the search turns a supporting vertex into the edges it bounds.
bool LiesOnEdge(QORVertex* iVertex, QORBody* iShell) {
  QORListPtrQORCell edges;
  QORUnFoldedAeroTopoTools::FindLyingOnSupportFromBody(iVertex, iShell, edges);
  return edges.Size() > 0;
}

/// The border of a shell, edge by edge; null when it has none.
QORBody* CreateBorder(QORGeoFactory* iFactory, QORBody* iShell) {
  QORListPtrQORCell edges;
  QORUnFoldedAeroTopoTools::FindBorderCellsFromBody(iShell, edges);
  // Tested before the body is created, so a shell without border leaves nothing to remove.
  if (!edges.Size()) return nullptr;
  QORBody* const border = iFactory->CreateBody();
  for (QORCell* edge : edges) {
    // Each edge gets a domain of its own, so the edges need be neither connected nor in order.
    QORDomain* const domain = border->CreateDomain(1);
    domain->AddCell(edge);
    border->AddDomain(domain);
  }
  border->Complete();
  return border;
}

/// The nearest place on a border, laid on the support. False when it lies farther away than twice the resolution.
bool FindOnBorder(QORGeoFactory* iFactory, QORBody* iPoint, QORBody* iBorder, QORBody* iSupport,
                  const QORTopData& iData, QORMathPoint& oPlace) {
  QORMathPoint point;
  if (QORUnFoldedAeroGeomTools::GetMathPoint(iPoint, point) < 0) return false;
  // Carries the software configuration but no journal, which keeps these helper operations out of
  // the caller's history.
  const QORTopData quiet(iData.GetSoftwareConfiguration());
  const std::unique_ptr<QORDistanceMinBodyBody> way(QORCreateDistanceMinTopo(iFactory, quiet, iPoint, iBorder));
  way->Run();
  QORPoint *from, *to;
  way->GetPoints(from, to);
  if (!to) return false;
  QORBody* const onBorder = QORCreateVertex(iFactory, quiet, to);
  QORBody* laid;
  // The point found on the border need not lie exactly on the support, so it is projected there.
  // The -1 sets no distance limit, since only positive values do.
  QORUnFoldedAeroTopoTools::GetClosestProjection(iFactory, onBorder, iSupport, laid, quiet, -1);
  const bool found = QORUnFoldedAeroGeomTools::GetMathPoint(laid, oPlace) >= 0;
  // The two points, the vertex and its projection are all temporary. The place is already copied
  // into oPlace, and null entries are skipped.
  for (QORGeometry* gone : std::initializer_list<QORGeometry*>{from, to, onBorder, laid})
    if (gone) iFactory->Remove(gone, 1);
  // Compares the final place with the original point, so the move to the border and the move onto
  // the support count together. With a resolution of 0.001 the limit is 0.002. oPlace may be
  // written even when the answer is false.
  return found && oPlace.DistanceTo(point) <= 2 * iFactory->GetResolution();
}

}  // namespace

long QORUnFoldedAeroToolkitUtilities::FollowTopologicalInformationsForVertex(QORGeoFactory* iFactory, QORBody* iPoint,
                                                                             QORBody*& ioImage, QORBody* iStartShell,
                                                                             QORBody* iTargetShell, QORBody* iSupport,
                                                                             const QORTopData& iData) {
  QORVertex* vertex;
  if (!iFactory || !ioImage || !iStartShell || !iTargetShell || !iSupport ||
      QORUnFoldedAeroGeomTools::GetVertex(iPoint, vertex) < 0)
    return E_FAIL;
  // A point away from the edges of the start shell has no border to follow, so its image stays as
  // it is.
  if (!LiesOnEdge(vertex, iStartShell)) return S_OK;
  QORBody* const border = CreateBorder(iFactory, iTargetShell);
  if (!border) return S_OK;
  // The return value is not needed: whether or not the image moved, ioImage holds a valid outcome
  // and the border must still be removed.
  CreateVertexOnNearestEdge(iFactory, border, iSupport, ioImage, iData);
  iFactory->Remove(border, 1);
  return S_OK;
}

// On success the old body is removed and ioPoint refers to a new vertex, so other pointers to the
// old body must not be used afterwards.
long QORUnFoldedAeroToolkitUtilities::CreateVertexOnNearestEdge(QORGeoFactory* iFactory, QORBody* iBorder,
                                                                QORBody* iSupport, QORBody*& ioPoint,
                                                                const QORTopData& iData) {
  if (!iFactory || !iBorder || !iSupport || !ioPoint) return E_FAIL;
  QORMathPoint place;
  if (!FindOnBorder(iFactory, ioPoint, iBorder, iSupport, iData, place)) return S_OK;
  iFactory->Remove(ioPoint, 1);
  ioPoint = QORCreateVertex(iFactory, iData, place);
  return S_OK;
}

long QORUnFoldedAeroToolkitUtilities::FollowTopologicalInformations(QORGeoFactory* iFactory, QORBody* iWire,
                                                                    QORBody* iStartShell, QORBody* iTargetShell,
                                                                    QORBody* iSupport,
                                                                    QORListPtrQORMathSetOfPointsND& ioSets,
                                                                    const QORRawCollint& iOrientations, int iLastIndex,
                                                                    const QORTopData& iData) {
  if (!iFactory || !iWire || !iStartShell || !iTargetShell || !iSupport) return E_FAIL;
  QORWire* wire;
  // A closed wire has no ends to carry over, which is not an error.
  if (QORUnFoldedAeroGeomTools::GetWire(iWire, wire) < 0 || wire->IsClosed()) return S_OK;
  QORBody* const border = CreateBorder(iFactory, iTargetShell);
  if (!border) return S_OK;
  QORVertex* ends[2];
  wire->GetExtremities(ends[0], ends[1]);
  // End 0 is the start of the wire and uses set 1, end 1 uses set iLastIndex. With three sets and
  // iLastIndex 3, the ends are corrected in sets 1 and 3.
  for (int end = 0; end < 2; end++)
    if (LiesOnEdge(ends[end], iStartShell))
      CreateVertexEdgeTopoConnection(iFactory, border, iSupport, ioSets, iOrientations, end ? iLastIndex : 1, end,
                                     iData);
  iFactory->Remove(border, 1);
  return S_OK;
}

long QORUnFoldedAeroToolkitUtilities::CreateVertexEdgeTopoConnection(QORGeoFactory* iFactory, QORBody* iBorder,
                                                                     QORBody* iSupport,
                                                                     QORListPtrQORMathSetOfPointsND& ioSets,
                                                                     const QORRawCollint& iOrientations, int iSetIndex,
                                                                     int iAtEnd, const QORTopData& iData) {
  if (!iFactory || !iBorder || !iSupport) return E_FAIL;
  QORMathSetOfPointsND* const set = ioSets[iSetIndex];
  if (!set || !set->GetNumberOfPoints()) return S_OK;
  const bool withWire = iOrientations[iSetIndex] > 0;
  // Picks the sample at the wire's end, whichever way the set runs. With 5 points, the far end is
  // at 4 when the set runs with the wire and at 0 when it runs against it; the near end is the
  // opposite.
  const int position = withWire == (iAtEnd != 0) ? set->GetNumberOfPoints() - 1 : 0;
  QORMathPoint sample, place;
  set->GetPoint(position, sample);
  QORBody* const point = QORCreateVertex(iFactory, QORTopData(iData.GetSoftwareConfiguration()), sample);
  const bool found = FindOnBorder(iFactory, point, iBorder, iSupport, iData, place);
  iFactory->Remove(point, 1);
  if (!found) return S_OK;
  double distance;
  const double coordinates[3] = {place[0], place[1], place[2]};
  // The sample is replaced only if it is also the one nearest to the new place. Otherwise the
  // place lies nearer to another sample, and moving this one could make the sequence double back.
  if (set->DistanceMin(coordinates, *iFactory->GetTolerance(), distance) == position)
    set->ReplacePoint(place, position);
  return S_OK;
}
