/*
 * Sets out the abstract contracts for filleting a body automatically, for previewing that fillet
 * as polylines, for filleting plies and for getting proposals from an assistant. A caller gives an
 * operator its faces, edges and radii first, launches it through the base interface, then reads
 * what it made through the getters. Previews come out as scans, rows of points that each carry a
 * vector, and the automatic fillet hands these out singly or in a list.
 */
#pragma once
// Interfaces of the automatic fillet, its previews, the fillet on plies and the fillet assistant. Operations are those
// of the operators: see QORTopAutoFillet.h, QORTopAutoFilletOnPlies.h and QORTopFilletAssistant.h.
#include "Harness/OperatorInterfaces.h"
#include "QORTopAutoFilletOnPlies.h"
#include "QORTopFilletAssistant.h"

// Named ahead of its definition because the base scan returns a pointer to the type that derives
// from it.
class QORIPGMAutoFilletScan;

class QORExport QORIPGMAutoBaseScan : public QORIPGMVirtual {
  // The macro takes the name of the class itself, so an interface copied from this one must change
  // it here too.
  QORVUXDeclareItf(QORIPGMAutoBaseScan);

 public:
  virtual QORIPGMAutoBaseScan* Clone() = 0;  // the caller's
  // No row is given here, so the row a point belongs to follows from the order of the calls and
  // not from an argument.
  virtual void AddPoint(const QORMathPoint& iPoint, const QORMathVector& iVector) = 0;
  virtual void EndOfScan() = 0;
  virtual QORIPGMAutoFilletScan* GetAsAutoFilletScan() = 0;  // the same scan, or null
  virtual int GetNumberOfScans() const = 0;
  // The count is asked for row by row, so a loop must not reuse the length of one scan for the
  // next.
  virtual int GetNumberOfPointsInScan(int iRow) const = 0;
  virtual void GetPoint(int iRow, int iPoint, QORMathPoint& oPoint, QORMathVector& oVector) const = 0;
  // The enumeration is nested in QORAutoBaseScan, and a nested type cannot be declared ahead, so
  // the full definition of that class has to come in with the includes.
  virtual QORAutoBaseScan::ScanType GetType() const = 0;
  virtual QORBody* CreateBody(QORGeoFactory* iFactory, const QORTopData& iData) const = 0;
  virtual unsigned char IsEqualTo(const QORIPGMAutoBaseScan* iOther, double iTolerance) const = 0;
  virtual void GenerateCode(QORVUXOutput& ioOut, const char* iVariable) const = 0;
};
// Makes the list type that GetPreviewScans fills, so it has to stand before QORIPGMTopAutoFillet.
QORDeclareListPtr(QORIPGMAutoBaseScan);

// Adds no method of its own: the separate type lets a signature promise a fillet scan, while the
// scan still passes wherever a base scan is taken.
class QORExport QORIPGMAutoFilletScan : public QORIPGMAutoBaseScan {
  QORVUXDeclareItf(QORIPGMAutoFilletScan);
};

/// What a recorded run has made: QORTopAutoFillet::ValidateTopOutput compares another one with it.
class QORExport QORIPGMTopCheckJournal : public QORIPGMVirtual {
  QORVUXDeclareItf(QORIPGMTopCheckJournal);

 public:
  virtual QORBody* GetOutputBody() const = 0;
  virtual QORVUXJournalList* GetJournal() const = 0;
  virtual QORGeoFactory* GetFactory() const = 0;
};

/// Scans are the caller's, who releases them.
class QORExport QORIPGMTopAutoFillet : public QORIPGMTopOperator {
  QORVUXDeclareItf(QORIPGMTopAutoFillet);

 public:
  virtual void AddKeepFace(QORFace* iFace) = 0;
  virtual void AddRemoveFace(QORFace* iFace) = 0;
  virtual void AddOnlyFace(QORFace* iFace) = 0;
  virtual void AddKeepEdge(QOREdge* iEdge) = 0;
  // A default argument of a virtual method is taken from the static type of the call, so an
  // override that writes another default for iMode does not change calls made through this
  // interface.
  virtual void SetMinRadiusForCheck(double iRadius, int iMode = 0) = 0;
  virtual void SetFatalMinRadiusForCheck(double iRadius, int iMode = 0) = 0;
  virtual QORIPGMAutoFilletScan* GetFilletTracksPolyLines() = 0;
  virtual QORIPGMAutoFilletScan* GetNonFilletBordersPolyLines() = 0;
  // The list holds base scans; GetAsAutoFilletScan on an element tells whether it is a fillet
  // scan.
  virtual void GetPreviewScans(QORListPtrQORIPGMAutoBaseScan& oScans) = 0;
  virtual void GetPotentiallyMissingSliversAndCracks(QORListPtrQORFace& oFaces) = 0;
  virtual void AddPartingElement(QORPGMTopAutoFilletParting* iParting) = 0;
  virtual void AddSpecialConstantRadiusByEdge(QOREdge* iEdge, double iRadius) = 0;  // accepted, without effect
  virtual void AddSpecialConstantRadiusByFaceCouple(QORFace* iFace1, QORFace* iFace2,
                                                    double iRadius) = 0;  // accepted, without effect
  virtual void ForceAutoFilletV1() = 0;
  virtual void SetPreviewOnly(unsigned char iOn = 1) = 0;
  // The const protects the list itself, not the radius data that its pointers lead to.
  virtual void SetRadData(const QORListPtrQORAutoFilletRadiusData& iRadii) = 0;
};

class QORExport QORIPGMTopAutoFilletOnPlies : public QORIPGMTopOperator {
  QORVUXDeclareItf(QORIPGMTopAutoFilletOnPlies);

 public:
  virtual long GetEdgesToFillet(QORListPtrQOREdge& oConvex, QORListPtrQOREdge& oConcave) = 0;
  // Sorts the faces into three lists and gives radii as well; the overload that follows takes the
  // same three lists for a caller who has no use for the radii.
  virtual long GetFacesCreatedByRun(QORListPtrQORFace& ioNominal, QORListPtrQORFace& ioOtherRadius,
                                    QORListPtrQORFace& ioNoFillet, QORRawColldouble& ioRadii) = 0;
  virtual long GetFacesCreatedByRun(QORListPtrQORFace& ioNominal, QORListPtrQORFace& ioOtherRadius,
                                    QORListPtrQORFace& ioNoFillet) = 0;
  virtual long GetWireBodiesOfEdgesToBeFilletedDuringRun(QORListPtrQORBody& ioBodies, QORRawCollint& ioResults) = 0;
  virtual long GetAllComplexVertices(QORListPtrQORVertex& ioVertices) = 0;
  virtual long GetFailedVertexPatchVertices(QORListPtrQORVertex& ioVertices) = 0;
  virtual long SetVerticesForPatch(const QORListPtrQORVertex& iVertices) = 0;
  virtual long SetPreviewOnly(unsigned char iOn) = 0;
  virtual long SetCreationWithNominalRadiusPreferred(unsigned char iOn) = 0;
  // An array parameter is really a pointer, so the compiler does not check the size: both
  // arguments must lead to at least two values.
  virtual long SetSlopeEdges(const QORListPtrQOREdge& iEdges, const double iConvexRadius[2],
                             const double iConcaveRadius[2]) = 0;
};

/// Both sets are the caller's, once.
class QORExport QORIPGMTopFilletAssistant : public QORIPGMTopOperator {
  QORVUXDeclareItf(QORIPGMTopFilletAssistant);

 public:
  virtual void AddKeepFace(QORFace* iFace) = 0;
  virtual void AddRemoveFace(QORFace* iFace) = 0;
  virtual void AddOnlyFace(QORFace* iFace) = 0;
  virtual void AddPartingElement(QORPGMTopAutoFilletParting* iParting) = 0;
  virtual QORTopFilletAssistantOperationSet* GetFilletAssistantOperationSet() = 0;
  virtual QORTopFilletAssistantGroupSet* GetFilletAssistantGroupSet() = 0;
};
