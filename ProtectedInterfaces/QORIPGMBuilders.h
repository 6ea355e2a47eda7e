/*
 * Declares four abstract builder classes and two ways to find one: a lookup by interface name and
 * a typed template that wraps the result in a counted handle. From a builder, a program either
 * creates an operator or record and goes on through its interface, or calls a function that
 * computes at once and returns a status or a result. The functions of the builders are pure
 * virtual, so a concrete builder must define each of them, and its table of virtual functions must
 * match these declarations. After a change here, callers and implementations have to be built
 * again together.
 */
#pragma once
// One door to all operators, for programs that do not know their libraries: a builder is found by its name, makes
// operators and records by the functions of their modules, and gives their interfaces.
//
//   const auto builder = QORFindBuilder<QORIPGMHalvexItfBldr>();
//   QORIPGMTopAutoFillet* fillet = builder->CreateTopAutoFillet(factory, data, part, 2, 2);
//   fillet->Run();
//   QORBody* rounded = fillet->GetResult();
//   fillet->Release();  // the operator goes with its last interface
//
// Where a function gives null the builder does, too; what it raises passes.
#include "QORIPGMAnalyses.h"
#include "QORIPGMFillets.h"
#include "QORIPGMFlattening.h"
#include "QORIPGMLayers.h"
#include "QORIPGMOffsets.h"
#include "QORIPGMOutlines.h"
#include "QORPGMWallThicknessPolyhedralBody.h"
#include "QORUnFoldedAeroDataTransfo.h"
#include "QORUnFoldedAeroReportLaw.h"
#include "QORUnFoldedAeroTools.h"
#include "Topology/Body.h"

// A declaration is enough for these types because the signatures below take them by reference. A
// caller that creates or reads one needs the header that defines it.
class QORMathBox;
class QORMathGridOfPoints;
class QORMathPlane;
class QORMathSetOfPointsND;
class QORMathSetOfPointsNDTwoTangents;

/// By the name of its interface; null when there is none.
QORExport QORBaseUnknown* QORFindBuilder(const char* iInterface);
// The typed lookup takes the key from the builder class itself, so the name and the type of the
// handle cannot drift apart at the call. With no match the handle is null, and the caller has to
// test it before use.
template <class Builder>
QORVar<Builder> QORFindBuilder() {
  // The cast is not checked when it runs. It relies on the object found under ClassName() really
  // being a Builder, so an implementation must be registered under the name of the interface it
  // derives from.
  auto* const found = static_cast<Builder*>(QORFindBuilder(Builder::ClassName()));
  // The handle must take its reference before the one from the lookup is given back. The lookup
  // brings one, the handle adds a second, and Release leaves the handle's. In the other order the
  // count could reach zero and the handle would point to a destroyed object.
  const QORVar<Builder> builder(found);
  if (found) found->Release();  // the handle has a reference of its own
  return builder;
}

// Gives a builder class its static name and meta object. ClassName() turns the argument into text,
// and that text is the lookup key, so renaming a class also changes the key. The slot lives inside
// the function and keeps its value between calls. sizeof(X) is allowed there because a class
// counts as complete inside its member function bodies. The final static_assert only takes up the
// semicolon after the macro, and it stands in a private section, so a class must write public
// again before its own functions.
#define QORDeclareBuilder(X)                                                                                          \
 public:                                                                                                              \
  static const char* ClassName() { return #X; }                                                                       \
  static QORMetaClass* MetaObject() {                                                                                 \
    static QORMetaClass* slot = nullptr;                                                                              \
    return QORMetaClass::GetOrCreate(slot, #X, QORMetaClass::Class, QORBaseUnknown::MetaObject(), "QORNull", "Halvo", \
                                     sizeof(X));                                                                      \
  }                                                                                                                   \
                                                                                                                      \
 private:                                                                                                             \
  static_assert(true)

/// Operators on solids, skins and layers, and their records.
class QORExport QORIPGMHalvexItfBldr : public QORBaseUnknown {
  QORDeclareBuilder(QORIPGMHalvexItfBldr);

 public:
  // The identifier can be read without creating an operator: no factory, data or body is needed.
  virtual const QORString* GetTopAutoFilletId() = 0;
  // The remark on ownership here and below marks objects the caller has to dispose of, in contrast
  // to the interfaces that are given back with Release.
  virtual QORPGMTopAutoFilletParting* CreateTopAutoFilletCrossParting(QORBody* iParting) = 0;  // the caller's
  virtual QORIPGMTopWallThickness* CreateTopWallThickness(QORGeoFactory* iFactory, const QORTopData& iData,
                                                          QORBody* iBody) = 0;
  virtual QORIPGMTopWallThickness3D* CreateTopWallThickness3D(QORGeoFactory* iFactory, const QORTopData& iData,
                                                              QORBody* iBody) = 0;
  virtual QORPGMWallThicknessPolyhedralFace* CreateWallThicknessPolyhedralFace(QORIPolyMesh* iMesh) = 0;
  // The body is taken by reference, so there must be one. Test the pointer from
  // CreateWallThicknessPolyhedralBody for null before dereferencing it for this call.
  virtual QORPGMWallThicknessStatistics* CreateWallThicknessStatistics(QORPGMWallThicknessPolyhedralBody& iBody) = 0;
  virtual QORIPGMAutoBaseScan* CreateAutoBaseScan(QORAutoBaseScan::ScanType iType) = 0;
  virtual QORPGMWallThicknessPolyhedralBody* CreateWallThicknessPolyhedralBody(const QORTolerance& iTolerance) = 0;
  virtual const QORString* GetTopFilletAssistantId() = 0;
  // The convex radius comes before the concave one, here as in the fillet functions below. Both
  // are plain doubles, so the compiler accepts them in the wrong order.
  virtual QORIPGMTopFilletAssistant* CreateTopFilletAssistant(QORGeoFactory* iFactory, const QORTopData& iData,
                                                              QORBody* iBody, double iConvexRadius,
                                                              double iConcaveRadius) = 0;
  // This overload has no default for the radii, so it is chosen only when a list of values is
  // passed as the sixth argument.
  virtual QORIPGMTopAutoFillet* CreateTopAutoFillet(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                    double iConvexRadius, double iConcaveRadius,
                                                    const QORListValQORAutoFilletRadiusData& iRadii) = 0;
  // A call with five arguments, such as (factory, data, part, 2, 2), can only mean this overload
  // and passes a null iRadii. The default of a virtual function comes from the static type used in
  // the call, so an override that declares a different default would behave differently when
  // called through its own class.
  virtual QORIPGMTopAutoFillet* CreateTopAutoFillet(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                    double iConvexRadius, double iConcaveRadius,
                                                    const QORListPtrQORAutoFilletRadiusData* iRadii = 0) = 0;
  // Support and guide are both QORBody pointers side by side, so only their order tells them
  // apart.
  virtual QORIPGMTopAutoParallel* CreateTopAutoParallel(QORGeoFactory* iFactory, const QORTopData& iData,
                                                        QORBody* iSupport, QORBody* iGuide,
                                                        QORDistanceTool* iDistance) = 0;
  // The [2] in a parameter is not enforced: the compiler sees a plain pointer. The caller must
  // supply two readable values for each radius, since a single double passed by address would also
  // compile.
  virtual QORIPGMTopAutoFilletOnPlies* CreateTopAutoFilletOnPlies(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                  QORBody* iBody, const double iConvexRadius[2],
                                                                  const double iConcaveRadius[2],
                                                                  const QORListPtrQORFace& iKeepFaces) = 0;
  // The data comes first here and as a pointer, while the neighbouring functions take the factory
  // first and the data by reference.
  virtual QORIPGMMidSurf* CreateMidSurf(const QORTopData* iData, QORGeoFactory* iFactory, QORBody* iSkinA,
                                        QORBody* iSkinB) = 0;
  // Starts from one solid, where CreateMidSurf needs the two skins given separately.
  virtual QORIPGMAutoMidSurfaceOpe* CreateAutoMidSurfaceOperator(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                 QORBody* iSolid) = 0;
  // The folded body and faces come before the flat ones in both pairs. The types within a pair are
  // the same, so a swap compiles.
  virtual QORIPGMTopShellUnfoldTransfer* CreateTopShellGenericTransfer(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                       QORBody* iFolded, QORBody* iFlat,
                                                                       const QORListPtrQORFace& iFoldedFaces,
                                                                       const QORListPtrQORFace& iFlatFaces) = 0;
  virtual QORIPGMMultipleSkinOffsetOpe* CreateMultipleSkinOffsetOpe(QORGeoFactory* iFactory,
                                                                    const QORTopData& iData) = 0;
  virtual QORPGMMSOUtilities* CreateMSOUtilities(QORSoftwareConfiguration* iConfiguration) = 0;  // the caller's
  // Differs from the overload further down only in taking the data by pointer. Passing data or
  // &data therefore picks a different virtual function, and an implementation has to define both.
  virtual QORIPGMTopPolyMorphingOpe* CreateTopPolyMorphingOpe(QORGeoFactory* iFactory, const QORTopData* iData,
                                                              QORBody* iSkin) = 0;
  virtual QORIPGMTopTransitionZoneOpe* CreateTopTransitionZoneOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                  QORBody* iLayer) = 0;
  virtual QORIPGMTopPolyMorphingOpe* CreateTopPolyMorphingOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                              QORBody* iSkin) = 0;
  virtual QORIPGMCheckLayersOpe* CreateCheckLayersOpe(QORGeoFactory* iFactory, const QORTopData& iData) = 0;
  virtual QORIPGMMloCornerVertex* CreateMloCornerVertex(QORVertex* iVertex,
                                                        const QORMathVector& iVector) = 0;  // the caller's
  virtual QORIPGMKQICheckOption* CreateKQICheckOption() = 0;
  // QORPGMCreateMLOLayerInfo at the end of this header takes the same three arguments and spares
  // the caller the lookup of the builder.
  virtual QORIPGMMLOLayerInfo* CreateMLOLayerInfo(QORBody* iBody, const QORUnicodeString& iName,
                                                  double iMaterialThickness) = 0;
  virtual QORIPGMMLOSamplingPilotOpe* CreateMLOSamplingPilotOpe(QORGeoFactory* iFactory, const QORTopData& iData) = 0;
  // The bodies are numbered 1 and 2, as are the two face lists that AddOneMapping takes on the
  // resulting interface. Keep one order throughout.
  virtual QORIPGMTopFacesMapInSimilarBodies* CreateTopFacesMapInSimilarBodies(QORGeoFactory* iFactory,
                                                                              const QORTopData& iData, QORBody* iBody1,
                                                                              QORBody* iBody2) = 0;
  virtual QORIPGMBuildErrorBodyOption* CreateBuildErrorBodyOption() = 0;
  // The last two arguments are flags of the same type, erased first and without property second.
  // Both are unsigned char, so a swap is not reported.
  virtual QORIPGMMLOFaceLayeringInfo* CreateMLOFaceLayeringInfo(QORFace* iFace, const QORRawCollint& iLayerIDs,
                                                                const QORRawColldouble& iOffsets, int iBaseLayerID,
                                                                unsigned char iIsBaseErased,
                                                                unsigned char iIsBaseWithoutProperty) = 0;
  virtual QORIPGMMultiLayerTopoBuilderOpe* CreateMultiLayerTopoBuilderOpe(QORGeoFactory* iFactory,
                                                                          const QORTopData& iData, QORBody* iSkin) = 0;
  // The name is passed by value here, unlike in CreateMLOLayerInfo, and the layer number leads. A
  // call with (3, name, 1.5, 0, 1) means layer 3, thickness 1.5, iDoNotMesh 0 and iIsIndependent
  // 1.
  virtual QORIPGMMLOLayerInfoForMLR* CreateMLOLayerInfoForMLR(int iLayerID, QORUnicodeString iName, double iThickness,
                                                              unsigned char iDoNotMesh,
                                                              unsigned char iIsIndependent) = 0;
  virtual QORIPGMMultiLayerOffsetOpe* CreateMultiLayerOffsetOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                QORBody* iSkin) = 0;
  // Direction is carried by order alone: (1, 2) has layer 1 as source and layer 2 as target, and
  // (2, 1) is the reverse.
  virtual QORIPGMMLOLayerConnection* CreateMLOLayerConnection(int iSourceLayerID, int iTargetLayerID) = 0;
  virtual QORIPGMDeformAndConnectOpe* CreateDeformAndConnectOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                QORBody* iBody, QORBody* iSource, QORBody* iTarget) = 0;
  // The face list goes in third place, between the body and the source, so moving from the other
  // overload means inserting an argument and not appending one.
  virtual QORIPGMDeformAndConnectOpe* CreateDeformAndConnectOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                QORBody* iBody, const QORListPtrQORFace& iFaces,
                                                                QORBody* iSource, QORBody* iTarget) = 0;
};

/// Offsets by one value or many, flat shapes, and the tools of transfers between folded and flat sheets: their names
/// begin with their class.
class QORExport QORIPGMHalvexBasicItfBldr : public QORBaseUnknown {
  // In the functions below, i marks an input, o an output and io a value that is also read on
  // entry, as the running sum in ToolkitUtilities_CalcWireLength shows. A long is a status in the
  // style of E_FAIL, which is negative. The declarations do not say what an output holds after a
  // failure, so give it a value before the call.
  QORDeclareBuilder(QORIPGMHalvexBasicItfBldr);

 public:
  // The object is not const here but is const in the matching getter: storing points may change
  // the object, reading them back does not.
  virtual long ArrayUtilities_CreateArrayAttribute(QORGeometry* iObject, const QORMathSetOfPointsND& iPoints) = 0;
  virtual long ArrayUtilities_GetArrayAttribute(const QORGeometry* iObject, QORMathSetOfPointsND& oPoints) = 0;
  virtual QORPGMUnFoldedAeroDataTransfo* CreateUnFoldedAeroDataTransfo(const QORTopData& iData) = 0;  // the caller's
  // The plane comes back as a body, which is the form GeomTools_IntersectPlaneShell and
  // GeomTools_IntersectPlaneWire take as iPlane. The wire precedes the point.
  virtual long GeomTools_CreatePlaneNrmlToCrvPnt(QORGeoFactory* iFactory, QORBody* iWire, QORBody* iPoint,
                                                 QORBody*& oPlane, const QORTopData& iData) = 0;
  // Here the point precedes the wire, the reverse of GeomTools_CreatePlaneNrmlToCrvPnt. Both are
  // QORBody pointers, so the compiler does not notice a mix-up.
  virtual long GeomTools_NoProjectionButDistanceMin(QORGeoFactory* iFactory, QORBody* iPoint, QORBody* iWire,
                                                    QORBody*& oPoint, const QORTopData& iData) = 0;
  // The data is not the last argument this time: the reference body and the iNearest flag follow
  // it.
  virtual long GeomTools_IntersectPlaneShell(QORGeoFactory* iFactory, QORBody* iPlane, QORBody* iShell,
                                             QORBody*& oSection, const QORTopData& iData, QORBody* iReference,
                                             unsigned char iNearest) = 0;
  virtual long GeomTools_IntersectPlaneWire(QORGeoFactory* iFactory, QORBody* iPlane, QORBody* iWire, QORBody*& oPoint,
                                            const QORTopData& iData) = 0;
  virtual long GeomTools_LengthPtPtAlongWire(QORBody* iFrom, QORBody* iTo, QORBody* iWire, double& oLength) = 0;
  virtual long GeomTools_LengthWirePtAlongWire(QORGeoFactory* iFactory, QORBody* iWire, QORBody* iPoint,
                                               QORBody* iCrossing, QORMathVector& oVector, double& oLength,
                                               const QORTopData& iData) = 0;
  // The output stands between the origin and the length, so the inputs are not all together.
  virtual long GeomTools_CreatePointOnWire(QORGeoFactory* iFactory, QORBody* iWire, QORBody* iOrigin, QORBody*& oPoint,
                                           double iLength, const QORTopData& iData) = 0;
  // The body is the return value itself and there is no status code, so a null pointer is what a
  // caller can test for.
  virtual QORBody* GeomTools_CreatePointBodyFromVertex(QORGeoFactory* iFactory, QORVertex* iVertex) = 0;
  virtual long GeomTools_GetMathPoint(QORBody* iPoint, QORMathPoint& oPoint) = 0;
  virtual long GeomTools_GetVertex(const QORBody* iPoint, QORVertex*& oVertex) = 0;
  virtual long GeomTools_GetWire(const QORBody* iBody, QORWire*& oWire) = 0;
  // Points and parameters come back in two sets of the same type, points first. Exchanging the two
  // variables compiles and exchanges their contents.
  virtual long GeomTools_ExtractPointFromEdge(QOREdge* iEdge, QORMathSetOfPointsND& oPoints,
                                              QORMathSetOfPointsND& oParams, const QORTopData& iData,
                                              unsigned char iFollowEdge) = 0;
  virtual long GeomTools_LissageNew(QORGeoFactory* iFactory, const QORTopData& iData,
                                    const QORMathSetOfPointsNDTwoTangents& iPoints, QORBody*& oWire,
                                    QORRawCollint& oTwists, double iMergeTolerance) = 0;
  // The direction is passed by pointer and is in-out: set it before the call, and keep a copy if
  // the old value is still needed.
  virtual long GeomTools_CreatePointOnWireWithVector(QORGeoFactory* iFactory, QORBody* iShell, QORBody* iCutter,
                                                     QORBody* iWire, QORBody* iPoint, QORMathVector* ioDirection,
                                                     double iLength, QORBody*& oPoint, const QORTopData& iData) = 0;
  // Wires are given A then B, but shells and vectors B then A. Each pair shares one type, so the
  // order has to be checked by eye. Stability is reported through its own flag, apart from the
  // returned status.
  virtual long GeomTools_ReEvaluateMAPVector(QORBody* iWireA, QORBody* iWireB, QORUnFoldedAeroReportLaw* iLaw,
                                             QORBody* iShellB, QORBody* iShellA, QORBody* iPoint,
                                             QORMathVector& ioVectorB, QORMathVector& ioVectorA, unsigned char& oStable,
                                             const QORTopData& iData) = 0;
  // The short form works on side B only: it takes no law, no shell A and no vector A, and it
  // reports no stability.
  virtual long GeomTools_ReEvaluateMAPVector(QORBody* iWireA, QORBody* iWireB, QORBody* iShellB, QORBody* iPoint,
                                             QORMathVector& ioVectorB) = 0;
  // A call with only a point set and a wire resolves to this overload. It compiles, so the failure
  // shows only in the returned status.
  virtual long GeomTools_LissageNew(const QORMathSetOfPointsND& iPoints, QORBody*& oWire) = 0;  // not offered: E_FAIL
  virtual long GeomTools_EvalVectorialProductOnNewPoint(QORBody* iWire, QORBody* iShell, QORBody* iPoint,
                                                        QORMathVector& ioVector, unsigned char& oInShell,
                                                        const QORTopData& iData) = 0;
  // Overloaded on the first argument alone, an unfolded vertex here and a point body in the next
  // one. A literal null in that place fits both pointer types equally, and the call is rejected as
  // ambiguous.
  virtual long GeomTools_EvalPointLyingOnWire(const QORUnFoldedVertex* iVertex, QORBody* iWire, QOREdge*& oEdge,
                                              QORCurve*& oCurve, QORCrvParam& oParam) = 0;
  virtual long GeomTools_EvalPointLyingOnWire(QORBody* iPoint, QORBody* iWire, QOREdge*& oEdge, QORCurve*& oCurve,
                                              QORCrvParam& oParam) = 0;
  virtual long GeomTools_AppendPoints(QORGeoFactory* iFactory, QORBody*& ioBody, const QORMathSetOfPointsND& iPoints,
                                      const char* iName) = 0;  // accepted, without effect
  virtual void GeomTools_IsSetOfPointTwisted(QORGeoFactory* iFactory, const QORMathSetOfPointsND& iPoints,
                                             QORRawCollint& ioTwists) = 0;
  // Coordinate and value are an int and a double side by side. Given as 2.7 and 1 by mistake, they
  // would convert to coordinate 2 and value 1.0.
  virtual long GeomTools_Bracket(const QORMathSetOfPointsND& iSet, int iCoordinate, double iValue, int& oIndex,
                                 double iTolerance) = 0;
  virtual QORPGMUnFoldedAeroGeomTools* CreateUnFoldedAeroGeomTools() = 0;  // the caller's
  virtual void JournalTools_DumpVUXJournal(const QORUnicodeString& iTitle, QORVUXJournalList* iJournal) = 0;
  // For several results. It has no type argument, whereas the overload for one result lets the
  // caller choose the type.
  virtual long JournalTools_FormatJournal(QORBody* iInput, const QORListPtrQORBody& iResults,
                                          QORVUXJournalList* ioJournal) = 0;
  // Leaving out iType passes Modification. An override should repeat that default, because the
  // static type of the call decides which default is used.
  virtual long JournalTools_FormatJournal(QORBody* iInput, QORBody* iResult, QORVUXJournalList* ioJournal,
                                          QORVUXJournal::Type iType = QORVUXJournal::Modification) = 0;
  virtual long JournalTools_FormatJournalByHomogenization(QORBody* iInput, QORBody* iResult,
                                                          QORVUXJournalList* ioJournal,
                                                          QORVUXJournal::Type iType = QORVUXJournal::Modification) = 0;
  // The order is from, to, support. JournalTools_FormatProjectJournalCx2 takes from, support, to,
  // so the arguments cannot be copied from one call to the other.
  virtual long JournalTools_FormatProjectJournal(QORBody* iFrom, QORBody* iTo, QORBody* iSupport,
                                                 QORVUXJournalList* ioJournal) = 0;
  virtual long JournalTools_RemoveInfoJournalAfterCleanCurve(QORVUXJournalList* ioJournal, int iVertices) = 0;
  virtual long JournalTools_RemoveNoPertinentItems(QORBody* iInput, QORVUXJournalList* ioJournal) = 0;
  virtual long ToolkitUtilities_DistanceTo(const QORMathBox& iBox1, const QORMathBox& iBox2, double& oDistance) = 0;
  virtual long ToolkitUtilities_CalcWireLength(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire,
                                               double& oLength) = 0;
  // Set the variable to 0 before the first wire. Wires of length 30 and 12 measured one after the
  // other then leave 42, and a leftover value would be counted in.
  virtual long ToolkitUtilities_CalcWireLength(QORBody* iWire, double& ioLength) = 0;  // adds it to what is given
  // Gives two results, the plane as a body and the vertex as a QORUnFoldedVertex, which
  // GeomTools_EvalPointLyingOnWire accepts directly.
  virtual long ToolkitUtilities_FindEquivalentPointOnWire(QORGeoFactory* iFactory, QORBody* iWire1, QORBody* iWire2,
                                                          QORUnFoldedVertex* iVertex1, QORBody*& oPlane,
                                                          QORUnFoldedVertex*& oVertex2, const QORTopData& iData) = 0;
  virtual long ToolkitUtilities_FollowTopologicalInformations(QORGeoFactory* iFactory, QORBody* iWire,
                                                              QORBody* iStartShell, QORBody* iTargetShell,
                                                              QORBody* iSupport, QORListPtrQORMathSetOfPointsND& ioSets,
                                                              const QORRawCollint& iOrientations, int iLastIndex,
                                                              const QORTopData& iData) = 0;
  // iSetIndex and iAtEnd are both int and adjacent, index first, so a swap compiles.
  virtual long ToolkitUtilities_CreateVertexEdgeTopoConnection(QORGeoFactory* iFactory, QORBody* iBorder,
                                                               QORBody* iSupport,
                                                               QORListPtrQORMathSetOfPointsND& ioSets,
                                                               const QORRawCollint& iOrientations, int iSetIndex,
                                                               int iAtEnd, const QORTopData& iData) = 0;
  // ioImage is a reference to a pointer, so the call may put another body in the caller's
  // variable. Initialise it, and keep a copy of the pointer if the earlier body is still needed.
  virtual long ToolkitUtilities_FollowTopologicalInformationsForVertex(QORGeoFactory* iFactory, QORBody* iPoint,
                                                                       QORBody*& ioImage, QORBody* iStartShell,
                                                                       QORBody* iTargetShell, QORBody* iSupport,
                                                                       const QORTopData& iData) = 0;
  virtual long ToolkitUtilities_CreateVertexOnNearestEdge(QORGeoFactory* iFactory, QORBody* iBorder, QORBody* iSupport,
                                                          QORBody*& ioPoint, const QORTopData& iData) = 0;
  // The list to fill comes first and the source second, against the habit of the other functions.
  virtual long ToolkitUtilities_ExtractPointListFromMacroPoint(QORListPtrQORPoint& ioPoints,
                                                               QORMacroPoint* iMacroPoint) = 0;
  virtual long ToolkitUtilities_SimpleCleanCrvC1(QORBody* iWire) = 0;  // not offered: E_FAIL
  virtual long TopoEval_TangentFromWirePt(QORBody* iWire, QORBody* iPoint, QORMathVector& oTangent) = 0;
  // Has the same argument types in the same order as GeomTools_NoProjectionButDistanceMin, so the
  // choice between the two lies in the name alone.
  virtual long TopoEval_ProjectPointOnWire(QORGeoFactory* iFactory, QORBody* iPoint, QORBody* iWire,
                                           QORBody*& oProjection, const QORTopData& iData) = 0;
  // Both points come first, then both tangents. The tangents are vectors of the type that
  // TopoEval_TangentFromWirePt yields.
  virtual long TopoEval_CreateEdgesOnSupportFromTowPointsAndTangents(QORGeoFactory* iFactory, QORBody* iPoint1,
                                                                     QORBody* iPoint2, const QORMathVector& iTangent1,
                                                                     const QORMathVector& iTangent2, QORBody* iSupport,
                                                                     QORBody*& oWire, const QORTopData& iData) = 0;
  virtual long TopoEval_WireDuplication(QORGeoFactory* iFactory, QORBody* iWire, QORBody*& oWire,
                                        const QORTopData& iData) = 0;
  // Yields a vector and not a number, unlike ToolkitUtilities_DistanceTo.
  virtual long TopoEval_DistanceTo(QORBody* iFrom, QORBody* iTo, QORMathVector& oVector) = 0;
  // ioWire is a reference to a pointer, so the caller's variable itself may be changed. ioBody is
  // a plain pointer: the body can be modified through it, but the caller's pointer stays as it
  // was.
  virtual long TopoEval_ExtremitiesWireMerger(QORGeoFactory* iFactory, QORBody*& ioWire, QORBody* iPoint1,
                                              QORBody* iPoint2, QORBody* ioBody, const QORTopData& iData) = 0;
  virtual QORPGMUnFoldedAeroTopoEval* CreateUnFoldedAeroTopoEval() = 0;  // the caller's
  // With three arguments iShare is 0.5. With only a shell and a normal, the next overload is
  // chosen, and no point comes back.
  virtual long TopoTools_GetShellMathNormal(QORBody* iShell, QORMathPoint& oPoint, QORMathDirection& oNormal,
                                            double iShare = 0.5) = 0;
  virtual long TopoTools_GetShellMathNormal(QORBody* iShell, QORMathDirection& oNormal) = 0;
  virtual long TopoTools_GetShellMathNormalAtVertex(QORBody* iShell, const QORMathPoint& iPoint,
                                                    QORMathDirection& oNormal, QORMathPoint& oOnShell) = 0;
  // The point is in-out and may be moved by the call. Pass a copy when the starting position is
  // needed afterwards.
  virtual long TopoTools_FindGeometricSupportFromPoint(QORGeoFactory* iFactory, const QORTopData& iData,
                                                       QORMathPoint& ioPoint, QORBody* iShell, QORFace*& oFace,
                                                       QORSurParam& oParam) = 0;
  // There is no status, so set both outputs to null first and test them after the call.
  virtual void TopoTools_FindGeometricSurfaceFromTopology(QORCell* iFace, QORSurface*& oSurface, QORFace*& oFace) = 0;
  virtual long TopoTools_MiddlePointOnWire(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire,
                                           QORBody*& oPoint) = 0;
  virtual long TopoTools_FindLyingOnSupportFromBody(QORCell* iCell, QORBody* iBody, QORListPtrQORCell& ioEdges) = 0;
  // The list is in-out. Hand over an empty one when only the cells of this call are wanted.
  virtual long TopoTools_FindBorderCellsFromBody(QORBody* iBody, QORListPtrQORCell& ioEdges) = 0;
  virtual long TopoTools_GetClosestProjection(QORGeoFactory* iFactory, QORBody* iBody, QORBody* iSupport,
                                              QORBody*& oProjection, const QORTopData& iData, double iMaxDistance) = 0;
  virtual long TopoTools_BuildSurfaceOffsetApproxim(QORGeoFactory* iFactory, double iOffset, QORBody* iShell,
                                                    QORBody*& oResult, const QORTopData& iData) = 0;
  virtual long TopoTools_ShellExtrapolation(QORGeoFactory* iFactory, QORBody* iShell, QORBody* iWire, QORBody*& oResult,
                                            const QORTopData& iData) = 0;
  // The bool answers yes or no and is not a status. Tested with SUCCEEDED, both false (0) and true
  // (1) would count as success.
  virtual bool TopoTools_IsPlane(QORBody* iShell, QORMathPlane& oPlane) = 0;
  virtual long TopoTools_ShellExtrapolationImpl(QORGeoFactory* iFactory, QORBody* iShell, QORBody* iWire,
                                                QORBody*& oResult, const QORTopData& iData) = 0;
  virtual long TopoTools_LayDownOAU(QORGeoFactory* iFactory, QORBody* iBody, QORBody* iSupport, QORBody*& oResult,
                                    const QORTopData& iData) = 0;
  // Works on the caller's list in place and returns nothing, so copy the list first if the full
  // set of cells is needed later.
  virtual void TopoTools_KeepOnlyNoTangentEdge(const QORMathVector& iDirection, QORListPtrQORCell& ioCells) = 0;
  virtual long TopoTools_ExtrapolSkin(QORGeoFactory* iFactory, QORBody* iShell, const QORListPtrQOREdge& iEdges,
                                      QORBody*& oResult, const QORTopData& iData) = 0;
  // Takes the same arguments as CreateTopShellGenericTransfer of the other builder but returns the
  // QORIPGMTopShellUnfold interface.
  virtual QORIPGMTopShellUnfold* CreateTopFrFShellUnfoldTransfer(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                 QORBody* iFolded, QORBody* iFlat,
                                                                 const QORListPtrQORFace& iFoldedFaces,
                                                                 const QORListPtrQORFace& iFlatFaces) = 0;
  virtual QORIPGMTopShellUnfold* CreateTopFrFShellUnfold(QORGeoFactory* iFactory, const QORTopData& iData,
                                                         QORBody* iShell,
                                                         QORBody* iReserved) = 0;  // the last one is without effect
  virtual const QORString* GetHybridVariableOffsetOpeId() = 0;
  virtual QORIPGMHybridVariableOffsetOpe* CreateTopHybridVariableOffset(const QORTopData& iData,
                                                                        QORBody* iBaseSurface) = 0;
  virtual QORIPGMTopUnFoldedAeroOperator* CreateTopUnFoldedAeroOperator(QORGeoFactory* iFactory,
                                                                        const QORTopData& iData) = 0;
  virtual void ToolkitUtilities_MaxWireCurvature(QORBody* iWire, double& oCurvature, const QORTopData& iData) = 0;
  virtual bool TopoTools_GetPlaneSurface(QORBody* iShell, QORSurface*& oSurface, double& oScale) = 0;
  virtual bool TopoTools_GetLineCurve(QORBody* iWire, QORCurve*& oCurve) = 0;
  virtual QORIPGMFuzzyTopoSimplifyOper* CreateFuzzyTopoSimplifyOper(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                    QORBody* iSkin, double iDeviation) = 0;
  // The list form takes no deviation, while the form for a single skin requires one.
  virtual QORIPGMFuzzyTopoSimplifyOper* CreateFuzzyTopoSimplifyOper(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                    const QORListPtrQORBody* iSkins) = 0;
  virtual const QORString* GetFuzzySurfaceOffsetOperId() = 0;
  // Neither deviation nor offset is given at creation, though the memory estimate for this
  // operator asks for both.
  virtual QORIPGMFuzzySurfaceOffsetOper* CreateFuzzySurfaceOffsetOper(const QORTopData& iData, QORBody* iSkin) = 0;
  // Answers in terms of the shell, with a face, a surface and a surface parameter, where
  // GeomTools_EvalPointLyingOnWire gives an edge, a curve and a curve parameter.
  virtual long GeomTools_EvalPointLyingOnWireLyingOnShell(QORBody* iPoint, QORBody* iWire, QORBody* iShell,
                                                          QORFace*& oFace, QORSurface*& oSurface,
                                                          QORSurParam& oParam) = 0;
  virtual void JournalTools_FormatProjectJournalCx2(QORBody* iFrom, QORBody* iSupport, QORBody* iTo,
                                                    QORVUXJournalList* ioJournal) = 0;
  // iType is a bare unsigned. Journal types such as QORVUXJournal::Modification convert to it
  // silently, so a value meant for JournalTools_SuppresItemTypeFromJournal also compiles here.
  virtual void JournalTools_SuppresGeometricTypeFromJournalItem(QORVUXJournalList* ioJournal, unsigned iType) = 0;
  virtual void JournalTools_SuppresItemTypeFromJournal(QORVUXJournalList* ioJournal, QORVUXJournal::Type iType) = 0;
  // Needs only the configuration, the skin and two numbers, so the estimate can be asked for
  // before an operator exists.
  virtual int GetFuzzySurfaceOffsetOperMemoryGuess(QORSoftwareConfiguration* iConfiguration, QORBody* iSkin,
                                                   double iDeviation, double iOffset) = 0;  // of an exact rough offset
  virtual long TopoTools_ClosestProjectionWithOutAddingCells(QORGeoFactory* iFactory, QORBody* iBody, QORBody* iSupport,
                                                             QORBody*& oProjection, const QORTopData& iData,
                                                             double iMaxDistance, unsigned char iClean) = 0;
  // The grid and the two knot vectors are of the types that GetGridOfPoints and GetKnotVectors
  // yield on QORIPGMTopNupbsSurToGridOperator. A surface can thus be taken apart there, its grid
  // edited, and the result passed in here.
  virtual QORIPGMTopGridToNupbsSurOperator* CreateTopGridToNupbsSurOperator(
      QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, QORCell* iFace,
      const QORMathGridOfPoints& iGrid, const QORKnotVector* iU, const QORKnotVector* iV) = 0;
  virtual QORIPGMTopNupbsSurToGridOperator* CreateTopNupbsSurToGridOperator(QORGeoFactory* iFactory,
                                                                            const QORTopData& iData, QORBody* iBody,
                                                                            QORCell* iFace) = 0;
  virtual int GetFuzzyTopoSimplifyOperMemoryGuess(QORSoftwareConfiguration* iConfiguration, QORBody* iSkin,
                                                  double iDeviation) = 0;
  virtual QORIPGMTopShellExpansion* CreateTopShellExpansion(QORGeoFactory* iFactory, const QORTopData& iData,
                                                            QORBody* iPlating) = 0;
};

/// Outlines, supports for printing, ribs and bosses. Bodies of different models give no envelope.
class QORExport QORIPGMBrantGMAdvItfBldr : public QORBaseUnknown {
  // This builder hands out results in two ways: raw interface pointers, which the caller releases,
  // and QORVar handles, which hold their own reference.
  QORDeclareBuilder(QORIPGMBrantGMAdvItfBldr);

 public:
  // The third argument selects among three overloads: pointer to a list, single body, or list by
  // reference. A literal null there is ambiguous between the two pointer forms.
  virtual QORIPGMTopSilhouette* CreateTopSilhouette(QORGeoFactory* iFactory, const QORTopData& iData,
                                                    const QORListPtrQORBody* iBodies) = 0;
  virtual QORIPGMTopSilhouette* CreateTopSilhouette(QORGeoFactory* iFactory, const QORTopData& iData,
                                                    QORBody* iBody) = 0;
  virtual QORIPGMTopPartingLine* CreateTopPartingLine(QORGeoFactory* iFactory, const QORTopData& iData,
                                                      QORBody* iBody) = 0;
  // This and the two fillet functions after it take the software configuration, whereas
  // CreateMultiConeSupport takes the full QORTopData.
  virtual QORIPGMPrintSetup* CreatePrintSetup(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration) = 0;
  virtual QORIPGMMultiConeSupportFillet* CreateMultiConeSupportFillet(QORGeoFactory* iFactory,
                                                                      QORSoftwareConfiguration* iConfiguration) = 0;
  virtual QORIPGMVolumeSupportFillet* CreateVolumeSupportFillet(QORGeoFactory* iFactory,
                                                                QORSoftwareConfiguration* iConfiguration) = 0;
  // Keep the returned handle in a variable for as long as the interface is used. A raw pointer
  // taken from the temporary holds no reference and may dangle once the statement ends. Do not
  // call Release for the handle's own reference.
  virtual QORVar<QORIPGMMaxTurningEnvelop> CreateMaxTurningEnvelop(const QORListPtrQORBody& iBodies,
                                                                   const QORTopData& iData) = 0;
  virtual QORVar<QORIPGMMaxTurningEnvelop> CreateMaxTurningEnvelop(QORBody* iBody, const QORTopData& iData) = 0;
  virtual QORVar<QORIPGMLowestLine> CreateLowestLine(QORBody* iBody, const QORTopData& iData) = 0;
  // The mesh form needs a factory, while the form that takes a body does without one.
  virtual QORVar<QORIPGMLowestLine> CreateLowestLine(QORGeoFactory* iFactory, QORIPolyMesh* iMesh,
                                                     const QORTopData& iData) = 0;
  virtual QORIPGMMultiConeSupport* CreateMultiConeSupport(QORGeoFactory* iFactory, const QORTopData& iData) = 0;
  virtual QORIPGMRibsBossesAnalyserOper* CreateRibsBossesAnalyserOper(QORBody* iBody, const QORTopData& iData) = 0;
  // Separated from its two overloads above. Where virtual functions are laid out in order of
  // declaration, moving it up would shift the slots of those in between.
  virtual QORIPGMTopSilhouette* CreateTopSilhouette(QORGeoFactory* iFactory, const QORTopData& iData,
                                                    const QORListPtrQORBody& iBodies) = 0;
};

/// The room of a thick sheet taken out of a body.
class QORExport QORIPGMTopologicalOpeGMAdvItfBldr : public QORBaseUnknown {
  QORDeclareBuilder(QORIPGMTopologicalOpeGMAdvItfBldr);

 public:
  virtual const QORString* GetTrimByThickId() = 0;
  // Three bodies of one type follow each other: the sheet to thicken, the body to cut, then the
  // support. Exchanging the first two compiles and reverses which one is cut. The offsets are
  // likewise two plain doubles told apart by position.
  virtual QORIPGMTrimByThick* CreateTrimByThick(const QORTopData& iData, QORBody* iToThick, QORBody* iToTrim,
                                                QORBody* iSupport, double iOffset1, double iOffset2) = 0;
};

/// A finished layer by its builder, for those who hand it to the utilities of layers; the caller's. Null without one.
QORExport QORIPGMMLOLayerInfo* QORPGMCreateMLOLayerInfo(QORBody* iBody, const QORUnicodeString& iName,
                                                        double iMaterialThickness);
