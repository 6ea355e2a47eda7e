#include "AutoBase/Zone.h"

#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBaseZone, QORAutoBaseBuildableObject);
QORAutoBaseZone::~QORAutoBaseZone() { /* QORAutoBaseNotBuilt */
}
void QORAutoBaseZone::FreeUselessDataAfterConstruction() { QORAutoBaseNotBuilt(); }
void QORAutoBaseZone::UpdateTracks(QORListPtrQORAutoBaseBuildableObject& ioObjects) { QORAutoBaseNotBuilt(); }
void QORAutoBaseZone::UpdateTrack(QORAutoBaseTrack* ioTrack, QORAutoBaseTrack* iPrevious, QORAutoBaseTrack* iNext,
                                  QORListPtrQORAutoBaseBuildableObject& ioObjects) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseZone::GetFreeEndVertices(QORListPtrQORPersistentVertex& oVertices) { QORAutoBaseNotBuilt(); }
void QORAutoBaseZone::AddTrack(QORAutoBaseTrack* iTrack, int iOrientation) { QORAutoBaseNotBuilt(); }
void QORAutoBaseZone::AddTracks(const QORListPtrQORAutoBaseTrack& iTracks, const QORRawCollint& iOrientations) {
  QORAutoBaseNotBuilt();
}
QORAutoBaseTrack* QORAutoBaseZone::GetNeighbourTrack(const QORAutoBaseTrack* iTrack, int iSide) const {
  QORAutoBaseNotBuilt();
}
QORAutoBaseLinkTrack* QORAutoBaseZone::GetNextLinkTrack(QORAutoBaseTrack* iTrack, int iDirection) const {
  QORAutoBaseNotBuilt();
}
QORAutoBaseLinkTrack* QORAutoBaseZone::GetLinkTrackTo(const QORAutoBaseZone* iZone) const { QORAutoBaseNotBuilt(); }
QORAutoBasePolyLineExtractTrack* QORAutoBaseZone::GetPolyLineExtractTrackOf(
    const QORAutoBasePolyLineExtract* iExtract) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseZone::CreateGeoVerticesOfTracks() { QORAutoBaseNotBuilt(); }
void QORAutoBaseZone::GetNeighbourZones(QORListPtrQORAutoBaseZone& ioZones, bool iSkipVisited, bool iMarkVisited,
                                        bool iSkipCapped) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseZone::CollectConnectedZones(QORListPtrQORAutoBaseZone& oZones, bool iSkipCapped) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseZone::SetShell(QORPersistentShell* iShell, int iDisplayIndex) { QORAutoBaseNotBuilt(); }
void QORAutoBaseZone::SetResultBody(QORPersistentBody* iBody, const QORListPtrQORPersistentCell* iCells) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseZone::ForgetResultBody() { QORAutoBaseNotBuilt(); }
void QORAutoBaseZone::ReportCreationInJournal(QORAutoBaseThreadContext* iContext, QORPersistentCellsJournal* ioJournal,
                                              QORVUXJournalList* iConstruction, QORPersistentBody* iBody,
                                              bool iWithSides) {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseZone::IsSewable() const { QORAutoBaseNotBuilt(); }
void QORAutoBaseZone::CollectTracksToSew(QORListPtrQORAutoBaseTrack& oTracks,
                                         QORListPtrQORAutoBasePolyLineSupport& ioSupports) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseZone::GetLaidDownGeoTracks(QORListPtrQORAutoBaseGeoTrack& ioGeoTracks, QORRawCollint& ioOrientations,
                                           QORListPtrQORAutoBasePolyLineSupport& ioSupports) {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseZone::GetCapSurfacesToSew(QORListPtrQORPersistentShell& oCaps, QORRawCollint& oOrientations,
                                          QORPersistentBody* ioConstructionBody, QORPersistentCellsJournal* ioJournal,
                                          QORListPtrQORPersistentCell& ioCells, bool iNewerKind,
                                          QORPersistentBody* iVolume) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseZone::AddIncompatibility(QORAutoBaseZone* iFirst, QORAutoBaseZone* iSecond) { QORAutoBaseNotBuilt(); }
void QORAutoBaseZone::Dump(QORPersistentBody* iBody, QORVUXOutput& ioOut) { QORAutoBaseNotBuilt(); }
