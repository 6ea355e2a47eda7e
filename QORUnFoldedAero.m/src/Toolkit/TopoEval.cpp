/*
 * Evaluates and builds wires around given points: tangents, projections, copies, connecting
 * splines and the joining of a wire's ends to existing vertices. Tangents depend on finding the
 * edge and curve under a point, together with both orientations. Joining first duplicates the
 * wire, so the caller's own wire is not altered. The functions shown take the factory and data as
 * arguments; SetBuildParams merely stores its own pair.
 */
#include "UnFoldedAero/TopoEval.h"

#include <memory>

#include "Geometry/Curves.h"
#include "Maths/Boxes.h"
#include "Operators/Intersect.h"
#include "Operators/Primitives.h"
#include "Operators/Projection.h"
#include "UnFoldedAero/GeomTools.h"
#include "UnFoldedAero/TopoTools.h"

long QORUnFoldedAeroTopoEval::SetBuildParams(QORGeoFactory* iFactory, const QORTopData& iData) {
  if (!iFactory) return E_FAIL;
  _factory = iFactory, _data = iData;
  return S_OK;
}

long QORUnFoldedAeroTopoEval::GetSupportGeoFromVertexOnCurve(QORBody* iWire, QORBody* iPoint, WireParm& oParm) const {
  QORWire* wire;
  QOREdge* edge;
  QORCurve* curve;
  // The wire body must have exactly one domain, as the edge orientation is looked up in that
  // single wire.
  if (QORUnFoldedAeroGeomTools::GetWire(iWire, wire) < 0 || iWire->GetNbDomains() != 1 ||
      QORUnFoldedAeroGeomTools::EvalPointLyingOnWire(iPoint, iWire, edge, curve, oParm.Param) < 0)
    return E_FAIL;
  wire->Locate(edge, &oParm.EdgeOrientation);
  oParm.EdgeCurve = edge->GetCurve(&oParm.CurveOrientation);
  return S_OK;
}

// Gives the vector from the box centre of iFrom to that of iTo. For single points this is the
// vector between them; for larger bodies it depends on their boxes.
long QORUnFoldedAeroTopoEval::DistanceTo(QORBody* iFrom, QORBody* iTo, QORMathVector& oVector) {
  QORMathBox from, to;
  if (!iFrom || !iTo || iFrom->GetBox(from) < 0 || iTo->GetBox(to) < 0) return E_FAIL;
  oVector = to.GetBoxCenter() - from.GetBoxCenter();
  return S_OK;
}

long QORUnFoldedAeroTopoEval::TangentFromWirePt(QORBody* iWire, QORBody* iPoint, QORMathVector& oTangent) {
  WireParm place;
  if (QORUnFoldedAeroTopoEval().GetSupportGeoFromVertexOnCurve(iWire, iPoint, place) < 0) return E_FAIL;
  place.EdgeCurve->EvalFirstDeriv(place.Param, oTangent);
  // The curve may run against its edge and the edge against the wire. Two reversals cancel, as -1
  // times -1 is 1, so the tangent follows the wire. Its length stays that of the first derivative.
  oTangent *= place.EdgeOrientation * place.CurveOrientation;
  return S_OK;
}

long QORUnFoldedAeroTopoEval::ProjectPointOnWire(QORGeoFactory* iFactory, QORBody* iPoint, QORBody* iWire,
                                                 QORBody*& oProjection, const QORTopData& iData) {
  oProjection = nullptr;
  if (!iFactory || !iPoint || !iWire) return E_FAIL;
  const std::unique_ptr<QORTopOperator> projection(
      new QORHybProject(iFactory, iData, iPoint, iWire, nullptr, QORHybProject::Nearest));
  projection->Run();
  // May be null although S_OK is returned, so callers must test the projection itself.
  oProjection = projection->GetResult();
  return S_OK;
}

long QORUnFoldedAeroTopoEval::WireDuplication(QORGeoFactory* iFactory, QORBody* iWire, QORBody*& oWire,
                                              const QORTopData& iData) {
  oWire = nullptr;
  QORWire* wire;
  if (!iFactory || QORUnFoldedAeroGeomTools::GetWire(iWire, wire) < 0) return E_FAIL;
  std::vector<QORCurve*> curves;
  std::vector<QORCrvLimits> limits;
  std::vector<short> directions;
  for (int i = 1; i <= wire->GetNbEdges(); i++) {
    short inWire, inEdge;
    QOREdge* const edge = wire->GetEdge(i, &inWire);
    curves.push_back(edge->GetCurve(&inEdge));
    edge->GetLimits(limits.emplace_back());
    // One sign per curve says whether it runs with the wire: an edge reversed in the wire on a
    // curve that runs with the edge gives -1.
    directions.push_back(short(inWire * inEdge));
  }
  const std::unique_ptr<QORTopWire> copy(
      QORCreateTopWire(iFactory, iData, int(curves.size()), curves.data(), limits.data(), directions.data()));
  // The copy stays open to changes, as ExtremitiesWireMerger goes on to merge its end vertices.
  copy->SetFreezeMode(QORBodyFreezeOff);
  copy->Run();
  oWire = copy->GetResult();
  return S_OK;
}

long QORUnFoldedAeroTopoEval::CreateEdgesOnSupportFromTowPointsAndTangents(
    QORGeoFactory* iFactory, QORBody* iPoint1, QORBody* iPoint2, const QORMathVector& iTangent1,
    const QORMathVector& iTangent2, QORBody* iSupport, QORBody*& oWire, const QORTopData& iData) {
  oWire = nullptr;
  QORMathVector chord;
  if (!iFactory || DistanceTo(iPoint1, iPoint2, chord) < 0) return E_FAIL;
  QORMathVector tangents[2] = {iTangent1, iTangent2};
  const QORMathVector free[2];
  // If either tangent is too short to give a direction, both are replaced by the chord, even if
  // the other one is usable.
  if (std::min(iTangent1.Norm(), iTangent2.Norm()) <= iFactory->GetResolution()) tangents[0] = tangents[1] = chord;
  for (QORMathVector& tangent : tangents)
    if (tangent * chord < 0) tangent = -tangent;
  QORBody* const points[2] = {iPoint1, iPoint2};
  const int kinds[2] = {2, 2};
  const std::unique_ptr<QORTopSplineOperator> spline(
      QORCreateTopSplineOperator(iFactory, iData, 2, points, tangents, free, kinds));
  if (iSupport) spline->SetSupport(iSupport);
  spline->Run();
  oWire = spline->GetResult();
  return oWire ? S_OK : E_FAIL;
}

long QORUnFoldedAeroTopoEval::ExtremitiesWireMerger(QORGeoFactory* iFactory, QORBody*& ioWire, QORBody* iPoint1,
                                                    QORBody* iPoint2, QORBody* ioBody, const QORTopData& iData) {
  QORVertex *points[2], *ends[2];
  QORBody* copy;
  QORWire* wire;
  if (!ioBody || QORUnFoldedAeroGeomTools::GetVertex(iPoint1, points[0]) < 0 ||
      QORUnFoldedAeroGeomTools::GetVertex(iPoint2, points[1]) < 0 ||
      WireDuplication(iFactory, ioWire, copy, iData) < 0 || QORUnFoldedAeroGeomTools::GetWire(copy, wire) < 0)
    return E_FAIL;
  wire->GetExtremities(ends[0], ends[1]);
  QORMathPoint first, start, end;
  points[0]->GetMathPoint(first), ends[0]->GetMathPoint(start), ends[1]->GetMathPoint(end);
  // Pairs each given point with a wire end, judged by the first point alone. If it is 1 from the
  // wire's end and 4 from its start, the points are swapped; a tie swaps as well.
  if (first.DistanceTo(end) <= first.DistanceTo(start)) std::swap(points[0], points[1]);
  const QORTopologicalOperator merger(iFactory, iData);
  for (int i = 0; i < 2; i++) merger.MergeVertices(ends[i], points[i], 0, ioBody);
  ioBody->AddDomain(wire);
  // ioWire now refers to the copy, whose wire is also a domain of ioBody. The former wire is not
  // removed and stays with the caller.
  ioWire = copy;
  return S_OK;
}
