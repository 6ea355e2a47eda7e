#include "QORMSJSTopoUtil.h"

#include <map>

#include "Persistence/PersistentCellInfra.h"
#include "Topology/Objects.h"

using Util = QORMSJSTopoUtil;

QORString Util::GetStatusText(QORMSJSStatus iStatus) {
  static const char* const texts[] = {"Not Run", "Failed", "OK", "Partial"};
  return iStatus >= QORMSJSNotRun && iStatus <= QORMSJSPartial ? texts[iStatus + 1] : "";
}

void Util::PutDebugName(QORkyvMSJSContext* iContext, QORPersistentBody* iBody, const char* iName, int iFirst,
                        int iSecond) {
  if (iBody && iContext->_Pilot._ShowDebugBodies)
    iContext->PutNameAndColorOnInternalPBody(iBody, QORUnicodeString("MSJS-") + iName, -1, -1, -1, iFirst, iSecond);
}

void Util::RemoveIntermediateBody(QORkyvMSJSContext* iContext, QORPersistentBody*& ioBody) {
  if (ioBody && !iContext->_Pilot._ShowDebugBodies) iContext->MyRemoveBodyWithCheck(ioBody);
  ioBody = nullptr;
}

long Util::AssembleDomainsInOnePBody(QORkyvMSJSContext* iContext, const QORListPtrQORPersistentBody& iBodies,
                                     QORPersistentBody*& oBody) {
  oBody = nullptr;
  QORListPtrQORDomain domains;
  for (QORPersistentBody* body : iBodies) body->GetBody()->GetDomains(domains, 2);
  if (!domains.Size()) return E_FAIL;
  oBody = iContext->GetPersistentCellInfra().CreateNewPersistentBodyWithDomainList(domains, iBodies, iContext);
  return oBody ? S_OK : E_FAIL;
}

long Util::RetrievePBodyContainingCells(QORkyvMSJSContext*, const QORListPtrQORPersistentBody& iBodies,
                                        const QORListPtrQORPersistentEdge& iEdges,
                                        const QORListPtrQORPersistentFace& iFaces, QORPersistentBody*& oBody,
                                        QORListPtrQORPersistentEdge& oEdges, QORListPtrQORPersistentFace& oFaces) {
  oBody = nullptr;
  for (QORPersistentBody* body : iBodies) {
    QORListPtrQORPersistentEdge edges;
    QORListPtrQORPersistentFace faces;
    for (QORPersistentEdge* edge : iEdges)
      if (body->IsPersistentInside(edge)) edges.Append(edge);
    for (QORPersistentFace* face : iFaces)
      if (body->IsPersistentInside(face)) faces.Append(face);
    if (!edges.Size() && !faces.Size()) continue;
    if (oBody) {
      oBody = nullptr;
      return E_FAIL;  // the cells lie in several bodies
    }
    oBody = body;
    oEdges = edges, oFaces = faces;
  }
  return oBody ? S_OK : S_FALSE;
}

bool Util::AreClosed(const QORListPtrQOREdge& iEdges) {
  std::map<QORVertex*, int> uses;
  for (QOREdge* edge : iEdges) uses[edge->GetStartVertex()]++, uses[edge->GetEndVertex()]++;
  return iEdges.Size() && std::ranges::all_of(uses, [](auto& use) { return use.second == 2; });
}
