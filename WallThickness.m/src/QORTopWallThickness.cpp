#include "QORTopWallThickness.h"

#include "QORTopWallThickness3DImpl.h"

QORVUXImplementMetaClass(QORTopWallThickness, QORTopOperator);
QORVUXImplementMetaClass(QORTopWallThickness3D, QORTopWallThickness);

QORTopWallThickness::QORTopWallThickness(QORGeoFactory* iFactory, const QORTopData& iData,
                                         QORTopWallThicknessImpl* iImplementation)
    : QORTopOperator(iFactory, iData, QORBodyFreezeOn, iImplementation) {}

QORTopWallThicknessImpl& QORTopWallThickness::GetWallThicknessImpl() const {
  return static_cast<QORTopWallThicknessImpl&>(Extension());
}

QORWallThicknessPolyhedralBody* QORTopWallThickness::DetachResultingPolyhedralBody() {
  return GetWallThicknessImpl().DetachResultingPolyhedralBody();
}

QORTopWallThickness3DImpl& QORTopWallThickness3D::GetWallThickness3DImpl() const {
  return static_cast<QORTopWallThickness3DImpl&>(Extension());
}

long QORTopWallThickness3D::SetTessellationSettings(double iSag, double iMaxLength) {
  GetWallThickness3DImpl().SetTessellationSettings(iSag, iMaxLength);
  return S_OK;
}

long QORTopWallThickness3D::GetMethod(MethodType& oMethod) const {
  oMethod = GetWallThickness3DImpl().GetMethod();
  return S_OK;
}

long QORTopWallThickness3D::UseSphereMethod() {
  GetWallThickness3DImpl().SetMethod(SphereMethod);
  return S_OK;
}

long QORTopWallThickness3D::UseNormalRayMethod() {
  GetWallThickness3DImpl().SetMethod(NormalRayMethod);
  return S_OK;
}

QORTopWallThickness3D* QORCreateTopWallThickness3D(QORGeoFactory* iFactory, const QORTopData* iData, QORBody* iBody) {
  if (!iFactory || !iData || !iBody) return nullptr;
  auto* implementation = new QORTopWallThickness3DImpl(iFactory, *iData, iBody);
  return implementation ? new QORTopWallThickness3D(iFactory, *iData, implementation) : nullptr;
}

QORTopWallThickness* QORCreateTopWallThickness(QORGeoFactory* iFactory, const QORTopData* iData, QORBody* iBody) {
  return QORCreateTopWallThickness3D(iFactory, iData, iBody);
}
