#include "QORFilletWithBlend.h"

#include "QORFilletWithBlendImpl.h"

QORVUXImplementMetaClass(QORFilletWithBlend, QORPersistentOperator);

QORFilletWithBlend::QORFilletWithBlend(QORGeoFactory* iFactory, const QORTopData& iData,
                                       QORFilletWithBlendImpl* iImplementation)
    : QORPersistentOperator(iFactory, iData, iImplementation), _implementation(iImplementation) {}

QORFilletWithBlend* QORCreateFilletWithBlend(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                             const QORListPtrQOREdge& iEdges, double iRadius) {
  return new QORFilletWithBlend(
      iFactory, iData,
      new QORFilletWithBlendImpl(QORVUXCheck(iFactory), iBody, iData.GetSoftwareConfiguration(), iEdges, iRadius));
}

void QORFilletWithBlend::Describe(QORRecordFields& ioFields) { _implementation->Describe(ioFields); }

QORImplementRecord(QORFilletWithBlend, FilletWithBlend, .header = "", .version = 1) {
  return QORCreateFilletWithBlend(iFactory, iData, iInputs.Body(1), {}, 0);
}
