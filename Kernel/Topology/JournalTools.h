#pragma once
#include "Topology/JournalList.h"

class QORBody;

/// Follows cells through a journal, with filters on the way. Made to be subclassed.
class QORExport QORTopJournalSpy : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORTopJournalSpy);

 public:
  explicit QORTopJournalSpy(QORSoftwareConfiguration* iConfiguration, const QORListPtrQORCell* iOnly = 0);
  ~QORTopJournalSpy() override;
  /// The images of a cell; with a result body only those in it. A cell without items is its own image.
  virtual void SpyCell(QORCell* iCell, QORVUXJournalList* iJournal, QORListPtrQORCell& ioCells, QORBody* iResult = 0);
  virtual void SpyCellParents(QORCell* iCell, QORVUXJournalList* iJournal, QORListPtrQORCell& ioCells,
                              QORBody* iOrigin = 0);
  virtual void GetCreatedCells(QORVUXJournalList* iJournal, int iDimension, QORListPtrQORCell& ioCells);

  void SetDimension(int iDimension) { _dimension = iDimension; }  // only answers of this dimension
  void SetInfoFilter(const QORRawCollint& iValues);               // only items with one of these numbers
  void SetFollowOnlyUsingModifyOrders(int iOn) { _modifyOnly = iOn; }
  void SetIgnoreObjectsWithMoreThanOneParent(int iOn) { _oneParentOnly = iOn; }
  void SetParentFaceUVBoxShouldBeContainedInsideChildFaceUVBox(int iOn) { _parentInsideChild = iOn; }
  void SetChildEdgeShouldHaveAPLineOnParentFace(int iOn) { _childEdgeOnParent = iOn; }

 private:
  void Walk(QORCell* iCell, QORVUXJournalList* iJournal, QORListPtrQORCell& ioCells, QORBody* iBody, bool iForward);
  bool Passes(QORVUXJournalItem* iItem, QORGeometry* iParent, QORGeometry* iChild) const;

  QORListPtrQORCell _only;
  std::vector<int> _infos;
  int _dimension = -1;
  bool _modifyOnly = false, _oneParentOnly = false, _parentInsideChild = false, _childEdgeOnParent = false;
};

/// Images of cells in one body.
class QORExport QORVUXCellTracker : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORVUXCellTracker);

 public:
  static QORVUXCellTracker* CreateCellTracker(QORSoftwareConfiguration* iConfiguration);  // the caller deletes it
  void SetBody(QORBody* iBody, QORVUXJournalList* iJournal);
  void GetImages(const QORListPtrQORCell& iCells, QORListPtrQORCell& ioImages) const;

 private:
  QORBody* _body = nullptr;
  QORVUXJournalList* _journal = nullptr;
};

/// Makes a journal speak only of given inputs and a result: bridges what lies between, adds what is missing.
class QORExport QORTopJournalTools : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORTopJournalTools);

 public:
  QORTopJournalTools(QORVUXJournalList* ioJournal, QORBody* iResult, QORSoftwareConfiguration* iConfiguration);
  void AddInputCopyBody(QORBody* iBody);
  void CorrectOutputs(int = 0, int = 0, int = 0, int = 0, int = 0, int = 0, int = 0, int = 0, int = 0);

 private:
  QORVUXJournalList* _journal;
  QORBody* _result;
  QORListPtrQORBody _inputs;
};

/// The same without a result: drops the items that do not fit the inputs.
QORExport QORTopJournalTools* QORPGMCreateTopJournalTools(QORVUXJournalList* ioJournal);

class QORExport QORkyvJournalUtil {
 public:
  static void FindAllFirstGeometryFromLast(QORVUXJournalList* iJournal, const QORListPtrQORCell& iLast,
                                           QORListPtrQORCell& ioFirst, void* = 0);
  static void ResultFacesFromCreation(QORVUXJournalList* iJournal, QORListPtrQORFace& ioFaces, int = 0, int = 0);
  /// Created cells and their origins: the two lists run in parallel, one entry for each pair, repetitions kept.
  static void ResultCellListFromCreation(QORVUXJournalList* iJournal, QORListPtrQORCell& ioCells, int = 1);
  static void OriginalCellListFromCreation(QORVUXJournalList* iJournal, QORListPtrQORCell& ioCells, int = 1);
  static void OriginalCellListFromDeletion(QORVUXJournalList* iJournal, QORListPtrQORCell& ioCells);
  static void ResultCellListFromCreationOrModification(QORVUXJournalList* iJournal, QORListPtrQORCell& ioCells,
                                                       int = 1);
  static void CreateAndAddCreationJournal(QORCell* iOrigin, QORCell* iCreated, QORVUXJournalList* ioJournal,
                                          QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration);
  /// Adds what a complete journal lacks: by shared cells, then by place.
  static void CompleteMinimalValidJournal(QORVUXJournalList* ioJournal, const QORListPtrQORBody& iOrigins,
                                          QORBody* iResult);
};

class QORExport QORhvoUtilJournal {
 public:
  static void GetAfterCellsFromJournal(QORCell* iCell, QORVUXJournalList* iJournal, QORListPtrQORCell& ioCells, int = 1,
                                       int = 0);  // end images
  static void GetBeforeCellsFromJournal(QORCell* iCell, QORVUXJournalList* iJournal, QORListPtrQORCell& ioCells,
                                        int = 1, int = 0);  // first origins
  static void GetCreatedEdgeListFromJournal(QORVUXJournalList* iJournal, QORListPtrQOREdge& ioEdges);
  static void GetDeletedEdgeListFromJournal(QORVUXJournalList* iJournal, QORListPtrQOREdge& ioEdges);
  static int SearchReportDeletedFromJournal(QORCell* iCell, QORVUXJournalList* iJournal);  // 1 when it was deleted
  static void ChangeJournalType1ToType2(QORVUXJournalList* ioJournal, QORVUXJournal::Type iFrom,
                                        QORVUXJournal::Type iTo);
  // Drop the items whose last objects (first ones, when there are none) are all vertices, or all edges.
  static void SuppressVertexJournalItem(QORVUXJournalList* ioJournal, int = 0);
  static void SuppressEdgeJournalItem(QORVUXJournalList* ioJournal, int = 1);
  static void SuppressVertexJournalItemFromBeforeObjects(QORVUXJournalList* ioJournal);  // takes the vertices out
  static void SuppressJournalItemIfFaceNotInBody(QORVUXJournalList* ioJournal, QORBody* iBody);
  static void SuppressJournalInfo(QORVUXJournalList* ioJournal);
  static void PutInfoOnJournal(QORVUXJournalList* ioJournal, const QORListPtrQORFace& iFaces1,
                               const QORListPtrQORFace& iFaces2);  // 1 and 2 on the items of these faces
  static void ReplaceFaceListFromJournal(QORListPtrQORFace& ioFaces, QORVUXJournalList* iJournal);  // by their images
  /// The faces of a thick surface: made from faces, on either side, or from edges.
  static void FillListFromJournal(QORVUXJournalList* iJournal, QORListPtrQORFace& ioSide1, QORListPtrQORFace& ioLateral,
                                  QORListPtrQORFace& ioSide2);
  static void VisualDebugForJournal(QORVUXJournalList* iJournal);
};

class QORExport QORCXTools {
 public:
  /// Cells of the result that existed before the run that made it.
  static void GetExpectedCellsForReporting(QORBody* iResult, QORListPtrQORCell& ioCells);
};
