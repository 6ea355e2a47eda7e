#include "AutoBase/PointPlaces.h"

#include "NotBuilt.h"

QORAutoBaseUVContext* QORAutoBaseUVContext::Create(QORCldAttribute* iRecord, QORGeometry* iOwner) {
  QORAutoBaseNotBuilt();
}
QORSurface* QORAutoBaseUVContext::GetSurface() const { QORAutoBaseNotBuilt(); }
long QORAutoBaseUVContext::GetMathPoint(QORMathPoint& oPoint) const { QORAutoBaseNotBuilt(); }
long QORAutoBaseUVContext::GetNormal(QORMathVector& oNormal) const { QORAutoBaseNotBuilt(); }
long QORAutoBaseUVContext::GetSurfaceParam(QORSurParam& oParam, QORSurface*& oSurface, QORSurLimits& oLimits,
                                           int& oOrientation) const {
  QORAutoBaseNotBuilt();
}

long QORAutoBaseWContext::GetCrvParam(QORCrvParam& oParam) const { QORAutoBaseNotBuilt(); }
long QORAutoBaseWContext::GetMathPoint(QORMathPoint& oPoint) const { QORAutoBaseNotBuilt(); }

QORAutoBaseUVWContextSet* QORAutoBaseUVWContextSet::CreateFromUVContexts(
    const QORListPtrQORAutoBaseUVContext& iContexts) {
  QORAutoBaseNotBuilt();
}
QORAutoBaseUVWContextSet* QORAutoBaseUVWContextSet::CreateOnBoundary(QORTopOracle* iOracle, QORCldAttribute* iChain,
                                                                     QORGeometry* iOwner) {
  QORAutoBaseNotBuilt();
}
QORAutoBaseUVWContextSet* QORAutoBaseUVWContextSet::CreateBarycenter(const QORAutoBaseUVWContextSet& iFirst,
                                                                     double iFirstWeight,
                                                                     const QORAutoBaseUVWContextSet& iSecond,
                                                                     double iSecondWeight, QORTopOracle* iOracle,
                                                                     double iSurfaceTolerance, QORFace* iFilter) {
  QORAutoBaseNotBuilt();
}
const QORAutoBaseUVContext& QORAutoBaseUVWContextSet::GetUVContext(int iRank) const { QORAutoBaseNotBuilt(); }
const QORAutoBaseWContext& QORAutoBaseUVWContextSet::GetWContext(int iRank) const { QORAutoBaseNotBuilt(); }
void QORAutoBaseUVWContextSet::GetFaces(QORListPtrQORFace& oFaces) const { QORAutoBaseNotBuilt(); }
void QORAutoBaseUVWContextSet::GetEdges(QORListPtrQOREdge& oEdges) const { QORAutoBaseNotBuilt(); }
bool QORAutoBaseUVWContextSet::IsOn(const QORFace* iFace) const { QORAutoBaseNotBuilt(); }
