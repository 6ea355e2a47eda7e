#include "AutoBase/HardZone.h"

#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBaseFillZoneConstructor, QORAutoBaseHardZoneConstructor);
void QORAutoBaseFillZoneConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                                              QORPersistentCellsJournal* ioJournal) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseFillZoneConstructor::VisitPolyLineExtractTrack(QORAutoBasePolyLineExtractTrack* iTrack) {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseFillZoneConstructor::PrepareFillInputs(QORAutoBaseThreadContext* iContext, QORVUXJournalList* ioJournal,
                                                       const QORListPtrQORAutoBaseTrack& iTracks, Inputs& oInputs,
                                                       bool iRequirePieces) {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseFillZoneConstructor::CheckNormalOfCreatedSurface(QORBody* iFill, QORVUXJournalList* iJournal,
                                                                 QOREdge* iFirstEdge, QORBody* iFirstSupport, int iSign,
                                                                 QORAutoBaseThreadContext* iContext) const {
  QORAutoBaseNotBuilt();
}
QORPersistentBody* QORAutoBaseFillZoneConstructor::CreateResultBody(QORAutoBaseConstructionContext* iContext,
                                                                    QORPersistentCellFactory* iNames, QORBody* iFill,
                                                                    const Inputs& iInputs,
                                                                    QORVUXJournalList* ioJournal) {
  QORAutoBaseNotBuilt();
}
