#include "AutoBase/Dressmaker.h"

#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBaseSewingTrial, QOROracleObject);
void QORAutoBaseSewingTrial::SetZones(const QORListPtrQORAutoBaseZone& iZones) { QORAutoBaseNotBuilt(); }
bool QORAutoBaseSewingTrial::IsSameAs(const QORAutoBaseSewingTrial& iOther) const { QORAutoBaseNotBuilt(); }
void QORAutoBaseSewingTrial::GetBorderZones(QORListPtrQORAutoBaseZone& oZones) const { QORAutoBaseNotBuilt(); }

QORVUXImplementMetaClass(QORAutoBaseZoneAlgorithm, QOROracleObject);
void QORAutoBaseZoneAlgorithm::Run(QORListPtrQORAutoBaseSewingTrial& ioTrials) { QORAutoBaseNotBuilt(); }
bool QORAutoBaseZoneAlgorithm::CollectConnectedZones(QORAutoBaseZone* iStart, QORListPtrQORAutoBaseZone& oZones,
                                                     QORListPtrQORAutoBaseZone& ioBorderZones,
                                                     QORListPtrQORAutoBaseTrack& ioCappedLinks) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseZoneAlgorithm::SetVisitedMark(const QORListPtrQORAutoBaseZone& iZones, bool iOn) {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBaseIncompatibilitySolver, QORAutoBaseZoneAlgorithm);
void QORAutoBaseIncompatibilitySolver::Compute(QORListPtrQORAutoBaseSewingTrial& ioTrials) { QORAutoBaseNotBuilt(); }

QORVUXImplementMetaClass(QORAutoBaseConnectedZonesPlanner, QORAutoBaseZoneAlgorithm);
void QORAutoBaseConnectedZonesPlanner::Compute(QORListPtrQORAutoBaseSewingTrial& ioTrials) { QORAutoBaseNotBuilt(); }

QORVUXImplementMetaClass(QORHardZoneSubdivisionSpec, QOROracleObject);

QORVUXImplementMetaClass(QORAutoBaseDressmakerStrategist, QOROracleObject);
bool QORAutoBaseDressmakerStrategist::ComputeTrials(QORListPtrQORAutoBaseSewingTrial& ioTrials) {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseDressmakerStrategist::PlanPass(QORListPtrQORAutoBaseSewingTrial& oTrials) { QORAutoBaseNotBuilt(); }
QORAutoBaseZone* QORAutoBaseDressmakerStrategist::FindZoneOfShell(QORPersistentCell* iFace) const {
  QORAutoBaseNotBuilt();
}
