#include "AutoBase/HardZone.h"

#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBaseHardZone, QORAutoBaseZone);
QORAutoBaseHardZone::QORAutoBaseHardZone(QORTopOracle* iOracle, QORAutoBaseHardZoneInit* iInit)
    : QORAutoBaseZone(iOracle), _init(iInit) {
  QORAutoBaseNotBuilt();
}
double QORAutoBaseHardZone::GetBuildCostEstimation() { QORAutoBaseNotBuilt(); }
void QORAutoBaseHardZone::OnFailure() { QORAutoBaseNotBuilt(); }
bool QORAutoBaseHardZone::EstimateMiddle(QORMathPoint& oPoint) { QORAutoBaseNotBuilt(); }
void QORAutoBaseHardZone::GetFaces(QORListPtrQORPersistentFace& oFaces) { QORAutoBaseNotBuilt(); }
void QORAutoBaseHardZone::UpdateTrack(QORAutoBaseTrack* ioTrack, QORAutoBaseTrack* iPrevious, QORAutoBaseTrack* iNext,
                                      QORListPtrQORAutoBaseBuildableObject& ioObjects) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseHardZone::CreateConstructor() { QORAutoBaseNotBuilt(); }

QORVUXImplementMetaClass(QORAutoBaseHardZoneInit, QORAutoBaseVertexBuilder);
QORAutoBaseHardZoneInit::QORAutoBaseHardZoneInit(QORTopOracle* iOracle, QORAutoBaseHardZone* iZone)
    : QORAutoBaseVertexBuilder(iOracle), _zone(iZone) {
  QORAutoBaseNotBuilt();
}
QORAutoBaseHardZoneInit::~QORAutoBaseHardZoneInit() { /* QORAutoBaseNotBuilt */
}
void QORAutoBaseHardZoneInit::CreateConstructor() { QORAutoBaseNotBuilt(); }
void QORAutoBaseHardZoneInit::AddInitPair(QORAutoBaseLinearZoneInit* iFirst, QORAutoBaseLinearZoneInit* iSecond,
                                          QORAutoBaseTrack* iBetween) {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseHardZoneInit::HasInitPair(const QORAutoBaseLinearZoneInit* iFirst,
                                          const QORAutoBaseLinearZoneInit* iSecond) const {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBaseHardZoneConstructor, QORAutoBaseConstructor);
void QORAutoBaseHardZoneConstructor::DeclareExpectations() { QORAutoBaseNotBuilt(); }
QORPersistentBody* QORAutoBaseHardZoneConstructor::CreatePersistentBody(QORPersistentCellFactory* iNames,
                                                                        QORBody*& ioBody, bool iInvert,
                                                                        QORVUXJournalList* ioJournal) const {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseHardZoneConstructor::BindTrackEndVertices(QORAutoBaseThreadContext* iContext,
                                                          QORPersistentBody* iContainer,
                                                          const QORListPtrQORAutoBaseTrack& iTracks,
                                                          const QORRawCollint& iOrientations,
                                                          const QORListPtrQORAutoBaseLinearZoneInit& iInits) const {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBaseHardZoneInitConstructor, QORAutoBaseConstructor);
const QORAutoBaseUVContext* QORAutoBaseHardZoneInitConstructor::GetFirstContext(const QORAutoBasePolyPoint* iPoint) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseHardZoneInitConstructor::CollectExtremities(QORAutoBaseLinearZoneInit* iFirst,
                                                            QORAutoBaseLinearZoneInit* iSecond,
                                                            QORAutoBaseUVContext* iBefore, QORAutoBaseUVContext* iAfter,
                                                            QORAutoBaseUVContext* iBetween,
                                                            Extremities& ioExtremities) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseHardZoneInitConstructor::CollectOuterExtremities(QORAutoBaseLinearZoneInit* iFirst,
                                                                 QORAutoBaseLinearZoneInit* iSecond,
                                                                 QORAutoBaseUVContext* iBefore,
                                                                 QORAutoBaseUVContext* iAfter,
                                                                 Extremities& ioExtremities) {
  QORAutoBaseNotBuilt();
}
long QORAutoBaseHardZoneInitConstructor::FilterCornerContexts(
    const QORMathPoint& iPoint, QORAutoBaseLinearZoneInit* iFirst, QORAutoBaseLinearZoneInit* iSecond,
    QORAutoBasePolyLineExtractTrack* iTrack, QORAutoBaseUVContext*& ioBefore, QORAutoBaseUVContext*& ioAfter,
    QORAutoBaseUVContext*& ioBetween, std::vector<QORAutoBaseUVContext*>& ioDropped) const {
  QORAutoBaseNotBuilt();
}
