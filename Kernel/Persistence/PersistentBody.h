#pragma once
// Bodies whose cells have names, and the factory of both.
//
//   QORPersistentBody* before = names.CreatePersistentBodyHelper(context, part, 1, true, false, false);
//   QORPersistentBody* after = names.CreatePersistentBody(context, result);      // without names
//   before->CreateCellsRepresentationFromJournal(context, after, journal, &spy); // the names go on
#include <memory>
#include <set>
#include <unordered_set>

#include "Persistence/PersistentCell.h"
#include "Topology/Body.h"

class QORKYVHashTableBase;
class QORPersistentSkin;
class QORSoftwareConfiguration;
class QORTopJournalSpy;
class QORVUXJournalList;

/// One state of a body.
class QORExport QORPersistentBody : public QORTopRibObject {
  QORVUXDeclareMetaClass(QORPersistentBody);

 public:
  QORBody* GetBody(QORAutoBaseThreadContext* = 0) const { return _body; }
  QORBody* GetLumoBodyVUX() override { return _body; }
  QORPersistentCellFactory* GetPersistentCellFactory() const;
  QORPersistentSkin* GetAsPersistentSkin();  // null unless it is one shell
  void Freeze();                             // the body is final; names may still be added

  // What it holds.
  /// Exact names of all named cells, in the order of the body; with a filter only those it holds.
  void GetAllCells(QORListPtrQORPersistentCell& ioCells, int iDimension = -1, const QORKYVHashTableBase* iFilter = 0);
  // Exact names of what one expects to be named: all faces; edges of wires and free borders; free ends of wires.
  void GetAllFaces(QORListPtrQORPersistentFace& ioFaces);
  void GetAllEdges(QORListPtrQORPersistentEdge& ioEdges);
  void GetAllVertices(QORListPtrQORPersistentVertex& ioVertices);
  void GetAllQORCells(QORAutoBaseThreadContext*, QORListPtrQORCell& ioCells, int iDimension);
  bool IsPersistentInside(QORPersistentCell* iCell);
  bool DoAllQORFacesHaveAnAttachedPersistentFace(QORAutoBaseThreadContext*);

  // New names, for cells that have none. A cell that is named in another body brings its names along.
  void CreateCellsFromQORBody(QORAutoBaseThreadContext*, bool iFaces, bool iEdges, bool iVertices);
  void CreateDomainDimAndBorderCellsFromBodyDomains(QORAutoBaseThreadContext*);  // the expected cells
  /// The exact name of a cell; null when the body does not hold it.
  QORPersistentCell* AddQORCell(QORAutoBaseThreadContext*, QORCell* iCell, int iDirection = 1, const QORRawCollint* = 0,
                                short = 0, const QORListPtrQORPersistentCell* = 0);
  QORPersistentEdge* AddQOREdge(QORAutoBaseThreadContext* iContext, QOREdge* iEdge, int iDirection = 1);
  QORPersistentVertex* AddQORVertex(QORAutoBaseThreadContext* iContext, QORVertex* iVertex);

  // Names carried on to another body.
  void CreateCellsRepresentationFromJournal(QORAutoBaseThreadContext* iContext, QORPersistentBody* ioTarget,
                                            QORVUXJournalList* iJournal, QORTopJournalSpy* iSpy, short = 0, short = 0,
                                            int iDimension = -1);
  void CreateCellsListRepresentationFromJournal(QORAutoBaseThreadContext* iContext,
                                                const QORListPtrQORPersistentCell& iNames, QORPersistentBody* ioTarget,
                                                QORVUXJournalList* iJournal, QORTopJournalSpy* iSpy, short = 0,
                                                short = 0, short = 0, int iDimension = -1);
  void UpdateViewWithJournal(QORAutoBaseThreadContext*, QORVUXJournalList* iJournal,
                             QORTopJournalSpy* iSpy);  // after changes in place
  void CopyCellsListRepresentation(QORAutoBaseThreadContext*, QORPersistentBody* ioTarget,
                                   const QORListPtrQORPersistentCell& iNames);  // on shared cells; no names = all

  // Plain bodies of some cells, which they share; null when there are none.
  QORBody* CreateExtractBody(QORAutoBaseThreadContext* iContext, const QORListPtrQORPersistentCell& iNames,
                             const QORRawCollint* iDirections = 0, short = 0);
  QORBody* CreateExtractBodyFromShells(QORAutoBaseThreadContext* iContext, const QORListPtrQORPersistentShell& iShells,
                                       const QORRawCollint& iDirections, short = 0);

  // New bodies that keep the names.
  QORPersistentBody* CreatePersistentExtractBody(QORAutoBaseThreadContext* iContext,
                                                 const QORListPtrQORPersistentFace& iFaces, short = 1, short = 0);
  /// A copy that shares nothing.
  QORPersistentBody* SmartDuplicate(QORAutoBaseThreadContext* iContext, QORVUXJournalList* ioJournal,
                                    const QORListPtrQORPersistentCell* iNames = 0);
  QORPersistentBody* Invert(QORAutoBaseThreadContext* iContext, QORVUXJournalList* ioJournal);  // all domains turned
  /// Vertices whose gap exceeds the resolution are put where their edges meet; itself when there are none.
  QORPersistentBody* CreateFatVertexFreeBody(QORAutoBaseThreadContext* iContext,
                                             const QORListPtrQORPersistentShell& iShells, short = 0);

  /// Adds the domains to a body that can be changed. The names get representations there; an edge or vertex whose name
  /// is shown there already is taken from there, not doubled. False: refused, the target is as it was.
  bool MergeBodyInto(QORAutoBaseThreadContext* iContext, QORPersistentBody* ioTarget, QORVUXJournalList* ioJournal = 0,
                     const QORListPtrQORPersistentCell* iNames = 0);

  QORPersistentShell* CreatePersistentShell(QORAutoBaseThreadContext*, short = 1);  // of all faces
  /// The largest sets of faces that are joined across smooth edges; with a filter those that hold one of its faces.
  void CreateSmoothSkins(QORAutoBaseThreadContext*, QORListPtrQORPersistentShell& ioSkins,
                         const QORListPtrQORPersistentFace* iFilter = 0);

  ~QORPersistentBody() override;

 protected:
  friend class QORNameBook;
  friend class QORPersistentCellFactory;
  friend class QORPersistentCellInfra;
  friend class QORBodyParts;
  QORPersistentBody(QORNameBook* iBook, QORBody* iBody) : _book(iBook), _body(iBody) {}

 private:
  template <class List>
  void GetExpected(int iDimension, List& ioNames);
  void NameCells(const QORListPtrQORCell& iCells);  // those that have no name
  QORPersistentShell* CreateShellOf(const QORListPtrQORFace& iFaces);

  QORNameBook* _book;
  QORWatched<QORBody> _body;
  bool _showsAll = false;  // every name of its cells; else only those of the cells below
  std::unordered_set<const QORCell*> _named;
  std::set<std::pair<const QORPersistentCell*, const QORCell*>> _hidden;  // replaced here, not elsewhere
  std::vector<QORCell*> _entered;                                         // cells that the book knows to be here
  int _keepers = 0;  // operators that were given it: its kernel body is not removed under their feet
};

/// A body of one shell.
class QORExport QORPersistentSkin : public QORPersistentBody {
  QORVUXDeclareMetaClass(QORPersistentSkin);

 public:
  QORShell* GetShell(QORAutoBaseThreadContext* = 0) const;

 private:
  friend class QORNameBook;
  using QORPersistentBody::QORPersistentBody;
};

/// Owner of names and persistent bodies. Several threads may use it.
class QORExport QORPersistentCellFactory : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORPersistentCellFactory);

 public:
  explicit QORPersistentCellFactory(QORSoftwareConfiguration* iConfiguration);
  ~QORPersistentCellFactory() override;
  QORPersistentCellFactory(const QORPersistentCellFactory&) = delete;

  QORPersistentBody* CreatePersistentBody(QORAutoBaseThreadContext*, QORBody* iBody, short = 1);  // without names
  QORPersistentBody* CreatePersistentBodyHelper(QORAutoBaseThreadContext*, QORBody* iBody, short, bool iFaces,
                                                bool iEdges, bool iVertices);
  QORPersistentSkin* CreatePersistentSkin(QORAutoBaseThreadContext*, QORBody* iBody, short = 1);  // null: not one shell
  QORPersistentSkin* CreatePersistentSkinFromQORShell(QORAutoBaseThreadContext*, QORShell* iShell,
                                                      short = 1);  // shared
  QORPersistentVertex* CreatePersistentVertex();                   // a name that stands for nothing yet
  QORPersistentShell* CreatePersistentShell(const QORListPtrQORPersistentCell& iFaces,
                                            const QORRawCollint& iDirections);
  /// The persistent body goes; with 1 its kernel body, too, but for cells that others use.
  void RemoveBody(QORPersistentBody*& ioBody, short iWithKernelBody = 1);
  void RemoveBody(QORPersistentBody*&& iBody, short iWithKernelBody = 1) { RemoveBody(iBody, iWithKernelBody); }
  void CommitHighlight() {}

  QORNameBook& GetBook() const { return *_book; }

 private:
  std::unique_ptr<QORNameBook> _book;
};

/// What a run created, name by name.
class QORExport QORPersistentCellsJournal : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORPersistentCellsJournal);

 public:
  QORPersistentCellsJournal(QORPersistentCellFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                            QORAutoBaseThreadContext* iContext, short = 0);
  void ReportCreation(QORPersistentCell* iCreated, const QORListPtrQORPersistentCell& iParents);
  void ReportModification(QORPersistentCell* iFrom, QORPersistentCell* iTo);
  /// The cells as created from what the journal tells; also those that it calls modified, when asked for.
  void ReportCreationFromVUXJournal(const QORListPtrQORCell& iCells, QORVUXJournalList* iJournal,
                                    const QORRawCollint* = 0, int = 1, bool iModifiedToo = false, short = 1,
                                    QORPersistentBody* iOrigin = 0);
  void GetAllCreatedCells(QORListPtrQORPersistentCell& ioCells, short = 1) const;
  /// What became of the first body's cells in the second one.
  void FillVUXJournal(QORVUXJournalList* ioJournal, QORPersistentBody* iFrom, QORPersistentBody* iTo, bool iNoCreations,
                      bool iNoDeletions, bool iFacesOnly, const QORListPtrQORPersistentCell* = 0,
                      const QORListPtrQORPersistentCell* = 0);

 private:
  QORPersistentCellFactory* _factory;
  std::vector<QORPersistentCell*> _created;
};

/// Bodies and paths of loose cells.
class QORExport QORPersistentUtilities {
 public:
  QORPersistentUtilities(QORGeoFactory* iFactory, QORSoftwareConfiguration*) : _factory(iFactory) {}
  /// A body that shares the cells: a shell, wire or single vertex for each connected set. Without directions each face
  /// stays as it is in the first shell that holds it. Null when there are no cells.
  QORBody* CreateBodyFromCellPack(const QORListPtrQORCell& iCells, const QORRawCollint* iDirections = 0,
                                  QORListPtrQORDomain* ioDomains = 0);
  QORBody* RemoveFaces(QORBody* iBody, const QORListPtrQORFace& iFaces, short = 0);  // a new body; null: none is left
  /// Ends of the path that the edges form, each run in its direction; both null when it is closed. False: no single
  /// path.
  static bool FindPseudoWireExtremities(const QORListPtrQOREdge& iEdges, const QORRawCollint& iDirections,
                                        QORVertex*& oStart, QORVertex*& oEnd, QORListPtrQOREdge* ioEnds = 0);
  static void FindSetOfEdgesBoundingVertices(const QORListPtrQOREdge& iEdges, QORListPtrQORVertex& ioVertices);

 private:
  QORGeoFactory* _factory;
};
