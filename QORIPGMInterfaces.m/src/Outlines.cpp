/*
 * Exposes silhouette, parting line, turning envelope, thick trimming, rib analysis, support and
 * print set-up operators through abstract interfaces. Plain adapters forward to the object given
 * by Handled(). The fillet supports are built in layers: SupportSettings puts the common setters
 * on whichever frame it receives, SupportItf and MultiSupportItf add the result getters for one or
 * many results, and the concrete classes add their own inputs. One adapter depends on another: the
 * multi-cone fillet takes a cone support interface and unwraps it to reach the operator behind it.
 */
#include "QORIPGMOutlines.h"

namespace {
// Adds no methods, yet wraps the same operator type as QORIPGMTopSilhouetteImpl below, whose macro
// names this interface as its second argument. One operator class thus serves two interfaces, the
// lower one with the setters.
class QORIPGMTopSilhOperatorImpl : public QORTopOperatorItf<QORIPGMTopSilhOperator, QORTopSilhouette> {
  QORVUXDeclareItfImpl(QORIPGMTopSilhOperator, QORIPGMTopOperator);
};
QORVUXImplementItf(QORIPGMTopSilhOperator);

class QORIPGMTopSilhouetteImpl : public QORTopOperatorItf<QORIPGMTopSilhouette, QORTopSilhouette> {
  QORVUXDeclareItfImpl(QORIPGMTopSilhouette, QORIPGMTopSilhOperator);

 public:
  // A direction and an eye point can both be given. Neither call cancels the other at this level,
  // so which one counts depends on the operator.
  void SetViewDirection(const QORMathDirection& iDirection) override { Handled().SetViewDirection(iDirection); }
  void SetViewPoint(const QORMathPoint& iEye) override { Handled().SetViewPoint(iEye); }
  void SetOutputPlane(const QORMathPlane& iPlane) override { Handled().SetOutputPlane(iPlane); }
  void SetHiddenLines(unsigned char iOn) override { Handled().SetHiddenLines(iOn); }
  void SetOuterOnly(unsigned char iOn) override { Handled().SetOuterOnly(iOn); }
  void SetSharpEdges(unsigned char iOn) override { Handled().SetSharpEdges(iOn); }
  void SetTolerance(double iLength) override { Handled().SetTolerance(iLength); }
  int GetNumberOfWires() const override { return Handled().GetNumberOfWires(); }
  // The list is passed through without being emptied, so a caller that reuses one should clear it
  // if only the new faces are wanted.
  void GetFaces(QORListPtrQORFace& ioFaces) const override { Handled().GetFaces(ioFaces); }
};
QORVUXImplementItf(QORIPGMTopSilhouette);

class QORIPGMTopPartingLineImpl : public QORTopOperatorItf<QORIPGMTopPartingLine, QORTopPartingLine> {
  QORVUXDeclareItfImpl(QORIPGMTopPartingLine, QORIPGMTopOperator);

 public:
  void SetViewPoint(const QORMathPoint& iEye) override { Handled().SetViewPoint(iEye); }
  void SetViewDirection(const QORMathDirection& iDirection) override { Handled().SetViewDirection(iDirection); }
  // Goes in by reference, so it cannot be null, but GetJournalList hands back a pointer, which
  // can. The caller's journal is not copied by this adapter.
  void SetJournalList(QORVUXJournalList& ioJournal) override { Handled().SetJournalList(ioJournal); }
  QORVUXJournalList* GetJournalList() override { return Handled().GetJournalList(); }
  // Movement comes first and rotation second. Both are vectors, so the compiler would accept them
  // the wrong way round.
  void SetVolumetricSweepMode(const QORMathVector& iMove, const QORMathVector& iTurn) override {
    Handled().SetVolumetricSweepMode(iMove, iTurn);
  }
  // Faces and sides arrive in two separate lists, one of pointers and one of ints. Sorting or
  // filtering one without the other would lose the match by index.
  void GetListOfFacesAndSides(QORListPtrQORFace& ioFaces, QORRawCollint& ioSides) const override {
    Handled().GetListOfFacesAndSides(ioFaces, ioSides);
  }
};
QORVUXImplementItf(QORIPGMTopPartingLine);

class QORIPGMMaxTurningEnvelopImpl : public QORTopOperatorItf<QORIPGMMaxTurningEnvelop, QORMaxTurningEnvelop> {
  QORVUXDeclareItfImpl(QORIPGMMaxTurningEnvelop, QORIPGMTopOperator);

 public:
  // Axis and plane are returned as const references, not as copies. Copy the value if it has to
  // outlive the operator or a later change to it.
  void SetRotationAxis(const QORMathLine& iAxis) override { Handled().SetRotationAxis(iAxis); }
  const QORMathLine& GetRotationAxis() const override { return Handled().GetRotationAxis(); }
  void SetOutputPlane(const QORMathPlane& iPlane) override { Handled().SetOutputPlane(iPlane); }
  const QORMathPlane& GetOutputPlane() const override { return Handled().GetOutputPlane(); }
  void SetTolerance(double iLength) override { Handled().SetTolerance(iLength); }
  double GetTolerance() const override { return Handled().GetTolerance(); }
};
QORVUXImplementItf(QORIPGMMaxTurningEnvelop);

// Uses the multi-result frame, because several lines can come out of one run. The angle and length
// limits each have a getter, so current settings can be read back before running.
class QORIPGMLowestLineImpl : public QORTopMultiResultItf<QORIPGMLowestLine, QORLowestLine> {
  QORVUXDeclareItfImpl(QORIPGMLowestLine, QORIPGMTopMultiResult);

 public:
  void SetMaxAngle(double iAngle) override { Handled().SetMaxAngle(iAngle); }
  double GetMaxAngle() const override { return Handled().GetMaxAngle(); }
  void SetMinLength(double iLength) override { Handled().SetMinLength(iLength); }
  double GetMinLength() const override { return Handled().GetMinLength(); }
};
QORVUXImplementItf(QORIPGMLowestLine);

class QORIPGMTrimByThickImpl : public QORTopOperatorItf<QORIPGMTrimByThick, QORTrimByThick> {
  QORVUXDeclareItfImpl(QORIPGMTrimByThick, QORIPGMDRepOperator);

 public:
  // Two sides are given for one edge and shell, in a fixed order. Both are shorts, so exchanging
  // them is not caught at compile time.
  void SetSideForSplittingEdge(QOREdge* iEdge, QORShell* iShell, short iSide1, short iSide2) override {
    Handled().SetSideForSplittingEdge(iEdge, iShell, iSide1, iSide2);
  }
  // Journal data comes as two pairs, type then info, followed by the side. Keep each info next to
  // its own type: the second pair has the same types as the first, and a crossed pair would
  // compile.
  void SetDisconnectingEdge(QOREdge* iEdge, QORShell* iShell, QORVUXJournal::Type iType1, QORVUXJournalInfo* iInfo1,
                            QORVUXJournal::Type iType2, QORVUXJournalInfo* iInfo2, short iSide) override {
    Handled().SetDisconnectingEdge(iEdge, iShell, iType1, iInfo1, iType2, iInfo2, iSide);
  }
  // Differs from SetCoefOriForShellToThick only in name, with the same shell and short parameters.
  // The choice of method tells the operator which shell is meant.
  void SetCoefOriForShellSupport(QORShell* iShell, short iSense) override {
    Handled().SetCoefOriForShellSupport(iShell, iSense);
  }
  void SetCoefOriForShellToThick(QORShell* iShell, short iSense) override {
    Handled().SetCoefOriForShellToThick(iShell, iSense);
  }
  // The first face is the original, and the other two belong to offsets 1 and 2 in that order, the
  // same numbering GetOffsetMappings uses for its two lists.
  void SetOffsetFaces(QORFace* iFace, QORFace* iOffset1, QORFace* iOffset2) override {
    Handled().SetOffsetFaces(iFace, iOffset1, iOffset2);
  }
  void SetSideFaceFromEdge(QOREdge* iEdge, QORFace* iSide) override { Handled().SetSideFaceFromEdge(iEdge, iSide); }
  void SetSpecSideSurface(QOREdge* iEdge, QORSurface* iSide) override { Handled().SetSpecSideSurface(iEdge, iSide); }
  void SetApproxOffsetMode(short iMode) override { Handled().SetApproxOffsetMode(iMode); }
  void SetSimplifyAroundBorderLyingOn(short iMode) override { Handled().SetSimplifyAroundBorderLyingOn(iMode); }
  void SetG1HealingMode(unsigned char iOn) override { Handled().SetG1HealingMode(iOn); }
  // Only passes the angle on; healing is switched by SetG1HealingMode, and setting a tolerance
  // does not turn it on here.
  void SetG1HealingTolerance(double iAngle) override { Handled().SetG1HealingTolerance(iAngle); }
  QORBody* GetBodyToThick() const override { return Handled().GetBodyToThick(); }
  QORBody* GetBodyToTrim() const override { return Handled().GetBodyToTrim(); }
  QORBody* GetBodySupport() const override { return Handled().GetBodySupport(); }
  double GetOffset_1() const override { return Handled().GetOffset_1(); }
  double GetOffset_2() const override { return Handled().GetOffset_2(); }
  // One input face can map to several faces at each offset, hence a list per offset. The status is
  // returned as received and the lists are not cleared first.
  long GetOffsetMappings(QORFace* iFace, QORListPtrQORFace& ioAtOffset1,
                         QORListPtrQORFace& ioAtOffset2) const override {
    return Handled().GetOffsetMappings(iFace, ioAtOffset1, ioAtOffset2);
  }
  long CheckOutputOffsetMappings() const override { return Handled().CheckOutputOffsetMappings(); }
  // Cells and their dimensions come back in two lists. GetTrickyCellsToTrim has the same
  // signature, so forwarding to the wrong one of the two would compile.
  void GetTrickyCellsToThick(QORListPtrQORCell& ioCells, QORRawCollint& ioDimensions) const override {
    Handled().GetTrickyCellsToThick(ioCells, ioDimensions);
  }
  void GetTrickyCellsToTrim(QORListPtrQORCell& ioCells, QORRawCollint& ioDimensions) const override {
    Handled().GetTrickyCellsToTrim(ioCells, ioDimensions);
  }
  void SetSideToKeep(short iSide) override { Handled().SetSideToKeep(iSide); }
};
QORVUXImplementItf(QORIPGMTrimByThick);

class QORIPGMRibsBossesAnalyserOperImpl
    : public QORTopOperatorItf<QORIPGMRibsBossesAnalyserOper, QORRibsBossesAnalyserOper> {
  QORVUXDeclareItfImpl(QORIPGMRibsBossesAnalyserOper, QORIPGMTopOperator);

 public:
  void SetLinTolerance(double iLength) override { Handled().SetLinTolerance(iLength); }
  double GetLinTolerance() const override { return Handled().GetLinTolerance(); }
  void SetAngTolerance(double iAngle) override { Handled().SetAngTolerance(iAngle); }
  double GetAngTolerance() const override { return Handled().GetAngTolerance(); }
  // Each entry of the vector is itself a list of faces, so the vector's size counts groups and not
  // faces: two groups of 3 and 5 faces give a size of 2.
  void GetBosses(std::vector<QORListPtrQORFace>& ioBosses) const override { Handled().GetBosses(ioBosses); }
  void GetRibs(std::vector<QORListPtrQORFace>& ioRibs) const override { Handled().GetRibs(ioRibs); }
};
QORVUXImplementItf(QORIPGMRibsBossesAnalyserOper);

// Also serves as input to the multi-cone fillet, whose SetConeSupport expects the object wrapped
// here. It builds on the plain multi-result frame, so the wall, perforation and mesh setters of
// SupportSettings are not available on it.
class QORIPGMMultiConeSupportImpl : public QORTopMultiResultItf<QORIPGMMultiConeSupport, QORMultiConeSupport> {
  QORVUXDeclareItfImpl(QORIPGMMultiConeSupport, QORIPGMTopMultiResult);

 public:
  void AppendBody(QORBody* iPart) override { Handled().AppendBody(iPart); }
  void SetDirection(const QORMathDirection& iUp) override { Handled().SetDirection(iUp); }
  void SetPlate(const QORMathPlane& iPlate) override { Handled().SetPlate(iPlate); }
  void SetOverhangAngle(double iAngle) override { Handled().SetOverhangAngle(iAngle); }
  // Foot radius first, top radius second: SetConeRadii(3.0, 0.5) asks for a cone 3.0 wide in
  // radius at the foot and 0.5 at the top.
  void SetConeRadii(double iFoot, double iTop) override { Handled().SetConeRadii(iFoot, iTop); }
  void SetSpacing(double iStep) override { Handled().SetSpacing(iStep); }
  void SetClearance(double iGap) override { Handled().SetClearance(iGap); }
  void SetHollow(unsigned char iOn) override { Handled().SetHollow(iOn); }
  void SetMerged(unsigned char iOn) override { Handled().SetMerged(iOn); }
};
QORVUXImplementItf(QORIPGMMultiConeSupport);

/// What all supports are told: wall, holes and mesh. Base is the frame of one result, or of many.
template <class Base>
class SupportSettings : public Base {
 public:
  using Base::Base;
  // Calls go through this-> because Handled() comes from a base that depends on the template
  // parameter; without it the compiler would not look there. The spelling of the method has to
  // stay the same as in the interfaces, since override checks it.
  void SetOutpuMeshSAG(double iSag) override { this->Handled().SetOutpuMeshSAG(iSag); }
  void SetFilletRadius(double iRadius) override { this->Handled().SetFilletRadius(iRadius); }
  void SetThickness(double iWall) override { this->Handled().SetThickness(iWall); }
  void SetPerforationProfile(QORBody* iProfile) override { this->Handled().SetPerforationProfile(iProfile); }
  void SetCurvilinearPerfo(double iStep) override { this->Handled().SetCurvilinearPerfo(iStep); }
  void SetOneAxisPerfo(const QORMathVector& iAlong, double iStep) override {
    this->Handled().SetOneAxisPerfo(iAlong, iStep);
  }
  // Both directions come first and then both steps, so (x, y, 4.0, 6.0) means a step of 4.0 along
  // x and 6.0 along y.
  void SetTwoAxisPerfo(const QORMathVector& iFirst, const QORMathVector& iSecond, double iFirstStep,
                       double iSecondStep) override {
    this->Handled().SetTwoAxisPerfo(iFirst, iSecond, iFirstStep, iSecondStep);
  }
  void SetPerforationStart(const QORMathPoint& iPoint) override { this->Handled().SetPerforationStart(iPoint); }
  // Flag and depth are both passed on, even when the flag is 0. This differs from SetMaxHeight in
  // the print set-up, which drops the number when the limit is off.
  void SetPerforationDepth(unsigned char iLimited, double iDepth) override {
    this->Handled().SetPerforationDepth(iLimited, iDepth);
  }
  QORIPolyMesh* GetMeshResult() const override { return this->Handled().GetMeshResult(); }
};

// Adds the single-result getter on top of the shared settings. Constructors are not inherited by
// default, so each template level repeats a using-declaration to let the concrete class reach
// those of the frame. Frame is redefined to mean this whole template and not just the frame
// underneath.
template <class Interface, class Operator>
class SupportItf : public SupportSettings<QORTopOperatorItf<Interface, Operator>> {
 public:
  using Frame = SupportItf;
  using SupportSettings<QORTopOperatorItf<Interface, Operator>>::SupportSettings;
  // Kept out of SupportSettings because constness differs: this one is non-const, while the
  // version in MultiSupportItf is const. One shared definition could not override both.
  QORBody* GetExactResult() override { return this->Handled().GetExactResult(); }
};

class QORIPGMSupportFilletImpl : public SupportItf<QORIPGMSupportFillet, QORSupportFillet> {
  QORVUXDeclareItfImpl(QORIPGMSupportFillet, QORIPGMTopOperator);
};
QORVUXImplementItf(QORIPGMSupportFillet);

// Inherits from SupportItf and not from QORIPGMSupportFilletImpl, although the macro names
// QORIPGMSupportFillet. The shared setters are therefore instantiated again for this operator
// type, and a change meant for both belongs in the templates.
class QORIPGMVolumeSupportFilletImpl : public SupportItf<QORIPGMVolumeSupportFillet, QORVolumeSupportFillet> {
  QORVUXDeclareItfImpl(QORIPGMVolumeSupportFillet, QORIPGMSupportFillet);

 public:
  void AppendBody(QORBody* iPart) override { Handled().AppendBody(iPart); }
  void SetDirection(const QORMathDirection& iUp) override { Handled().SetDirection(iUp); }
  void SetPlate(const QORMathPlane& iPlate) override { Handled().SetPlate(iPlate); }
  void SetOverhangAngle(double iAngle) override { Handled().SetOverhangAngle(iAngle); }
  void SetClearance(double iGap) override { Handled().SetClearance(iGap); }
  void SetMinArea(double iArea) override { Handled().SetMinArea(iArea); }
  void SetDraftAngle(double iAngle) override { Handled().SetDraftAngle(iAngle); }
  double GetVolume() const override { return Handled().GetVolume(); }
};
QORVUXImplementItf(QORIPGMVolumeSupportFillet);

// Counterpart of SupportItf for operators with many results. It repeats the Frame alias and the
// constructor using-declaration for the same reasons, and adds the number of supports.
template <class Interface, class Operator>
class MultiSupportItf : public SupportSettings<QORTopMultiResultItf<Interface, Operator>> {
 public:
  using Frame = MultiSupportItf;
  using SupportSettings<QORTopMultiResultItf<Interface, Operator>>::SupportSettings;
  QORBody* GetExactResult() const override { return this->Handled().GetExactResult(); }
  int GetNbOfSupports() const override { return this->Handled().GetNbOfSupports(); }
};

class QORIPGMMultiSupportFilletImpl : public MultiSupportItf<QORIPGMMultiSupportFillet, QORMultiSupportFillet> {
  QORVUXDeclareItfImpl(QORIPGMMultiSupportFillet, QORIPGMTopMultiResult);
};
QORVUXImplementItf(QORIPGMMultiSupportFillet);

class QORIPGMMultiConeSupportFilletImpl
    : public MultiSupportItf<QORIPGMMultiConeSupportFillet, QORMultiConeSupportFillet> {
  QORVUXDeclareItfImpl(QORIPGMMultiConeSupportFillet, QORIPGMMultiSupportFillet);

 public:
  void SetConeSupport(QORIPGMMultiConeSupport* iCones) override {
    // The operator needs the wrapped cone support, not its interface, so the handled object is
    // fetched and cast. static_cast makes no run-time check: iCones has to wrap a
    // QORMultiConeSupport, as the QORIPGMMultiConeSupport adapter above does.
    Handled().SetConeSupport(static_cast<QORMultiConeSupport*>(QORVUXItfProtectedServices::GetHandledObject(iCones)));
  }
  // The text is returned as a raw pointer and not copied, so the caller should not free it on the
  // strength of this signature.
  const char* Summary() const override { return Handled().Summary(); }
};
QORVUXImplementItf(QORIPGMMultiConeSupportFillet);

// Holds the settings and the outcome of a positioning run, all of them stored in the operator.
// Most values have a setter and a matching getter, including transformation, score and status, so
// these can also be written from outside and are not proof that ComputePosition has run.
class QORIPGMPrintSetupImpl : public QOROperatorItf<QORIPGMPrintSetup, QORPrintSetup> {
  QORVUXDeclareItfImpl(QORIPGMPrintSetup, QORIPGMOperator);

 public:
  void SetVolume(const QORMathBox& iRoom) override { Handled().SetVolume(iRoom); }
  const QORMathBox& GetVolume() const override { return Handled().GetVolume(); }
  void SetPlate(const QORMathPlane& iPlate) override { Handled().SetPlate(iPlate); }
  const QORMathPlane& GetPlate() const override { return Handled().GetPlate(); }
  void SetDirection(const QORMathDirection& iUp) override { Handled().SetDirection(iUp); }
  const QORMathDirection& GetDirection() const override { return Handled().GetDirection(); }
  void SetOverhangAngle(double iAngle) override { Handled().SetOverhangAngle(iAngle); }
  double GetOverhangAngle() const override { return Handled().GetOverhangAngle(); }
  void SetLayerHeight(double iHeight) override { Handled().SetLayerHeight(iHeight); }
  double GetLayerHeight() const override { return Handled().GetLayerHeight(); }
  void SetClearance(double iGap) override { Handled().SetClearance(iGap); }
  double GetClearance() const override { return Handled().GetClearance(); }
  void SetPartSpacing(double iGap) override { Handled().SetPartSpacing(iGap); }
  double GetPartSpacing() const override { return Handled().GetPartSpacing(); }
  void SetMinHeight(double iHeight) override { Handled().SetMinHeight(iHeight); }
  double GetMinHeight() const override { return Handled().GetMinHeight(); }
  void SetMaxHeight(std::optional<double> iHeight) override { Handled().SetMaxHeight(iHeight); }
  void SetMaxHeight(unsigned char iIsLimited, double iHeight) override {
    // Turns a flag and a number into an optional, so the operator knows a single form. (1, 250.0)
    // becomes an optional holding 250.0; (0, 250.0) becomes nullopt and the 250.0 is ignored. An
    // allowed height of 0 thus stays distinct from no limit.
    Handled().SetMaxHeight(iIsLimited ? std::optional(iHeight) : std::nullopt);
  }
  std::optional<double> GetMaxHeight() const override { return Handled().GetMaxHeight(); }
  void SetSupportDensity(double iShare) override { Handled().SetSupportDensity(iShare); }
  double GetSupportDensity() const override { return Handled().GetSupportDensity(); }
  void SetSupportOffset(double iWidth) override { Handled().SetSupportOffset(iWidth); }
  double GetSupportOffset() const override { return Handled().GetSupportOffset(); }
  void SetHeightWeight(double iWeight) override { Handled().SetHeightWeight(iWeight); }
  double GetHeightWeight() const override { return Handled().GetHeightWeight(); }
  void SetSupportWeight(double iWeight) override { Handled().SetSupportWeight(iWeight); }
  double GetSupportWeight() const override { return Handled().GetSupportWeight(); }
  void SetAreaWeight(double iWeight) override { Handled().SetAreaWeight(iWeight); }
  double GetAreaWeight() const override { return Handled().GetAreaWeight(); }
  void SetVolumeWeight(double iWeight) override { Handled().SetVolumeWeight(iWeight); }
  double GetVolumeWeight() const override { return Handled().GetVolumeWeight(); }
  void SetAngleStep(double iAngle) override { Handled().SetAngleStep(iAngle); }
  double GetAngleStep() const override { return Handled().GetAngleStep(); }
  void SetMaxPositions(int iNumber) override { Handled().SetMaxPositions(iNumber); }
  int GetMaxPositions() const override { return Handled().GetMaxPositions(); }
  void SetFixedAxis(const QORMathDirection& iAxis) override { Handled().SetFixedAxis(iAxis); }
  // Returned by value, unlike GetDirection, so the caller's copy does not change when the axis is
  // set again.
  QORMathDirection GetFixedAxis() const override { return Handled().GetFixedAxis(); }
  void SetFixedFaces(const QORListPtrQORFace& iFaces) override { Handled().SetFixedFaces(iFaces); }
  const QORListPtrQORFace& GetFixedFaces() const override { return Handled().GetFixedFaces(); }
  void SetForbiddenFaces(const QORListPtrQORFace& iFaces) override { Handled().SetForbiddenFaces(iFaces); }
  const QORListPtrQORFace& GetForbiddenFaces() const override { return Handled().GetForbiddenFaces(); }
  void SetMeshSag(double iSag) override { Handled().SetMeshSag(iSag); }
  double GetMeshSag() const override { return Handled().GetMeshSag(); }
  void SetTolerance(double iLength) override { Handled().SetTolerance(iLength); }
  double GetTolerance() const override { return Handled().GetTolerance(); }
  // The caller gives up ownership by passing a unique_ptr. It cannot be copied, so std::move is
  // needed to hand it on. GetProgress returns a raw pointer, which does not transfer ownership
  // back.
  void SetProgress(std::unique_ptr<QORVUXVirtual> iProgress) override { Handled().SetProgress(std::move(iProgress)); }
  QORVUXVirtual* GetProgress() const override { return Handled().GetProgress(); }
  void SetTransformation(QORMathTransformation iPosition) override { Handled().SetTransformation(iPosition); }
  QORMathTransformation GetTransformation() const override { return Handled().GetTransformation(); }
  void SetScore(double iScore) override { Handled().SetScore(iScore); }
  double GetScore() const override { return Handled().GetScore(); }
  void SetStatus(int iStatus) override { Handled().SetStatus(iStatus); }
  int GetStatus() const override { return Handled().GetStatus(); }
  bool ComputePosition() override { return Handled().ComputePosition(); }
  // Does nothing and does not touch the operator; the body is there because the class must
  // override the interface's method to stay usable.
  void Reserved() override {}
};
QORVUXImplementItf(QORIPGMPrintSetup);
}  // namespace
