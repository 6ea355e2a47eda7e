#pragma once
// Questions on cells, and small constructions, that all parts of the engine need. Made where it is used:
//
//   QORAutoBaseUtilities(GetOracle(), context).ComputeShellBorderEdges(body, shell, sizes, edges, orientations);
#include "AutoBase/Objects.h"
#include "Geometry/Parameters.h"

class QORTopPropagationEdge;

/// The oracle gives configuration and tolerance; new objects go into the factory of the thread.
class QORExport QORAutoBaseUtilities : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseUtilities);

 public:
  QORAutoBaseUtilities(QORTopOracle* iOracle, QORAutoBaseThreadContext* iContext)
      : QOROracleObject(iOracle), _context(iContext) {}

  // Bodies.
  /// A copy that shares nothing; its edges know the cells of the support that the originals lie on.
  QORBody* CloneWithLyingOn(QORBody* iBody, QORVUXJournalList* ioJournal, QORBody* iSupport = 0);
  void DualCloneWithLyingOn(QORBody* iBody, QORBody*& oClone, QORBody* iSupport, QORBody*& oSupportClone,
                            QORVUXJournalList* ioJournal);
  /// A new body of these very cells, one domain for each connected set of them; without orientations they are made to
  /// agree. Null when there are no cells, or when they make no domains. The domains are appended.
  QORBody* CreateBodyFromCellPack(const QORListPtrQORCell& iCells, const QORRawCollint* iOrientations = 0,
                                  QORListPtrQORDomain* ioDomains = 0);
  QORBody* CreateBodyFromCurve(QORCurve* iCurve, const QORCrvLimits& iLimits, short iOrientation,
                               QORVUXJournalList* ioJournal);  // null when it makes no wire
  QORVertex* CreateVertexInBody(QORBody* ioBody, const QORMathPoint& iPoint);
  /// Without the inner loops that hold one of the edges and bound nothing else.
  QORBody* RemoveInternalLoops(QORBody* iBody, QORVUXJournalList* ioJournal, const QORListPtrQOREdge& iEdges);
  static void ReleaseAttribute(const QORListPtrQORCell& iCells, QORVUXAttrId* iKind);

  // Through journals.
  bool GetEdgesFromFaceThroughCreateAndModify(QORFace* iFace, QORVUXJournalList* iJournal, QORListPtrQOREdge& ioEdges,
                                              bool iOnFaceOnly);
  static QOREdge* FollowCurveWithJournal(QORCurve* iCurve, QORVUXJournalList* iJournal);  // or null

  // Vertices.
  static void GetVertexMathPoint(QORVertex* iVertex, QORMathPoint& oPoint);
  /// Without oFound it must lie on the face.
  void GetVertexGeometryOnFace(QORVertex* iVertex, QORFace* iFace, QORSurParam& oParam, QORSurface** oSurface = 0,
                               bool* oFound = 0) const;
  bool GetVertexNormalOnBody(QORVertex* iVertex, QORBody* iBody, QORMathVector& oNormal) const;  // oriented
  /// The one vertex that all the edges share, else the one at this point; or null.
  static QORVertex* FindVertex(const QORListPtrQOREdge& iEdges, const QORMathPoint& iPoint, double iSquaredTolerance);

  // Edges.
  static void GetCommonBoundingCells(const QORListPtrQORCell& iOnes, const QORListPtrQORCell& iOthers,
                                     QORListPtrQORCell& oCells);
  static void EvalTangent(int iEnd, QOREdge* iEdge, QORMathVector& oTangent);  // end below 1: at its start
  void ComputeInsideDirection(int iEnd, QOREdge* iEdge, QORFace* iFace, QORMathVector& oInside) const;
  bool IsBoundingBoxNotIntersectingFaceLoop(const QORSurLimits& iLimits, QORFace* iFace) const;
  bool TestWetherTwoEdgesHaveSameVertices(QOREdge* iFirst, QOREdge* iSecond, int& oSense) const;
  bool TestWetherTwoEdgesHaveAtLeastOneSameVertex(QOREdge* iFirst, QOREdge* iSecond) const;
  bool TestWetherTwoEdgesHaveACommonVertexAndOneIsIncludedInTheOtherOne(QOREdge* iFirst, QOREdge* iSecond,
                                                                        int& oSense) const;
  static int ComputeEdgeOrientation(QOREdge* iEdge, QORBody* iBody);  // ±1 of a free edge along the border, else 0
  static int ComputeFreeEdgeSide(QOREdge* iEdge, QORBody* iBody);     // 2: it bounds no face
  bool HasFreeBorders(QORBody* iBody, const QORListPtrQORFace& iFaces) const;
  QORTopPropagationEdge* PropagateEdge(QOREdge* iEdge, QORBody* iBody) const;  // the caller's, or null

  // Fillets.
  static bool ReportParamOnFilletSurfaceContact(QORSurface* iSurface, QORCurve* iFrom, const QORCrvParam& iParam,
                                                QORCurve* iTo, QORCrvParam& oParam);
  static bool ReportVertexOnFilletFace(QORFace* iFace, QORVertex* iVertex, QOREdge*& oEdge, QORSurParam& oParam,
                                       QORSurface*& oSurface);

  // Sharpness.
  double ComputeEdgeSharpnessAngle(QOREdge* iEdge, QORFace* iFirst, QORFace* iSecond) const;  // the largest along it
  static int CountAllSharpEdges(QORBody* iBody);
  int CountSharpEdges(QORBody* iBody, QORListPtrQOREdge* oEdges = 0, QORListPtrQORFace* oFirst = 0,
                      QORListPtrQORFace* oSecond = 0, QORRawCollint* ioConvexities = 0) const;
  bool HaveAllEdgesTheSameConvexity(QORBody* iBody, QORShell* iShell, const QORListPtrQOREdge& iEdges, int iConvexity,
                                    bool& oAnySharp) const;

  // Chains; the sizes are those of the chains or groups, one after the other.
  void ComputeShellBorderEdges(QORBody* iBody, QORShell* iShell, QORRawCollint& ioSizes, QORListPtrQOREdge& oEdges,
                               QORRawCollint& oOrientations) const;
  /// With faces, a chain stays on its face as long as it can.
  void OrderOrientedEdges(const QORListPtrQOREdge& iEdges, const QORRawCollint& iOrientations,
                          const QORListPtrQORFace* iFaces, QORRawCollint& ioSizes, QORListPtrQOREdge& oEdges,
                          QORRawCollint& oOrientations) const;
  static void GroupEdgesNonManifold(const QORListPtrQOREdge& iEdges, QORListPtrQOREdge& oEdges, QORRawCollint& oSizes);

  // Sets of faces.
  static void RetrieveInnerEdges(const QORListPtrQORFace& iFaces, QORListPtrQOREdge& oEdges);  // between two of them
  static bool IsFaceListInsideListOfFaceList(const QORListPtrQORFace& iFaces, const QORListPtrListPOfQORFace& iLists);
  void PropagateFace(QORFace* iFace, QORBody* iBody, QORListPtrQORFace& oFaces, int iConvexity,
                     const QORListPtrQORFace* iExcluded = 0) const;
  void PropagateFaceList(const QORListPtrQORFace& iFaces, QORBody* iBody, QORListPtrQORFace& oFaces,
                         int iConvexity) const;
  long ExpandFaceList(const QORListPtrQORFace& iFaces, QORListPtrQORFace& oFaces, QORBody* iBody) const;
  void DualExpandFaceList(const QORListPtrQORFace& iFirst, const QORListPtrQORFace& iSecond, QORListPtrQORFace& oFirst,
                          QORListPtrQORFace& oSecond, QORBody* iBody) const;
  /// New lists, the caller's. Components whose sharp inner edges all have the convexity, and those with others, too.
  void DetectConvexOrConcaveComponentsOfBody(QORBody* iBody, int iConvexity, QORListPtrListPOfQORFace& oUniform,
                                             QORListPtrListPOfQORFace& ioMixed, const QORListPtrQORFace& iToSkip,
                                             const QORListPtrListPOfQORFace& iKnown) const;

 private:
  QORGeoFactory* GetFactory() const { return QORVUXCheck(QORVUXCheck(_context)->GetFactory()); }
  QORAutoBaseThreadContext* _context;
};
