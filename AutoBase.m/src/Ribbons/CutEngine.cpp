#include "AutoBase/CutEngine.h"

#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBaseCuttingElement, QORAutoBaseBuildableObject);

QORVUXImplementMetaClass(QORAutoBaseCutEngine, QORAutoBaseBuildableObject);
QORAutoBaseCutEngine::~QORAutoBaseCutEngine() { /* QORAutoBaseNotBuilt */
}
void QORAutoBaseCutEngine::SetLinearZoneInit(int iSide, QORAutoBaseCuttingElement* iInit) { QORAutoBaseNotBuilt(); }
QORAutoBaseCuttingElement* QORAutoBaseCutEngine::GetLinearZoneInit(int iSide) const { QORAutoBaseNotBuilt(); }
void QORAutoBaseCutEngine::SetBody(QORPersistentBody* iBody) { QORAutoBaseNotBuilt(); }
QORPersistentBody* QORAutoBaseCutEngine::ReleaseBody() { QORAutoBaseNotBuilt(); }
void QORAutoBaseCutEngine::SetOutside(int iSide, QORPersistentShell* iShell,
                                      std::unique_ptr<QORAutoBaseGeoTrackBag> iTracks) {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBaseRibbon, QOROracleObject);
bool QORAutoBaseRibbon::CheckValidity(QORAutoBaseThreadContext* iContext, QORPersistentCellsJournal* ioJournal) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseRibbon::Reset() { QORAutoBaseNotBuilt(); }

QORVUXImplementMetaClass(QORAutoBaseCutRibbon, QORAutoBaseCutEngine);
QORAutoBaseCutRibbon::QORAutoBaseCutRibbon(QORTopOracle* iOracle, QORAutoBaseRibbon* iRibbon)
    : QORAutoBaseCutEngine(iOracle), _ribbon(iRibbon) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseCutRibbon::CreateConstructor() { QORAutoBaseNotBuilt(); }
bool QORAutoBaseCutRibbon::HasSameNeighbourAtBothEnds() { QORAutoBaseNotBuilt(); }

QORVUXImplementMetaClass(QORAutoBaseRecursiveCutEngine, QORAutoBaseCutEngine);
QORPersistentBody* QORAutoBaseRecursiveCutEngine::GetOutsideBody(int iSide) { QORAutoBaseNotBuilt(); }
QORPersistentShell* QORAutoBaseRecursiveCutEngine::GetOutsideShell(int iSide) { QORAutoBaseNotBuilt(); }
QORAutoBaseGeoTrackBag* QORAutoBaseRecursiveCutEngine::GetPlusOutsideGeoTracks() { QORAutoBaseNotBuilt(); }
QORAutoBaseGeoTrackBag* QORAutoBaseRecursiveCutEngine::GetMinusOutsideGeoTracks() { QORAutoBaseNotBuilt(); }
void QORAutoBaseRecursiveCutEngine::CreateConstructor() { QORAutoBaseNotBuilt(); }
bool QORAutoBaseRecursiveCutEngine::HasOwn(int iSide) const { QORAutoBaseNotBuilt(); }

QORVUXImplementMetaClass(QORAutoBaseCutEngineConstructor, QORAutoBaseConstructor);
void QORAutoBaseCutEngineConstructor::DeclareExpectations() { QORAutoBaseNotBuilt(); }
bool QORAutoBaseCutEngineConstructor::Cut(QORAutoBaseThreadContext* iContext, QORPersistentBody* iBody,
                                          QORPersistentCellsJournal* ioJournal) {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseCutEngineConstructor::CreateCutGeoTracks(QORAutoBaseThreadContext* iContext,
                                                         const QORAutoBaseSplitFaceSet& iSet,
                                                         QORVUXJournalList* iJournal, QORAutoBaseGeoTrackBag& ioBag,
                                                         QORPersistentBody* iCut, QORPersistentBody* iSource,
                                                         QORBody* iEndPlus, QORBody* iEndMinus, bool iReversed) {
  QORAutoBaseNotBuilt();
}
QORPersistentBody* QORAutoBaseCutEngineConstructor::CreateOutsideBody(
    QORAutoBaseThreadContext* iContext, const QORListPtrQORAutoBaseSplitFaceSet& iSets, QORPersistentBody* iSource,
    QORVUXJournalList* iCutJournal, QORPersistentCellsJournal* ioJournal, QORBody* iEndPlus, QORBody* iEndMinus) {
  QORAutoBaseNotBuilt();
}
QORPersistentBody* QORAutoBaseCutEngineConstructor::CreateBodyFromFaceSets(
    QORAutoBaseThreadContext* iContext, const QORListPtrQORAutoBaseSplitFaceSet& iSets, QORListPtrQORCell& oFaces) {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBaseCutRibbonConstructor, QORAutoBaseCutEngineConstructor);
void QORAutoBaseCutRibbonConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                                               QORPersistentCellsJournal* ioJournal) {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBaseRecursiveCutEngineConstructor, QORAutoBaseCutEngineConstructor);
void QORAutoBaseRecursiveCutEngineConstructor::DeclareExpectations() { QORAutoBaseNotBuilt(); }
void QORAutoBaseRecursiveCutEngineConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                                                        QORPersistentCellsJournal* ioJournal) {
  QORAutoBaseNotBuilt();
}
