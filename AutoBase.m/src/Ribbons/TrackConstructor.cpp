#include "AutoBase/ExtractTrack.h"

#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBasePolyLineTrackBasicConstructor, QORAutoBaseConstructor);
void QORAutoBasePolyLineTrackBasicConstructor::DeclareExpectations() { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyLineTrackBasicConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                                                        QORPersistentCellsJournal*) {
  QORAutoBaseNotBuilt();
}
QORBody* QORAutoBasePolyLineTrackBasicConstructor::ComputeSmoothedWire(QORAutoBaseThreadContext* iContext,
                                                                       bool iStartFree, bool iEndFree,
                                                                       bool iNonLinearZone) {
  QORAutoBaseNotBuilt();
}
QORAutoBaseGeoTrack* QORAutoBasePolyLineTrackBasicConstructor::CreateGeoTrackByProjection(
    QORAutoBaseThreadContext* iContext, QORPersistentVertex* iStart, QORPersistentVertex* iEnd, bool iStartFree,
    bool iEndFree, bool iNonLinearZone) {
  QORAutoBaseNotBuilt();
}
bool QORAutoBasePolyLineTrackBasicConstructor::IsCrossingSharpEdge(QORBody* iProjected, QORBody* iTarget) const {
  QORAutoBaseNotBuilt();
}
QORBody* QORAutoBasePolyLineTrackBasicConstructor::SmoothPoints(QORAutoBaseThreadContext* iContext,
                                                                const std::vector<QORMathPoint>& iPoints,
                                                                bool iNonLinearZone) const {
  QORAutoBaseNotBuilt();
}
