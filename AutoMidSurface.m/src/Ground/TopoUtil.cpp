/*
 * Measures faces and edges, sorts out borders and holes, and builds bodies and persistent edges
 * from cells. The member functions for area and length look in a map by persistent tag first and
 * measure only what is not there; the static ones of the same names measure anew and leave the
 * maps alone. Sharpness works in two steps: KeepSharpness fills a map for one body, and
 * ComputeEdgeSharpness reads it through the context's own object. ComputeListOfEdgesToFollow
 * builds on the inner edges that ComputeBorderEdges finds.
 */
#include "Ground/TopoUtil.h"

#include <algorithm>
#include <memory>

#include "Base/ParallelFor.h"
#include "Geometry/Factory.h"
#include "Ground/Context.h"
#include "Operators/Domains.h"
#include "Operators/Measure.h"
#include "Persistence/PersistentCellInfra.h"
#include "Topology/Queries.h"
#include "Topology/ShapeUtilities.h"

namespace {

// Gives 0 when no properties could be created. An error thrown in here goes on to the caller; the
// area of a body is the one case where it is caught and becomes E_FAIL.
double MeasureArea(QORkyvAutoMidSurfaceContext* iContext, QORGeometry* iObject) {
  const QORTopData data(iContext->GetSoftwareConfiguration());
  const std::unique_ptr<QORMassProperties3DAPP> properties(QORCreateMassProperties3DAPP(data, iObject));
  return properties ? properties->GetArea() : 0;
}

}  // namespace

double QORAutoMidSurfaceTopoUtil::ComputeFaceArea(QORFace* iFace) {
  if (!iFace) return 0;
  const auto known = _FaceAreaCache.find(iFace->GetPersistentTag());
  if (known != _FaceAreaCache.end()) return known->second;
  // Without a context the 0 is not kept, so the face is still measured once a context is set. The
  // right side of the assignment is evaluated first: if measuring throws, no entry is left behind.
  return _Context ? _FaceAreaCache[iFace->GetPersistentTag()] = ComputeFaceArea(_Context, iFace) : 0;
}

double QORAutoMidSurfaceTopoUtil::ComputeEdgeLength(QOREdge* iEdge) {
  if (!iEdge) return 0;
  const auto known = _EdgeLengthCache.find(iEdge->GetPersistentTag());
  if (known != _EdgeLengthCache.end()) return known->second;
  if (!_Context) return 0;
  double length = 0;
  QORTopTools::CalcLength(_Context->GetSoftwareConfiguration(), iEdge, 1, length);
  return _EdgeLengthCache[iEdge->GetPersistentTag()] = length;
}

long QORAutoMidSurfaceTopoUtil::ComputeArea(const QORListPtrQORFace& iFaces, double& oArea) {
  oArea = 0;
  // A null face adds 0, and a face listed twice counts twice.
  for (QORFace* face : iFaces) oArea += ComputeFaceArea(face);
  return S_OK;
}

double QORAutoMidSurfaceTopoUtil::ComputeFaceArea(QORkyvAutoMidSurfaceContext* iContext, QORFace* iFace) {
  return iContext && iFace ? MeasureArea(iContext, iFace) : 0;
}

long QORAutoMidSurfaceTopoUtil::ComputeArea(QORkyvAutoMidSurfaceContext* iContext, const QORListPtrQORFace& iFaces,
                                            double& oArea) {
  oArea = 0;
  for (QORFace* face : iFaces) oArea += ComputeFaceArea(iContext, face);
  return S_OK;
}

long QORAutoMidSurfaceTopoUtil::ComputeArea(QORkyvAutoMidSurfaceContext* iContext, QORBody* iBody, double& oArea) {
  oArea = 0;
  if (!iContext || !iBody) return E_POINTER;
  return QORTry([&] { oArea = MeasureArea(iContext, iBody); }) ? E_FAIL : S_OK;
}

long QORAutoMidSurfaceTopoUtil::ComputeBorderEdges(const QORListPtrQORFace& iFaces, QORListPtrQOREdge& oOuter,
                                                   QORListPtrQOREdge& oInner) {
  oOuter.RemoveAll(), oInner.RemoveAll();
  if (!iFaces.Size()) return E_INVALIDARG;
  QORGMLumoShapeUtilities::GetBorders(iFaces, oOuter);
  for (QORFace* face : iFaces)
    for (int i = 2; i <= face->GetNbDomains(); i++) {
      // The count starts at 2, so edges of a face's first domain are never moved to the inner
      // list.
      const QORDomain* const loop = face->GetDomain(i);
      QORListPtrQOREdge hole;
      for (int k = 1; k <= loop->GetNbCells(); k++)
        if (QOREdge* const edge = loop->GetCell(k)->CastToEdge(); oOuter.Locate(edge)) hole.Append(edge);
      // Only a hole that lies on the border all the way round is an inner one. If a neighbouring
      // face fills it along one of its four edges, three are found, and they stay with the outer
      // edges.
      if (hole.Size() == loop->GetNbCells()) oInner.AppendUnique(hole);
    }
  oOuter.Remove(oInner);
  // A closed set of faces has no border and ends here with E_FAIL.
  return oOuter.Size() ? S_OK : E_FAIL;
}

void QORAutoMidSurfaceTopoUtil::KeepSharpness(QORBody* iBody) {
  const QORListPtrQOREdge edges = iBody->GetEdges();
  std::vector<int> kinds(edges.Size());
  // Each pass writes only its own element of a vector sized beforehand. The map is filled
  // afterwards in one thread, because inserting from several at once would corrupt it. The list
  // counts from 1, the vector from 0.
  QORParallelFor(0, kinds.size(), [&](size_t i) {
    kinds[i] =
        QORGMLumoShapeUtilities::GetEdgeContinuity(_Context->GetSoftwareConfiguration(), iBody, edges[int(i) + 1]);
  });
  // Forgets the body before: answers are kept for one body at a time.
  _SharpBody = iBody->GetPersistentTag(), _SharpnessCache.clear();
  for (int i = 1; i <= edges.Size(); i++) _SharpnessCache[edges[i]->GetPersistentTag()] = kinds[i - 1];
}

int QORAutoMidSurfaceTopoUtil::ComputeEdgeSharpness(QORkyvAutoMidSurfaceContext* iContext, QOREdge* iEdge,
                                                    QORBody* iBody) {
  const QORAutoMidSurfaceTopoUtil& known = iContext->_TopoUtil;
  // The body has to match, since how an edge's faces meet is asked with respect to a body. An edge
  // that is not in the map, such as one made after KeepSharpness, is looked at directly.
  if (iBody && iEdge && iBody->GetPersistentTag() == known._SharpBody)
    if (const auto kind = known._SharpnessCache.find(iEdge->GetPersistentTag()); kind != known._SharpnessCache.end())
      return kind->second;
  return QORGMLumoShapeUtilities::GetEdgeContinuity(iContext->GetSoftwareConfiguration(), iBody, iEdge);
}

long QORAutoMidSurfaceTopoUtil::ComputeListOfEdgesToFollow(QORBody* iBody, const QORListPtrQOREdge& iEdges,
                                                           QORListPtrQOREdge& oEdges) {
  // Copied before the body is checked, so the caller has its own edges back even with
  // E_INVALIDARG.
  oEdges = iEdges;
  if (!iBody) return E_INVALIDARG;
  QORListPtrQOREdge outer, inner;
  QORListPtrListPOfQOREdge holes;
  ComputeBorderEdges(iBody->GetFaces(), outer, inner);
  QORGMLumoShapeUtilities::GetGroupsOfConnexEdges(iBody, inner, holes);
  for (const QORListPtrQOREdge* hole : holes) {
    // One edge in common is enough to take in the whole hole; AppendUnique keeps those already
    // there from appearing twice.
    if (std::ranges::any_of(*hole, [&](QOREdge* iEdge) { return iEdges.Locate(iEdge) > 0; }))
      oEdges.AppendUnique(*hole);
    // The groups are allocated for this function, which has to delete each of them, whether it was
    // used or not.
    delete hole;
  }
  return S_OK;
}

void QORAutoMidSurfaceTopoUtil::GetCommonAdjacentFaces(const QORListPtrQORFace& iAmong, const QORListPtrQORFace& iOnes,
                                                       const QORListPtrQORFace& iOthers, QORListPtrQORFace& ioFaces) {
  const auto touches = [](QORFace* iFace, const QORListPtrQORFace& iFaces) {
    QORListPtrQOREdge common;
    QORGMLumoShapeUtilities::GetCommonEdges(iFace, iFaces, common);
    return common.Size() > 0;
  };
  // Adds to what the list holds already. Touching means sharing an edge, so a face that meets a
  // set in a mere vertex does not count.
  for (QORFace* face : iAmong)
    if (touches(face, iOnes) && touches(face, iOthers)) ioFaces.AppendUnique(face);
}

QORBody* QORAutoMidSurfaceTopoUtil::CreateBodyFromCells(QORkyvAutoMidSurfaceContext* iContext,
                                                        const QORListPtrQORCell& iCells) {
  if (!iContext || !iContext->GetFactory() || !iCells.Size()) return nullptr;
  QORBody* body = iContext->GetFactory()->CreateBody();
  QORListPtrQORDomain domains;
  const auto error = QORTry([&] {
    const std::unique_ptr<QORTopOperator> create(QORCreateTopCreateDomains(
        body, iCells, QORRawCollint(), domains, QORTopData(iContext->GetSoftwareConfiguration())));
    create->Run();
  });
  // The operator lives inside the lambda and is gone by now, so nothing still works on the body
  // when it is removed. The caller gets either a finished body or null.
  if (error) iContext->GetFactory()->Remove(body, 1), body = nullptr;
  return body;
}

long QORAutoMidSurfaceTopoUtil::CreatePersistentEdges(QORkyvAutoMidSurfaceContext* iContext,
                                                      const QORListPtrQOREdge& iEdges, QORPersistentBody* iBody,
                                                      QORListPtrQORPersistentEdge& ioEdges) {
  if (!iContext || !iBody) return E_FAIL;
  // One named edge is enough for S_OK; edges without a name are passed over, and an empty list
  // stays at S_FALSE.
  long result = S_FALSE;
  for (QOREdge* edge : iEdges)
    if (QORPersistentEdge* const name =
            iContext->GetPersistentCellInfra().GetExistingOrCreatePersistentEdge(iBody, edge))
      ioEdges.AppendUnique(name), result = S_OK;
  return result;
}
