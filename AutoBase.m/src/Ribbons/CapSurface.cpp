#include "AutoBase/LinkTrack.h"

#include "NotBuilt.h"

QORPersistentShell* QORAutoBaseLinkTrack::NewCapSurface(QORPersistentBody* ioConstructionBody,
                                                        QORPersistentCellsJournal* ioJournal, bool& oFailed,
                                                        QORListPtrQORPersistentCell& oCells, bool iNewerKind,
                                                        QORPersistentBody* iVolume) {
  QORAutoBaseNotBuilt();
}
QORBody* QORAutoBaseLinkTrack::BuildCapSurfaceV2(QORVUXJournalList* ioJournal, QORBody* iEdges,
                                                 QORPersistentBody* iConstructionBody, bool& oFallBack,
                                                 QORListPtrQORPersistentCell& oCells, QORPersistentBody* iVolume) {
  QORAutoBaseNotBuilt();
}
QORBody* QORAutoBaseLinkTrack::BuildCapSurfaceV2Rattrape(QORVUXJournalList* ioJournal, QORPersistentBody* iVolume,
                                                         QORBody* iSwept, QORPersistentBody* iConstructionBody,
                                                         int iDirection, QORListPtrQORPersistentCell& oCells) {
  QORAutoBaseNotBuilt();
}
