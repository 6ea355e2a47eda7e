#include "AutoBase/ExtractTrack.h"

#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBasePolyLineExtractTrack, QORAutoBaseTrack);
void QORAutoBasePolyLineExtractTrack::FreeUselessDataAfterConstruction() { QORAutoBaseNotBuilt(); }
bool QORAutoBasePolyLineExtractTrack::EstimateMiddle(QORMathPoint& oPoint) { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyLineExtractTrack::Accept(QORAutoBaseHardZoneConstructor* iVisitor) { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyLineExtractTrack::UpdateFromZone(QORAutoBaseZone* iZone, QORAutoBaseTrack* iPrevious,
                                                     QORAutoBaseTrack* iNext,
                                                     QORListPtrQORAutoBaseBuildableObject& ioObjects) {
  QORAutoBaseNotBuilt();
}
void QORAutoBasePolyLineExtractTrack::UpdateFromZone(QORAutoBaseHardZone* iZone, QORAutoBaseTrack* iPrevious,
                                                     QORAutoBaseTrack* iNext,
                                                     QORListPtrQORAutoBaseBuildableObject& ioObjects) {
  QORAutoBaseNotBuilt();
}
void QORAutoBasePolyLineExtractTrack::UpdateFromZone(QORAutoBaseLinearZone* iZone, QORAutoBaseTrack* iPrevious,
                                                     QORAutoBaseTrack* iNext,
                                                     QORListPtrQORAutoBaseBuildableObject& ioObjects) {
  QORAutoBaseNotBuilt();
}
int QORAutoBasePolyLineExtractTrack::GetFillContinuity() { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyLineExtractTrack::SetPolyLineExtract(QORAutoBasePolyLineExtract* iExtract) {
  QORAutoBaseNotBuilt();
}
void QORAutoBasePolyLineExtractTrack::SetPolyLineExtracts(const QORListPtrQORAutoBasePolyLineExtract& iExtracts) {
  QORAutoBaseNotBuilt();
}
QORPersistentSkin* QORAutoBasePolyLineExtractTrack::GetSkin() const { QORAutoBaseNotBuilt(); }
bool QORAutoBasePolyLineExtractTrack::IsSingleExtractTracked() const { QORAutoBaseNotBuilt(); }
bool QORAutoBasePolyLineExtractTrack::IsClosed() const { QORAutoBaseNotBuilt(); }
QORAutoBasePolyPoint* QORAutoBasePolyLineExtractTrack::GetExtremity(int iSide, QORAutoBasePolyPoint** oBeyond) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBasePolyLineExtractTrack::GetExtremityDirection(int iSide, QORMathVector& oDirection) const {
  QORAutoBaseNotBuilt();
}
long QORAutoBasePolyLineExtractTrack::GetEndPoint(int iSide, QORMathPoint& oPoint) { QORAutoBaseNotBuilt(); }
long QORAutoBasePolyLineExtractTrack::GetEndTangent(int iSide, QORMathVector& oTangent) const { QORAutoBaseNotBuilt(); }
QORAutoBasePolyLineExtract* QORAutoBasePolyLineExtractTrack::GetNextExtractBeyondEnd(int iSide) const {
  QORAutoBaseNotBuilt();
}
bool QORAutoBasePolyLineExtractTrack::GetEndFlag(int iSide) const { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyLineExtractTrack::SetEndFlag(int iSide) { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyLineExtractTrack::GetPolyPoints(QORListPtrQORAutoBasePolyPoint& oPoints) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBasePolyLineExtractTrack::GetPolyPointsBetween(QORAutoBaseThreadContext* iContext,
                                                           QORListPtrQORAutoBasePolyPoint& oPoints,
                                                           const QORMathPoint* iStart, const QORMathPoint* iEnd) const {
  QORAutoBaseNotBuilt();
}
double QORAutoBasePolyLineExtractTrack::GetMeanSquareStep() const { QORAutoBaseNotBuilt(); }
double QORAutoBasePolyLineExtractTrack::GetMinSquareDistance(const QORMathPoint& iPoint) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBasePolyLineExtractTrack::DeleteInnerPointData() { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyLineExtractTrack::CreateBasicConstructor() { QORAutoBaseNotBuilt(); }
