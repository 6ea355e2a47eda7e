#pragma once
#include "Topology/RecordFields.h"

class QORTopWallThickness3DImpl;
class QORTopWallThicknessImpl;
class QORWallThicknessPolyhedralBody;

/// Tells how thick the walls of a body are. Its result is no body of the kernel, but a mesh with a thickness at each
/// vertex.
class QORExport QORTopWallThickness : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopWallThickness);

 public:
  virtual long SetTessellationSettings(double, double) { return E_FAIL; }  // this class has none
  long DoGlobalAnalysis(double iSag, double iMaxLength) { return SetTessellationSettings(iSag, iMaxLength); }
  /// The caller's from now on; null when there is none, or it was taken before.
  QORWallThicknessPolyhedralBody* DetachResultingPolyhedralBody();
  unsigned char GivesBodyAsResult() const override { return 0; }

  // Accepted, without effect.
  long UseSphereMethod() { return 0; }  // there is no other one

 protected:
  QORTopWallThickness(QORGeoFactory* iFactory, const QORTopData& iData, QORTopWallThicknessImpl* iImplementation);
  QORTopWallThicknessImpl& GetWallThicknessImpl() const;
};

/// Measures the walls of all solids of a body, on a mesh of their surface:
///
///   std::unique_ptr<QORTopWallThickness3D> operation(QORCreateTopWallThickness3D(factory, data, solid));
///   operation->SetTessellationSettings(.01, 2);
///   operation->Run();
///   std::unique_ptr<QORWallThicknessPolyhedralBody> walls(operation->DetachResultingPolyhedralBody());
///   double thinnest = walls->GetThinnestWall(), here = walls->GetThicknessNearPoint(point);
///
/// A solid with gaps, or one that cannot be measured, raises an error that shows where. Single faces that could not be
/// measured are missing in the result and named by a warning.
class QORExport QORTopWallThickness3D : public QORTopWallThickness {
  QORVUXDeclareMetaClass(QORTopWallThickness3D);
  QORDeclareRecord();

 public:
  enum MethodType {
    SphereMethod = 0,    // diameter of the largest sphere in the matter that touches the surface there: the preset
    NormalRayMethod = 1  // way through the matter along the normal
  };

  /// How far the mesh may lie from the faces, and its longest side, which is also the distance at which the thickness
  /// is asked. Preset: the resolution of the model, but at least a fifty-thousandth of the body's size, and 1.5 % of
  /// the side of a cube as large as its box. On a thin plate that is little: ask for a longer one there. A length that
  /// is none, or longer than the faces, asks each of them at a few places.
  long SetTessellationSettings(double iSag, double iMaxLength) override;
  long GetMethod(MethodType& oMethod) const;
  long UseSphereMethod();
  long UseNormalRayMethod();

 protected:
  QORTopWallThickness3DImpl& GetWallThickness3DImpl() const;

 private:
  friend QORExport QORTopWallThickness3D* QORCreateTopWallThickness3D(QORGeoFactory*, const QORTopData*, QORBody*);
  using QORTopWallThickness::QORTopWallThickness;
};

// Null when an argument is.
QORExport QORTopWallThickness3D* QORCreateTopWallThickness3D(QORGeoFactory* iFactory, const QORTopData* iData,
                                                             QORBody* iBody);
QORExport QORTopWallThickness* QORCreateTopWallThickness(QORGeoFactory* iFactory, const QORTopData* iData,
                                                         QORBody* iBody);
inline QORTopWallThickness3D* QORCreateTopWallThickness3D(QORGeoFactory* iFactory, const QORTopData& iData,
                                                          QORBody* iBody) {
  return QORCreateTopWallThickness3D(iFactory, &iData, iBody);
}
