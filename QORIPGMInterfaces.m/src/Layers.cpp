/*
 * Exposes the layer-offset operators and their small data objects through abstract interfaces. An
 * adapter gets its target from Handled(), which the base frame supplies, and passes arguments and
 * results straight through, so options and results live in the target and not in the adapter.
 * Objects describing faces, layers and connections are handed to the operators through their
 * Append methods. Three methods do more than forward: the pilot's AppendLayerInfo and the layer
 * check's SetBuildErrorBodyOption turn an interface into an operator-side object first, and
 * AppendReserved refuses its input. No order of calls is enforced here.
 */
#include "QORIPGMLayers.h"

namespace {

// Read-only view of the layering of a face. Both list getters fill a collection the caller
// supplies, and nothing is emptied here first, so the handled object decides whether old entries
// survive. IDs and offsets travel in separate collections whose lengths are not compared here.
class QORIPGMMLOFaceLayeringInfoImpl : public QORVirtualItf<QORIPGMMLOFaceLayeringInfo, QORMLOFaceLayeringInfo> {
  QORVUXDeclareItfImpl(QORIPGMMLOFaceLayeringInfo, QORIPGMVirtual);

 public:
  QORFace* GetFace() const override { return Handled().GetFace(); }
  int GetBaseLayerID() const override { return Handled().GetBaseLayerID(); }
  void GetLayerIDList(QORRawCollint& oLayerIDs) const override { Handled().GetLayerIDList(oLayerIDs); }
  void GetLayerOffsetList(QORRawColldouble& oOffsets) const override { Handled().GetLayerOffsetList(oOffsets); }
  unsigned char IsBaseWithoutProperty() const override { return Handled().IsBaseWithoutProperty(); }
  unsigned char IsBaseLayerErased() const override { return Handled().IsBaseLayerErased(); }
};
QORVUXImplementItf(QORIPGMMLOFaceLayeringInfo);

// Describes a link by two plain layer numbers. Both getters return int, so exchanging them would
// still compile; keep each one tied to the method of the same name.
class QORIPGMMLOLayerConnectionImpl : public QORVirtualItf<QORIPGMMLOLayerConnection, QORMLOLayerConnection> {
  QORVUXDeclareItfImpl(QORIPGMMLOLayerConnection, QORIPGMVirtual);

 public:
  int GetSourceLayerID() const override { return Handled().GetSourceLayerID(); }
  int GetTargetLayerID() const override { return Handled().GetTargetLayerID(); }
};
QORVUXImplementItf(QORIPGMMLOLayerConnection);

// Layer description accepted by the multi-layer offset and topology builder adapters. It cannot
// stand in for QORIPGMMLOLayerInfo, which the sampling pilot takes: this one offers an ID and no
// body, the other a body and no ID.
class QORIPGMMLOLayerInfoForMLRImpl : public QORVirtualItf<QORIPGMMLOLayerInfoForMLR, QORMLOLayerInfoForMLR> {
  QORVUXDeclareItfImpl(QORIPGMMLOLayerInfoForMLR, QORIPGMVirtual);

 public:
  int GetLayerID() const override { return Handled().GetLayerID(); }
  // The name is written into the caller's string, whereas QORIPGMMLOLayerInfo returns it by value.
  // Each form has to match its own interface, or override stops the build.
  void GetLayerName(QORUnicodeString& oName) const override { Handled().GetLayerName(oName); }
  double GetLayerThickness() const override { return Handled().GetLayerThickness(); }
  unsigned char DoNotMesh() const override { return Handled().DoNotMesh(); }
  unsigned char IsIndependent() const override { return Handled().IsIndependent(); }
};
QORVUXImplementItf(QORIPGMMLOLayerInfoForMLR);

class QORIPGMMLOLayerInfoImpl : public QORVirtualItf<QORIPGMMLOLayerInfo, QORMLOLayerInfo> {
  QORVUXDeclareItfImpl(QORIPGMMLOLayerInfo, QORIPGMVirtual);

 public:
  QORBody* GetLayerBody() const override { return Handled().GetLayerBody(); }
  QORUnicodeString GetLayerName() const override { return Handled().GetLayerName(); }
  double GetMaterialThickness() const override { return Handled().GetMaterialThickness(); }
  // The one value of this class that can be written. The sampling pilot receives the info as a
  // pointer to const, so it cannot call this setter on it.
  void SetMaxOffsetValue(double iValue) override { Handled().SetMaxOffsetValue(iValue); }
  double GetMaxOffsetValue() const override { return Handled().GetMaxOffsetValue(); }
};
QORVUXImplementItf(QORIPGMMLOLayerInfo);

class QORIPGMBuildErrorBodyOptionImpl : public QORVirtualItf<QORIPGMBuildErrorBodyOption, QORBuildErrorBodyOption> {
  QORVUXDeclareItfImpl(QORIPGMBuildErrorBodyOption, QORIPGMVirtual);

 public:
  // Takes no value, so the call can only ask for the option; this class has no method that
  // withdraws the request. The long it returns is a status, while the getter of similar name
  // returns the bool.
  long SetBuildIntersectionBody() override { return Handled().SetBuildIntersectionBody(); }
  bool GetBuildIntersectionBody() const override { return Handled().GetBuildIntersectionBody(); }
};
QORVUXImplementItf(QORIPGMBuildErrorBodyOption);

class QORIPGMKQICheckOptionImpl : public QORVirtualItf<QORIPGMKQICheckOption, QORKQICheckOption> {
  QORVUXDeclareItfImpl(QORIPGMKQICheckOption, QORIPGMVirtual);

 public:
  // Parser is the only method here that takes input, and its status is returned unchanged. The
  // four queries are worded in the negative, so true must not be read as a request to run the
  // check.
  long Parser(const QORUnicodeString& iWords) override { return Handled().Parser(iWords); }
  bool NoTopologyCheck() const override { return Handled().NoTopologyCheck(); }
  bool NoCrackCheck() const override { return Handled().NoCrackCheck(); }
  bool NoIntersectionCheck() const override { return Handled().NoIntersectionCheck(); }
  bool NoOffsetabilityCheck() const override { return Handled().NoOffsetabilityCheck(); }
};
QORVUXImplementItf(QORIPGMKQICheckOption);

// Collects faces, layers and connections one call at a time and hands results out by layer. The
// Append methods take references, so there is no null case, and the operator gets the interface
// object itself, not a converted one.
class QORIPGMMultiLayerOffsetOpeImpl : public QORTopOperatorItf<QORIPGMMultiLayerOffsetOpe, QORMultiLayerOffsetOpe> {
  QORVUXDeclareItfImpl(QORIPGMMultiLayerOffsetOpe, QORIPGMPersistentMultiResult);

 public:
  long AppendFaceInfo(QORIPGMMLOFaceLayeringInfo& iFace) override { return Handled().AppendFaceInfo(iFace); }
  long AppendLayerInfo(QORIPGMMLOLayerInfoForMLR& iLayer) override { return Handled().AppendLayerInfo(iLayer); }
  long AppendLayerConnection(QORIPGMMLOLayerConnection& iConnection) override {
    return Handled().AppendLayerConnection(iConnection);
  }
  // The three pointers are the caller's own variables, passed by reference for the operator to
  // write. Nothing is preset here, so a caller that wants a known value after a failure must
  // initialise them first.
  long GetResultByLayerID(int iLayerID, QORBody*& oBody, QORVUXJournalList*& oJournal, QORError*& oError,
                          QORTopOpInError*& oWarning) override {
    return Handled().GetResultByLayerID(iLayerID, oBody, oJournal, oError, oWarning);
  }
};
QORVUXImplementItf(QORIPGMMultiLayerOffsetOpe);

// Accepts the same face and layer interfaces as the multi-layer offset but no connections, and
// answers with one result object in place of a set of outputs per layer.
class QORIPGMMultiLayerTopoBuilderOpeImpl
    : public QORTopOperatorItf<QORIPGMMultiLayerTopoBuilderOpe, QORMultiLayerTopoBuilderOpe> {
  QORVUXDeclareItfImpl(QORIPGMMultiLayerTopoBuilderOpe, QORIPGMPersistentOperator);

 public:
  long AppendFaceInfo(QORIPGMMLOFaceLayeringInfo& iFace) override { return Handled().AppendFaceInfo(iFace); }
  long AppendLayerInfo(QORIPGMMLOLayerInfoForMLR& iLayer) override { return Handled().AppendLayerInfo(iLayer); }
  long GetTopoResult(QORIPGMMultiLayerTopoResult*& oResult) override { return Handled().GetTopoResult(oResult); }
};
QORVUXImplementItf(QORIPGMMultiLayerTopoBuilderOpe);

class QORIPGMMLOSamplingPilotOpeImpl : public QORTopOperatorItf<QORIPGMMLOSamplingPilotOpe, QORMLOSamplingPilotOpe> {
  QORVUXDeclareItfImpl(QORIPGMMLOSamplingPilotOpe, QORIPGMTopOperator);

 public:
  long AppendLayerInfo(const QORIPGMMLOLayerInfo* iLayer) override {
    // Null counts as nothing to add: the operator is not called and S_OK is returned, so the
    // status alone does not prove that a layer was added.
    if (!iLayer) return S_OK;
    // AddLayer is given the operator's own layer type, so one is built from the interface. It is a
    // local, and its address is valid only until this method returns.
    const QORMLOLayerInfo layer(*iLayer);
    return Handled().AddLayer(&layer);
  }
  QORMLOSamplingData* GetSamplingData() const override { return Handled().GetSamplingData(); }
};
QORVUXImplementItf(QORIPGMMLOSamplingPilotOpe);

class QORIPGMMultipleSkinOffsetOpeImpl
    : public QORTopOperatorItf<QORIPGMMultipleSkinOffsetOpe, QORMultipleSkinOffsetOpe> {
  QORVUXDeclareItfImpl(QORIPGMMultipleSkinOffsetOpe, QORIPGMPersistentOperator);

 public:
  // Two forms exist, with and without a trim wire. Each calls the operator's form with the same
  // arguments, so the shorter one is not turned into a call with a null wire.
  long AppendArea(QORBody* iSkin, double iOffset, QORBody* iTrimWire,
                  const QORListPtrQORFace* iVariableFaces) override {
    return Handled().AppendArea(iSkin, iOffset, iTrimWire, iVariableFaces);
  }
  long AppendArea(QORBody* iSkin, double iOffset, const QORListPtrQORFace* iVariableFaces) override {
    return Handled().AppendArea(iSkin, iOffset, iVariableFaces);
  }
  long AppendApproxSkin(QORBody* iSkin, QORBody* iOffset, QORVUXJournalList* iJournal) override {
    return Handled().AppendApproxSkin(iSkin, iOffset, iJournal);
  }
  // Has the same parameter list as AppendBorderRelimitation below, so only the name tells the two
  // requests apart; a mix-up would compile.
  long AppendTrimmingBorder(QORBody* iSkin, QORBody* iBorder, const QORListPtrQOREdge& iEdges) override {
    return Handled().AppendTrimmingBorder(iSkin, iBorder, iEdges);
  }
  long AppendBorderRelimitation(QORBody* iSkin, QORBody* iBorder, const QORListPtrQOREdge& iEdges) override {
    return Handled().AppendBorderRelimitation(iSkin, iBorder, iEdges);
  }
  long AppendDisconnectWire(QORBody* iSkin, QORBody* iWire) override {
    return Handled().AppendDisconnectWire(iSkin, iWire);
  }
  // The three overloads differ only in the second argument: a single cell, a hash table of cells
  // or a list of them. That type selects the operator overload, and one value and one side point
  // accompany the whole set.
  long AppendVariableAreaBoundary(QORBody* iSkin, QORCell* iCell, double iValue, const QORMathPoint* iSide) override {
    return Handled().AppendVariableAreaBoundary(iSkin, iCell, iValue, iSide);
  }
  long AppendVariableAreaBoundary(QORBody* iSkin, const QORCellHashTable& iCells, double iValue,
                                  const QORMathPoint* iSide) override {
    return Handled().AppendVariableAreaBoundary(iSkin, iCells, iValue, iSide);
  }
  long AppendVariableAreaBoundary(QORBody* iSkin, const QORListPtrQORCell& iCells, double iValue,
                                  const QORMathPoint* iSide) override {
    return Handled().AppendVariableAreaBoundary(iSkin, iCells, iValue, iSide);
  }
  QORBody* GetTrimWiresFromFailedAreas() override { return Handled().GetTrimWiresFromFailedAreas(); }
  void SetBaseSurfaceBody(QORBody* iBase) override { Handled().SetBaseSurfaceBody(iBase); }
  void SetDeformationMode(short iMode) override { Handled().SetDeformationMode(iMode); }
  void SetSingleShellRequired(unsigned char iOn) override { Handled().SetSingleShellRequired(iOn); }
  void SetAllowPartialResult(unsigned char iOn) override { Handled().SetAllowPartialResult(iOn); }
  void SetTolerance(double iTolerance) override { Handled().SetTolerance(iTolerance); }
  void SetApproxSkinMode(unsigned char iOn) override { Handled().SetApproxSkinMode(iOn); }
  void SetLayerName(const QORUnicodeString& iName) override { Handled().SetLayerName(iName); }
};
QORVUXImplementItf(QORIPGMMultipleSkinOffsetOpe);

class QORIPGMTopPolyMorphingOpeImpl : public QORTopOperatorItf<QORIPGMTopPolyMorphingOpe, QORTopPolyMorphingOpe> {
  QORVUXDeclareItfImpl(QORIPGMTopPolyMorphingOpe, QORIPGMPersistentOperator);

 public:
  long AppendFreeDeform(const QORListPtrQORFace& iFaces) override { return Handled().AppendFreeDeform(iFaces); }
  // Never reaches the operator. The cast to void marks the list as deliberately unused, and the
  // comma expression then yields E_FAIL, so even an empty list is refused.
  long AppendReserved(const QORListPtrQORFace& iFaces) override { return static_cast<void>(iFaces), E_FAIL; }
  // Sources and targets come as two lists of the same type. Their lengths are not compared here,
  // and swapping them would compile.
  long AppendDeform(const QORListPtrQORFace& iFaces, const QORListValQORMathPoint& iSources,
                    const QORListValQORMathPoint& iTargets) override {
    return Handled().AppendDeform(iFaces, iSources, iTargets);
  }
  void SetAllowPartialResult(unsigned char iOn) override { Handled().SetAllowPartialResult(iOn); }
  void SetLayerName(const QORUnicodeString& iName) override { Handled().SetLayerName(iName); }
  void SetLayerThickness(const double& iThickness) override { Handled().SetLayerThickness(iThickness); }
  void SetOperatorStepNumber(int iStep, int iSteps) override { Handled().SetOperatorStepNumber(iStep, iSteps); }
};
QORVUXImplementItf(QORIPGMTopPolyMorphingOpe);

class QORIPGMTopTransitionZoneOpeImpl : public QORTopOperatorItf<QORIPGMTopTransitionZoneOpe, QORTopTransitionZoneOpe> {
  QORVUXDeclareItfImpl(QORIPGMTopTransitionZoneOpe, QORIPGMPersistentOperator);

 public:
  void GetTransitionZones(QORListPtrQORMultiLayerTransitionZone& ioZones) const override {
    Handled().GetTransitionZones(ioZones);
  }
  // Shares its parameter types with AppendWithStepHeight, which is why the two need different
  // names: the double is a length here and a step height there, and an overload could not tell
  // them apart.
  long Append(const QORListPtrQORFace& iFaces, const QORListPtrQOREdge& iEdges, double iLength,
              QORMLTransitionZoneType iType) override {
    return Handled().Append(iFaces, iEdges, iLength, iType);
  }
  long AppendWithStepHeight(const QORListPtrQORFace& iFaces, const QORListPtrQOREdge& iEdges, double iStepHeight,
                            QORMLTransitionZoneType iType) override {
    return Handled().AppendWithStepHeight(iFaces, iEdges, iStepHeight, iType);
  }
  void SetAllowPartialResult(unsigned char iOn) override { Handled().SetAllowPartialResult(iOn); }
  void SetTolerance(double iTolerance) override { Handled().SetTolerance(iTolerance); }
  void SetLayerName(const QORUnicodeString& iName) override { Handled().SetLayerName(iName); }
  void SetLayerThickness(double iThickness) override { Handled().SetLayerThickness(iThickness); }
  void SetOperatorStepNumber(int iStep, int iSteps) override { Handled().SetOperatorStepNumber(iStep, iSteps); }
};
QORVUXImplementItf(QORIPGMTopTransitionZoneOpe);

class QORIPGMCheckLayersOpeImpl : public QORTopOperatorItf<QORIPGMCheckLayersOpe, QORCheckLayersOpe> {
  QORVUXDeclareItfImpl(QORIPGMCheckLayersOpe, QORIPGMTopOperator);

 public:
  long AddLayerIntersections(QORBody* iLayer, const QORUnicodeString& iName) override {
    return Handled().AddLayerIntersections(iLayer, iName);
  }
  long AddLayerOffsetability(QORBody* iLayer, const QORUnicodeString& iName, double iMaterialThickness) override {
    return Handled().AddLayerOffsetability(iLayer, iName, iMaterialThickness);
  }
  // A null option gives E_FAIL, unlike the pilot's AppendLayerInfo, which accepts null with S_OK.
  // Otherwise a temporary operator-side option is built from the interface; it lasts until the
  // call has returned its status.
  long SetBuildErrorBodyOption(const QORIPGMBuildErrorBodyOption* iOption) override {
    return iOption ? Handled().SetBuildErrorBodyOption(QORBuildErrorBodyOption(*iOption)) : E_FAIL;
  }
  // Results are appended or replaced as the operator decides, since the list goes through
  // untouched. Intersections and offsetability are asked for with separate Add calls and read from
  // separate lists.
  long GetIntersections(QORListPtrQORIPGMLayerIntersectionResult& ioResults) const override {
    return Handled().GetIntersections(ioResults);
  }
  long GetOffsetability(QORListPtrQORIPGMLayerOffsetabilityResult& ioResults) const override {
    return Handled().GetOffsetability(ioResults);
  }
};
QORVUXImplementItf(QORIPGMCheckLayersOpe);
}  // namespace
