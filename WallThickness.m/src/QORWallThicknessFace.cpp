#include "QORWallThicknessFace.h"

#include "Topology/Domains.h"

QORVUXImplementMetaClass(QORWallThicknessFace, QOROracleObject);
QORVUXImplementMetaClass(QORWallThicknessFaceAttribute, QORVUXAttribute);
QORVUXImplementMetaClass(QORWallThicknessEdgeAttribute, QORVUXAttribute);

QORWallThicknessFace::QORWallThicknessFace(QORTopOracle* iOracle, QORFace* iFace, QORShell* iShell)
    : QOROracleObject(iOracle), _face(QORVUXCheck(iFace)), _shell(QORVUXCheck(iShell)) {
  if (_shell->GetOrientation(_face, _orientation) < 0) QORVUXnull("the face is not in the shell");
}

constinit QORVUXAttrId QORWallThicknessFaceAttribute::_UAID;
short QORWallThicknessFaceAttribute::QORVUXAttrIdSecureInit() {
  return QORVUXAttrId::SecureInit("QORWallThicknessFaceAttribute", "NoAppDef", QORVUXAttribute::_UAID, 1,
                                  []() -> QORVUXAttribute* { return new QORWallThicknessFaceAttribute; }) != nullptr;
}
[[maybe_unused]] static const short faceRegistered = QORWallThicknessFaceAttribute::QORVUXAttrIdSecureInit();

QORWallThicknessFace* QORWallThicknessFaceAttribute::GetWallThicknessFace(const QORCell* iCell) {
  QORVUXAttribute* const attribute = iCell ? iCell->GetAttribute(&_UAID) : nullptr;
  return attribute ? static_cast<QORWallThicknessFaceAttribute*>(attribute)->GetFace() : nullptr;
}

constinit QORVUXAttrId QORWallThicknessEdgeAttribute::_UAID;
short QORWallThicknessEdgeAttribute::QORVUXAttrIdSecureInit() {
  return QORVUXAttrId::SecureInit("QORWallThicknessEdgeAttribute", "NoAppDef", QORVUXAttribute::_UAID, 1,
                                  []() -> QORVUXAttribute* { return new QORWallThicknessEdgeAttribute; }) != nullptr;
}
[[maybe_unused]] static const short edgeRegistered = QORWallThicknessEdgeAttribute::QORVUXAttrIdSecureInit();

QORWallThicknessEdgeAttribute* QORWallThicknessEdgeAttribute::Get(const QORCell* iCell) {
  return iCell ? static_cast<QORWallThicknessEdgeAttribute*>(iCell->GetAttribute(&_UAID)) : nullptr;
}
