#include "QORIPGMFlattening.h"

namespace {
class QORIPGMTopShellUnfoldImpl : public QORTopOperatorItf<QORIPGMTopShellUnfold, QORTopShellUnfold> {
  QORVUXDeclareItfImpl(QORIPGMTopShellUnfold, QORIPGMTopOperator);

 public:
  void SetUnfoldMethod(int iMethod) override { Handled().SetUnfoldMethod(iMethod); }
  void SetUnfoldLocation(QORPlane* iPlane, QORPoint* iOrigin) override { Handled().SetUnfoldLocation(iPlane, iOrigin); }
  void SetEdgesToTear(const QORListPtrQOREdge& iEdges) override { Handled().SetEdgesToTear(iEdges); }
  void GetEdgesMustToTear(QORListPtrQOREdge& ioEdges) override { Handled().GetEdgesMustToTear(ioEdges); }
  void TreatEdgesToTearAsCluster(int iOn) override { Handled().TreatEdgesToTearAsCluster(iOn); }
  void SetInitialLocation(const QORMathPlane* iPlane, QORFace* iFace) override {
    Handled().SetInitialLocation(iPlane, iFace);
  }
  void SetInitialLocation(QORBody* iWire) override { Handled().SetInitialLocation(iWire); }
  void SetInitialLocation(QORVertex* iVertex, QOREdge* iEdge, QORFace* iFace) override {
    Handled().SetInitialLocation(iVertex, iEdge, iFace);
  }
  void SetTargetLocation(const QORMathPlane* iPlane) override { Handled().SetTargetLocation(iPlane); }
  void SetCreateUnfoldedShellTrackingAttribute(unsigned char iOn) override {
    Handled().SetCreateUnfoldedShellTrackingAttribute(iOn);
  }
  void SetToolData(const QORTopData& iData) override { Handled().SetToolData(iData); }
  void SetJournalOptions(unsigned char iDifferentiateTorn, QORVUXJournal::Type iType) override {
    Handled().SetJournalOptions(iDifferentiateTorn, iType);
  }
  int RunTransfer(const QORListPtrQORBody& iBodies, QORListPtrQORBody& oImages, QORVUXJournalList* ioJournal,
                  unsigned char iReverse) override {
    return Handled().RunTransfer(iBodies, oImages, ioJournal, iReverse);
  }
  void RunTransfer(QORBody* iBody, QORBody*& oImage, QORVUXJournalList* ioJournal, unsigned char iReverse) override {
    Handled().RunTransfer(iBody, oImage, ioJournal, iReverse);
  }
  void SetUnfoldTolerance(double iTolerance) override { Handled().SetUnfoldTolerance(iTolerance); }
  int GetTransformation2D(QORFace* iFace, QORMathTransformation2D& oTransformation) override {
    return Handled().GetTransformation2D(iFace, oTransformation);
  }
  int GetMeshSize(int& oTriangles, int& oVertices) override { return Handled().GetMeshSize(oTriangles, oVertices); }
  int GetFlatteningMeshData(double* oUv, double* oFlat, double* oFolded, double* oNormal, double* oValues,
                            int* oTriangles) override {
    return Handled().GetFlatteningMeshData(oUv, oFlat, oFolded, oNormal, oValues, oTriangles);
  }
  int ComputeDistortion(int iVertex, double& oLeast, double& oMost, double& oMean) override {
    return Handled().ComputeDistortion(iVertex, oLeast, oMost, oMean);
  }
  int GetDistortionForVertex(int iVertex, double& oMean) override {
    return Handled().GetDistortionForVertex(iVertex, oMean);
  }
  int DistributeDistortion(double iRatio, double& oLeast, double& oMost, double& oMean) override {
    return Handled().DistributeDistortion(iRatio, oLeast, oMost, oMean);
  }
  int GetDistortionForUV(double iU, double iV, double& oDistortion) override {
    return Handled().GetDistortionForUV(iU, iV, oDistortion);
  }
  int GetCellImage(QORCell* iCell, QORListPtrQORCell& ioImages, unsigned char iReverse) override {
    return Handled().GetCellImage(iCell, ioImages, iReverse);
  }
  void GetClosedSharpCorners(QORListPtrQORCell& oVertices) override { Handled().GetClosedSharpCorners(oVertices); }
  void SetCellsToFix(const QORListPtrQORCell& iCells, const QORRawColldouble* iAngles) override {
    Handled().SetCellsToFix(iCells, iAngles);
  }
  void SetWireImages(const QORListPtrQORBody& iWires, const QORListPtrQORBody& iImages, const QORRawColldouble& iAngles,
                     QORLaw* const* iLaws) override {
    Handled().SetWireImages(iWires, iImages, iAngles, iLaws);
  }
  void SetLevel(int iLevel) override { Handled().SetLevel(iLevel); }
  void SetFittingWithAddedPoints() override { Handled().SetFittingWithAddedPoints(); }
  void SetGaussianWeightParameters(const double iLimits[2], double iScale) override {
    Handled().SetGaussianWeightParameters(iLimits, iScale);
  }
  void SetMeshOption(int iOption) override { Handled().SetMeshOption(iOption); }
  void SetForceMappingFunctionComputation(unsigned char iOn) override {
    Handled().SetForceMappingFunctionComputation(iOn);
  }
  QORPolyMeshMappingFunction* GetMappingFunction() override { return Handled().GetMappingFunction(); }
  void SetAdvancedMesh(int iOn) override { Handled().SetAdvancedMesh(iOn); }
  void SetUVBoxLowerCorner(double iU, double iV) override { Handled().SetUVBoxLowerCorner(iU, iV); }
  void SetUVBoxMaxLength(double iLength) override { Handled().SetUVBoxMaxLength(iLength); }
  void SetTexturingContext(unsigned char iOn) override { Handled().SetTexturingContext(iOn); }
  unsigned short SetARAPMode(unsigned short iMode) override { return Handled().SetARAPMode(iMode); }
  bool GetFaceTransformation2D(int iFace, QORMathTransformation2D& oTransformation) override {
    return Handled().GetFaceTransformation2D(iFace, oTransformation);
  }
  void SetGQMMeshingFunction(void* iFunction) override { Handled().SetGQMMeshingFunction(iFunction); }
  void GetTransformation2DTable(QORListValQORMathTransformation2D& ioTransformations) override {
    Handled().GetTransformation2DTable(ioTransformations);
  }
  bool IsFreeFormUnfold() override { return Handled().IsFreeFormUnfold(); }
  double GetAssemblyTolerance() override { return Handled().GetAssemblyTolerance(); }
  QORListPtrQOREdge ComputeEdgesMustToTear(QORListPtrQOREdge& ioEdges, int iStore) override {
    return Handled().ComputeEdgesMustToTear(ioEdges, iStore);
  }
  int SplitEdgesAtClosedSharpCorners(const QORListPtrQOREdge& iEdges, QORListPtrQOREdge* oTouching,
                                     QORListPtrQOREdge* oOthers) override {
    return Handled().SplitEdgesAtClosedSharpCorners(iEdges, oTouching, oOthers);
  }
  QORCell* GetImageInWorkBody(QORCell* iCell) override { return Handled().GetImageInWorkBody(iCell); }
};
QORVUXImplementItf(QORIPGMTopShellUnfold);

class QORIPGMTopShellUnfoldTransferImpl
    : public QORTopOperatorItf<QORIPGMTopShellUnfoldTransfer, QORTopShellUnfoldTransfer> {
  QORVUXDeclareItfImpl(QORIPGMTopShellUnfoldTransfer, QORIPGMTopOperator);

 public:
  void SetTransfertTolerance(double iTolerance) override { Handled().SetTransfertTolerance(iTolerance); }
  void SetClean(unsigned char iOn) override { Handled().SetClean(iOn); }
  void SetAssemblyTolerance(double iTolerance) override { Handled().SetAssemblyTolerance(iTolerance); }
  void SetOption(int iOption) override { Handled().SetOption(iOption); }
  int RunTransfer(QORBody* iBody, QORBody*& oImage, QORVUXJournalList* ioJournal, unsigned char iReverse) override {
    return Handled().RunTransfer(iBody, oImage, ioJournal, iReverse);
  }
  int RunTransfer(const QORListPtrQORBody& iBodies, QORListPtrQORBody& oImages, QORVUXJournalList* ioJournal,
                  unsigned char iReverse) override {
    return Handled().RunTransfer(iBodies, oImages, ioJournal, iReverse);
  }
  int IsInputShellFlattenedInputBody() const override { return Handled().IsInputShellFlattenedInputBody(); }
};
QORVUXImplementItf(QORIPGMTopShellUnfoldTransfer);

class QORIPGMTopUnFoldedAeroOperatorImpl
    : public QORTopOperatorItf<QORIPGMTopUnFoldedAeroOperator, QORTopUnFoldedAeroOperator> {
  QORVUXDeclareItfImpl(QORIPGMTopUnFoldedAeroOperator, QORIPGMTopOperator);

 public:
  void SetSurfSupports(QORBody* iFD, QORBody* iFP) override { Handled().SetSurfSupports(iFD, iFP); }
  void SetRefCurves(QORBody* iFD, QORBody* iFP) override { Handled().SetRefCurves(iFD, iFP); }
  void SetSpnCurves(QORBody* iFD, QORBody* iFP) override { Handled().SetSpnCurves(iFD, iFP); }
  long SetUnusedAeras(QORListPtrQORIVUXObject& iAreas) override { return Handled().SetUnusedAeras(iAreas); }
  long GetUnusedAeras(QORListPtrQORIVUXObject*& oAreas) override { return Handled().GetUnusedAeras(oAreas); }
  void SetMAPVectors(const QORMathDirection& iFoldToUnfold, const QORMathDirection& iUnfoldToFold) override {
    Handled().SetMAPVectors(iFoldToUnfold, iUnfoldToFold);
  }
  void SetActivateMapping(unsigned char iOn) override { Handled().SetActivateMapping(iOn); }
  void SetBodyToTransform(QORBody* iBody) override { Handled().SetBodyToTransform(iBody); }
  void SetShellStart(QORBody* iShell) override { Handled().SetShellStart(iShell); }
  void SetShellTarget(QORBody* iShell) override { Handled().SetShellTarget(iShell); }
  void SetWhichSens(int iSense) override { Handled().SetWhichSens(iSense); }
  void SetDistanceToProject(double iDistance) override { Handled().SetDistanceToProject(iDistance); }
  void SetInitPoints(QORGeometry_var iOnWire, QORGeometry_var iOnTarget) override {
    Handled().SetInitPoints(QORBody_var(iOnWire), QORBody_var(iOnTarget));
  }
  void GetRelimitedWire(QORBody*& oWire) override { Handled().GetRelimitedWire(oWire); }
  void SetReportLaw(QORUnFoldedAeroReportLaw* iLaw) override { Handled().SetReportLaw(iLaw); }
  void GetRefCurves(QORBody*& oFD, QORBody*& oFP) override { Handled().GetRefCurves(oFD, oFP); }
  void GetSpnCurves(QORBody*& oFD, QORBody*& oFP) override { Handled().GetSpnCurves(oFD, oFP); }
  void GetSurfSupports(QORBody*& oFD, QORBody*& oFP) override { Handled().GetSurfSupports(oFD, oFP); }
  void GetMAPVectors(const QORMathDirection*& oFoldToUnfold, const QORMathDirection*& oUnfoldToFold) override {
    Handled().GetMAPVectors(oFoldToUnfold, oUnfoldToFold);
  }
  void GetBodyToTransform(QORBody*& oBody) override { Handled().GetBodyToTransform(oBody); }
  void GetShellStart(QORBody*& oShell) override { Handled().GetShellStart(oShell); }
  void GetShellTarget(QORBody*& oShell) override { Handled().GetShellTarget(oShell); }
  void GetWhichSens(int& oSense) override { Handled().GetWhichSens(oSense); }
  void SetCompensation(int iMode, const QORRawColldouble& iAngles, const QORRawColldouble& iAbscissae) override {
    Handled().SetCompensation(iMode, iAngles, iAbscissae);
  }
  long GetCompensation(int& oMode, QORRawColldouble& oAngles, QORRawColldouble& oAbscissae) override {
    return Handled().GetCompensation(oMode, oAngles, oAbscissae);
  }
  void SetDataTransfo(QORPGMUnFoldedAeroDataTransfo* iData) override { Handled().SetDataTransfo(iData); }
  void GetDataTransfo(QORPGMUnFoldedAeroDataTransfo*& oData) override { Handled().GetDataTransfo(oData); }
  void SetActivateTopoMap(unsigned char iOn) override { Handled().SetActivateTopoMap(iOn); }
  void SetActivateC1Check(unsigned char iOn) override { Handled().SetActivateC1Check(iOn); }
  long SetCompensationParams(QORBody* iBody, const QORRawColldouble& iValues1,
                             const QORRawColldouble& iValues2) override {
    return Handled().SetCompensationParams(iBody, iValues1, iValues2);
  }
};
QORVUXImplementItf(QORIPGMTopUnFoldedAeroOperator);

class QORIPGMTopShellExpansionImpl : public QORTopOperatorItf<QORIPGMTopShellExpansion, QORTopShellExpansion> {
  QORVUXDeclareItfImpl(QORIPGMTopShellExpansion, QORIPGMTopOperator);

 public:
  using Frame::GetResult;
  void SetReferenceOrigin(const QORMathPoint& iOrigin) override { Handled().SetReferenceOrigin(iOrigin); }
  void SetReferenceVector(const QORMathVector& iAlong) override { Handled().SetReferenceVector(iAlong); }
  void SetSymmetryNormal(const QORMathVector& iNormal) override { Handled().SetSymmetryNormal(iNormal); }
  void SetAttachMeshAttributes() override { Handled().SetAttachMeshAttributes(); }
  void SetTransferTolerance(double iTolerance) override { Handled().SetTransferTolerance(iTolerance); }
  void SetBodiesToTransfer(const QORListPtrQORBody& iBodies, QORVUXJournalList* ioJournal) override {
    Handled().SetBodiesToTransfer(iBodies, ioJournal);
  }
  QORBody* GetResult(QORListPtrQORBody& ioTransferred) override { return Handled().GetResult(ioTransferred); }
  void GetBodiesTransferred(QORListPtrQORBody& ioTransferred) override {
    Handled().GetBodiesTransferred(ioTransferred);
  }
  int RunTransfer(const QORListPtrQORBody& iBodies, QORListPtrQORBody& oImages, QORVUXJournalList* ioJournal,
                  unsigned char iReverse) override {
    return Handled().RunTransfer(iBodies, oImages, ioJournal, iReverse);
  }
  void RunTransfer(QORBody* iBody, QORBody*& oImage, QORVUXJournalList* ioJournal, unsigned char iReverse) override {
    Handled().RunTransfer(iBody, oImage, ioJournal, iReverse);
  }
  void SetShellExpansionMode(int iMode) override { Handled().SetShellExpansionMode(iMode); }
};
QORVUXImplementItf(QORIPGMTopShellExpansion);
}  // namespace
