/*
 * Sets out the abstract contracts for outlines of a body, parting lines, turning envelopes and
 * lowest lines, for trimming by thickness, for finding ribs and bosses, and for the supports and
 * placing of a part to be printed. A view, an axis or an upward direction is given first, then
 * limits and tolerances, and the results are read after the run. Supports come in two stages:
 * cones or volumes hold the part, and the fillet operators blend, thin and perforate them, giving
 * a mesh or an exact body. The print setup gathers room, plate, weights and limits, then computes
 * a position and keeps its score and status.
 */
#pragma once
// Interfaces of what shows a body from outside and of what holds it while it is printed. Operations are those of the
// operators.
#include "Harness/OperatorInterfaces.h"
#include "Operators/FeatureRecognition.h"
#include "Operators/Outline.h"
#include "Operators/PrintSupport.h"

// Adds no method: it gives outline operators a common type between the general operator and
// QORIPGMTopSilhouette.
class QORExport QORIPGMTopSilhOperator : public QORIPGMTopOperator {
  QORVUXDeclareItf(QORIPGMTopSilhOperator);
};

class QORExport QORIPGMTopSilhouette : public QORIPGMTopSilhOperator {
  QORVUXDeclareItf(QORIPGMTopSilhouette);

 public:
  // A direction stands for a view from infinity with parallel rays, and SetViewPoint for an eye at
  // a finite place, from which the rays spread.
  virtual void SetViewDirection(const QORMathDirection& iDirection) = 0;
  virtual void SetViewPoint(const QORMathPoint& iEye) = 0;
  virtual void SetOutputPlane(const QORMathPlane& iPlane) = 0;
  virtual void SetHiddenLines(unsigned char iOn) = 0;
  virtual void SetOuterOnly(unsigned char iOn) = 0;
  virtual void SetSharpEdges(unsigned char iOn) = 0;
  virtual void SetTolerance(double iLength) = 0;
  virtual int GetNumberOfWires() const = 0;
  virtual void GetFaces(QORListPtrQORFace& ioFaces) const = 0;
};

class QORExport QORIPGMTopPartingLine : public QORIPGMTopOperator {
  QORVUXDeclareItf(QORIPGMTopPartingLine);

 public:
  virtual void SetViewPoint(const QORMathPoint& iEye) = 0;
  virtual void SetViewDirection(const QORMathDirection& iDirection) = 0;
  // The list is taken by a reference that is not const because the operator writes into it, so it
  // must stay alive as long as the operator can reach it.
  virtual void SetJournalList(QORVUXJournalList& ioJournal) = 0;
  virtual QORVUXJournalList* GetJournalList() = 0;
  // Move and turn are both vectors, so only their order tells the translation from the rotation.
  virtual void SetVolumetricSweepMode(const QORMathVector& iMove, const QORMathVector& iTurn) = 0;
  // Faces and sides come in two lists, to be walked with one index.
  virtual void GetListOfFacesAndSides(QORListPtrQORFace& ioFaces, QORRawCollint& ioSides) const = 0;
};

class QORExport QORIPGMMaxTurningEnvelop : public QORIPGMTopOperator {
  QORVUXDeclareItf(QORIPGMMaxTurningEnvelop);

 public:
  virtual void SetRotationAxis(const QORMathLine& iAxis) = 0;
  // Returns a reference, here and for the plane, so copy the value if it has to outlast the
  // operator.
  virtual const QORMathLine& GetRotationAxis() const = 0;
  virtual void SetOutputPlane(const QORMathPlane& iPlane) = 0;
  virtual const QORMathPlane& GetOutputPlane() const = 0;
  virtual void SetTolerance(double iLength) = 0;
  virtual double GetTolerance() const = 0;
};

class QORExport QORIPGMLowestLine : public QORIPGMTopMultiResult {
  QORVUXDeclareItf(QORIPGMLowestLine);

 public:
  virtual void SetMaxAngle(double iAngle) = 0;
  virtual double GetMaxAngle() const = 0;
  virtual void SetMinLength(double iLength) = 0;
  virtual double GetMinLength() const = 0;
};

class QORExport QORIPGMTrimByThick : public QORIPGMDRepOperator {
  QORVUXDeclareItf(QORIPGMTrimByThick);

 public:
  // The edge alone is not enough, since it may border more than one shell; the shell says where
  // the two sides are meant.
  virtual void SetSideForSplittingEdge(QOREdge* iEdge, QORShell* iShell, short iSide1, short iSide2) = 0;
  // Each journal type is followed by its own info, so the arguments go type, info, type, info
  // before the side.
  virtual void SetDisconnectingEdge(QOREdge* iEdge, QORShell* iShell, QORVUXJournal::Type iType1,
                                    QORVUXJournalInfo* iInfo1, QORVUXJournal::Type iType2, QORVUXJournalInfo* iInfo2,
                                    short iSide) = 0;
  // The sense here is for the shell of the support; the next method has the same parameters but
  // speaks of the shell to thicken, so a call to the wrong one still compiles.
  virtual void SetCoefOriForShellSupport(QORShell* iShell, short iSense) = 0;
  virtual void SetCoefOriForShellToThick(QORShell* iShell, short iSense) = 0;
  // The two faces stand for the two offsets in the order of GetOffset_1 and GetOffset_2.
  virtual void SetOffsetFaces(QORFace* iFace, QORFace* iOffset1, QORFace* iOffset2) = 0;
  // Gives a finished face, with its own bounds, for the side raised on an edge. SetSpecSideSurface
  // gives the bare surface, which has no edges yet.
  virtual void SetSideFaceFromEdge(QOREdge* iEdge, QORFace* iSide) = 0;
  virtual void SetSpecSideSurface(QOREdge* iEdge, QORSurface* iSide) = 0;
  virtual void SetApproxOffsetMode(short iMode) = 0;
  virtual void SetSimplifyAroundBorderLyingOn(short iMode) = 0;
  virtual void SetG1HealingMode(unsigned char iOn) = 0;
  // An angle, since tangency is what the healing is about; it goes with the switch
  // SetG1HealingMode.
  virtual void SetG1HealingTolerance(double iAngle) = 0;
  virtual QORBody* GetBodyToThick() const = 0;
  virtual QORBody* GetBodyToTrim() const = 0;
  virtual QORBody* GetBodySupport() const = 0;
  virtual double GetOffset_1() const = 0;
  virtual double GetOffset_2() const = 0;
  // For one input face it gives the faces at the first offset and those at the second, in separate
  // lists, as one face may lead to several.
  virtual long GetOffsetMappings(QORFace* iFace, QORListPtrQORFace& ioAtOffset1,
                                 QORListPtrQORFace& ioAtOffset2) const = 0;
  virtual long CheckOutputOffsetMappings() const = 0;
  // A list of dimensions comes with the cells, so the caller can sort faces, edges and vertices
  // without asking each cell.
  virtual void GetTrickyCellsToThick(QORListPtrQORCell& ioCells, QORRawCollint& ioDimensions) const = 0;
  virtual void GetTrickyCellsToTrim(QORListPtrQORCell& ioCells, QORRawCollint& ioDimensions) const = 0;
  virtual void SetSideToKeep(short iSide) = 0;
};

class QORExport QORIPGMRibsBossesAnalyserOper : public QORIPGMTopOperator {
  QORVUXDeclareItf(QORIPGMRibsBossesAnalyserOper);

 public:
  virtual void SetLinTolerance(double iLength) = 0;
  virtual double GetLinTolerance() const = 0;
  virtual void SetAngTolerance(double iAngle) = 0;
  virtual double GetAngTolerance() const = 0;
  // Each entry of the vector is a list of faces for one boss, so the size of the vector is the
  // number of bosses and not of faces.
  virtual void GetBosses(std::vector<QORListPtrQORFace>& ioBosses) const = 0;
  virtual void GetRibs(std::vector<QORListPtrQORFace>& ioRibs) const = 0;
};

class QORExport QORIPGMMultiConeSupport : public QORIPGMTopMultiResult {
  QORVUXDeclareItf(QORIPGMMultiConeSupport);

 public:
  virtual void AppendBody(QORBody* iPart) = 0;
  virtual void SetDirection(const QORMathDirection& iUp) = 0;
  virtual void SetPlate(const QORMathPlane& iPlate) = 0;
  virtual void SetOverhangAngle(double iAngle) = 0;
  // The foot comes first, then the top. Both are radii, not diameters, and a swap would compile
  // and turn the cones over.
  virtual void SetConeRadii(double iFoot, double iTop) = 0;
  virtual void SetSpacing(double iStep) = 0;
  virtual void SetClearance(double iGap) = 0;
  virtual void SetHollow(unsigned char iOn) = 0;
  virtual void SetMerged(unsigned char iOn) = 0;
};

class QORExport QORIPGMSupportFillet : public QORIPGMTopOperator {
  QORVUXDeclareItf(QORIPGMSupportFillet);

 public:
  virtual void SetOutpuMeshSAG(double iSag) = 0;
  virtual void SetFilletRadius(double iRadius) = 0;
  virtual void SetThickness(double iWall) = 0;
  virtual void SetPerforationProfile(QORBody* iProfile) = 0;
  // Perforations can be spaced along a curve, along one vector or along two; these three calls
  // describe the pattern, while SetPerforationProfile gives the shape of a hole.
  virtual void SetCurvilinearPerfo(double iStep) = 0;
  virtual void SetOneAxisPerfo(const QORMathVector& iAlong, double iStep) = 0;
  // Both vectors come before both steps: the first step belongs to the first vector and the second
  // step to the second.
  virtual void SetTwoAxisPerfo(const QORMathVector& iFirst, const QORMathVector& iSecond, double iFirstStep,
                               double iSecondStep) = 0;
  virtual void SetPerforationStart(const QORMathPoint& iPoint) = 0;
  // The depth counts when iLimited is set; it is a required argument all the same, so a value must
  // be written even for an unlimited hole.
  virtual void SetPerforationDepth(unsigned char iLimited, double iDepth) = 0;
  virtual QORIPolyMesh* GetMeshResult() const = 0;
  // Not const, unlike GetMeshResult, so it cannot be called through a const pointer to the
  // operator. The method of the same name in QORIPGMMultiSupportFillet is const.
  virtual QORBody* GetExactResult() = 0;
};

// Takes the part, plate and direction itself, since it works out the volume to support as well as
// its fillet; the setters for fillet and perforation are inherited.
class QORExport QORIPGMVolumeSupportFillet : public QORIPGMSupportFillet {
  QORVUXDeclareItf(QORIPGMVolumeSupportFillet);

 public:
  virtual void AppendBody(QORBody* iPart) = 0;
  virtual void SetDirection(const QORMathDirection& iUp) = 0;
  virtual void SetPlate(const QORMathPlane& iPlate) = 0;
  virtual void SetOverhangAngle(double iAngle) = 0;
  virtual void SetClearance(double iGap) = 0;
  virtual void SetMinArea(double iArea) = 0;
  virtual void SetDraftAngle(double iAngle) = 0;
  virtual double GetVolume() const = 0;
};

// Repeats the setters of QORIPGMSupportFillet without deriving from it, because its base is the
// one for several results. One pointer type cannot serve for both, and a change to a shared
// signature has to be made in each.
class QORExport QORIPGMMultiSupportFillet : public QORIPGMTopMultiResult {
  QORVUXDeclareItf(QORIPGMMultiSupportFillet);

 public:
  virtual void SetOutpuMeshSAG(double iSag) = 0;
  virtual void SetFilletRadius(double iRadius) = 0;
  virtual void SetThickness(double iWall) = 0;
  virtual QORIPolyMesh* GetMeshResult() const = 0;
  virtual QORBody* GetExactResult() const = 0;
  virtual int GetNbOfSupports() const = 0;
  virtual void SetPerforationProfile(QORBody* iProfile) = 0;
  virtual void SetCurvilinearPerfo(double iStep) = 0;
  virtual void SetOneAxisPerfo(const QORMathVector& iAlong, double iStep) = 0;
  virtual void SetTwoAxisPerfo(const QORMathVector& iFirst, const QORMathVector& iSecond, double iFirstStep,
                               double iSecondStep) = 0;
  virtual void SetPerforationStart(const QORMathPoint& iPoint) = 0;
  virtual void SetPerforationDepth(unsigned char iLimited, double iDepth) = 0;
};

class QORExport QORIPGMMultiConeSupportFillet : public QORIPGMMultiSupportFillet {
  QORVUXDeclareItf(QORIPGMMultiConeSupportFillet);

 public:
  // Links the two stages: the cones are described on their own operator, which is then handed over
  // here. It must still exist when this one uses it.
  virtual void SetConeSupport(QORIPGMMultiConeSupport* iCones) = 0;  // which stays the caller's
  // A bare character pointer says nothing of its lifetime, so copy the text if it is to be kept.
  virtual const char* Summary() const = 0;
};

class QORExport QORIPGMPrintSetup : public QORIPGMOperator {
  QORVUXDeclareItf(QORIPGMPrintSetup);

 public:
  virtual void SetVolume(const QORMathBox& iRoom) = 0;
  virtual const QORMathBox& GetVolume() const = 0;
  virtual void SetPlate(const QORMathPlane& iPlate) = 0;
  virtual const QORMathPlane& GetPlate() const = 0;
  virtual void SetDirection(const QORMathDirection& iUp) = 0;
  virtual const QORMathDirection& GetDirection() const = 0;
  virtual void SetOverhangAngle(double iAngle) = 0;
  virtual double GetOverhangAngle() const = 0;
  virtual void SetLayerHeight(double iHeight) = 0;
  virtual double GetLayerHeight() const = 0;
  virtual void SetClearance(double iGap) = 0;
  virtual double GetClearance() const = 0;
  virtual void SetPartSpacing(double iGap) = 0;
  virtual double GetPartSpacing() const = 0;
  virtual void SetMinHeight(double iHeight) = 0;
  virtual double GetMinHeight() const = 0;
  virtual void SetMaxHeight(std::optional<double> iHeight) = 0;
  // An older style of the same setting, with a flag beside the value. SetMaxHeight(1, 200.0) sets
  // the limit that SetMaxHeight(200.0) does, and a flag of 0 matches std::nullopt.
  virtual void SetMaxHeight(unsigned char iIsLimited, double iHeight) = 0;
  // May come back empty, meaning no limit, so test it before reading the value: taking the content
  // of an empty optional is undefined.
  virtual std::optional<double> GetMaxHeight() const = 0;
  virtual void SetSupportDensity(double iShare) = 0;
  virtual double GetSupportDensity() const = 0;
  virtual void SetSupportOffset(double iWidth) = 0;
  virtual double GetSupportOffset() const = 0;
  // Height, support, area and volume have a weight each, so a single score can balance them.
  // Raising one weight matters only in relation to the other three.
  virtual void SetHeightWeight(double iWeight) = 0;
  virtual double GetHeightWeight() const = 0;
  virtual void SetSupportWeight(double iWeight) = 0;
  virtual double GetSupportWeight() const = 0;
  virtual void SetAreaWeight(double iWeight) = 0;
  virtual double GetAreaWeight() const = 0;
  virtual void SetVolumeWeight(double iWeight) = 0;
  virtual double GetVolumeWeight() const = 0;
  virtual void SetAngleStep(double iAngle) = 0;
  virtual double GetAngleStep() const = 0;
  virtual void SetMaxPositions(int iNumber) = 0;
  virtual int GetMaxPositions() const = 0;
  virtual void SetFixedAxis(const QORMathDirection& iAxis) = 0;
  // Returned by value, while GetDirection returns a reference, so this one may be kept without a
  // copy.
  virtual QORMathDirection GetFixedAxis() const = 0;
  virtual void SetFixedFaces(const QORListPtrQORFace& iFaces) = 0;
  // A reference to the list and not a copy: a later SetFixedFaces may change what it shows.
  virtual const QORListPtrQORFace& GetFixedFaces() const = 0;
  virtual void SetForbiddenFaces(const QORListPtrQORFace& iFaces) = 0;
  virtual const QORListPtrQORFace& GetForbiddenFaces() const = 0;
  virtual void SetMeshSag(double iSag) = 0;
  virtual double GetMeshSag() const = 0;
  virtual void SetTolerance(double iLength) = 0;
  virtual double GetTolerance() const = 0;
  // The pointer is taken by value, so the caller must std::move it in and no longer owns the
  // object afterwards.
  virtual void SetProgress(std::unique_ptr<QORVUXVirtual> iProgress) = 0;
  // A borrowed pointer: the setup keeps ownership, so it must not be deleted, and it should not be
  // held across another SetProgress.
  virtual QORVUXVirtual* GetProgress() const = 0;
  // Position, score and status have setters as well as getters, so a value read back may have been
  // put there by a caller and need not come from ComputePosition.
  virtual void SetTransformation(QORMathTransformation iPosition) = 0;
  virtual QORMathTransformation GetTransformation() const = 0;
  virtual void SetScore(double iScore) = 0;
  virtual double GetScore() const = 0;
  virtual void SetStatus(int iStatus) = 0;
  virtual int GetStatus() const = 0;
  // Set the room, plate and limits beforehand, and test the answer before using GetTransformation
  // or GetScore.
  virtual bool ComputePosition() = 0;
  virtual void Reserved() = 0;  // accepted, without effect
};
