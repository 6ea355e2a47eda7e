#include "AutoBase/LinearZone.h"

#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBaseLinearZone, QORAutoBaseHardZone);
QORAutoBaseLinearZone::QORAutoBaseLinearZone(QORTopOracle* iOracle) : QORAutoBaseHardZone(iOracle) {
  QORAutoBaseNotBuilt();
}
QORAutoBaseLinearZone::~QORAutoBaseLinearZone() { /* QORAutoBaseNotBuilt */
}
void QORAutoBaseLinearZone::OnFailure() { QORAutoBaseNotBuilt(); }
bool QORAutoBaseLinearZone::IsTrackEndFree(const QORAutoBaseTrack* iTrack, int iSide) { QORAutoBaseNotBuilt(); }
void QORAutoBaseLinearZone::UpdateTrack(QORAutoBaseTrack* ioTrack, QORAutoBaseTrack* iPrevious, QORAutoBaseTrack* iNext,
                                        QORListPtrQORAutoBaseBuildableObject& ioObjects) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseLinearZone::CreateConstructor() { QORAutoBaseNotBuilt(); }
void QORAutoBaseLinearZone::SetTracks(QORAutoBaseTrack* iSidePlus, QORAutoBaseTrack* iSideMinus,
                                      QORAutoBaseLinkTrack* iEndPlus, QORAutoBaseLinkTrack* iEndMinus) {
  QORAutoBaseNotBuilt();
}
QORPersistentSkin* QORAutoBaseLinearZone::GetRelimitationSkin() { QORAutoBaseNotBuilt(); }
QORAutoBaseLinearZoneInit* QORAutoBaseLinearZone::CreateInit(int iSide) { QORAutoBaseNotBuilt(); }
void QORAutoBaseLinearZone::GetSetbackLaws(QORAutoBaseThreadContext* iContext, QORListPtrQORLaw& oLaws, int iSide) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseLinearZone::GetAuxiliaryLaws(QORAutoBaseThreadContext* iContext, QORListPtrQORLaw& oLaws) {
  QORAutoBaseNotBuilt();
}
double QORAutoBaseLinearZone::GetSetbackFactor(int iSide) { QORAutoBaseNotBuilt(); }
QORAutoBaseTrack* QORAutoBaseLinearZone::GetSideTrack(int iSide) const { QORAutoBaseNotBuilt(); }
QORAutoBaseLinkTrack* QORAutoBaseLinearZone::GetEndLinkTrack(int iEnd) const { QORAutoBaseNotBuilt(); }
int QORAutoBaseLinearZone::GetEndOfLinkTrack(const QORAutoBaseLinkTrack* iTrack) const { QORAutoBaseNotBuilt(); }
int QORAutoBaseLinearZone::GetSideOfNeighbourZone(const QORAutoBaseZone* iZone) const { QORAutoBaseNotBuilt(); }
QORAutoBaseZone* QORAutoBaseLinearZone::GetNeighbourZone(int iEnd) const { QORAutoBaseNotBuilt(); }
bool QORAutoBaseLinearZone::HasPolyLineExtremityAt(int iEnd) const { QORAutoBaseNotBuilt(); }
void QORAutoBaseLinearZone::AddRelimitationElement(QORPersistentSkin* iSkin) { QORAutoBaseNotBuilt(); }
void QORAutoBaseLinearZone::CreateTritangentConstructor(QORAutoBaseZoneCreatorContext* iContext, bool iForced) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseLinearZone::CreateSetbackBody(int iEnd, double iLength, QORPersistentBody* iBody, double iRadius) {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseLinearZone::CreateSetbackDisc(int iSide, int iEnd, double iLength, QORPersistentBody* iBody,
                                              double iRadius, Disc& oDisc) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseLinearZone::RelimitEndWithBody(QORBody* iDisc, int iEnd, QORPersistentBody* ioBody) {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBaseLinearZoneInit, QORAutoBaseCuttingElement);
QORAutoBaseLinearZoneInit::~QORAutoBaseLinearZoneInit() { /* QORAutoBaseNotBuilt */
}
void QORAutoBaseLinearZoneInit::CreateConstructor() { QORAutoBaseNotBuilt(); }
void QORAutoBaseLinearZoneInit::SetCuttingBody(QORPersistentBody* iBody, QORPersistentCell* iSecond) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseLinearZoneInit::GetEndGeoVertices(QORAutoBaseGeoVertex*& oPlus, QORAutoBaseGeoVertex*& oMinus) const {
  QORAutoBaseNotBuilt();
}
long QORAutoBaseLinearZoneInit::GetExtremityPolyPoints(QORAutoBasePolyPoint*& oOnMinus,
                                                       QORAutoBasePolyPoint*& oOnPlus) const {
  QORAutoBaseNotBuilt();
}
int QORAutoBaseLinearZoneInit::CountPointsBefore(QORAutoBaseThreadContext* iContext, const QORMathPoint& iPoint,
                                                 int iDirection) const {
  QORAutoBaseNotBuilt();
}
int QORAutoBaseLinearZoneInit::GetNbSamplesOnOppositeExtract() const { QORAutoBaseNotBuilt(); }
int QORAutoBaseLinearZoneInit::GetNbSamplesOnOwnExtract() const { QORAutoBaseNotBuilt(); }
QORPersistentVertex* QORAutoBaseLinearZoneInit::GetPersistentVertex(const QORAutoBaseGeoVertex* iVertex) const {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBaseLinearZoneInitConstructor, QORAutoBaseConstructor);
void QORAutoBaseLinearZoneInitConstructor::DeclareExpectations() { QORAutoBaseNotBuilt(); }
