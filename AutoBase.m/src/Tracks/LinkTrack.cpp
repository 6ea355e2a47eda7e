#include "AutoBase/LinkTrack.h"

#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBaseLinkTrack, QORAutoBaseTrack);
QORPersistentShell* QORAutoBaseLinkTrack::GetCapSurface(QORPersistentBody* ioConstructionBody,
                                                        QORPersistentCellsJournal* ioJournal, bool& oFailed,
                                                        QORListPtrQORPersistentCell& oCells, bool iNewerKind,
                                                        QORPersistentBody* iVolume) {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseLinkTrack::IsToSew(QORAutoBasePolyLineSupport*& oSupport) { QORAutoBaseNotBuilt(); }
void QORAutoBaseLinkTrack::CreateConstructor() { QORAutoBaseNotBuilt(); }
void QORAutoBaseLinkTrack::GetFreeEndVertices(QORListPtrQORPersistentVertex& oVertices) { QORAutoBaseNotBuilt(); }
QORAutoBaseLinkTrack* QORAutoBaseLinkTrack::CreatePartner(bool iSetBack) { QORAutoBaseNotBuilt(); }
QORAutoBaseZone* QORAutoBaseLinkTrack::GetOtherZone(const QORAutoBaseZone* iZone) const { QORAutoBaseNotBuilt(); }
void QORAutoBaseLinkTrack::SetEndParameters(QORPersistentShell* iSupport, double iSide, double iLength) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseLinkTrack::SetEndOffset(int iSide, double iLength) { QORAutoBaseNotBuilt(); }
void QORAutoBaseLinkTrack::DisableCapSurface() { QORAutoBaseNotBuilt(); }
bool QORAutoBaseLinkTrack::HasCapSurface() { QORAutoBaseNotBuilt(); }

QORVUXImplementMetaClass(QORAutoBaseGhostTrack, QORAutoBaseTrack);
void QORAutoBaseGhostTrack::CreateBasicConstructor() { QORAutoBaseNotBuilt(); }
void QORAutoBaseGhostTrack::UpdateFromZone(QORAutoBaseZone* iZone, QORAutoBaseTrack* iPrevious, QORAutoBaseTrack* iNext,
                                           QORListPtrQORAutoBaseBuildableObject& ioObjects) {
  QORAutoBaseNotBuilt();
}
