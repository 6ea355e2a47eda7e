/*
 * Sets out the abstract contracts for offsetting skins and stacks of layers, building their
 * topology, morphing faces, finding transition zones and checking the layers made. The operators
 * share one pattern: Append or Add calls gather faces, layers, areas or wires, setters tune the
 * run, and getters read the outcome. Layer facts travel in the records of QORIPGMLayerRecords.h,
 * and a layer is known by its ID, its name or its body according to the operator. Most Append
 * calls return a long, so a refused input can be noticed at once and not only after the run.
 */
#pragma once
// Interfaces of what makes, offsets and checks layers. Operations are those of the operators.
#include "Harness/OperatorInterfaces.h"
#include "QORCheckLayersOpe.h"
#include "QORIPGMLayerRecords.h"
#include "QORMLOSamplingPilotOpe.h"
#include "QORMSOUtilities.h"
#include "QORMultiLayerOffsetOpe.h"
#include "QORMultiLayerTopoBuilderOpe.h"
#include "QORMultipleSkinOffsetOpe.h"
#include "QORTopPolyMorphingOpe.h"
#include "QORTopTransitionZoneOpe.h"

class QORExport QORIPGMMultiLayerOffsetOpe : public QORIPGMPersistentMultiResult {
  QORVUXDeclareItf(QORIPGMMultiLayerOffsetOpe);

 public:
  // The record is taken by a reference that is not const, so a const record or a temporary cannot
  // be passed.
  virtual long AppendFaceInfo(QORIPGMMLOFaceLayeringInfo& iFace) = 0;
  virtual long AppendLayerInfo(QORIPGMMLOLayerInfoForMLR& iLayer) = 0;
  // Links between layers are taken here but not by QORIPGMMultiLayerTopoBuilderOpe, which has
  // faces and layers alone.
  virtual long AppendLayerConnection(QORIPGMMLOLayerConnection& iConnection) = 0;
  // Body, journal, error and warning are fetched for one layer at a time, so look at the error of
  // each layer that is asked for and not just at one of them.
  virtual long GetResultByLayerID(int iLayerID, QORBody*& oBody, QORVUXJournalList*& oJournal, QORError*& oError,
                                  QORTopOpInError*& oWarning) = 0;
};

class QORExport QORIPGMMultiLayerTopoBuilderOpe : public QORIPGMPersistentOperator {
  QORVUXDeclareItf(QORIPGMMultiLayerTopoBuilderOpe);

 public:
  virtual long AppendFaceInfo(QORIPGMMLOFaceLayeringInfo& iFace) = 0;
  virtual long AppendLayerInfo(QORIPGMMLOLayerInfoForMLR& iLayer) = 0;
  virtual long GetTopoResult(QORIPGMMultiLayerTopoResult*& oResult) = 0;
};

class QORExport QORIPGMMLOSamplingPilotOpe : public QORIPGMTopOperator {
  QORVUXDeclareItf(QORIPGMMLOSamplingPilotOpe);

 public:
  // The record is const here, unlike the one that QORIPGMMultiLayerOffsetOpe takes, and is of
  // another type: this one can give the body of the layer.
  virtual long AppendLayerInfo(const QORIPGMMLOLayerInfo* iLayer) = 0;  // null adds nothing
  virtual QORMLOSamplingData* GetSamplingData() const = 0;
};

class QORExport QORIPGMMultipleSkinOffsetOpe : public QORIPGMPersistentOperator {
  QORVUXDeclareItf(QORIPGMMultipleSkinOffsetOpe);

 public:
  // The trimming wire sits between the offset and the faces; the next overload is the same call
  // without a wire. Neither gives the faces a default, so that argument must be written in both.
  virtual long AppendArea(QORBody* iSkin, double iOffset, QORBody* iTrimWire,
                          const QORListPtrQORFace* iVariableFaces) = 0;
  virtual long AppendArea(QORBody* iSkin, double iOffset, const QORListPtrQORFace* iVariableFaces) = 0;
  // Brings in an offset skin that is already made, with the journal that goes with the two bodies.
  virtual long AppendApproxSkin(QORBody* iSkin, QORBody* iOffset, QORVUXJournalList* iJournal) = 0;
  virtual long AppendTrimmingBorder(QORBody* iSkin, QORBody* iBorder, const QORListPtrQOREdge& iEdges) = 0;
  virtual long AppendBorderRelimitation(QORBody* iSkin, QORBody* iBorder,
                                        const QORListPtrQOREdge& iEdges) = 0;  // not offered: E_FAIL
  virtual long AppendDisconnectWire(QORBody* iSkin, QORBody* iWire) = 0;
  // The value can be laid on one cell, on a hash table of cells or on a list of them, through
  // three overloads. iSide may be left out in each.
  virtual long AppendVariableAreaBoundary(QORBody* iSkin, QORCell* iCell, double iValue,
                                          const QORMathPoint* iSide = 0) = 0;
  virtual long AppendVariableAreaBoundary(QORBody* iSkin, const QORCellHashTable& iCells, double iValue,
                                          const QORMathPoint* iSide = 0) = 0;
  virtual long AppendVariableAreaBoundary(QORBody* iSkin, const QORListPtrQORCell& iCells, double iValue,
                                          const QORMathPoint* iSide = 0) = 0;
  // Concerns areas that failed, so it has a meaning only once the operator has run.
  virtual QORBody* GetTrimWiresFromFailedAreas() = 0;
  virtual void SetBaseSurfaceBody(QORBody* iBase) = 0;
  virtual void SetDeformationMode(short iMode) = 0;
  virtual void SetSingleShellRequired(unsigned char iOn) = 0;
  virtual void SetAllowPartialResult(unsigned char iOn) = 0;
  virtual void SetTolerance(double iTolerance) = 0;
  virtual void SetApproxSkinMode(unsigned char iOn) = 0;
  virtual void SetLayerName(const QORUnicodeString& iName) = 0;
};

class QORExport QORIPGMTopPolyMorphingOpe : public QORIPGMPersistentOperator {
  QORVUXDeclareItf(QORIPGMTopPolyMorphingOpe);

 public:
  virtual long AppendFreeDeform(const QORListPtrQORFace& iFaces) = 0;
  virtual long AppendReserved(const QORListPtrQORFace& iFaces) = 0;  // not offered: E_FAIL
  // Sources come before targets, and since both are lists of points, swapping them compiles and
  // turns the deformation round.
  virtual long AppendDeform(const QORListPtrQORFace& iFaces, const QORListValQORMathPoint& iSources,
                            const QORListValQORMathPoint& iTargets) = 0;
  virtual void SetAllowPartialResult(unsigned char iOn) = 0;
  virtual void SetLayerName(const QORUnicodeString& iName) = 0;
  // Taken by const reference, whereas QORIPGMTopTransitionZoneOpe takes a plain double: an
  // override must repeat the exact form or it does not override.
  virtual void SetLayerThickness(const double& iThickness) = 0;
  virtual void SetOperatorStepNumber(int iStep, int iSteps) = 0;  // accepted, without effect
};

class QORExport QORIPGMTopTransitionZoneOpe : public QORIPGMPersistentOperator {
  QORVUXDeclareItf(QORIPGMTopTransitionZoneOpe);

 public:
  virtual void GetTransitionZones(QORListPtrQORMultiLayerTransitionZone& ioZones) const = 0;
  // Differs from AppendWithStepHeight only in what the double means, a length here and a step
  // height there. The parameter types are the same, so the two could not be overloads of one name.
  virtual long Append(const QORListPtrQORFace& iFaces, const QORListPtrQOREdge& iEdges, double iLength,
                      QORMLTransitionZoneType iType) = 0;
  virtual long AppendWithStepHeight(const QORListPtrQORFace& iFaces, const QORListPtrQOREdge& iEdges,
                                    double iStepHeight, QORMLTransitionZoneType iType) = 0;
  virtual void SetAllowPartialResult(unsigned char iOn) = 0;
  virtual void SetTolerance(double iTolerance) = 0;
  virtual void SetLayerName(const QORUnicodeString& iName) = 0;
  virtual void SetLayerThickness(double iThickness) = 0;
  virtual void SetOperatorStepNumber(int iStep, int iSteps) = 0;  // accepted, without effect
};

class QORExport QORIPGMCheckLayersOpe : public QORIPGMTopOperator {
  QORVUXDeclareItf(QORIPGMCheckLayersOpe);

 public:
  virtual long AddLayerIntersections(QORBody* iLayer, const QORUnicodeString& iName) = 0;
  // Needs the thickness of the material, which the intersection check does not ask for. A layer
  // wanted in both checks is added through both methods.
  virtual long AddLayerOffsetability(QORBody* iLayer, const QORUnicodeString& iName, double iMaterialThickness) = 0;
  // Takes the option record through its interface; GetBuildIntersectionBody on that record holds
  // the answer.
  virtual long SetBuildErrorBodyOption(const QORIPGMBuildErrorBodyOption* iOption) = 0;  // null: E_FAIL
  // Results of the two checks have different types and come through separate getters, matching the
  // two Add methods.
  virtual long GetIntersections(QORListPtrQORIPGMLayerIntersectionResult& ioResults) const = 0;
  virtual long GetOffsetability(QORListPtrQORIPGMLayerOffsetabilityResult& ioResults) const = 0;
};
