#include "AutoBase/Extract.h"

#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBasePolyLineExtract, QOROracleObject);
void QORAutoBasePolyLineExtract::AddPoint(int iIndex, int iSide) { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyLineExtract::SetSubInterval(const QORAutoBaseSubInterval& iStretch) { QORAutoBaseNotBuilt(); }
QORAutoBasePolyLine* QORAutoBasePolyLineExtract::GetPolyLine() const { QORAutoBaseNotBuilt(); }
QORAutoBasePolyLineSupport* QORAutoBasePolyLineExtract::GetSupport() const { QORAutoBaseNotBuilt(); }
int QORAutoBasePolyLineExtract::GetNumberOfSamples() const { QORAutoBaseNotBuilt(); }
QORAutoBasePolyPoint* QORAutoBasePolyLineExtract::GetPolyPoint(int iRank) const { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyLineExtract::GetPolyPoints(QORListPtrQORAutoBasePolyPoint& ioPoints) const {
  QORAutoBaseNotBuilt();
}
QORAutoBasePolyPoint* QORAutoBasePolyLineExtract::GetExtremity(int iSide, QORAutoBasePolyPoint** oBeyond) const {
  QORAutoBaseNotBuilt();
}
double QORAutoBasePolyLineExtract::GetLength() const { QORAutoBaseNotBuilt(); }
bool QORAutoBasePolyLineExtract::GetMiddlePoint(QORMathPoint& oPoint) const { QORAutoBaseNotBuilt(); }
double QORAutoBasePolyLineExtract::GetMinSquareDistance(const QORMathPoint& iPoint) const { QORAutoBaseNotBuilt(); }
QORAutoBaseUVContext* QORAutoBasePolyLineExtract::CreateUVContextAtDistance(int iSide, double iDistance) const {
  QORAutoBaseNotBuilt();
}
int QORAutoBasePolyLineExtract::CountPointsFromEnd(QORAutoBaseThreadContext* iContext, const QORMathPoint& iPoint,
                                                   int iSide) const {
  QORAutoBaseNotBuilt();
}
int QORAutoBasePolyLineExtract::CountPointsBeforeAlongDirection(QORAutoBaseThreadContext* iContext,
                                                                const QORMathPoint& iPoint, int iSide) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBasePolyLineExtract::GetPolyPointsBetween(QORAutoBaseThreadContext* iContext,
                                                      QORListPtrQORAutoBasePolyPoint& ioPoints,
                                                      const QORMathPoint* iStart, const QORMathPoint* iEnd) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBasePolyLineExtract::DeleteInnerPointData() { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyLineExtract::SetNeighbourExtract(int iSide, QORAutoBasePolyLineExtract* iExtract) {
  QORAutoBaseNotBuilt();
}
QORAutoBasePolyLineExtract* QORAutoBasePolyLineExtract::GetGapExtract(int iSide) const { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyLineExtract::SetGapExtract(int iSide, QORAutoBasePolyLineExtract* iGap) { QORAutoBaseNotBuilt(); }
int QORAutoBasePolyLineExtract::Rank(int iSide) { QORAutoBaseNotBuilt(); }
int QORAutoBasePolyLineExtract::Turned(int iSide) const { QORAutoBaseNotBuilt(); }

QORVUXImplementMetaClass(QORAutoBasePolyLineExtractContainer, QOROracleObject);
QORAutoBasePolyLineExtractContainer::~QORAutoBasePolyLineExtractContainer() { /* QORAutoBaseNotBuilt */
}
void QORAutoBasePolyLineExtractContainer::InitFull() { QORAutoBaseNotBuilt(); }
bool QORAutoBasePolyLineExtractContainer::AddExtract(QORAutoBasePolyLineExtract* iExtract) { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyLineExtractContainer::SortExtracts() { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyLineExtractContainer::CompleteWithGaps() { QORAutoBaseNotBuilt(); }
QORAutoBasePolyLineExtract* QORAutoBasePolyLineExtractContainer::CreateGapExtract(int iFrom, int iTo) {
  QORAutoBaseNotBuilt();
}
