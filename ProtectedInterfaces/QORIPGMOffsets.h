/*
 * Sets out the abstract contracts for mid-surfaces, variable and fuzzy offsets, the simplifying of
 * topology, parallels of curves and the deformation of bodies by points. Setters and Append calls
 * prepare a run, which the base interface launches, and the getters then report bodies, meshes,
 * deviations or errors. The fuzzy operators accept a stated deviation and give back how far the
 * result strays, with the points concerned. Where a run may succeed in part, errors can be asked
 * for shell by shell or for the whole.
 */
#pragma once
// Interfaces of offsets, parallels, deformations and mid-surfaces. Operations are those of the operators.
#include "Harness/OperatorInterfaces.h"
#include "QORAutoMidSurfaceOpe.h"
#include "QORDeformAndConnectOpe.h"
#include "QORFuzzySurfaceOffsetOper.h"
#include "QORFuzzyTopoSimplifyOper.h"
#include "QORHybridVariableOffsetOpe.h"
#include "QORMidSurf.h"
#include "QORTopAutoParallel.h"

class QORExport QORIPGMAutoMidSurfaceOpe : public QORIPGMPersistentOperator {
  QORVUXDeclareItf(QORIPGMAutoMidSurfaceOpe);

 public:
  virtual long SetMaxThickness(double iThickness) = 0;
  virtual double GetMaxThickness() const = 0;
  // Works on the same limit as SetMaxThickness, as an automatic choice in place of a given figure.
  virtual long SetAutoMaxThickness(short iOn) = 0;
  virtual long SetOffsetMode(unsigned char iMode) = 0;
  virtual long SetComputeNonManifoldResult(short iOn) = 0;
  virtual int GetStatus() const = 0;
  virtual long SetFlatShapeMode(short iMode) = 0;
};

class QORExport QORIPGMMidSurf : public QORIPGMOperator {
  QORVUXDeclareItf(QORIPGMMidSurf);

 public:
  virtual void SetAccuracy(double iLength) = 0;
  virtual QORIPolyMesh* GetMedianMesh() const = 0;
  virtual double GetMaxDistance() const = 0;
  // The array comes back through the pointer and its length through oCount, so pass an empty
  // pointer variable and not a buffer, and do not read beyond the count.
  virtual int GetDistances(QORIPolyMesh* iMesh, double*& oDistances, int& oCount) = 0;
};

class QORExport QORIPGMHybridVariableOffsetOpe : public QORIPGMTopOperator {
  QORVUXDeclareItf(QORIPGMHybridVariableOffsetOpe);

 public:
  // The offset comes by address, not by value as in AppendVertexBody, so a literal cannot be
  // passed.
  virtual void AppendSubBody(QORBody* iShell, short iOrientation, const QORListPtrQORFace& iFacesToRemove,
                             const double* iValue) = 0;
  // Start and end are two pointers of one type, told apart by order alone.
  virtual void AppendWireBody(QORBody* iWire, const double* iStart, const double* iEnd) = 0;
  virtual void AppendVertexBody(QORBody* iVertex, double iValue) = 0;
  virtual void AppendMediumWireBody(QORBody* iWire, double iValue) = 0;
  // Adds faces to a shell named by its body, so pass the same pointer that AppendSubBody was given
  // and not a copy of the shell.
  virtual void AppendFacesToRemoveToSubBody(QORBody* iShell, const QORListPtrQORFace& iFaces) = 0;
  virtual void SetMultiConstantMode(short iMode) = 0;
  virtual void SetMediumCurveMode(short iMode) = 0;
  virtual void SetPartialResultMode(short iMode) = 0;
  virtual void SetCompositeOptionsMode(short iOn) = 0;
  virtual void SetLinearDeformationMode(short iOn) = 0;
  virtual void SetTangentMultiConstantAllowedMode(short iOn) = 0;
  virtual void SetVolumicSimplificationMode(short iMode) = 0;
  virtual void SetLayDownTolerance(double iTolerance) = 0;
  virtual void SetVUXProgressBar(QORVUXProgressBar* iBar) = 0;
  virtual void SetOffsetMixte(unsigned char iOn) = 0;
  virtual void SetLocalRegularization(unsigned char iOn) = 0;
  virtual void SetDeviationAllowed(double iDeviation) = 0;
  virtual void SetDeviationMode(unsigned char iOn) = 0;
  virtual void SetThickSurfaceMode(unsigned char iOn) = 0;
  virtual void SetVariableAreasAutomaticSplit(short iMode) = 0;
  virtual void SetG0Hermetization(short iOn) = 0;
  // Goes with the switch SetG0Hermetization and is a gap, hence a length.
  virtual void SetG0HermetizationTarget(double iGap) = 0;
  virtual void SetG1Smoothing(short iOn) = 0;
  // Goes with the switch SetG1Smoothing and is an angle in degrees, so a value in radians would
  // ask for a far tighter result: 0.5 means half a degree, not about 28.6.
  virtual void SetG1SmoothingTarget(double iDegrees) = 0;
  virtual void GetTrickyFacesOnSubShellBody(QORBody* iShell, QORListPtrQORFace& oFaces) const = 0;
  // Errors are kept by shell here, while GetErrorWithPartialResultMode takes no shell and answers
  // for the run.
  virtual void GetOffsetErrorOnSubShellBody(QORBody* iShell, QORError*& oError) const = 0;
  virtual void GetErrorWithPartialResultMode(QORError*& oError) const = 0;
};

class QORExport QORIPGMFuzzySurfaceOffsetOper : public QORIPGMTopOperator {
  QORVUXDeclareItf(QORIPGMFuzzySurfaceOffsetOper);

 public:
  using QORIPGMTopOperator::Run;
  virtual void SetDeviationAllowed(double iDeviation) = 0;
  virtual void SetClientOffsetValue(double iOffset) = 0;
  virtual void SetOrientation(unsigned char iAsSkin) = 0;
  virtual void SetTypeOfOperation(QORFuzzySurfaceOffsetOperType iType) = 0;
  virtual void SetSmoothOption(unsigned char iOn) = 0;
  virtual void SetCallback(QORVUXProgressBar* iProgress) = 0;
  virtual void SetPercentOfSuccessInFit(double iShare) = 0;
  virtual void SetClientVersionning(int iVersion) = 0;
  // Takes the share and the version that SetPercentOfSuccessInFit and SetClientVersionning also
  // set. It would hide the Run of the base class, hence the using declaration above.
  virtual long Run(double iShare, int iVersion) = 0;
  // Besides the largest deviation it fills one list with points and another with deviations, two
  // lists that must be read together.
  virtual long GetMaxDeviation(double& oMost, int& oPoints, QORListValQORMathPoint& oBeyond,
                               QORRawColldouble& oDeviations) const = 0;
  virtual int GetError() const = 0;
  // Ten variables have to be supplied even when one is wanted. The flags are references to
  // unsigned char, so a bool variable does not bind to them.
  virtual void GetInformation(int& oBorders, int& oBranches, int& oOffsetBorders, int& oOffsetBranches,
                              unsigned char& oIsOffset, int& oSimpleBorders, int& oSimpleBranches,
                              unsigned char& oIsSimple, unsigned char& oIsFitted, unsigned char& oIsDone) const = 0;
};

class QORExport QORIPGMFuzzyTopoSimplifyOper : public QORIPGMTopOperator {
  QORVUXDeclareItf(QORIPGMFuzzyTopoSimplifyOper);

 public:
  virtual void SetDeviationAllowed(double iDeviation) = 0;
  virtual void SetRadiusValue(double iRadius) = 0;
  virtual void SetCallback(QORVUXProgressBar* iProgress) = 0;
  virtual int GetError() const = 0;
  // Two lengths and two counts come out side by side; the counts split points into those within
  // the gap and those beyond it, and the list shows where points lie.
  virtual long GetG0Deviation(double& oGap, double& oMost, int& oWithin, int& oBeyond,
                              QORListValQORMathPoint& oPoints) const = 0;
  virtual long GetMaxDeviation(double& oMost, int& oPoints, QORListValQORMathPoint& oBeyond,
                               QORRawColldouble& oDeviations) const = 0;
  // Gives five figures where the offset operator gives ten, so the two calls cannot be exchanged.
  virtual void GetInformation(int& oBorders, int& oBranches, unsigned char& oIsOffset, unsigned char& oIsSimple,
                              unsigned char& oIsDone) const = 0;
};

class QORExport QORIPGMTopAutoParallel : public QORIPGMTopMultiResult {
  QORVUXDeclareItf(QORIPGMTopAutoParallel);

 public:
  // One distance with a count describes evenly repeated parallels; SetListOfOffsets is the other
  // way, for distances that differ.
  virtual void SetConstantOffset(double iOffset, int iCount) = 0;
  virtual void SetReserved(int iValue) = 0;  // accepted, without effect
  virtual void SetListOfOffsets(const QORRawColldouble& iOffsets) = 0;
  virtual void SetListOfSpecs(const QORListPtrQORAutoParallelFallback& iSpecs) = 0;
  virtual void SetSpareOption(const short& iOption) = 0;  // accepted, without effect
  // Takes no flag, so the interface has no call that turns curve results on again.
  virtual void SetCurveResultOff() = 0;
  virtual void GetListOfProjectedParallels(QORRawCollint& oRanks) const = 0;
  // Concerns who must release the laws, so settle it before handing them over and do not also
  // delete them afterwards.
  virtual void SetLawOwnership() = 0;
  virtual void GetListOfDistances(QORRawColldouble& oDistances) const = 0;
};

class QORExport QORIPGMDeformAndConnectOpe : public QORIPGMPersistentOperator {
  QORVUXDeclareItf(QORIPGMDeformAndConnectOpe);

 public:
  virtual void SetDeformationBox(const QORMathOBB* iBox) = 0;  // accepted, without effect
  virtual void AppendBody(QORBody* iBody) = 0;
  // Replaces nothing in the caller's list, which is const: the moved points are read from
  // GetDeformedPoints into a list of their own.
  virtual void SetPointsToDeform(const QORListValQORMathPoint& iPoints) = 0;
  virtual void GetDeformedPoints(QORListValQORMathPoint& ioPoints) const = 0;
};
