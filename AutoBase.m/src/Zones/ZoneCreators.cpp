#include "AutoBase/ZoneCreators.h"

#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBaseSingleZoneCreator, QOROracleObject);
QORPersistentSkin* QORAutoBaseSingleZoneCreator::GetSkin(int iRank) const { QORAutoBaseNotBuilt(); }

QORVUXImplementMetaClass(QORAutoBaseHardZoneCreator, QORAutoBaseSingleZoneCreator);
bool QORAutoBaseHardZoneCreator::IsApplicable(QORAutoBaseSkeletonElement* iElement) { QORAutoBaseNotBuilt(); }
void QORAutoBaseHardZoneCreator::CreateTrackForCartilage(QORAutoBaseSkeletonCartilage* iCartilage,
                                                         QORListPtrQORAutoBaseTrack& ioTracks,
                                                         QORRawCollint& ioOrientations) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseHardZoneCreator::CreateTracksForCouples(QORAutoBaseSkeletonJoint* iJoint,
                                                        QORListPtrQORAutoBaseTrack& ioTracks,
                                                        QORRawCollint& ioOrientations) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseHardZoneCreator::CreateTracksForElement(QORAutoBaseSkeletonElement* iElement,
                                                        QORListPtrQORAutoBaseTrack& ioTracks,
                                                        QORRawCollint& ioOrientations) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseHardZoneCreator::CreateTracksAroundBone(QORAutoBaseSkeletonBone* iBone,
                                                        QORListPtrQORAutoBaseTrack& ioTracks,
                                                        QORRawCollint& ioOrientations) {
  QORAutoBaseNotBuilt();
}
QORAutoBaseHardZoneCreator::Corner QORAutoBaseHardZoneCreator::CollectCornerTracks(
    QORAutoBaseSkeletonElement* iElement) {
  QORAutoBaseNotBuilt();
}
QORAutoBaseHardZoneCreator::Corner QORAutoBaseHardZoneCreator::AnalyseCornerElement(
    QORAutoBaseSkeletonElement* iElement) {
  QORAutoBaseNotBuilt();
}
QORAutoBaseHardZoneCreator::Corner QORAutoBaseHardZoneCreator::AnalyseCornerElements(
    const QORListPtrQORAutoBaseSkeletonElement& iElements) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseHardZoneCreator::FillHardZoneInit(QORAutoBaseSkeletonJoint* iJoint, QORAutoBaseHardZoneInit* ioInit,
                                                  QORAutoBaseTrack* iExcluded) {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBaseLinearZoneCreator, QORAutoBaseHardZoneCreator);
bool QORAutoBaseLinearZoneCreator::IsApplicable(QORAutoBaseSkeletonElement* iElement) { QORAutoBaseNotBuilt(); }
void QORAutoBaseLinearZoneCreator::CreateZone(QORAutoBaseSkeletonElement* iElement, QORListPtrQORAutoBaseZone& ioZones,
                                              QORListPtrQORAutoBaseTrack& ioTracks,
                                              QORListPtrQORAutoBaseBuildableObject& ioObjects) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseLinearZoneCreator::CreateZoneConstructor(QORAutoBaseLinearZone* ioZone) { QORAutoBaseNotBuilt(); }
QORAutoBaseLinearZone* QORAutoBaseLinearZoneCreator::CreateTracks(QORAutoBaseSkeletonBone* iBone,
                                                                  QORListPtrQORAutoBaseTrack& ioTracks,
                                                                  QORListPtrQORAutoBaseBuildableObject& ioObjects) {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBaseMultiZoneCreator, QOROracleObject);
QORAutoBaseMultiZoneCreator::QORAutoBaseMultiZoneCreator(QORTopOracle* iOracle,
                                                         QORAutoBaseBuildableObjectsInstanciator* iOwner)
    : QOROracleObject(iOracle), _owner(iOwner) {
  QORAutoBaseNotBuilt();
}
QORAutoBaseMultiZoneCreator::~QORAutoBaseMultiZoneCreator() { /* QORAutoBaseNotBuilt */
}
void QORAutoBaseMultiZoneCreator::AddCreator(QORAutoBaseSingleZoneCreator* iCreator) { QORAutoBaseNotBuilt(); }
void QORAutoBaseMultiZoneCreator::SetSkins(const std::vector<QORPersistentSkin*>& iSkins) { QORAutoBaseNotBuilt(); }
void QORAutoBaseMultiZoneCreator::CreateZonesFromSkeleton(QORAutoBaseSkeleton& iSkeleton,
                                                          QORListPtrQORAutoBaseZone& ioZones,
                                                          QORListPtrQORAutoBaseTrack& ioTracks,
                                                          QORListPtrQORAutoBaseBuildableObject& ioObjects) {
  QORAutoBaseNotBuilt();
}
