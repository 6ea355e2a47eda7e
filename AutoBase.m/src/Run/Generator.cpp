#include "AutoBase/Generator.h"

#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBuildableObjectsGenerator, QOROracleObject);
QORAutoBuildableObjectsGenerator::~QORAutoBuildableObjectsGenerator() { /* QORAutoBaseNotBuilt */
}
void QORAutoBuildableObjectsGenerator::CreateSegmentations(QORAutoBaseAtomicOperation* iOperation,
                                                           QORListPtrQORAutoBasePolyLineSegmentation& oSegmentations,
                                                           bool iCollectPieces) {
  QORAutoBaseNotBuilt();
}
void QORAutoBuildableObjectsGenerator::SetAtomicOperations(const QORAutoBaseOperation* iOperation) {
  QORAutoBaseNotBuilt();
}
void QORAutoBuildableObjectsGenerator::GenerateBuildableObjects(QORListPtrQORAutoBaseZone& oZones,
                                                                QORListPtrQORAutoBaseBuildableObject& oObjects,
                                                                QORRawCollint& oGroupSizes) {
  QORAutoBaseNotBuilt();
}
void QORAutoBuildableObjectsGenerator::CreatePolyLineExtractCouples(
    QORAutoBaseAtomicOperation* iOperation, const QORListPtrQORAutoBasePolyLineSegmentation& iSegmentations,
    const QORListPtrQORAutoBasePolyPointCouple& iCouples, QORListPtrQORAutoBasePolyLineExtractCouple& oExtractCouples) {
  QORAutoBaseNotBuilt();
}
void QORAutoBuildableObjectsGenerator::CollectSegmentationExtracts(
    const QORListPtrQORAutoBasePolyLineSegmentation& iSegmentations,
    QORListPtrQORAutoBasePolyLineExtractContainer& oContainers) {
  QORAutoBaseNotBuilt();
}
void QORAutoBuildableObjectsGenerator::ForgetProjectedPoints(
    const QORListPtrQORAutoBasePolyLineSegmentation& iSegmentations) {
  QORAutoBaseNotBuilt();
}
void QORAutoBuildableObjectsGenerator::FilterPolyPointCouples(
    const QORListPtrQORAutoBasePolyLineSegmentation& iSegmentations, int iType,
    QORListPtrQORAutoBasePolyPointCouple& ioCouples) {
  QORAutoBaseNotBuilt();
}
void QORAutoBuildableObjectsGenerator::FilterCouplesOfPoint(QORAutoBasePolyPoint* iPoint,
                                                            const QORListPtrQORAutoBasePolyPointCouple& iCouples,
                                                            QORListPtrQORAutoBasePolyPointCouple& ioRejected) {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBaseBuildableObjectsInstanciator, QOROracleObject);
QORAutoBaseHardZoneInit* QORAutoBaseBuildableObjectsInstanciator::CreateHardZoneInit(QORAutoBaseHardZone* iZone) {
  QORAutoBaseNotBuilt();
}
