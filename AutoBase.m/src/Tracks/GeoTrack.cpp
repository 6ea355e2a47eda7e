#include "AutoBase/GeoTrack.h"

#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBaseTrackPiece, QOROracleObject);
QORPersistentCell* QORAutoBaseTrackPiece::GetSideFace(int iSide) const { QORAutoBaseNotBuilt(); }
void QORAutoBaseTrackPiece::SetSideFace(int iSide, QORPersistentCell* iFace) { QORAutoBaseNotBuilt(); }
void QORAutoBaseTrackPiece::MergeSides(const QORAutoBaseTrackPiece& iOther) { QORAutoBaseNotBuilt(); }
void QORAutoBaseTrackPiece::ReportSideInJournal(QORAutoBaseThreadContext* iContext, QORVUXJournalList* ioJournal,
                                                QORPersistentBody* iTrackBody, QORPersistentBody* iSideBody,
                                                int iSide) const {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseTrackPiece::CreateTrackPieces(QORTopOracle* iOracle, const QORListPtrQORPersistentCell& iCells,
                                              const QORRawCollint& iOrientations,
                                              const QORListPtrQORPersistentCell& iSideFaces,
                                              const QORRawCollint& iSides, QORListPtrQORAutoBaseTrackPiece& ioPieces) {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBaseGeoTrack, QOROracleObject);
QORAutoBaseGeoTrack* QORAutoBaseGeoTrack::CreateDegenerated(QORTopOracle* iOracle) { QORAutoBaseNotBuilt(); }
unsigned QORAutoBaseGeoTrack::Release() { QORAutoBaseNotBuilt(); }
void QORAutoBaseGeoTrack::SetTrackPieces(const QORListPtrQORAutoBaseTrackPiece& iPieces) { QORAutoBaseNotBuilt(); }
void QORAutoBaseGeoTrack::GetCells(QORListPtrQORPersistentCell& ioCells, QORRawCollint* ioOrientations) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseGeoTrack::GetSideFaces(int iSide, QORListPtrQORPersistentCell& ioFaces) const { QORAutoBaseNotBuilt(); }
QORPersistentCell* QORAutoBaseGeoTrack::GetSideFaceOfPiece(int iRank, int iSide) const { QORAutoBaseNotBuilt(); }
void QORAutoBaseGeoTrack::RemovePiecesOf(const QORAutoBaseGeoTrack& iOther) { QORAutoBaseNotBuilt(); }
bool QORAutoBaseGeoTrack::MergeIfSamePieces(const QORAutoBaseGeoTrack& iOther) { QORAutoBaseNotBuilt(); }
QORPersistentBody* QORAutoBaseGeoTrack::GetSidePersistentBody(int iSide) const { QORAutoBaseNotBuilt(); }
void QORAutoBaseGeoTrack::SetSidePersistentBody(QORPersistentBody* iBody, int iSide) { QORAutoBaseNotBuilt(); }
void QORAutoBaseGeoTrack::AddOwnedBody(QORPersistentBody* iBody) { QORAutoBaseNotBuilt(); }
bool QORAutoBaseGeoTrack::ComputeSideFaces(QORAutoBaseThreadContext* iContext, int iSide, QORPersistentBody* iContainer,
                                           QORPersistentBody* iFaces) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseGeoTrack::GetRepresentationInContainer(QORAutoBaseThreadContext* iContext,
                                                       QORPersistentBody* iContainer, QORListPtrQORCell& oEdges,
                                                       QORRawCollint* oOrientations, QORRawCollint* oPieces) const {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseGeoTrack::GetExtremityVertices(QORAutoBaseThreadContext* iContext, QORPersistentBody* iContainer,
                                               QORVertex*& oStart, QORVertex*& oEnd,
                                               QORListPtrQOREdge* oEndEdges) const {
  QORAutoBaseNotBuilt();
}
QORBody* QORAutoBaseGeoTrack::CreateExtractBody(QORAutoBaseThreadContext* iContext, QORPersistentBody* iBody,
                                                QORListPtrQORPersistentCell* oCells) const {
  QORAutoBaseNotBuilt();
}
QORPersistentBody* QORAutoBaseGeoTrack::CreatePersistentExtractBody(QORAutoBaseThreadContext* iContext,
                                                                    QORPersistentBody* iBody) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseGeoTrack::ReportSideInJournal(QORAutoBaseThreadContext* iContext, QORVUXJournalList* ioJournal,
                                              int iSide) const {
  QORAutoBaseNotBuilt();
}
QORAutoBaseGeoTrack::~QORAutoBaseGeoTrack() { /* QORAutoBaseNotBuilt */
}

QORVUXImplementMetaClass(QORAutoBaseGeoTrackBag, QOROracleObject);
void QORAutoBaseGeoTrackBag::AddGeoTrack(QORAutoBaseGeoTrack* iTrack, int iKey) { QORAutoBaseNotBuilt(); }
void QORAutoBaseGeoTrackBag::AppendTo(QORAutoBaseGeoTrackBag& ioOther) const { QORAutoBaseNotBuilt(); }
void QORAutoBaseGeoTrackBag::Clear() { QORAutoBaseNotBuilt(); }
QORAutoBaseGeoTrack* QORAutoBaseGeoTrackBag::GetGeoTrack(int iKey) const { QORAutoBaseNotBuilt(); }
QORAutoBaseGeoTrack* QORAutoBaseGeoTrackBag::GetBorderGeoTrack(int iSide) const { QORAutoBaseNotBuilt(); }
QORAutoBaseGeoTrack* QORAutoBaseGeoTrackBag::GetEndGeoTrack(int iSide) const { QORAutoBaseNotBuilt(); }

QORVUXImplementMetaClass(QORAutoBaseGeoVertex, QOROracleObject);
unsigned QORAutoBaseGeoVertex::Release() { QORAutoBaseNotBuilt(); }
long QORAutoBaseGeoVertex::GetMathPoint(QORAutoBaseThreadContext* iContext, QORMathPoint& oPoint) const {
  QORAutoBaseNotBuilt();
}
