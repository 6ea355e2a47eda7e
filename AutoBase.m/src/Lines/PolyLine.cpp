#include "AutoBase/PolyLine.h"

#include "AutoBase/Extract.h"
#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBasePolyLine, QORAutoBaseShellObject);
QORAutoBasePolyLine::QORAutoBasePolyLine(QORTopOracle* iOracle, QORAutoBaseAtomicOperation* iOperation)
    : QORAutoBaseShellObject(iOracle, iOperation) {
  QORAutoBaseNotBuilt();
}
QORAutoBasePolyLine::~QORAutoBasePolyLine() { /* QORAutoBaseNotBuilt */
}
void QORAutoBasePolyLine::InitFromFrontier(QORAutoBaseFrontier* ioFrontier, QORPersistentBody* iBody, bool iOnFreeEdges,
                                           QORListPtrQORAutoBasePolyPoint* ioPreview) {
  QORAutoBaseNotBuilt();
}
QORAutoBasePolyPoint* QORAutoBasePolyLine::GetNeighbour(const QORAutoBasePolyPoint* iPoint, int iSide) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBasePolyLine::SetSecondExtractContainer(QORAutoBasePolyLineExtractContainer* iContainer) {
  QORAutoBaseNotBuilt();
}
QORBody* QORAutoBasePolyLine::GetBody(QORAutoBaseThreadContext* iContext, QORPersistentBody* iSkin) {
  QORAutoBaseNotBuilt();
}
QORAutoBaseSubInterval* QORAutoBasePolyLine::CreateSubInterval(int iStart) const { QORAutoBaseNotBuilt(); }
QORAutoBasePolyLineSegmentation* QORAutoBasePolyLine::CreateSegmentation() { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyLine::ComputeSubIntervalSets(const QORListPtrQORAutoBaseScan& ioScans,
                                                 const QORListPtrQORAutoBasePolyPoint* iExcluded) {
  QORAutoBaseNotBuilt();
}
QORAutoBasePolyPoint* QORAutoBasePolyLine::FindFacingPointFromEnd(const QORAutoBaseSubInterval& iStretch, int iSide,
                                                                  const QORAutoBasePolyLineSegmentation* iOwn,
                                                                  const QORAutoBasePolyLineSegmentation* iOther,
                                                                  int iType) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBasePolyLine::FillScan(const QORAutoBaseSubIntervalSet& iSet, QORAutoBaseScan& ioScan) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBasePolyLine::AppendPoint(std::unique_ptr<QORAutoBasePolyPoint> iPoint) { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyLine::RemoveBody() { QORAutoBaseNotBuilt(); }
