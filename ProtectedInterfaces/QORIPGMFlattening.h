/*
 * Sets out the abstract contracts for laying a shell flat, for expanding it, and for carrying
 * other bodies between the folded and the flat state. The caller describes the shell, its location
 * and its tears, runs the operator, and may then transfer bodies either way, the iReverse flag
 * choosing the direction. The unfold operator also opens up its mesh, its distortion figures and
 * the image of a cell, while a separate transfer operator covers only the carrying over. The aero
 * operator works on pairs of bodies named FD and FP and on mapping directions between the two
 * states.
 */
#pragma once
// Interfaces of what lays shells flat and carries bodies over. Operations are those of the operators.
#include "Harness/OperatorInterfaces.h"
#include "QORTopFrFShellUnfold.h"
#include "QORTopShellExpansion.h"
#include "QORTopUnFoldedAeroOperator.h"

class QORExport QORIPGMTopShellUnfold : public QORIPGMTopOperator {
  QORVUXDeclareItf(QORIPGMTopShellUnfold);

 public:
  virtual void SetUnfoldMethod(int iMethod) = 0;
  virtual void SetUnfoldLocation(QORPlane* iPlane, QORPoint* iOrigin) = 0;
  // Tears go in here; GetEdgesMustToTear and ComputeEdgesMustToTear go the other way and report
  // edges to the caller.
  virtual void SetEdgesToTear(const QORListPtrQOREdge& iEdges) = 0;
  virtual void GetEdgesMustToTear(QORListPtrQOREdge& ioEdges) = 0;
  virtual void TreatEdgesToTearAsCluster(int iOn) = 0;
  // The second argument has a default, so a call with one bare null fits both this overload and
  // the one for a wire, and does not compile; cast the null or pass a typed pointer.
  virtual void SetInitialLocation(const QORMathPlane* iPlane, QORFace* iFace = 0) = 0;
  virtual void SetInitialLocation(QORBody* iWire) = 0;
  virtual void SetInitialLocation(QORVertex* iVertex, QOREdge* iEdge, QORFace* iFace) = 0;
  virtual void SetTargetLocation(const QORMathPlane* iPlane) = 0;
  virtual void SetCreateUnfoldedShellTrackingAttribute(unsigned char iOn) = 0;
  virtual void SetToolData(const QORTopData& iData) = 0;
  virtual void SetJournalOptions(unsigned char iDifferentiateTorn, QORVUXJournal::Type iType) = 0;
  // This form, for several bodies, returns an int, while the form for one body returns nothing and
  // so gives no status to test.
  virtual int RunTransfer(const QORListPtrQORBody& iBodies, QORListPtrQORBody& oImages, QORVUXJournalList* ioJournal,
                          unsigned char iReverse) = 0;
  // The image comes back through a reference to a pointer, so the caller must pass a variable of
  // type QORBody* and not an address or a temporary.
  virtual void RunTransfer(QORBody* iBody, QORBody*& oImage, QORVUXJournalList* ioJournal, unsigned char iReverse) = 0;
  virtual void SetUnfoldTolerance(double iTolerance) = 0;
  // Takes the face itself; GetFaceTransformation2D takes a number instead and answers with a bool,
  // so the two results are not tested in the same way.
  virtual int GetTransformation2D(QORFace* iFace, QORMathTransformation2D& oTransformation) = 0;
  // Ask for these counts before GetFlatteningMeshData, since they are what its arrays are sized
  // from.
  virtual int GetMeshSize(int& oTriangles, int& oVertices) = 0;
  // The arrays belong to the caller and no capacity goes with them, so one that is too short is
  // overrun without notice.
  virtual int GetFlatteningMeshData(double* oUv, double* oFlat, double* oFolded, double* oNormal, double* oValues,
                                    int* oTriangles) = 0;
  // The vertex is a number in the mesh, not a QORVertex. GetDistortionForVertex takes the same
  // number when the mean alone is wanted.
  virtual int ComputeDistortion(int iVertex, double& oLeast, double& oMost, double& oMean) = 0;
  virtual int GetDistortionForVertex(int iVertex, double& oMean) = 0;
  virtual int DistributeDistortion(double iRatio, double& oLeast, double& oMost, double& oMean) = 0;
  virtual int GetDistortionForUV(double iU, double iV, double& oDistortion) = 0;
  virtual int GetCellImage(QORCell* iCell, QORListPtrQORCell& ioImages, unsigned char iReverse = 0) = 0;
  virtual void GetClosedSharpCorners(QORListPtrQORCell& oVertices) = 0;
  virtual void SetCellsToFix(const QORListPtrQORCell& iCells, const QORRawColldouble* iAngles) = 0;
  // The laws come as a plain array of pointers with no length of its own. The const keeps the
  // operator from replacing a pointer, not from changing the law behind it.
  virtual void SetWireImages(const QORListPtrQORBody& iWires, const QORListPtrQORBody& iImages,
                             const QORRawColldouble& iAngles, QORLaw* const* iLaws) = 0;
  virtual void SetLevel(int iLevel) = 0;
  virtual void SetFittingWithAddedPoints() = 0;
  // Two limits are expected, though the compiler sees only a pointer and accepts an array of
  // another size.
  virtual void SetGaussianWeightParameters(const double iLimits[2], double iScale) = 0;
  virtual void SetMeshOption(int iOption) = 0;
  virtual void SetForceMappingFunctionComputation(unsigned char iOn) = 0;
  virtual QORPolyMeshMappingFunction* GetMappingFunction() = 0;
  virtual void SetAdvancedMesh(int iOn) = 0;
  virtual void SetUVBoxLowerCorner(double iU, double iV) = 0;
  virtual void SetUVBoxMaxLength(double iLength) = 0;
  virtual void SetTexturingContext(unsigned char iOn) = 0;
  // Unlike the setters around it this one returns a value, of the same type as the mode.
  virtual unsigned short SetARAPMode(unsigned short iMode) = 0;
  virtual bool GetFaceTransformation2D(int iFace, QORMathTransformation2D& oTransformation) = 0;
  // The untyped pointer drops the signature of the function: nothing checks that it fits, and a
  // function pointer needs an explicit cast to get here.
  virtual void SetGQMMeshingFunction(void* iFunction) = 0;
  virtual void GetTransformation2DTable(QORListValQORMathTransformation2D& ioTransformations) = 0;
  virtual bool IsFreeFormUnfold() = 0;
  virtual double GetAssemblyTolerance() = 0;
  // Edges come back by two roads, the list given in and another returned by value.
  virtual QORListPtrQOREdge ComputeEdgesMustToTear(QORListPtrQOREdge& ioEdges, int iStore) = 0;
  // Both outputs are passed as pointers to lists of the caller, while the edges to split are read
  // only.
  virtual int SplitEdgesAtClosedSharpCorners(const QORListPtrQOREdge& iEdges, QORListPtrQOREdge* oTouching,
                                             QORListPtrQOREdge* oOthers) = 0;
  virtual QORCell* GetImageInWorkBody(QORCell* iCell) = 0;
};

// Carries bodies over apart from the unfold operator. Both forms of RunTransfer return an int
// here, so a caller used to the void form of QORIPGMTopShellUnfold has a result to test.
class QORExport QORIPGMTopShellUnfoldTransfer : public QORIPGMTopOperator {
  QORVUXDeclareItf(QORIPGMTopShellUnfoldTransfer);

 public:
  virtual void SetTransfertTolerance(double iTolerance) = 0;
  virtual void SetClean(unsigned char iOn) = 0;
  virtual void SetAssemblyTolerance(double iTolerance) = 0;
  virtual void SetOption(int iOption) = 0;
  virtual int RunTransfer(QORBody* iBody, QORBody*& oImage, QORVUXJournalList* ioJournal, unsigned char iReverse) = 0;
  virtual int RunTransfer(const QORListPtrQORBody& iBodies, QORListPtrQORBody& oImages, QORVUXJournalList* ioJournal,
                          unsigned char iReverse) = 0;
  virtual int IsInputShellFlattenedInputBody() const = 0;
};

class QORExport QORIPGMTopUnFoldedAeroOperator : public QORIPGMTopOperator {
  QORVUXDeclareItf(QORIPGMTopUnFoldedAeroOperator);

 public:
  // FD comes before FP in this and the other paired calls. Both are QORBody*, so swapped arguments
  // compile without a word.
  virtual void SetSurfSupports(QORBody* iFD, QORBody* iFP) = 0;
  virtual void SetRefCurves(QORBody* iFD, QORBody* iFP) = 0;
  virtual void SetSpnCurves(QORBody* iFD, QORBody* iFP) = 0;
  virtual long SetUnusedAeras(QORListPtrQORIVUXObject& iAreas) = 0;
  // Hands back a pointer to a list instead of filling one of the caller's, so the argument is a
  // list pointer and not a list as in SetUnusedAeras.
  virtual long GetUnusedAeras(QORListPtrQORIVUXObject*& oAreas) = 0;
  // The two directions have the same type, so only their order tells folding from unfolding.
  virtual void SetMAPVectors(const QORMathDirection& iFoldToUnfold, const QORMathDirection& iUnfoldToFold) = 0;
  virtual void SetActivateMapping(unsigned char iOn) = 0;
  virtual void SetBodyToTransform(QORBody* iBody) = 0;
  virtual void SetShellStart(QORBody* iShell) = 0;
  virtual void SetShellTarget(QORBody* iShell) = 0;
  virtual void SetWhichSens(int iSense) = 0;
  virtual void SetDistanceToProject(double iDistance) = 0;
  virtual void SetInitPoints(QORGeometry_var iOnWire, QORGeometry_var iOnTarget) = 0;
  virtual void GetRelimitedWire(QORBody*& oWire) = 0;
  virtual void SetReportLaw(QORUnFoldedAeroReportLaw* iLaw) = 0;
  virtual void GetRefCurves(QORBody*& oFD, QORBody*& oFP) = 0;
  virtual void GetSpnCurves(QORBody*& oFD, QORBody*& oFP) = 0;
  virtual void GetSurfSupports(QORBody*& oFD, QORBody*& oFP) = 0;
  // The directions can be read through these pointers but not changed; a change goes through
  // SetMAPVectors.
  virtual void GetMAPVectors(const QORMathDirection*& oFoldToUnfold, const QORMathDirection*& oUnfoldToFold) = 0;
  virtual void GetBodyToTransform(QORBody*& oBody) = 0;
  virtual void GetShellStart(QORBody*& oShell) = 0;
  virtual void GetShellTarget(QORBody*& oShell) = 0;
  virtual void GetWhichSens(int& oSense) = 0;
  virtual void SetCompensation(int iMode, const QORRawColldouble& iAngles, const QORRawColldouble& iAbscissae) = 0;
  // Gives back the mode, angles and abscissae in the order SetCompensation takes them.
  virtual long GetCompensation(int& oMode, QORRawColldouble& oAngles, QORRawColldouble& oAbscissae) = 0;
  virtual void SetDataTransfo(QORPGMUnFoldedAeroDataTransfo* iData) = 0;
  virtual void GetDataTransfo(QORPGMUnFoldedAeroDataTransfo*& oData) = 0;
  virtual void SetActivateTopoMap(unsigned char iOn) = 0;
  virtual void SetActivateC1Check(unsigned char iOn) = 0;
  virtual long SetCompensationParams(QORBody* iBody, const QORRawColldouble& iValues1,
                                     const QORRawColldouble& iValues2) = 0;
};

class QORExport QORIPGMTopShellExpansion : public QORIPGMTopOperator {
  QORVUXDeclareItf(QORIPGMTopShellExpansion);

 public:
  using QORIPGMTopOperator::GetResult;
  virtual void SetReferenceOrigin(const QORMathPoint& iOrigin) = 0;
  virtual void SetReferenceVector(const QORMathVector& iAlong) = 0;
  virtual void SetSymmetryNormal(const QORMathVector& iNormal) = 0;
  virtual void SetAttachMeshAttributes() = 0;
  virtual void SetTransferTolerance(double iTolerance) = 0;
  // Names the bodies to carry over ahead of the run, whose images GetBodiesTransferred then gives.
  // RunTransfer takes its bodies directly and can also go in reverse.
  virtual void SetBodiesToTransfer(const QORListPtrQORBody& iBodies, QORVUXJournalList* ioJournal) = 0;
  // Declaring this overload would hide the GetResult of the base class, which is why the using
  // declaration above brings it back.
  virtual QORBody* GetResult(QORListPtrQORBody& ioTransferred) = 0;
  virtual void GetBodiesTransferred(QORListPtrQORBody& ioTransferred) = 0;
  virtual int RunTransfer(const QORListPtrQORBody& iBodies, QORListPtrQORBody& oImages, QORVUXJournalList* ioJournal,
                          unsigned char iReverse) = 0;
  virtual void RunTransfer(QORBody* iBody, QORBody*& oImage, QORVUXJournalList* ioJournal, unsigned char iReverse) = 0;
  virtual void SetShellExpansionMode(int iMode) = 0;
};
