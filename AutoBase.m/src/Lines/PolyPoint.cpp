#include "AutoBase/PolyPoint.h"

#include "NotBuilt.h"

QORAutoBasePolyPointData::~QORAutoBasePolyPointData() { /* QORAutoBaseNotBuilt */
}
void QORAutoBasePolyPointData::Init(QORAutoBaseFrontierNode* ioNode, QORAutoBasePolyLine* iPolyLine) {
  QORAutoBaseNotBuilt();
}
bool QORAutoBasePolyPointData::ComputeFilletVertexData(QORAutoBasePolyPoint* iPoint, QORMathVector& oInFace) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBasePolyPointData::Set(const QORMathPoint& iPosition, const QORMathVector& iDirection,
                                   QORAutoBaseUVWContextSet* iContexts, QORAutoBasePolyLine* iPolyLine) {
  QORAutoBaseNotBuilt();
}

void QORAutoBasePolyPoint::CreateData(QORAutoBaseFrontierNode* ioNode, QORAutoBasePolyLine* iPolyLine) {
  QORAutoBaseNotBuilt();
}
void QORAutoBasePolyPoint::GetTangent(QORMathVector& oTangent) const { QORAutoBaseNotBuilt(); }
bool QORAutoBasePolyPoint::GetPoint(QORMathVector& oDirection, int iMode, bool iSide) { QORAutoBaseNotBuilt(); }
QORFace* QORAutoBasePolyPoint::GetCell() const { QORAutoBaseNotBuilt(); }
bool QORAutoBasePolyPoint::GetGeometries(int iCellType, QORListPtrQORGeometry& oGeometries) const {
  QORAutoBaseNotBuilt();
}
bool QORAutoBasePolyPoint::GetSurfaceParameters(QORAutoBaseThreadContext* iContext, QORMathVector& oDirection,
                                                QORSurParam* oParam, QORSurface** oSurface, int* oOrientation) const {
  QORAutoBaseNotBuilt();
}
bool QORAutoBasePolyPoint::FindCommonContexts(const QORAutoBasePolyPoint& iFirst, const QORAutoBasePolyPoint& iSecond,
                                              const QORAutoBaseUVContext*& oOfFirst,
                                              const QORAutoBaseUVContext*& oOfSecond) {
  QORAutoBaseNotBuilt();
}
bool QORAutoBasePolyPoint::EvaluateOnBody(QORAutoBaseThreadContext* iContext, QORTopOracle* iOracle,
                                          QORPersistentBody* iBody, const QORAutoBasePolyPoint* iPrevious,
                                          bool iPreviousAnswer, const QORListPtrQORFace& iFaces) {
  QORAutoBaseNotBuilt();
}
int QORAutoBasePolyPoint::GetIndex() const { QORAutoBaseNotBuilt(); }
QORAutoBasePolyLineSupport* QORAutoBasePolyPoint::GetSupport() const { QORAutoBaseNotBuilt(); }
QORAutoBasePolyPoint* QORAutoBasePolyPoint::GetNeighbour(int iSide) const { QORAutoBaseNotBuilt(); }
bool QORAutoBasePolyPoint::IsExtremity() const { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyPoint::AddCouple(QORAutoBasePolyPointCouple* iCouple) { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyPoint::RemoveCouple(QORAutoBasePolyPointCouple* iCouple) { QORAutoBaseNotBuilt(); }
bool QORAutoBasePolyPoint::HasCoupleOfType(int iType) const { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyPoint::GetCouples(int iType, QORListPtrQORAutoBasePolyPointCouple& oOfType,
                                      QORListPtrQORAutoBasePolyPointCouple& oOthers) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBasePolyPoint::GetFacingSegmentations(QORListPtrQORAutoBasePolyLineSegmentation& oSegmentations) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBasePolyPoint::SetAttachedObject(QORAutoBaseDynamicData* iObject) { QORAutoBaseNotBuilt(); }
QORAutoBaseCouplingDynamicData* QORAutoBasePolyPoint::GetId() const { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyPoint::ComputeFilletVertexData(QORMathVector& oInFace) { QORAutoBaseNotBuilt(); }

QORVUXImplementMetaClass(QORAutoBaseGrade, QORVUXVirtual);

QORVUXImplementMetaClass(QORAutoBasePolyPointCouple, QOROracleObject);
QORAutoBasePolyPointCouple::~QORAutoBasePolyPointCouple() { /* QORAutoBaseNotBuilt */
}
void QORAutoBasePolyPointCouple::SetPolyPoint(int iSide, QORAutoBasePolyPoint* iPoint,
                                              QORAutoBasePolyLineSegmentation* iSegmentation) {
  QORAutoBaseNotBuilt();
}
QORAutoBasePolyPoint* QORAutoBasePolyPointCouple::GetOtherPolyPoint(const QORAutoBasePolyPoint* iPoint) const {
  QORAutoBaseNotBuilt();
}
int QORAutoBasePolyPointCouple::GetSide(const QORAutoBasePolyPoint* iPoint) const { QORAutoBaseNotBuilt(); }
QORAutoBasePolyLineSegmentation* QORAutoBasePolyPointCouple::GetSegmentation(int iSide) const { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyPointCouple::GetVector(const QORAutoBasePolyPoint* iFrom, QORMathVector& oVector) const {
  QORAutoBaseNotBuilt();
}
bool QORAutoBasePolyPointCouple::HasSharpTurn() const { QORAutoBaseNotBuilt(); }
bool QORAutoBasePolyPointCouple::IsFacing() const { QORAutoBaseNotBuilt(); }
const QORAutoBasePolyPointCouple::End& QORAutoBasePolyPointCouple::Side(int iSide) const { QORAutoBaseNotBuilt(); }
std::atomic<unsigned> QORAutoBasePolyPoint::_last{0};
