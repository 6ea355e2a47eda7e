#include "AutoBase/Dressmaker.h"

#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBaseDressmaker, QOROracleObject);
QORAutoBaseDressmaker::QORAutoBaseDressmaker(QORTopOracle* iOracle, QORPersistentBody* iConstruction,
                                             QORPersistentBody* iReference, const QORListPtrQORAutoBaseZone& iZones)
    : QOROracleObject(iOracle), _zones(iZones), _reference(iReference), _construction(iConstruction) {
  QORAutoBaseNotBuilt();
}
QORAutoBaseDressmaker::~QORAutoBaseDressmaker() { /* QORAutoBaseNotBuilt */
}
void QORAutoBaseDressmaker::SetStrategist(QORAutoBaseDressmakerStrategist* iStrategist) { QORAutoBaseNotBuilt(); }
void QORAutoBaseDressmaker::Run() { QORAutoBaseNotBuilt(); }
bool QORAutoBaseDressmaker::SewTrial(QORAutoBaseSewingTrial& ioTrial, const QORListPtrQORAutoBaseSewingTrial& iFailed,
                                     QORListPtrQORPersistentCell& oFailureCells) {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseDressmaker::CollectBatch(QORAutoBaseSewingTrial& ioTrial, Batch& oBatch) { QORAutoBaseNotBuilt(); }
bool QORAutoBaseDressmaker::SewShells(const Batch& iBatch, QORListPtrQORPersistentCell& oFailureCells) {
  QORAutoBaseNotBuilt();
}
QORPersistentBody* QORAutoBaseDressmaker::TrimSew(QORBody* iToSew, const Batch& iBatch,
                                                  const QORListPtrQORPersistentCell& iZoneCells,
                                                  QORPersistentBody* iCurrent, QORListPtrQORFace& oFailureFaces) {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseDressmaker::CheckGroupsKept(QORPersistentBody* iNew,
                                            const QORListPtrQORAutoBasePolyLineSupport& iSupports) {
  QORAutoBaseNotBuilt();
}
