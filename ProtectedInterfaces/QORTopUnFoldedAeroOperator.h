#pragma once
#include "QORUnFoldedAeroDataTransfo.h"
#include "Topology/Operator.h"

/// Carries a wire or a point from one state of a bent sheet to the other: from the flat pattern onto the folded shell,
/// or back. The image lies at the place of the bend line that answers to that of the body, and as far from it, measured
/// over the shell.
///
///   std::unique_ptr<QORTopUnFoldedAeroOperator> transfer(QORCreateTopUnFoldedAeroOperator(factory, data));
///   transfer->SetSurfSupports(flatFace, flange);
///   transfer->SetRefCurves(flatBendLine, bendLine);
///   transfer->SetMAPVectors({0, 0, 1}, {0, 1, 0});  // away from the line: on the flange, on the flat face
///   transfer->SetBodyToTransform(cutOut);
///   transfer->Run();
///   QORBody* image = transfer->GetResult();
///
/// It may be run again with other bodies, which is much faster than a new one. Bodies given to it stay the caller's.
class QORExport QORTopUnFoldedAeroOperator : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopUnFoldedAeroOperator);

 public:
  using QORTopOperator::QORTopOperator;

  // FD is the side that the body leaves, FP the other one.
  virtual void SetSurfSupports(QORBody* iFD, QORBody* iFP) = 0;
  virtual void SetRefCurves(QORBody* iFD, QORBody* iFP) = 0;  // bend lines
  virtual void SetSpnCurves(QORBody* iFD,
                            QORBody* iFP) = 0;  // spines of their own, square to which lengths are measured
  /// A run marks the first spine with them, as a twisted zone.
  virtual long SetUnusedAeras(QORListPtrQORIVUXObject& iAreas) = 0;
  virtual long GetUnusedAeras(QORListPtrQORIVUXObject*& oAreas) = 0;
  virtual void SetMAPVectors(const QORMathDirection& iFoldToUnfold, const QORMathDirection& iUnfoldToFold) = 0;
  /// 0: the body is first dropped onto its shell, square to it. Else what lies beyond the border of the shell is carried
  /// over, too: the shell is thought to go on there.
  virtual void SetActivateMapping(unsigned char iOn) = 0;
  virtual void SetBodyToTransform(QORBody* iBody) = 0;
  virtual void SetShellStart(QORBody* iShell) = 0;
  virtual void SetShellTarget(QORBody* iShell) = 0;
  virtual void SetWhichSens(int iSense) = 0;  // 0 undefined, 1 folded to flat, 2 flat to folded: where to compensate
  virtual void SetDistanceToProject(double iDistance) = 0;  // -1: any
  /// On the wire and on its spine: that part of the wire is carried over.
  virtual void SetInitPoints(QORBody* iOnWire, QORBody* iOnTarget) = 0;
  virtual void GetRelimitedWire(QORBody*& oWire) = 0;  // the part that has an image; the caller's from then on
  virtual void SetReportLaw(QORUnFoldedAeroReportLaw* iLaw) = 0;  // stays the caller's
  virtual void GetRefCurves(QORBody*& oFD, QORBody*& oFP) = 0;
  virtual void GetSpnCurves(QORBody*& oFD, QORBody*& oFP) = 0;
  virtual void GetSurfSupports(QORBody*& oFD, QORBody*& oFP) = 0;
  virtual void GetMAPVectors(const QORMathDirection*& oFoldToUnfold, const QORMathDirection*& oUnfoldToFold) = 0;
  virtual void GetBodyToTransform(QORBody*& oBody) = 0;
  virtual void GetShellStart(QORBody*& oShell) = 0;
  virtual void GetShellTarget(QORBody*& oShell) = 0;
  virtual void GetWhichSens(int& oSense) = 0;
  /// Mode 0: none. Else the flat side is sheared along the bend line: angles, in radians, and the places along it, from
  /// 0 to 1, where they hold.
  virtual void SetCompensation(int iMode, const QORRawColldouble& iAngles, const QORRawColldouble& iAbscissae) = 0;
  virtual long GetCompensation(int& oMode, QORRawColldouble& oAngles, QORRawColldouble& oAbscissae) = 0;
  virtual void SetDataTransfo(QORPGMUnFoldedAeroDataTransfo* iData) = 0;  // taken over
  virtual void GetDataTransfo(QORPGMUnFoldedAeroDataTransfo*& oData) = 0;
  virtual void SetActivateTopoMap(unsigned char iOn) = 0;
  virtual void SetActivateC1Check(unsigned char iOn) = 0;  // preset: a bend line with a corner is refused
  virtual long SetCompensationParams(QORBody* iBody, const QORRawColldouble& iValues1,
                                     const QORRawColldouble& iValues2) = 0;
};
QORExport QORTopUnFoldedAeroOperator* QORCreateTopUnFoldedAeroOperator(QORGeoFactory* iFactory,
                                                                       const QORTopData& iData);
