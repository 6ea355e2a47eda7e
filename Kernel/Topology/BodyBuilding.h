#pragma once
// Bodies out of cells: with the very same ones, with copies, with moved copies; and lists of cells in streams.
#include <memory>

#include "Base/TopData.h"
#include "Geometry/Parameters.h"
#include "Topology/AnyCells.h"
#include "Topology/Body.h"

class QORCellCopier;
class QORMathStream;
class QORMathTransformation;
class QORMathVector;
class QORSoftwareConfiguration;

// New bodies of existing cells, which they share; the caller's.

/// One shell, also of faces that do not touch; without orientations all 1.
QORExport QORBody* CreateBodyMonoShellMultiFace(const QORListPtrQORFace& iFaces, const QORRawCollint& iOrientations,
                                                QORGeoFactory* iFactory, int = 0);
QORExport QORBody* CreateBodyFromEdges(QORGeoFactory* iFactory, const QORListPtrQOREdge& iEdges);  // chains as wires
QORExport QORBody* CreateBodyMonoVertex(QORVertex* iVertex, int = 1);
/// Removes the bodies with later tags that the run of this thread has made, but for one, and the cells and geometry of
/// it that nothing uses. They stay while others work on the factory: these may share their cells.
QORExport void QORRemoveBodiesOfRun(QORGeoFactory* ioFactory, unsigned iTag, const QORBody* iKept);
/// Orientation of a face in the first shell that was made of it; 1 without one.
QORExport short GetOrientationInFirstShell(QORFace* iFace);

/// Fills a body with a copy of another one, or of a cell: body->CreateDuplicator(source, data).
class QORExport QORSmartBodyDuplicator {
 public:
  QORSmartBodyDuplicator(QORBody* ioTarget, QORGeometry* iBodyOrCell, const QORTopData& iData);
  ~QORSmartBodyDuplicator();
  void SetFullDuplication(int iOn) { _mode = iOn ? All : Domains; }  // off: new domains of the same cells
  long Run();                                                        // reports each cell → its copy as a 23
  QORCell* GetImage(QORCell* iCell) const;                           // the cell itself while it is shared

 private:
  friend QORExport void QORSmartBodyDuplicator_ForbidOptimizedInCaseOfNoTouch(QORSmartBodyDuplicator*);
  void Report() const;
  enum { Domains, Cells, All } _mode = Domains;
  QORBody* _target;
  QORGeometry* _source;
  QORTopData _data;
  std::unique_ptr<QORCellCopier> _copier;
};
/// New cells, on the same curves and surfaces.
QORExport void QORSmartBodyDuplicator_ForbidOptimizedInCaseOfNoTouch(QORSmartBodyDuplicator* ioDuplicator);

/// Copies bodies, domains, cells, points, curves and surfaces, also into another factory, where they keep their tags as
/// far as these are free. What shares a cell, a curve or a surface goes on sharing it. Attributes that copies take
/// along and lying-on links among what was added go with them.
class QORExport QORCloneManager {
 public:
  explicit QORCloneManager(QORGeoFactory* iFactory, int = 1, QORSoftwareConfiguration* = 0);
  ~QORCloneManager();
  void Add(QORGeometry* iObject, int = 0);
  long Run();                                         // again after further Adds: earlier clones stay
  QORGeometry* GetClone(QORGeometry* iObject) const;  // null when it was not cloned
  /// The cell → its clone.
  void Report(QORCell* iCell, QORVUXJournalList* ioJournal, int iType = QORVUXJournal::Modification, int = 1) const;

 private:
  std::unique_ptr<QORCellCopier> _copier;
  QORListPtrQORGeometry _added;
};

/// A result that shares cells with an input of another factory would end with that factory: it gets cells of its own,
/// which the journal tells, and goes unless it is an input itself. Any other one comes back as it is.
QORExport QORBody* QORBroughtHome(QORBody* iResult, QORGeoFactory* iFactory, const QORListPtrQORBody& iInputs,
                                  QORVUXJournalList* ioJournal);

/// What is moved itself instead of being copied: meshes.
class QORExport QORMovable {
 public:
  virtual ~QORMovable() = default;
  virtual void Move(const QORMathTransformation& iTransformation) = 0;
};

/// Moved, turned, mirrored or scaled copies.
class QORExport QORTransfoManager {
 public:
  QORTransfoManager(const QORMathTransformation& iTransformation, QORGeoFactory* iFactory, int = 50,
                    QORSoftwareConfiguration* = 0);
  QORTransfoManager(const QORMathVector& iTranslation, QORGeoFactory* iFactory, int = 50,
                    QORSoftwareConfiguration* = 0);
  ~QORTransfoManager();
  void Add(QORGeometry* iObject);
  long Run();
  QORGeometry* ReadImage(QORGeometry* iObject) const;  // itself when it was not moved
  void WriteReport(QORVUXJournalList* ioJournal, int iType, QORCell* iCell, QORGeometry* iLast) const;

 private:
  std::unique_ptr<QORMathTransformation> _transformation;
  std::unique_ptr<QORCellCopier> _copier;
  QORListPtrQORGeometry _added;
};

// Cells in a stream by their tags, found again in the factory. Nulls are allowed. UnStream appends; a cell that is not
// there any more is a null.

class QORExport QORkyvEdgeUtil {
 public:
  static void StreamEdge(QORMathStream& ioStream, QOREdge* iEdge);
  static void StreamEdgeList(QORMathStream& ioStream, const QORListPtrQOREdge& iEdges);
  static void StreamListOfEdgeList(QORMathStream& ioStream, const QORListPtrListPOfQOREdge& iLists);
  static void UnStreamEdge(QORMathStream& ioStream, QORGeoFactory* iFactory, QOREdge*& oEdge, int = 0);
  static void UnStreamEdgeList(QORMathStream& ioStream, QORGeoFactory* iFactory, QORListPtrQOREdge& ioEdges, int = 0);
  static void UnStreamListOfEdgeList(QORMathStream& ioStream, QORGeoFactory* iFactory,
                                     QORListPtrListPOfQOREdge& ioLists,
                                     int = 0);  // the caller deletes each list

  static double DistanceBetweenExtremities(QOREdge* iEdge);
  static void PutColorOnEdgeList(const QORListPtrQOREdge& iEdges, int iRed, int iGreen, int iBlue);
  static void SetEdgeListThickness(const QORListPtrQOREdge&, int, int) {}  // there is no display
};

class QORExport QORkyvFaceUtil {
 public:
  static void StreamFaceList(QORMathStream& ioStream, const QORListPtrQORFace& iFaces);
  static void UnStreamFaceList(QORMathStream& ioStream, QORGeoFactory* iFactory, QORListPtrQORFace& ioFaces, int = 0);
  static void GetEdges(QORFace* iFace, QORListPtrQOREdge& ioEdges);
  static void PutColorOnFaceList(const QORListPtrQORFace& iFaces, int iRed, int iGreen, int iBlue);
};

class QORExport QORkyvFaceUtil2 {
 public:
  /// A body of one triangle on a plane; null when the corners lie on a line.
  static QORBody* CreatePolygonFace(QORGeoFactory* iFactory, QORSoftwareConfiguration*, QORSurface* iPlane,
                                    const QORSurParam& iFirst, const QORSurParam& iSecond, const QORSurParam& iThird);
};

class QORExport QORkyvVertexUtil {
 public:
  static void StreamVertex(QORMathStream& ioStream, QORVertex* iVertex);
  static void UnStreamVertex(QORMathStream& ioStream, QORGeoFactory* iFactory, QORVertex*& oVertex, int = 0);
  static double DistanceBetweenVertices(QORVertex* iFirst, QORVertex* iSecond);
  static QORVertex* FindConfusedVertexInHT(QORVertex* iVertex, const QORVertexHashTable& iAmong, double iTolerance);
};
