#include "QORDeformAndConnectOpe.h"

#include "Geometry/Factory.h"
#include "QORDeformAndConnectImpl.h"

QORVUXImplementMetaClass(QORDeformAndConnectOpe, QORPersistentOperator);

QORDeformAndConnectOpe::QORDeformAndConnectOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                               QORDeformAndConnectImpl* iImplementation)
    : QORPersistentOperator(iFactory, iData, iImplementation), _implementation(iImplementation) {}

void QORDeformAndConnectOpe::AppendBody(QORBody* iBody) { _implementation->appended.Append(QORVUXCheck(iBody)); }
void QORDeformAndConnectOpe::SetPointsToDeform(const QORListValQORMathPoint& iPoints) {
  _implementation->points.insert(_implementation->points.end(), iPoints.begin(), iPoints.end());
}
void QORDeformAndConnectOpe::GetDeformedPoints(QORListValQORMathPoint& ioPoints) const {
  for (const QORMathPoint& point : _implementation->deformedPoints) ioPoints.Append(point);
}

QORDeformAndConnectOpe* QORCreateDeformAndConnectOpe(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                     QORBody* iSource, QORBody* iTarget) {
  return QORCreateDeformAndConnectOpe(iFactory, iData, iBody, {}, iSource, iTarget);
}
QORDeformAndConnectOpe* QORCreateDeformAndConnectOpe(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                     const QORListPtrQORFace& iFaces, QORBody* iSource,
                                                     QORBody* iTarget) {
  return new QORDeformAndConnectOpe(
      QORVUXCheck(iFactory), iData,
      new QORDeformAndConnectImpl(iFactory, QORVUXCheck(iBody), iData.GetSoftwareConfiguration(), iFaces, iSource,
                                  iTarget));
}

void QORDeformAndConnectOpe::Describe(QORRecordFields& ioFields) { _implementation->Describe(ioFields); }

QORImplementRecord(QORDeformAndConnectOpe, DeformAndConnect, .header = "") {
  return QORCreateDeformAndConnectOpe(iFactory, iData, iInputs.Body(1), nullptr, nullptr);
}
