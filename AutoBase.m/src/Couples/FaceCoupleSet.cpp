#include "AutoBase/FaceCoupleSet.h"

#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBaseFaceCoupleSet, QOROracleObject);
void QORAutoBaseFaceCoupleSet::Clear() { QORAutoBaseNotBuilt(); }
void QORAutoBaseFaceCoupleSet::SetFaces(const QORListPtrQORFace& iFaces, const QORRawCollint& iNumbers) {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseFaceCoupleSet::ContainsAnyFace(const QORListPtrQORFace& iFaces) const { QORAutoBaseNotBuilt(); }
bool QORAutoBaseFaceCoupleSet::ContainsAnyPersistentCell(const QORListPtrQORPersistentFace& iNames) const {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseFaceCoupleSet::AreCoupled(const QORListPtrQORFace& iOnes, const QORListPtrQORFace& iOthers) const {
  QORAutoBaseNotBuilt();
}

int QORAutoBaseEdgeReferenceData::CompareValues(QORAutoBaseEdgeReferenceData* iFirst,
                                                QORAutoBaseEdgeReferenceData* iSecond) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseEdgeReferenceData::SplitByTolerance(const QORListPtrQORAutoBaseEdgeReferenceData& iSorted,
                                                    QORListPtrQORAutoBaseEdgeReferenceData& oBefore,
                                                    QORListPtrQORAutoBaseEdgeReferenceData& oRun,
                                                    QORListPtrQORAutoBaseEdgeReferenceData& oRest, double iTolerance) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseEdgeReferenceData::Order(const QORListPtrQORAutoBaseEdgeReferenceData& iRecords,
                                         QORListPtrQORAutoBaseEdgeReferenceData& oOrdered, double iTolerance,
                                         int iLevel) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseEdgeReferenceData::ComputeOrder(const QORListPtrQORAutoBaseEdgeReferenceData& iRecords,
                                                QORRawCollint& oPositions, double iTolerance) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseEdgeReferenceData::ComputePointsBarycenter(QORMathPoint& oPoint,
                                                           const QORListPtrQORAutoBaseEdgeReferenceData& iRecords) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseEdgeReferenceData::ComputeCellsBarycenter(QORMathPoint& oPoint, QORBody* iBody,
                                                          const QORListPtrQORCell& iCells) {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBasePartingContact, QOROracleObject);
