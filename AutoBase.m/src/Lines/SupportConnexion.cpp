#include "AutoBase/SupportConnexion.h"

#include "NotBuilt.h"

double QORAutoFilletRadiiSpecification::GetRadius(const QORAutoBasePolyLineSupport* iFirst,
                                                  const QORAutoBasePolyLineSupport* iSecond, int iConvexity) const {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBasePolyLineSupportConnexion, QOROracleObject);
QORAutoBasePolyLineSupportConnexion::QORAutoBasePolyLineSupportConnexion(QORTopOracle* iOracle,
                                                                         const QORAutoFilletRadiiSpecification* iRadii)
    : QOROracleObject(iOracle), _radii(iRadii) {
  QORAutoBaseNotBuilt();
}
QORAutoBasePolyLineSupportConnexion::~QORAutoBasePolyLineSupportConnexion() { /* QORAutoBaseNotBuilt */
}
void QORAutoBasePolyLineSupportConnexion::Compute(QORPersistentBody* iBody, QORAutoBaseAtomicOperation* iOperation,
                                                  bool iWithVertices, QORPersistentBody* iRadiiBody) {
  QORAutoBaseNotBuilt();
}
void QORAutoBasePolyLineSupportConnexion::GetConnectedSupports(const QORAutoBasePolyLineSupport* iSupport,
                                                               QORListPtrQORAutoBasePolyLineSupport& ioSupports,
                                                               short iKey) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBasePolyLineSupportConnexion::GetConnectedSupportsAndKeys(const QORAutoBasePolyLineSupport* iSupport,
                                                                      QORListPtrQORAutoBasePolyLineSupport& ioSupports,
                                                                      QORRawCollint& ioKeys) const {
  QORAutoBaseNotBuilt();
}
int QORAutoBasePolyLineSupportConnexion::GetConnectionKey(const QORAutoBasePolyLineSupport* iFirst,
                                                          const QORAutoBasePolyLineSupport* iSecond) const {
  QORAutoBaseNotBuilt();
}
QORAutoFilletFaceLink* QORAutoBasePolyLineSupportConnexion::GetConnection(
    const QORAutoBasePolyLineSupport* iFirst, const QORAutoBasePolyLineSupport* iSecond) const {
  QORAutoBaseNotBuilt();
}
const std::vector<QORAutoBasePolyLineSupportConnexion::Link>& QORAutoBasePolyLineSupportConnexion::LinksOf(
    const QORAutoBasePolyLineSupport* iSupport) const {
  QORAutoBaseNotBuilt();
}
QORAutoFilletFaceLink* QORAutoBasePolyLineSupportConnexion::AddLink(int iFrom, int iTo, int iKey, double iFirst,
                                                                    double iSecond) {
  QORAutoBaseNotBuilt();
}
void QORAutoBasePolyLineSupportConnexion::FillSupportGraph(QORAutoBaseAtomicOperation* iOperation, bool iWithVertices,
                                                           QORPersistentBody* iRadiiBody,
                                                           QORListPtrQOREdge& ioUndecided) {
  QORAutoBaseNotBuilt();
}
void QORAutoBasePolyLineSupportConnexion::RecordVertices(QORAutoBaseAtomicOperation* iOperation,
                                                         const QORListPtrQORVertex& iVertices) {
  QORAutoBaseNotBuilt();
}
void QORAutoBasePolyLineSupportConnexion::BridgeSelectedSupports() { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyLineSupportConnexion::WarnOfFacingPlanes(QORAutoBaseAtomicOperation* iOperation) {
  QORAutoBaseNotBuilt();
}
