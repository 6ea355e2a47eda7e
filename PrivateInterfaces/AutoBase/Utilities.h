#pragma once
// Questions on cells, and small constructions, that all parts of the engine need. Made where it is used:
//
//   QORBody* const part = QORAutoBaseUtilities(GetOracle(), context).CreateBodyFromCellPack(faces);
#include "AutoBase/Objects.h"
#include "Geometry/Parameters.h"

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

  // Vertices.
  static void GetVertexMathPoint(QORVertex* iVertex, QORMathPoint& oPoint);
  /// Without oFound it must lie on the face.
  void GetVertexGeometryOnFace(QORVertex* iVertex, QORFace* iFace, QORSurParam& oParam, QORSurface** oSurface = 0,
                               bool* oFound = 0) const;
  bool GetVertexNormalOnBody(QORVertex* iVertex, QORBody* iBody, QORMathVector& oNormal) const;  // oriented

  // Edges.
  bool TestWetherTwoEdgesHaveSameVertices(QOREdge* iFirst, QOREdge* iSecond, int& oSense) const;
  bool TestWetherTwoEdgesHaveACommonVertexAndOneIsIncludedInTheOtherOne(QOREdge* iFirst, QOREdge* iSecond,
                                                                        int& oSense) const;
  static int ComputeEdgeOrientation(QOREdge* iEdge, QORBody* iBody);  // ±1 of a free edge along the border, else 0

  // Chains; the sizes are those of the chains, one after the other.
  void ComputeShellBorderEdges(QORBody* iBody, QORShell* iShell, QORRawCollint& ioSizes, QORListPtrQOREdge& oEdges,
                               QORRawCollint& oOrientations) const;
  /// With faces, a chain stays on its face as long as it can.
  void OrderOrientedEdges(const QORListPtrQOREdge& iEdges, const QORRawCollint& iOrientations,
                          const QORListPtrQORFace* iFaces, QORRawCollint& ioSizes, QORListPtrQOREdge& oEdges,
                          QORRawCollint& oOrientations) const;

  // Sharpness.
  static int CountAllSharpEdges(QORBody* iBody);
  /// With the faces on their sides, and +1 or -1 where the edge is convex or concave.
  int CountSharpEdges(QORBody* iBody, QORListPtrQOREdge* oEdges, QORListPtrQORFace* oFirst, QORListPtrQORFace* oSecond,
                      QORRawCollint* ioConvexities) const;

 private:
  QORGeoFactory* GetFactory() const { return QORVUXCheck(QORVUXCheck(_context)->GetFactory()); }
  QORAutoBaseThreadContext* _context;
};
