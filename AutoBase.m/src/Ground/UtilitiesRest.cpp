/*
 * Defines members of QORAutoBaseUtilities that do no work: each passes straight to
 * QORAutoBaseNotBuilt, reads none of its arguments and assigns none of its outputs. Those with a
 * result have no return statement, so they rely on that call not coming back; in C++, running off
 * the end of such a function is undefined. Several of these members also have working bodies in
 * UtilitiesEdges.cpp and UtilitiesPlaces.cpp. A program may hold one definition of each, so
 * whoever adds a working body elsewhere has to take the entry here out of the same build.
 */
#include "AutoBase/Utilities.h"

#include "NotBuilt.h"

// No clone is made and ioJournal gets no entry before the call stops.
QORBody* QORAutoBaseUtilities::CloneWithLyingOn(QORBody* iBody, QORVUXJournalList* ioJournal, QORBody* iSupport) {
  QORAutoBaseNotBuilt();
}
// The clones would come back through oClone and oSupportClone, which stay unassigned, so a caller
// must not read them after a failure.
void QORAutoBaseUtilities::DualCloneWithLyingOn(QORBody* iBody, QORBody*& oClone, QORBody* iSupport,
                                                QORBody*& oSupportClone, QORVUXJournalList* ioJournal) {
  QORAutoBaseNotBuilt();
}
QORBody* QORAutoBaseUtilities::CreateBodyFromCurve(QORCurve* iCurve, const QORCrvLimits& iLimits, short iOrientation,
                                                   QORVUXJournalList* ioJournal) {
  QORAutoBaseNotBuilt();
}
// ioBody is not changed: control leaves before a vertex could be added.
QORVertex* QORAutoBaseUtilities::CreateVertexInBody(QORBody* ioBody, const QORMathPoint& iPoint) {
  QORAutoBaseNotBuilt();
}
QORBody* QORAutoBaseUtilities::RemoveInternalLoops(QORBody* iBody, QORVUXJournalList* ioJournal,
                                                   const QORListPtrQOREdge& iEdges) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseUtilities::ReleaseAttribute(const QORListPtrQORCell& iCells, QORVUXAttrId* iKind) {
  QORAutoBaseNotBuilt();
}
// ioEdges keeps the edges it came with, and no false is returned to say that none were found.
bool QORAutoBaseUtilities::GetEdgesFromFaceThroughCreateAndModify(QORFace* iFace, QORVUXJournalList* iJournal,
                                                                  QORListPtrQOREdge& ioEdges, bool iOnFaceOnly) {
  QORAutoBaseNotBuilt();
}
QOREdge* QORAutoBaseUtilities::FollowCurveWithJournal(QORCurve* iCurve, QORVUXJournalList* iJournal) {
  QORAutoBaseNotBuilt();
}
// PlaceOf in UtilitiesEdges.cpp goes through this member, so with this definition the comparisons
// of edge ends there stop at their first vertex.
void QORAutoBaseUtilities::GetVertexMathPoint(QORVertex* iVertex, QORMathPoint& oPoint) { QORAutoBaseNotBuilt(); }
// oFound is not set to false, so this does not look like a vertex that is merely off the face.
void QORAutoBaseUtilities::GetVertexGeometryOnFace(QORVertex* iVertex, QORFace* iFace, QORSurParam& oParam,
                                                   QORSurface** oSurface, bool* oFound) const {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseUtilities::GetVertexNormalOnBody(QORVertex* iVertex, QORBody* iBody, QORMathVector& oNormal) const {
  QORAutoBaseNotBuilt();
}
// Does not yield the null that the version in UtilitiesPlaces.cpp uses for no vertex or an
// ambiguous one.
QORVertex* QORAutoBaseUtilities::FindVertex(const QORListPtrQOREdge& iEdges, const QORMathPoint& iPoint,
                                            double iSquaredTolerance) {
  QORAutoBaseNotBuilt();
}
// oCells is neither filled nor emptied.
void QORAutoBaseUtilities::GetCommonBoundingCells(const QORListPtrQORCell& iOnes, const QORListPtrQORCell& iOthers,
                                                  QORListPtrQORCell& oCells) {
  QORAutoBaseNotBuilt();
}
// ComputeInsideDirection in UtilitiesPlaces.cpp starts from this tangent, so it depends on a
// working body.
void QORAutoBaseUtilities::EvalTangent(int iEnd, QOREdge* iEdge, QORMathVector& oTangent) { QORAutoBaseNotBuilt(); }
void QORAutoBaseUtilities::ComputeInsideDirection(int iEnd, QOREdge* iEdge, QORFace* iFace,
                                                  QORMathVector& oInside) const {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseUtilities::IsBoundingBoxNotIntersectingFaceLoop(const QORSurLimits& iLimits, QORFace* iFace) const {
  QORAutoBaseNotBuilt();
}
// oSense is not even reset to 0, unlike in the working version.
bool QORAutoBaseUtilities::TestWetherTwoEdgesHaveSameVertices(QOREdge* iFirst, QOREdge* iSecond, int& oSense) const {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseUtilities::TestWetherTwoEdgesHaveAtLeastOneSameVertex(QOREdge* iFirst, QOREdge* iSecond) const {
  QORAutoBaseNotBuilt();
}
// Here too oSense keeps its earlier value.
bool QORAutoBaseUtilities::TestWetherTwoEdgesHaveACommonVertexAndOneIsIncludedInTheOtherOne(QOREdge* iFirst,
                                                                                            QOREdge* iSecond,
                                                                                            int& oSense) const {
  QORAutoBaseNotBuilt();
}
// ComputeShellBorderEdges in UtilitiesEdges.cpp calls this for every border edge, outside its
// QORTry, so a throw from here would pass through to its caller.
int QORAutoBaseUtilities::ComputeEdgeOrientation(QOREdge* iEdge, QORBody* iBody) { QORAutoBaseNotBuilt(); }
int QORAutoBaseUtilities::ComputeFreeEdgeSide(QOREdge* iEdge, QORBody* iBody) { QORAutoBaseNotBuilt(); }
bool QORAutoBaseUtilities::HasFreeBorders(QORBody* iBody, const QORListPtrQORFace& iFaces) const {
  QORAutoBaseNotBuilt();
}
QORTopPropagationEdge* QORAutoBaseUtilities::PropagateEdge(QOREdge* iEdge, QORBody* iBody) const {
  QORAutoBaseNotBuilt();
}
// Not the same as a false result, which in the working version means unsuitable input or no
// crossing.
bool QORAutoBaseUtilities::ReportParamOnFilletSurfaceContact(QORSurface* iSurface, QORCurve* iFrom,
                                                             const QORCrvParam& iParam, QORCurve* iTo,
                                                             QORCrvParam& oParam) {
  QORAutoBaseNotBuilt();
}
// oEdge and oSurface are not cleared to null here, though the working version does so first.
bool QORAutoBaseUtilities::ReportVertexOnFilletFace(QORFace* iFace, QORVertex* iVertex, QOREdge*& oEdge,
                                                    QORSurParam& oParam, QORSurface*& oSurface) {
  QORAutoBaseNotBuilt();
}
double QORAutoBaseUtilities::ComputeEdgeSharpnessAngle(QOREdge* iEdge, QORFace* iFirst, QORFace* iSecond) const {
  QORAutoBaseNotBuilt();
}
int QORAutoBaseUtilities::CountAllSharpEdges(QORBody* iBody) { QORAutoBaseNotBuilt(); }
// The optional lists are not touched, whether or not the caller passes them.
int QORAutoBaseUtilities::CountSharpEdges(QORBody* iBody, QORListPtrQOREdge* oEdges, QORListPtrQORFace* oFirst,
                                          QORListPtrQORFace* oSecond, QORRawCollint* ioConvexities) const {
  QORAutoBaseNotBuilt();
}
// oAnySharp is left unassigned, so it needs a value of its own before the call if it is read after
// a failure.
bool QORAutoBaseUtilities::HaveAllEdgesTheSameConvexity(QORBody* iBody, QORShell* iShell,
                                                        const QORListPtrQOREdge& iEdges, int iConvexity,
                                                        bool& oAnySharp) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseUtilities::ComputeShellBorderEdges(QORBody* iBody, QORShell* iShell, QORRawCollint& ioSizes,
                                                   QORListPtrQOREdge& oEdges, QORRawCollint& oOrientations) const {
  QORAutoBaseNotBuilt();
}
// The working version checks the list sizes before anything else; here mismatched lists go
// unnoticed.
void QORAutoBaseUtilities::OrderOrientedEdges(const QORListPtrQOREdge& iEdges, const QORRawCollint& iOrientations,
                                              const QORListPtrQORFace* iFaces, QORRawCollint& ioSizes,
                                              QORListPtrQOREdge& oEdges, QORRawCollint& oOrientations) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseUtilities::GroupEdgesNonManifold(const QORListPtrQOREdge& iEdges, QORListPtrQOREdge& oEdges,
                                                 QORRawCollint& oSizes) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseUtilities::RetrieveInnerEdges(const QORListPtrQORFace& iFaces, QORListPtrQOREdge& oEdges) {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseUtilities::IsFaceListInsideListOfFaceList(const QORListPtrQORFace& iFaces,
                                                          const QORListPtrListPOfQORFace& iLists) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseUtilities::PropagateFace(QORFace* iFace, QORBody* iBody, QORListPtrQORFace& oFaces, int iConvexity,
                                         const QORListPtrQORFace* iExcluded) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseUtilities::PropagateFaceList(const QORListPtrQORFace& iFaces, QORBody* iBody, QORListPtrQORFace& oFaces,
                                             int iConvexity) const {
  QORAutoBaseNotBuilt();
}
// No count or status comes back, and oFaces stays as it was.
long QORAutoBaseUtilities::ExpandFaceList(const QORListPtrQORFace& iFaces, QORListPtrQORFace& oFaces,
                                          QORBody* iBody) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseUtilities::DualExpandFaceList(const QORListPtrQORFace& iFirst, const QORListPtrQORFace& iSecond,
                                              QORListPtrQORFace& oFirst, QORListPtrQORFace& oSecond,
                                              QORBody* iBody) const {
  QORAutoBaseNotBuilt();
}
// ioMixed keeps its earlier contents and oUniform is not emptied.
void QORAutoBaseUtilities::DetectConvexOrConcaveComponentsOfBody(QORBody* iBody, int iConvexity,
                                                                 QORListPtrListPOfQORFace& oUniform,
                                                                 QORListPtrListPOfQORFace& ioMixed,
                                                                 const QORListPtrQORFace& iToSkip,
                                                                 const QORListPtrListPOfQORFace& iKnown) const {
  QORAutoBaseNotBuilt();
}
