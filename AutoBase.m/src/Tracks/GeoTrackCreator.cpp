#include "AutoBase/GeoTrackCreator.h"

#include "NotBuilt.h"
#include "Topology/JournalTools.h"

QORVUXImplementMetaClass(QORAutoBaseGeoTrackDeclaration, QOROracleObject);
QORAutoBaseGeoTrackDeclaration::QORAutoBaseGeoTrackDeclaration(class QORAutoBaseGeoTrackCreator* iOwner,
                                                               int iOrientation, int iPriority)
    : QOROracleObject(QORVUXCheck(iOwner)->GetOracle()),
      _owner(iOwner),
      _orientation(iOrientation),
      _priority(iPriority) {
  QORAutoBaseNotBuilt();
}
QORAutoBaseGeoTrackDeclaration::~QORAutoBaseGeoTrackDeclaration() { /* QORAutoBaseNotBuilt */
}
void QORAutoBaseGeoTrackDeclaration::LinkTo(QORAutoBaseGeoTrackDeclaration* iNext) { QORAutoBaseNotBuilt(); }
QORAutoBaseGeoTrackDeclaration* QORAutoBaseGeoTrackDeclaration::GetNeighbour(int iSide) const { QORAutoBaseNotBuilt(); }
void QORAutoBaseGeoTrackDeclaration::SetSupport(const QORListPtrQORPersistentCell& iEdges,
                                                QORPersistentBody* iContainer, bool iRestricted, bool iInclusion) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseGeoTrackDeclaration::SetSupportAndCells(const QORListPtrQORPersistentCell& iEdges,
                                                        const QORListPtrQORPersistentBody& iContainers,
                                                        bool iRestricted, bool iInclusion) {
  QORAutoBaseNotBuilt();
}
const QORListPtrQORPersistentCell& QORAutoBaseGeoTrackDeclaration::GetSupport(bool& oRestricted,
                                                                              bool& oInclusion) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseGeoTrackDeclaration::SetGeoTrack(QORAutoBaseGeoTrack* iGeoTrack) { QORAutoBaseNotBuilt(); }
bool QORAutoBaseGeoTrackDeclaration::SharesEdges(const QORAutoBaseGeoTrackDeclaration& iOther) const {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseGeoTrackDeclaration::ResolveSharedEdges(QORAutoBaseGeoTrackDeclaration& ioOther) {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBaseGeoTrackKnowledge, QOROracleObject);
QORPersistentEdge* QORAutoBaseGeoTrackKnowledge::FindPersistentEdge(QOREdge* iEdge, QORPersistentBody* iBody,
                                                                    int& oOrientation) const {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBaseGeoTrackFollowThroughJournalKnowledge, QORAutoBaseGeoTrackKnowledge);
QORAutoBaseGeoTrackFollowThroughJournalKnowledge::QORAutoBaseGeoTrackFollowThroughJournalKnowledge(
    QORTopOracle* iOracle, QORAutoBaseGeoTrackDeclaration* iDeclaration, QORTopJournalSpy* iSpy,
    QORVUXJournalList* iJournal, const QORListPtrQORCell& iCells, bool iAsSideFaces)
    : QORAutoBaseGeoTrackKnowledge(iOracle, iDeclaration),
      _spy(iSpy),
      _journal(iJournal),
      _cells(iCells),
      _asSideFaces(iAsSideFaces) {}
QORAutoBaseGeoTrackFollowThroughJournalKnowledge::QORAutoBaseGeoTrackFollowThroughJournalKnowledge(
    QORTopOracle* iOracle, QORAutoBaseGeoTrackDeclaration* iDeclaration, QORTopJournalSpy* iSpy,
    QORVUXJournalList* iJournal, const QORListPtrQORPersistentCell& iNames, QORPersistentBody* iSource,
    bool iAsSideFaces)
    : QORAutoBaseGeoTrackKnowledge(iOracle, iDeclaration),
      _spy(iSpy),
      _journal(iJournal),
      _names(iNames),
      _source(iSource),
      _asSideFaces(iAsSideFaces) {}
QORAutoBaseGeoTrackFollowThroughJournalKnowledge::QORAutoBaseGeoTrackFollowThroughJournalKnowledge(
    QORTopOracle* iOracle, QORAutoBaseGeoTrackDeclaration* iDeclaration, QORTopJournalSpy* iSpy,
    QORVUXJournalList* iJournal, QORPersistentBody* iSource, QORAutoBaseGeoTrack* iFormer)
    : QORAutoBaseGeoTrackKnowledge(iOracle, iDeclaration),
      _spy(iSpy),
      _journal(iJournal),
      _source(iSource),
      _former(iFormer) {}
QORAutoBaseGeoTrack* QORAutoBaseGeoTrackFollowThroughJournalKnowledge::CreateGeoTrack(
    class QORAutoBaseGeoTrackCreator& iCreator) {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBaseGeoTrackContextualKnowledge, QORAutoBaseGeoTrackKnowledge);
QORAutoBaseGeoTrack* QORAutoBaseGeoTrackContextualKnowledge::CreateFromEdges(
    const QORListPtrQOREdge& iEdges, const QORRawCollint& iOrientations,
    class QORAutoBaseGeoTrackCreator& iCreator) const {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBaseGeoTrackMonoEdgeKnowledge, QORAutoBaseGeoTrackContextualKnowledge);
bool QORAutoBaseGeoTrackMonoEdgeKnowledge::CanCreateGeoTrack(const QORListPtrQORAutoBaseGeoTrackKnowledge& iAll) {
  QORAutoBaseNotBuilt();
}
QORAutoBaseGeoTrack* QORAutoBaseGeoTrackMonoEdgeKnowledge::CreateGeoTrack(class QORAutoBaseGeoTrackCreator& iCreator) {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBaseGeoTrackSurroundedKnowledge, QORAutoBaseGeoTrackContextualKnowledge);
bool QORAutoBaseGeoTrackSurroundedKnowledge::CanCreateGeoTrack(const QORListPtrQORAutoBaseGeoTrackKnowledge& iAll) {
  QORAutoBaseNotBuilt();
}
QORAutoBaseGeoTrack* QORAutoBaseGeoTrackSurroundedKnowledge::CreateGeoTrack(
    class QORAutoBaseGeoTrackCreator& iCreator) {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBaseGeoTrackCreator, QOROracleObject);
QORAutoBaseGeoTrackCreator::~QORAutoBaseGeoTrackCreator() { /* QORAutoBaseNotBuilt */
}
bool QORAutoBaseGeoTrackCreator::CreateGeoTracks() { QORAutoBaseNotBuilt(); }
int QORAutoBaseGeoTrackCreator::GetNbBorderLoops() { QORAutoBaseNotBuilt(); }
void QORAutoBaseGeoTrackCreator::GetBorderLoop(QORShell* iShell, QOREdge* iEdge, QORListPtrQOREdge& oEdges,
                                               QORRawCollint& oOrientations) {
  QORAutoBaseNotBuilt();
}
int QORAutoBaseGeoTrackCreator::GetBorderEdgeOrientation(QOREdge* iEdge) { QORAutoBaseNotBuilt(); }
const std::vector<QORAutoBaseGeoTrackCreator::Loop>& QORAutoBaseGeoTrackCreator::GetLoops() { QORAutoBaseNotBuilt(); }
bool QORAutoBaseGeoTrackCreator::SettleSharedEdges() { QORAutoBaseNotBuilt(); }
