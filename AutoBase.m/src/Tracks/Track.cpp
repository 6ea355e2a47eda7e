#include "AutoBase/Track.h"

#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBaseTrack, QORAutoBaseBuildableObject);
QORAutoBaseTrack::~QORAutoBaseTrack() { /* QORAutoBaseNotBuilt */
}
void QORAutoBaseTrack::SetGeoTrack(QORAutoBaseGeoTrack* iGeoTrack) { QORAutoBaseNotBuilt(); }
void QORAutoBaseTrack::SetZone(int iOrientation, QORAutoBaseZone* iZone) { QORAutoBaseNotBuilt(); }
int QORAutoBaseTrack::GetOrientationInZone(const QORAutoBaseZone* iZone) const { QORAutoBaseNotBuilt(); }
bool QORAutoBaseTrack::HasTrackPieces() { QORAutoBaseNotBuilt(); }
void QORAutoBaseTrack::CreateConstructor() { QORAutoBaseNotBuilt(); }
void QORAutoBaseTrack::UpdateFromZone(QORAutoBaseHardZone* iZone, QORAutoBaseTrack* iPrevious, QORAutoBaseTrack* iNext,
                                      QORListPtrQORAutoBaseBuildableObject& ioObjects) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseTrack::UpdateFromZone(QORAutoBaseLinearZone* iZone, QORAutoBaseTrack* iPrevious,
                                      QORAutoBaseTrack* iNext, QORListPtrQORAutoBaseBuildableObject& ioObjects) {
  QORAutoBaseNotBuilt();
}
QORAutoBaseGeoVertex* QORAutoBaseTrack::GetGeoVertex(int iSide) { QORAutoBaseNotBuilt(); }
void QORAutoBaseTrack::SetGeoVertices(QORAutoBaseGeoVertex* iStart, QORAutoBaseGeoVertex* iEnd) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseTrack::CreateGeoVertices() { QORAutoBaseNotBuilt(); }
QORAutoBaseVertexBuilder* QORAutoBaseTrack::GetEndObject(int iSide) const { QORAutoBaseNotBuilt(); }
void QORAutoBaseTrack::SetEndObject(int iSide, class QORAutoBaseVertexBuilder* iObject) { QORAutoBaseNotBuilt(); }
QORAutoBaseTrack* QORAutoBaseTrack::GetNeighbourTrack(int iSide, int* oRelativeOrientation) const {
  QORAutoBaseNotBuilt();
}
QORAutoBaseTrack* QORAutoBaseTrack::GetTrackBeyondLink(int iSide) const { QORAutoBaseNotBuilt(); }
int QORAutoBaseTrack::GetFirstPieceOrientation() { QORAutoBaseNotBuilt(); }
QORPersistentBody* QORAutoBaseTrack::GetGeoTrackPersistentBody() { QORAutoBaseNotBuilt(); }

QORVUXImplementMetaClass(QORAutoBaseFromBuiltZoneTrackConstructor, QORAutoBaseConstructor);
void QORAutoBaseFromBuiltZoneTrackConstructor::DeclareExpectations() { QORAutoBaseNotBuilt(); }
void QORAutoBaseFromBuiltZoneTrackConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext*,
                                                                        QORPersistentCellsJournal*) {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBaseVertexBuilder, QORAutoBaseBuildableObject);
QORPersistentVertex* QORAutoBaseVertexBuilder::GetPersistentVertex(const QORAutoBaseGeoVertex* iVertex) const {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORPersistentVertexOnParting, QOROracleObject);
QORPersistentVertexOnParting::QORPersistentVertexOnParting(QORTopOracle* iOracle, QORPersistentVertex* iVertex,
                                                           const QORListPtrQORPersistentCell& iCells,
                                                           QORPersistentBody* iBody)
    : QOROracleObject(iOracle), _vertex(iVertex), _cells(iCells), _bodies{iBody} {
  QORAutoBaseNotBuilt();
}
QORPersistentVertexOnParting::~QORPersistentVertexOnParting() { /* QORAutoBaseNotBuilt */
}
void QORPersistentVertexOnParting::Add(const QORListPtrQORPersistentCell& iCells, QORPersistentBody* iBody) {
  QORAutoBaseNotBuilt();
}
bool QORPersistentVertexOnParting::IsNear(QORAutoBaseThreadContext* iContext, QORPersistentBody* iContainer,
                                          const QORMathPoint& iPoint) const {
  QORAutoBaseNotBuilt();
}
