#include "AutoBase/ExtractCouple.h"

#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBasePolyLineExtractCouple, QOROracleObject);
void QORAutoBasePolyLineExtractCouple::SetExtract(int iRank, QORAutoBasePolyLineExtract* iExtract) {
  QORAutoBaseNotBuilt();
}
QORAutoBaseLinearZone* QORAutoBasePolyLineExtractCouple::CreateLinearZone() { QORAutoBaseNotBuilt(); }
QORAutoBasePolyLineExtract* QORAutoBasePolyLineExtractCouple::GetExtract(int iSide) const { QORAutoBaseNotBuilt(); }
QORAutoBasePolyPoint* QORAutoBasePolyLineExtractCouple::GetExtremity(int iSide, int iEnd) const {
  QORAutoBaseNotBuilt();
}
bool QORAutoBasePolyLineExtractCouple::IsClosed() const { QORAutoBaseNotBuilt(); }
bool QORAutoBasePolyLineExtractCouple::IsOnSingleSupport() const { QORAutoBaseNotBuilt(); }
QORAutoBasePolyLineExtractCouple* QORAutoBasePolyLineExtractCouple::GetNeighbourCouple(int iEnd, int iDirection,
                                                                                       int& oEnd) const {
  QORAutoBaseNotBuilt();
}
bool QORAutoBasePolyLineExtractCouple::GetAngle(int iSide, double& oAngle) const { QORAutoBaseNotBuilt(); }
bool QORAutoBasePolyLineExtractCouple::GetExtremityDistance(int iSide, double& oDistance) const {
  QORAutoBaseNotBuilt();
}
bool QORAutoBasePolyLineExtractCouple::GetExtremityFaces(QORAutoBaseThreadContext* iContext, QORPersistentBody* iBody,
                                                         QORFace*& oFirst, QORFace*& oSecond, int iMode) const {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBaseExtractCoupleBuilder, QOROracleObject);
void QORAutoBaseExtractCoupleBuilder::Run(QORListPtrQORAutoBasePolyLineExtractCouple& oExtractCouples) {
  QORAutoBaseNotBuilt();
}
