/*
 * Projects bodies onto shells, finds the faces and edges that carry a point, enlarges or offsets
 * shells, and reads planes, lines and normals from topology. Operators are run through one helper
 * that owns and deletes them, so only the result body remains. Enlarging takes one of two ways: a
 * flat shell is replaced by a skin on its plane, any other grows along the border edges that the
 * ends of a laid-down wire meet. The edge searches used there also serve as queries of their own
 * and append to the caller's list.
 */
#include "UnFoldedAero/TopoTools.h"

#include <memory>

#include "Base/Error.h"
#include "Geometry/Curves.h"
#include "Geometry/Surfaces.h"
#include "Maths/Boxes.h"
#include "Operators/Offset.h"
#include "Operators/Primitives.h"
#include "Operators/Projection.h"
#include "Operators/Simplify.h"
#include "Operators/SkinExtrapolation.h"
#include "QORUnFoldedAeroCompositeWire.h"
#include "ShellSections.h"
#include "Topology/Places.h"
#include "UnFoldedAero/GeomTools.h"

namespace {

// Takes ownership of the operator and deletes it once the result has been read. The result belongs
// to the caller and may be null, so callers decide whether that is a failure.
QORBody* RunAndTake(QORTopOperator* iOperator) {
  const std::unique_ptr<QORTopOperator> owned(iOperator);
  owned->Run();
  return owned->GetResult();
}

}  // namespace

// ---------------------------------------------------------------- onto a support

long QORUnFoldedAeroTopoTools::GetClosestProjection(QORGeoFactory* iFactory, QORBody* iBody, QORBody* iSupport,
                                                    QORBody*& oProjection, const QORTopData& iData,
                                                    double iMaxDistance) {
  oProjection = nullptr;
  if (!iFactory || !iBody || !iSupport || !iBody->GetNbDomains()) return E_FAIL;
  // The dimension picks the projection mode: a wire asks for a connected result, anything else for
  // the nearest one.
  short dimension;
  unsigned char alike;
  iBody->GetDimension(dimension, alike);
  auto* const projection = new QORHybProject(iFactory, iData, iBody, iSupport, nullptr,
                                             dimension == 1 ? QORHybProject::Connected : QORHybProject::Nearest);
  // Zero or a negative distance means no limit. The resolution is added so that a body exactly at
  // the limit still counts: 5 becomes 5.001 with a resolution of 0.001.
  if (iMaxDistance > 0) projection->SetMaxDistanceValue(iMaxDistance + iFactory->GetResolution());
  oProjection = RunAndTake(projection);
  return oProjection ? S_OK : E_FAIL;
}

long QORUnFoldedAeroTopoTools::ClosestProjectionWithOutAddingCells(QORGeoFactory* iFactory, QORBody* iBody,
                                                                   QORBody* iSupport, QORBody*& oProjection,
                                                                   const QORTopData& iData, double iMaxDistance,
                                                                   unsigned char iClean) {
  if (GetClosestProjection(iFactory, iBody, iSupport, oProjection, iData, iMaxDistance) < 0) return E_FAIL;
  QORWire* wire;
  // Cleaning applies to wires only. A projected point, for example, is returned as it is, with
  // success.
  if (!iClean || QORUnFoldedAeroGeomTools::GetWire(oProjection, wire) < 0) return S_OK;
  QORTopCleanCrvOperator* const clean = QORCreateTopCleanCrvOperator(iFactory, iData, oProjection);
  clean->SetTolerance(iFactory->GetResolution());
  clean->SetMode(1);
  QORBody* const before = oProjection;
  // If cleaning yields nothing, the raw projection is kept. It is removed only when another body
  // has taken its place, so oProjection never refers to a removed body.
  if (QORBody* const cleaned = RunAndTake(clean)) oProjection = cleaned;
  if (oProjection != before) iFactory->Remove(before, 1);
  return S_OK;
}

long QORUnFoldedAeroTopoTools::LayDownOAU(QORGeoFactory* iFactory, QORBody* iBody, QORBody* iSupport, QORBody*& oResult,
                                          const QORTopData& iData) {
  oResult = nullptr;
  if (!iFactory || !iBody || !iSupport) return E_FAIL;
  // A null result still returns S_OK, so the caller has to look at oResult.
  oResult = RunAndTake(QORCreateTopLayDown(iFactory, iData, iBody, iSupport));
  return S_OK;
}

long QORUnFoldedAeroTopoTools::MiddlePointOnWire(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire,
                                                 QORBody*& oPoint) {
  oPoint = nullptr;
  QORWire* wire;
  if (!iFactory || QORUnFoldedAeroGeomTools::GetWire(iWire, wire) < 0) return E_FAIL;
  const QORUnFoldedAeroCompositeWire track(iWire);
  // Halves the length of the whole wire, not the number of edges. With edges of 2 and 6, the point
  // lies at 4, which is 2 into the second edge.
  oPoint = QORCreateVertex(iFactory, iData, track.GetPoint(track.GetLength() / 2));
  return S_OK;
}

// ---------------------------------------------------------------- what lies where

long QORUnFoldedAeroTopoTools::FindGeometricSupportFromPoint(QORGeoFactory* iFactory, const QORTopData& iData,
                                                             QORMathPoint& ioPoint, QORBody* iShell, QORFace*& oFace,
                                                             QORSurParam& oParam) {
  oFace = nullptr;
  if (!iFactory || !iShell) return E_FAIL;
  ShellSections::Place place;
  const ShellSections shell(iShell, iData.GetSoftwareConfiguration());
  // If no place is found, oFace is null while ioPoint and oParam keep their values.
  if (!shell.Find(ioPoint, place)) return E_FAIL;
  oFace = shell.GetFace(place);
  oParam = oFace->GetSurface()->CreateParam(place.u, place.v);
  // The caller's point is moved to the place found on the shell, so it agrees with oFace and
  // oParam.
  ioPoint = place.point;
  return S_OK;
}

// Gives the reference surface beneath the face's own surface. A null cell, or one that is not a
// face, makes both outputs null.
void QORUnFoldedAeroTopoTools::FindGeometricSurfaceFromTopology(QORCell* iFace, QORSurface*& oSurface,
                                                                QORFace*& oFace) {
  oFace = iFace ? iFace->CastToFace() : nullptr;
  oSurface = oFace ? oFace->GetSurface()->GetReferenceSurface() : nullptr;
}

long QORUnFoldedAeroTopoTools::FindLyingOnSupportFromBody(QORCell* iCell, QORBody* iBody, QORListPtrQORCell& ioEdges) {
  if (!iCell || !iBody) return E_FAIL;
  QORListPtrQORCell supports, edges;
  // A cell of the body itself is its own support. For a foreign cell, the body's cells that carry
  // it are looked up.
  if (iBody->Contains(iCell))
    supports.Append(iCell);
  else
    iCell->GetSupports(iBody, supports);
  for (QORCell* support : supports) {
    // A supporting edge is taken directly, and a supporting vertex stands for all the edges it
    // bounds in the body. A supporting face adds nothing, so a point inside a face yields no
    // edges.
    if (support->GetDimension() == 1) edges.AppendUnique(support);
    if (support->GetDimension() == 0) support->GetBoundedCells(iBody, edges);
  }
  // Earlier entries in the caller's list stay, and an edge already there is not added again.
  for (QORCell* edge : edges) ioEdges.AppendUnique(edge);
  return S_OK;
}

long QORUnFoldedAeroTopoTools::FindBorderCellsFromBody(QORBody* iBody, QORListPtrQORCell& ioEdges) {
  if (!iBody) return E_FAIL;
  QORListPtrQORCell edges;
  iBody->GetCells(1, edges);
  for (QORCell* edge : edges)
    if (edge->CastToEdge()->GetNbUses(iBody) == 1) ioEdges.Append(edge);
  return S_OK;
}

// ---------------------------------------------------------------- larger shells

long QORUnFoldedAeroTopoTools::ShellExtrapolation(QORGeoFactory* iFactory, QORBody* iShell, QORBody* iWire,
                                                  QORBody*& oResult, const QORTopData& iData) {
  oResult = nullptr;
  if (!iFactory || !iShell || !iWire) return E_FAIL;
  // A flat shell needs no growing: the result is a skin made from its plane, and the wire plays no
  // part beyond the null test.
  if (QORMathPlane plane; IsPlane(iShell, plane)) {
    QORPlane* const surface = iFactory->CreatePlane(plane);
    oResult = RunAndTake(QORCreateTopSkin(iFactory, iData, surface));
    iFactory->Remove(surface, 0);
    return oResult ? S_OK : E_FAIL;
  }
  return ShellExtrapolationImpl(iFactory, iShell, iWire, oResult, iData);
}

long QORUnFoldedAeroTopoTools::ShellExtrapolationImpl(QORGeoFactory* iFactory, QORBody* iShell, QORBody* iWire,
                                                      QORBody*& oResult, const QORTopData& iData) {
  oResult = nullptr;
  if (!iFactory || !iShell || !iWire) return E_FAIL;
  QORBody* laid;
  // The wire is laid on the shell first, as the edges its ends lie on are found through the
  // supports of its end vertices.
  LayDownOAU(iFactory, iWire, iShell, laid, QORTopData(iData.GetSoftwareConfiguration()));
  QORWire* wire;
  // Only an open wire has ends that can show where the shell must grow. A null laid body fails
  // here too.
  if (QORUnFoldedAeroGeomTools::GetWire(laid, wire) < 0 || wire->IsClosed()) return E_FAIL;
  QORVertex* ends[2];
  QORMathVector tangents[2];
  wire->GetExtremities(ends[0], ends[1], &tangents[0], &tangents[1]);
  QORListPtrQOREdge edges;
  for (int end = 0; end < 2; end++) {
    QORListPtrQORCell cells;
    FindLyingOnSupportFromBody(ends[end], iShell, cells);
    // Edges running along the wire at its end are dropped, since the shell has to grow across the
    // edge where the wire leaves it. Of the rest, only border edges, used once in the shell, are
    // taken.
    KeepOnlyNoTangentEdge(tangents[end], cells);
    for (QORCell* cell : cells)
      if (cell->CastToEdge()->GetNbUses(iShell) == 1) edges.AppendUnique(cell->CastToEdge());
  }
  // Laying down may hand back the wire itself, which belongs to the caller and must stay. The
  // removal comes after the loop because the end vertices belong to the laid wire.
  if (laid != iWire) iFactory->Remove(laid, 1);
  return edges.Size() ? ExtrapolSkin(iFactory, iShell, edges, oResult, iData) : E_FAIL;
}

long QORUnFoldedAeroTopoTools::ExtrapolSkin(QORGeoFactory* iFactory, QORBody* iShell, const QORListPtrQOREdge& iEdges,
                                            QORBody*& oResult, const QORTopData& iData) {
  oResult = nullptr;
  QORMathBox box;
  if (!iFactory || !iShell || iShell->GetBox(box) < 0) return E_FAIL;
  const std::unique_ptr<QORSkinExtrapol> growth(new QORSkinExtrapol(iFactory, iData, iShell));
  // The shell grows by a tenth of its box diagonal, but by no more than 10: a diagonal of 60 gives
  // 6, one of 500 gives 10.
  growth->Append(iEdges, std::min(box.GetDiagonal() / 10, 10.));
  growth->SetPropagationMode(1);
  const std::unique_ptr<QORError> error = QORTry([&] { growth->Run(); });
  // If the extrapolation raises an error, the input shell itself is returned with S_OK. Callers
  // must compare oResult with iShell before removing either.
  oResult = error ? iShell : growth->GetResult();
  return S_OK;
}

void QORUnFoldedAeroTopoTools::KeepOnlyNoTangentEdge(const QORMathVector& iDirection, QORListPtrQORCell& ioCells) {
  QORListPtrQORCell kept;
  for (QORCell* cell : ioCells) {
    QOREdge* const edge = cell->CastToEdge();
    // Starts true for a cell that is not an edge, so such cells are dropped. Their ends are null
    // below, so the missing edge is never used.
    bool runsAlong = !edge;
    for (QORVertex* end : {edge ? edge->GetStartVertex() : nullptr, edge ? edge->GetEndVertex() : nullptr}) {
      QORMathVector tangent;
      // One parallel tangent at either end of the edge is enough to drop it, even at the end away
      // from the wire. An end whose tangent cannot be evaluated has no say.
      if (end && edge->EvalTangentAtVertex(end, tangent) >= 0) runsAlong |= tangent.IsParallel(iDirection);
    }
    if (!runsAlong) kept.Append(cell);
  }
  // The list is replaced only after the loop, as the loop runs over it.
  ioCells = kept;
}

long QORUnFoldedAeroTopoTools::BuildSurfaceOffsetApproxim(QORGeoFactory* iFactory, double iOffset, QORBody* iShell,
                                                          QORBody*& oResult, const QORTopData& iData) {
  oResult = nullptr;
  // An offset smaller than the resolution, in either direction, is refused because the result
  // could not be told from the shell.
  if (!iFactory || !iShell || std::abs(iOffset) < iFactory->GetResolution()) return E_FAIL;
  oResult = RunAndTake(new QORThickPlus(iData, iShell, iOffset));
  // An offset that falls into several domains counts as failure, yet oResult still holds that
  // body.
  return oResult && oResult->GetNbDomains() == 1 ? S_OK : E_FAIL;
}

// ---------------------------------------------------------------- normals, planes, lines

long QORUnFoldedAeroTopoTools::GetShellMathNormal(QORBody* iShell, QORMathPoint& oPoint, QORMathDirection& oNormal,
                                                  double iShare) {
  // Only the first face of the first domain is looked at, however many faces the shell has.
  QORDomain* const shell = iShell && iShell->GetNbDomains() ? iShell->GetDomain(1) : nullptr;
  short side;
  QORCell* const cell = shell ? shell->GetCell(1, &side) : nullptr;
  QORFace* const face = cell ? cell->CastToFace() : nullptr;
  if (!face) return E_FAIL;
  QORSurLimits limits;
  face->GetLimits(limits);
  QORSurParam place;
  // iShare sets how far along the face's first parameter range to go, while the second stays
  // halfway. A share of 0.25 gives a quarter of the first range.
  place.SetParam(iShare, 0.5, limits);
  QORMathVector normal;
  place = face->GetSurface()->CreateParam(place.GetU(), place.GetV());
  if (face->EvalNormal(place, normal) < 0 || !face->GetSurface()->EvalPoint(place, oPoint)) return E_FAIL;
  // The face may be turned round within the shell, so its side gives the normal the direction of
  // the shell.
  oNormal = normal * side;
  return S_OK;
}

long QORUnFoldedAeroTopoTools::GetShellMathNormalAtVertex(QORBody* iShell, const QORMathPoint& iPoint,
                                                          QORMathDirection& oNormal, QORMathPoint& oOnShell) {
  if (!iShell) return E_FAIL;
  const ShellSections shell(iShell, nullptr);
  ShellSections::Place place;
  // The normal is taken at the place found on the shell, not at iPoint. If there is none, both
  // outputs stay as they were.
  if (!shell.Find(iPoint, place)) return E_FAIL;
  oNormal = shell.GetNormal(place), oOnShell = place.point;
  return S_OK;
}

bool QORUnFoldedAeroTopoTools::IsPlane(QORBody* iShell, QORMathPlane& oPlane) {
  QORListPtrQORCell faces;
  if (iShell) iShell->GetCells(2, faces);
  QORMathPlane first;
  for (int i = 1; i <= faces.Size(); i++) {
    auto* const surface = dynamic_cast<QORPlane*>(faces[i]->CastToFace()->GetSurface()->GetReferenceSurface());
    if (!surface) return false;
    QORMathPlane plane;
    surface->GetPlane(plane);
    if (i == 1) first = plane;
    // Parallel normals are not enough: planes at heights 0 and 5 are parallel but lie 5 apart and
    // are refused. Each face is compared with the first, so small deviations do not add up from
    // face to face.
    if (!plane.GetNormal().IsParallel(first.GetNormal()) || first.DistanceTo(plane.GetOrigin()) > QORResolution)
      return false;
  }
  // oPlane is written only on success, and a null or empty shell counts as not flat.
  if (faces.Size()) oPlane = first;
  return faces.Size() > 0;
}

bool QORUnFoldedAeroTopoTools::GetPlaneSurface(QORBody* iShell, QORSurface*& oSurface, double& oScale) {
  oScale = 1;
  QORMathPlane plane;
  if (!IsPlane(iShell, plane)) return false;
  QORListPtrQORCell faces;
  iShell->GetCells(2, faces);
  // The first face exists, as IsPlane refuses a shell without faces. All faces share the plane, so
  // its surface stands for the whole shell.
  oSurface = faces[1]->CastToFace()->GetSurface()->GetReferenceSurface();
  return true;
}

bool QORUnFoldedAeroTopoTools::GetLineCurve(QORBody* iWire, QORCurve*& oCurve) {
  QORListPtrQORCell edges;
  if (iWire) iWire->GetCells(1, edges);
  for (QORCell* cell : edges) {
    QOREdge* const edge = cell->CastToEdge();
    QORCrvLimits limits;
    edge->GetLimits(limits);
    QORMathLine line;
    // Each edge is tested for straightness on its own, not for being in line with the others.
    // oCurve follows the last edge that passed, so it may be set even when a later edge makes the
    // answer false.
    if (!edge->GetCurve()->GetLine(limits, line)) return false;
    oCurve = edge->GetCurve()->GetReferenceCurve();
  }
  return edges.Size() > 0;
}
