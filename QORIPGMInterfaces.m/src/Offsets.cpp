/*
 * Exposes mid-surface, variable offset, fuzzy offset, parallel curve and deformation operators
 * through abstract interfaces. The methods forward to the object returned by Handled() and keep
 * nothing themselves, so a setter's effect, a refused value or a result depends on that operator.
 * Inputs go in through Set and Append calls, and results, errors and deviations come back through
 * Get calls, often into variables the caller supplies. Values are neither checked nor converted on
 * the way.
 */
#include "QORIPGMOffsets.h"

namespace {
class QORIPGMAutoMidSurfaceOpeImpl : public QORTopOperatorItf<QORIPGMAutoMidSurfaceOpe, QORAutoMidSurfaceOpe> {
  QORVUXDeclareItfImpl(QORIPGMAutoMidSurfaceOpe, QORIPGMPersistentOperator);

 public:
  // Setters on this adapter return a status, so a refused value can be noticed at once. A maximum
  // thickness and the automatic mode can both be set; no precedence between them is applied here.
  long SetMaxThickness(double iThickness) override { return Handled().SetMaxThickness(iThickness); }
  double GetMaxThickness() const override { return Handled().GetMaxThickness(); }
  long SetAutoMaxThickness(short iOn) override { return Handled().SetAutoMaxThickness(iOn); }
  long SetOffsetMode(unsigned char iMode) override { return Handled().SetOffsetMode(iMode); }
  long SetComputeNonManifoldResult(short iOn) override { return Handled().SetComputeNonManifoldResult(iOn); }
  int GetStatus() const override { return Handled().GetStatus(); }
  long SetFlatShapeMode(short iMode) override { return Handled().SetFlatShapeMode(iMode); }
};
QORVUXImplementItf(QORIPGMAutoMidSurfaceOpe);

// Built on QOROperatorItf, unlike the QORTopOperatorItf adapters around it, and its result is read
// as a mesh through GetMedianMesh.
class QORIPGMMidSurfImpl : public QOROperatorItf<QORIPGMMidSurf, QORMidSurf> {
  QORVUXDeclareItfImpl(QORIPGMMidSurf, QORIPGMOperator);

 public:
  void SetAccuracy(double iLength) override { Handled().SetAccuracy(iLength); }
  QORIPolyMesh* GetMedianMesh() const override { return Handled().GetMedianMesh(); }
  double GetMaxDistance() const override { return Handled().GetMaxDistance(); }
  // The operator sets both the array pointer and the count in the caller's variables. Read the
  // array only up to oCount; this layer neither copies nor frees it.
  int GetDistances(QORIPolyMesh* iMesh, double*& oDistances, int& oCount) override {
    return Handled().GetDistances(iMesh, oDistances, oCount);
  }
};
QORVUXImplementItf(QORIPGMMidSurf);

class QORIPGMHybridVariableOffsetOpeImpl
    : public QORTopOperatorItf<QORIPGMHybridVariableOffsetOpe, QORHybridVariableOffsetOpe> {
  QORVUXDeclareItfImpl(QORIPGMHybridVariableOffsetOpe, QORIPGMTopOperator);

 public:
  // The value is passed by pointer, so null can be expressed and is forwarded as it is.
  // AppendWireBody does the same for its start and end values, while the vertex and medium wire
  // forms take a plain double and always carry a number.
  void AppendSubBody(QORBody* iShell, short iOrientation, const QORListPtrQORFace& iFacesToRemove,
                     const double* iValue) override {
    Handled().AppendSubBody(iShell, iOrientation, iFacesToRemove, iValue);
  }
  void AppendWireBody(QORBody* iWire, const double* iStart, const double* iEnd) override {
    Handled().AppendWireBody(iWire, iStart, iEnd);
  }
  void AppendVertexBody(QORBody* iVertex, double iValue) override { Handled().AppendVertexBody(iVertex, iValue); }
  void AppendMediumWireBody(QORBody* iWire, double iValue) override { Handled().AppendMediumWireBody(iWire, iValue); }
  // Adds faces for a shell separately from AppendSubBody. The shell pointer is the only link
  // between the two calls, so the same shell has to be given in both.
  void AppendFacesToRemoveToSubBody(QORBody* iShell, const QORListPtrQORFace& iFaces) override {
    Handled().AppendFacesToRemoveToSubBody(iShell, iFaces);
  }
  void SetMultiConstantMode(short iMode) override { Handled().SetMultiConstantMode(iMode); }
  void SetMediumCurveMode(short iMode) override { Handled().SetMediumCurveMode(iMode); }
  void SetPartialResultMode(short iMode) override { Handled().SetPartialResultMode(iMode); }
  void SetCompositeOptionsMode(short iOn) override { Handled().SetCompositeOptionsMode(iOn); }
  void SetLinearDeformationMode(short iOn) override { Handled().SetLinearDeformationMode(iOn); }
  void SetTangentMultiConstantAllowedMode(short iOn) override { Handled().SetTangentMultiConstantAllowedMode(iOn); }
  void SetVolumicSimplificationMode(short iMode) override { Handled().SetVolumicSimplificationMode(iMode); }
  void SetLayDownTolerance(double iTolerance) override { Handled().SetLayDownTolerance(iTolerance); }
  void SetVUXProgressBar(QORVUXProgressBar* iBar) override { Handled().SetVUXProgressBar(iBar); }
  void SetOffsetMixte(unsigned char iOn) override { Handled().SetOffsetMixte(iOn); }
  void SetLocalRegularization(unsigned char iOn) override { Handled().SetLocalRegularization(iOn); }
  void SetDeviationAllowed(double iDeviation) override { Handled().SetDeviationAllowed(iDeviation); }
  void SetDeviationMode(unsigned char iOn) override { Handled().SetDeviationMode(iOn); }
  void SetThickSurfaceMode(unsigned char iOn) override { Handled().SetThickSurfaceMode(iOn); }
  void SetVariableAreasAutomaticSplit(short iMode) override { Handled().SetVariableAreasAutomaticSplit(iMode); }
  // Switch and target are separate calls for both G0 and G1, and neither call triggers the other
  // here. A target given alone reaches the operator without the switch being touched.
  void SetG0Hermetization(short iOn) override { Handled().SetG0Hermetization(iOn); }
  void SetG0HermetizationTarget(double iGap) override { Handled().SetG0HermetizationTarget(iGap); }
  void SetG1Smoothing(short iOn) override { Handled().SetG1Smoothing(iOn); }
  // The angle is passed on unconverted: 0.5 given here arrives as 0.5, so a caller working in
  // radians has to convert to degrees first.
  void SetG1SmoothingTarget(double iDegrees) override { Handled().SetG1SmoothingTarget(iDegrees); }
  // Asks about one shell, as does GetOffsetErrorOnSubShellBody, so a caller with several shells
  // repeats the call. GetErrorWithPartialResultMode takes no shell.
  void GetTrickyFacesOnSubShellBody(QORBody* iShell, QORListPtrQORFace& oFaces) const override {
    Handled().GetTrickyFacesOnSubShellBody(iShell, oFaces);
  }
  void GetOffsetErrorOnSubShellBody(QORBody* iShell, QORError*& oError) const override {
    Handled().GetOffsetErrorOnSubShellBody(iShell, oError);
  }
  void GetErrorWithPartialResultMode(QORError*& oError) const override {
    Handled().GetErrorWithPartialResultMode(oError);
  }
};
QORVUXImplementItf(QORIPGMHybridVariableOffsetOpe);

class QORIPGMFuzzySurfaceOffsetOperImpl
    : public QORTopOperatorItf<QORIPGMFuzzySurfaceOffsetOper, QORFuzzySurfaceOffsetOper> {
  QORVUXDeclareItfImpl(QORIPGMFuzzySurfaceOffsetOper, QORIPGMTopOperator);

 public:
  using Frame::Run;
  void SetDeviationAllowed(double iDeviation) override { Handled().SetDeviationAllowed(iDeviation); }
  void SetClientOffsetValue(double iOffset) override { Handled().SetClientOffsetValue(iOffset); }
  void SetOrientation(unsigned char iAsSkin) override { Handled().SetOrientation(iAsSkin); }
  void SetTypeOfOperation(QORFuzzySurfaceOffsetOperType iType) override { Handled().SetTypeOfOperation(iType); }
  void SetSmoothOption(unsigned char iOn) override { Handled().SetSmoothOption(iOn); }
  void SetCallback(QORVUXProgressBar* iProgress) override { Handled().SetCallback(iProgress); }
  void SetPercentOfSuccessInFit(double iShare) override { Handled().SetPercentOfSuccessInFit(iShare); }
  void SetClientVersionning(int iVersion) override { Handled().SetClientVersionning(iVersion); }
  // Declaring this overload would hide the inherited Run, which the using-declaration at the top
  // of the class keeps visible. Mind the argument order: Run(3, 0.8) compiles and arrives as share
  // 3.0 and version 0.
  long Run(double iShare, int iVersion) override { return Handled().Run(iShare, iVersion); }
  long GetMaxDeviation(double& oMost, int& oPoints, QORListValQORMathPoint& oBeyond,
                       QORRawColldouble& oDeviations) const override {
    return Handled().GetMaxDeviation(oMost, oPoints, oBeyond, oDeviations);
  }
  int GetError() const override { return Handled().GetError(); }
  void GetInformation(int& oBorders, int& oBranches, int& oOffsetBorders, int& oOffsetBranches,
                      unsigned char& oIsOffset, int& oSimpleBorders, int& oSimpleBranches, unsigned char& oIsSimple,
                      unsigned char& oIsFitted, unsigned char& oIsDone) const override {
    // Ten outputs are passed by position, and neighbours often share a type, so two swapped counts
    // or flags would compile and report wrong figures. Keep this order identical to the parameter
    // list.
    Handled().GetInformation(oBorders, oBranches, oOffsetBorders, oOffsetBranches, oIsOffset, oSimpleBorders,
                             oSimpleBranches, oIsSimple, oIsFitted, oIsDone);
  }
};
QORVUXImplementItf(QORIPGMFuzzySurfaceOffsetOper);

// Resembles the fuzzy offset adapter but takes a radius and no offset value, and declares no Run
// of its own. Its GetInformation has five outputs, not ten, so the argument lists cannot be copied
// across.
class QORIPGMFuzzyTopoSimplifyOperImpl
    : public QORTopOperatorItf<QORIPGMFuzzyTopoSimplifyOper, QORFuzzyTopoSimplifyOper> {
  QORVUXDeclareItfImpl(QORIPGMFuzzyTopoSimplifyOper, QORIPGMTopOperator);

 public:
  void SetDeviationAllowed(double iDeviation) override { Handled().SetDeviationAllowed(iDeviation); }
  void SetRadiusValue(double iRadius) override { Handled().SetRadiusValue(iRadius); }
  void SetCallback(QORVUXProgressBar* iProgress) override { Handled().SetCallback(iProgress); }
  int GetError() const override { return Handled().GetError(); }
  // Two distances and two counts sit side by side, each pair of one type; only their position
  // tells them apart.
  long GetG0Deviation(double& oGap, double& oMost, int& oWithin, int& oBeyond,
                      QORListValQORMathPoint& oPoints) const override {
    return Handled().GetG0Deviation(oGap, oMost, oWithin, oBeyond, oPoints);
  }
  long GetMaxDeviation(double& oMost, int& oPoints, QORListValQORMathPoint& oBeyond,
                       QORRawColldouble& oDeviations) const override {
    return Handled().GetMaxDeviation(oMost, oPoints, oBeyond, oDeviations);
  }
  void GetInformation(int& oBorders, int& oBranches, unsigned char& oIsOffset, unsigned char& oIsSimple,
                      unsigned char& oIsDone) const override {
    Handled().GetInformation(oBorders, oBranches, oIsOffset, oIsSimple, oIsDone);
  }
};
QORVUXImplementItf(QORIPGMFuzzyTopoSimplifyOper);

class QORIPGMTopAutoParallelImpl : public QORTopMultiResultItf<QORIPGMTopAutoParallel, QORTopAutoParallel> {
  QORVUXDeclareItfImpl(QORIPGMTopAutoParallel, QORIPGMTopMultiResult);

 public:
  // Offset first, count second. SetConstantOffset(3, 2.5) would compile and arrive as an offset of
  // 3.0 and a count of 2, since the conversions are implicit.
  void SetConstantOffset(double iOffset, int iCount) override { Handled().SetConstantOffset(iOffset, iCount); }
  void SetReserved(int iValue) override { Handled().SetReserved(iValue); }
  // Alternative to one constant offset: the values are listed one by one. Neither call clears the
  // other here.
  void SetListOfOffsets(const QORRawColldouble& iOffsets) override { Handled().SetListOfOffsets(iOffsets); }
  void SetListOfSpecs(const QORListPtrQORAutoParallelFallback& iSpecs) override { Handled().SetListOfSpecs(iSpecs); }
  void SetSpareOption(const short& iOption) override { Handled().SetSpareOption(iOption); }
  // Works without an argument, as SetLawOwnership does, so this class can issue the request but
  // not take it back.
  void SetCurveResultOff() override { Handled().SetCurveResultOff(); }
  void GetListOfProjectedParallels(QORRawCollint& oRanks) const override {
    Handled().GetListOfProjectedParallels(oRanks);
  }
  void SetLawOwnership() override { Handled().SetLawOwnership(); }
  void GetListOfDistances(QORRawColldouble& oDistances) const override { Handled().GetListOfDistances(oDistances); }
};
QORVUXImplementItf(QORIPGMTopAutoParallel);

class QORIPGMDeformAndConnectOpeImpl : public QORTopOperatorItf<QORIPGMDeformAndConnectOpe, QORDeformAndConnectOpe> {
  QORVUXDeclareItfImpl(QORIPGMDeformAndConnectOpe, QORIPGMPersistentOperator);

 public:
  void SetDeformationBox(const QORMathOBB* iBox) override { Handled().SetDeformationBox(iBox); }
  void AppendBody(QORBody* iBody) override { Handled().AppendBody(iBody); }
  // Points enter through this list and are read back through GetDeformedPoints into a second list
  // owned by the caller; this adapter does not write to the input list, which is const.
  void SetPointsToDeform(const QORListValQORMathPoint& iPoints) override { Handled().SetPointsToDeform(iPoints); }
  void GetDeformedPoints(QORListValQORMathPoint& ioPoints) const override { Handled().GetDeformedPoints(ioPoints); }
};
QORVUXImplementItf(QORIPGMDeformAndConnectOpe);
}  // namespace
