#pragma once
// The operators as functions. What takes a persistent body runs them in the infrastructure of the context and gives a
// new persistent body whose cells keep their names; null when there is no result. A journal may be missing.
#include "Maths/Boxes.h"
#include "Maths/PointVector.h"
#include "Meshes/Tessellation.h"
#include "Operators/Domains.h"
#include "Persistence/PersistentCell.h"
#include "Topology/CellTables.h"

class QORCrvLimits;
class QORTopHealOperator;
class QORkyvPersistentContext;

class QORExport QORTopLightUtil {
 public:
  /// The body itself when all of it is taken.
  static QORPersistentBody* CallExtractCells(QORPersistentBody* iBody, const QORListPtrQORCell& iCells,
                                             QORkyvPersistentContext* iContext, short = 0,
                                             QORListPtrQORDomain* ioDomains = 0, QORVUXJournalList* ioJournal = 0);
  static QORBody* CallExtractCells(QORSoftwareConfiguration* iConfiguration, QORBody* iBody,
                                   const QORFaceHashTable& iFaces);
  static QORPersistentBody* CallAssembleShell(const QORListPtrQORPersistentBody& iBodies,
                                              QORkyvPersistentContext* iContext, int = 0, double iTolerance = 0,
                                              int = 0, int = 1, int = 1, int = 0);
  static QORPersistentBody* CallAssembleShell(const QORListPtrQORBody& iBodies, QORkyvPersistentContext* iContext,
                                              int = 0, double iTolerance = 0, int = 0, int = 1, int = 1, int = 0);
  /// The operator is the caller's, for its questions.
  static QORPersistentBody* CallHealingTopo(QORPersistentBody* iBody, QORkyvPersistentContext* iContext,
                                            QORVUXJournalList* ioJournal, QORTopHealOperator*& oOperator);
  static QORPersistentBody* CallIntersect(QORPersistentBody* iBody1, QORPersistentBody* iBody2,
                                          QORkyvPersistentContext* iContext, QORVUXJournalList* ioJournal = 0, int = 0,
                                          int = 0);
  static QORPersistentBody* CallHybSplit(QORPersistentBody* iShell, QORPersistentBody* iWire,
                                         QORkyvPersistentContext* iContext, const QORListPtrQORCell& iToRemove,
                                         const QORListPtrQORCell& iToKeep, const double* iTolerance = 0,
                                         QORVUXJournalList* ioJournal = 0);
  static QORPersistentBody* CallHybProject(QORPersistentBody* iBody, QORPersistentBody* iSupport,
                                           const QORMathDirection* iDirection, QORkyvPersistentContext* iContext,
                                           double iTolerance, QORVUXJournalList* ioJournal = 0);
  static QORBody* CreateBodyFromLine(QORGeoFactory* iFactory, QORSoftwareConfiguration*, QORCurve* iLine);
  static int CallBodyChecker_DebugMode(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                       QORBody* iBody);  // 0 valid
};

class QORExport QORkyvModifyFaceUtil {
 public:
  static QORPersistentBody* CallCompatible(QORkyvPersistentContext* iContext,
                                           const QORListPtrQORPersistentBody& iBodies,
                                           QORVUXJournalList* ioJournal = 0);
  static QORPersistentBody* CallAssembleShell(const QORListPtrQORPersistentBody& iBodies,
                                              QORkyvPersistentContext* iContext, const double* iTolerance = 0);
  static QORPersistentBody* CallDisconnect(QORPersistentBody* iShell, QORPersistentBody* iWire,
                                           QORkyvPersistentContext* iContext, QORVUXJournalList* ioJournal = 0);
  static QORPersistentBody* CallMultiBodyMerger(QORkyvPersistentContext* iContext, const QORListPtrQORBody& iBodies,
                                                int = 0);
  static QORPersistentBody* CallNewBooleanUnion(QORPersistentBody* iBody1, QORPersistentBody* iBody2,
                                                QORkyvPersistentContext* iContext, int = 1,
                                                QORVUXJournalList* ioJournal = 0, int = 0);
  static QORPersistentBody* CallNewBooleanDiff(QORPersistentBody* iBody1, QORPersistentBody* iBody2,
                                               QORkyvPersistentContext* iContext, int = 1,
                                               QORVUXJournalList* ioJournal = 0, int = 0);
  static QORPersistentBody* CallRemoveFace(QORPersistentBody* iBody, const QORListPtrQORFace& iFaces,
                                           QORkyvPersistentContext* iContext, int = 0, int = 0);  // the gap closed
  static QORPersistentBody* CallRemoveFacesInShell(QORPersistentBody* iBody, const QORListPtrQORFace& iFaces,
                                                   QORkyvPersistentContext* iContext, int = 0, int = 0);  // left open
  static QORPersistentBody* CallFillWire(QORPersistentBody* iClosedWire, QORkyvPersistentContext* iContext, int = 1);
  static QORBody* CallCloseOperator(QORBody* iSkin, QORSoftwareConfiguration* iConfiguration, QORGeoFactory* iFactory);
  static QORPersistentBody* CallInvertShellOrientation(QORPersistentBody* iBody, QORkyvPersistentContext* iContext);
  /// True: no face of the result crosses another one. Else the pairs, side by side.
  static bool CheckResultWithAutoCheck(QORPersistentBody* iResult, QORPersistentBody* iInput,
                                       QORkyvPersistentContext* iContext, QORListPtrQORCell& ioClashing, int = 1,
                                       int = 0);
  /// Side of the surface normal in the shell: -1 when the oriented normal is its opposite.
  static short ComputeOrientationSurfaceVsShell(QORFace* iFace, QORPersistentBody* iBody, QORkyvPersistentContext* = 0);
  static long ComputeOrientedBoxForBody(QORkyvPersistentContext* iContext, QORBody* iBody, QORMathOBB& oBox,
                                        double iFactor = 1.0, double iMargin = 0.0);
};

class QORExport QORkyvXTrimUtil {
 public:
  static void GetBorderedFaces(QORBody* iBody, QOREdge* iEdge, QORListPtrQORFace& ioFaces, int = 0);
  static void GetExternalEdges(QORPersistentBody* iBody, QORListPtrQOREdge& ioEdges);  // free borders
  /// Those across the edges of the faces, without these.
  static void FindAdjacentFacesToListOfFaces(QORkyvPersistentContext* iContext, QORBody* iBody,
                                             const QORListPtrQORFace& iFaces, QORListPtrQORFace& ioAdjacent);
  static void GetResultCellsInJournal(QORVUXJournalList* iJournal, const QORRawCollint& iTypes,
                                      QORListPtrQORCell& ioCells);  // last objects of these types

  /// One persistent body for each domain of that dimension; itself when it has one only.
  static long ExplodePersistentBodyByDomains(QORkyvPersistentContext* iContext, QORPersistentBody* iBody,
                                             QORListPtrQORPersistentBody& ioBodies,
                                             QORListPtrQORBody* ioKernelBodies = 0, short iDimension = -1);
  static long ExplodePBodyByDomains(QORkyvPersistentContext* iContext, QORPersistentBody* iBody,
                                    QORListPtrQORPersistentBody& ioBodies, short iDimension = -1);
  /// The wire of the two laid down on the other. The diagnostic is a QORLayDownDiagnostic.
  static QORPersistentBody* ComputeLayDown(QORkyvPersistentContext* iContext, QORPersistentBody* iBody1,
                                           QORPersistentBody* iBody2, double iTolerance, int& oDiagnostic);

  /// Points inside the face, on a grid of about density² points.
  static void ComputeSamples(QORFace* iFace, int iDensity, QORListValQORMathPoint& ioPoints);
  /// Ranks of the points that lie on the face.
  static void ComputePositionPtFace(QORkyvPersistentContext* iContext, QORFace* iFace,
                                    const QORListValQORMathPoint& iPoints, QORRawCollint& ioPositions, QORSurface* = 0,
                                    double iTolerance = 0);
  /// At these cells, everywhere without any. 0 with a null body: nothing to heal.
  static int RunTopHealing(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORBody* iBody,
                           QORBody*& oHealed, const QORListPtrQOREdge& iEdges, const QORListPtrQORVertex& iVertices,
                           const double* iTolerance = 0, QORVUXJournalList* ioJournal = 0);
};

/// Each gives 0 when done.
class QORExport QORSurfacicTopoTools {
 public:
  static long CreateTopWire(QORGeoFactory* iFactory, const QORTopData& iData, int iNumber, QORCurve* const* iCurves,
                            const QORCrvLimits* iLimits, const short* iDirections, QORBody*& oWire);
  /// One face inside closed loops of curves on a surface, the first one outside, the others holes. Each edge is made
  /// from its curve.
  static long CreateMonoFaceBodyByTopSkin(QORGeoFactory* iFactory, const QORTopData& iData, QORSurface* iSurface,
                                          QORCurve* const* iCurves, const QORCrvLimits* iLimits,
                                          const short* iDirections, const QORRawCollint& iCurvesPerLoop,
                                          QORBody*& oBody);
  static long GetBoundary(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, QORBody*& oBoundary);
  static long ComputeWireLenght(QORGeoFactory* iFactory, QORSoftwareConfiguration*, QORDomain* iWire, double& oLength);
  static long CreateLocalTopDataWithJournal(QORSoftwareConfiguration* iConfiguration, QORTopData*& oData,
                                            QORVUXJournalList*& oJournal);  // both the caller's
  /// Answers as TesselateInCl does. The mesh is the caller's, null when there is none.
  static long TesselateBody(QORBody* iBody, QORIPolyFactory* iMeshes, QORSoftwareConfiguration* iConfiguration,
                            const QORTessSettings& iSettings, QORIPolyMesh*& oMesh,
                            QORTessPolyMeshVertexAttributeLayer* ioLayer = 0);
};
