#include "QORIPGMAnalyses.h"

#include "QORWallThicknessPolyhedralBody.h"

namespace {
class QORIPGMTopFacesMapInSimilarBodiesImpl
    : public QORTopOperatorItf<QORIPGMTopFacesMapInSimilarBodies, QORTopFacesMapInSimilarBodies> {
  QORVUXDeclareItfImpl(QORIPGMTopFacesMapInSimilarBodies, QORIPGMTopOperator);

 public:
  void AddOneMapping(const QORListPtrQORFace& iFaces1, const QORListPtrQORFace& iFaces2) override {
    Handled().AddOneMapping(iFaces1, iFaces2);
  }
  void GetSimilarFaces(QORFace* iFace, QORListPtrQORFace& ioSimilarFaces, int& oMatchType) override {
    Handled().GetSimilarFaces(iFace, ioSimilarFaces, oMatchType);
  }
};
QORVUXImplementItf(QORIPGMTopFacesMapInSimilarBodies);

class QORIPGMTopGridToNupbsSurOperatorImpl
    : public QORTopOperatorItf<QORIPGMTopGridToNupbsSurOperator, QORTopGridToNupbsSurOperator> {
  QORVUXDeclareItfImpl(QORIPGMTopGridToNupbsSurOperator, QORIPGMTopOperator);

 public:
  long GetNupbsSurface(QORSurface*& oSurface) override { return Handled().GetNupbsSurface(oSurface); }
};
QORVUXImplementItf(QORIPGMTopGridToNupbsSurOperator);

class QORIPGMTopNupbsSurToGridOperatorImpl
    : public QORTopOperatorItf<QORIPGMTopNupbsSurToGridOperator, QORTopNupbsSurToGridOperator> {
  QORVUXDeclareItfImpl(QORIPGMTopNupbsSurToGridOperator, QORIPGMTopOperator);

 public:
  long GetGridOfPoints(QORMathGridOfPoints& ioGrid) override { return Handled().GetGridOfPoints(ioGrid); }
  long GetKnotVectors(const QORKnotVector*& oU, const QORKnotVector*& oV) override {
    return Handled().GetKnotVectors(oU, oV);
  }
  long GetNupbsSurface(QORSurface*& oSurface) override { return Handled().GetNupbsSurface(oSurface); }
};
QORVUXImplementItf(QORIPGMTopNupbsSurToGridOperator);

template <class Interface, class Operator>
class WallThicknessItf : public QORTopOperatorItf<Interface, Operator> {
 public:
  using Frame = WallThicknessItf;
  using QORTopOperatorItf<Interface, Operator>::QORTopOperatorItf;
  long UseSphereMethod() override { return this->Handled().UseSphereMethod(); }
  long DoGlobalAnalysis(double iSag, double iMaxLength) override {
    return this->Handled().DoGlobalAnalysis(iSag, iMaxLength);
  }
  QORWallThicknessPolyhedralBody* DetachResultingPolyhedralBody() override {
    return this->Handled().DetachResultingPolyhedralBody();
  }
};

class QORIPGMTopWallThicknessImpl : public WallThicknessItf<QORIPGMTopWallThickness, QORTopWallThickness> {
  QORVUXDeclareItfImpl(QORIPGMTopWallThickness, QORIPGMTopOperator);
};
QORVUXImplementItf(QORIPGMTopWallThickness);

class QORIPGMTopWallThickness3DImpl : public WallThicknessItf<QORIPGMTopWallThickness3D, QORTopWallThickness3D> {
  QORVUXDeclareItfImpl(QORIPGMTopWallThickness3D, QORIPGMTopWallThickness);

 public:
  long UseNormalRayMethod() override { return Handled().UseNormalRayMethod(); }
  long GetMethod(QORTopWallThickness3D::MethodType& oMethod) const override { return Handled().GetMethod(oMethod); }
  long SetTessellationSettings(double iSag, double iMaxLength) override {
    return Handled().SetTessellationSettings(iSag, iMaxLength);
  }
};
QORVUXImplementItf(QORIPGMTopWallThickness3D);
}  // namespace
