#pragma once
// Runs operators on bodies whose cells have names, and answers where a name has gone and where it came from.
//
//   QORPersistentCellInfra infra(factory, configuration);
//   QORPersistentBody* part = infra.CreatePersistentBodyWithNoInfo(body);
//   QORPersistentBody* cut = 0;
//   long status = infra.RunTopOperator(operation, inputs, cut, context);       // the names go on by themselves
//   infra.GetListOfPersistentFacesRepresentation(names, cut, faces);
#include <memory>

#include "Base/Diagnosis.h"
#include "Persistence/PersistentBody.h"

class QORTopMultiResult;
class QORTopOperator;
class QORkyvContext;

/// Errors and warnings of a run.
class QORExport QORGMBaseInfra : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORGMBaseInfra);

 public:
  QORGMBaseInfra(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration)
      : _factory(iFactory), _configuration(iConfiguration) {}
  ~QORGMBaseInfra() override;
  QORGMBaseInfra(const QORGMBaseInfra&) = delete;

  QORGeoFactory* GetFactory() const { return _factory; }
  QORSoftwareConfiguration* GetSoftwareConfiguration() const { return _configuration; }

  /// Kept, not raised; the later one replaces the earlier. The cells are the place that it names.
  void SetLastError(const char* iKey, const QORListPtrQORCell& iCells, const char* iCatalogue, int iLevel = 3);
  void SetLastError(QORError* iError);                                  // taken over; null forgets the former one
  QORError* TakeLastError() { return std::exchange(_error, nullptr); }  // the caller's, or null
  QORError* GetCopyOfLastError() const;                                 // the caller's, or null
  const char* GetMainErrorKey() const;  // "" without error; so for the warnings, where the first one counts
  const char* GetMainWarningKey() const { return _warning.c_str(); }
  /// All warnings reach the operator.
  void SetLastWarning(QORTopOperator* iOperator, const char* iKey, const QORListPtrQORCell& iCells,
                      const char* iCatalogue);
  void SetLastWarning(QORTopOperator* iOperator, const QORVUXDiagnosis* iWarning);  // copied
  /// For operators that only check. Errors become a negative code, or pass on.
  long RunTopOperatorWithoutResult(QORTopOperator* iOperator, QORkyvContext* iContext, short iPassErrors = 0);

 protected:
  QORVUXDiagnosis* CreateDiagnosis(const char* iKey, const QORListPtrQORCell& iCells, const char* iCatalogue) const;

 private:
  QORGeoFactory* _factory;
  QORSoftwareConfiguration* _configuration;
  QORError* _error = nullptr;
  std::string _warning;
};

/// Names that follow their cells by themselves. What was modified, divided or joined keeps its names; what was created
/// gets a new one that remembers from what. Cells that bodies share have the same names in all of them.
class QORExport QORPersistentCellInfra : public QORGMBaseInfra {
  QORVUXDeclareMetaClass(QORPersistentCellInfra);

 public:
  QORPersistentCellInfra(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration);
  ~QORPersistentCellInfra() override;
  QORPersistentCellFactory* GetPersistentCellFactory() { return &_names; }
  QORAutoBaseThreadContext* GetThreadContext() { return &_context; }

  // Bodies.
  QORBody* GetBodyFromPersistentBody(QORPersistentBody* iBody) const { return iBody ? iBody->GetBody() : nullptr; }
  QORPersistentBody* GetPersistentBodyFromBody(QORBody* iBody) const;  // null when there is none
  QORPersistentBody* DuplicatePersistentBody(QORPersistentBody* iBody);
  void RemoveBody(QORPersistentBody*& ioBody, short iWithKernelBody = 1);
  void RemoveBodies(QORListPtrQORPersistentBody& ioBodies, short iWithKernelBody = 1);
  /// While somebody keeps it, removals leave its kernel body alone.
  void KeepKernelBody(QORPersistentBody* iBody, bool iKeep = true);
  long RemoveAllCellViews(QORPersistentBody* iBody);  // it shows no names any more; the kernel body stays

  /// The names of the origins go on to what the journal says they became. An order for each origin: 1 (also without
  /// orders) the result continues it; 0 it was made anew from it, every image counts as created.
  QORPersistentBody* CreatePersistentBodyFromJournal(QORBody* iBody, const QORListPtrQORPersistentBody& iOrigins,
                                                     const QORRawCollint& iOrders, QORVUXJournalList* iJournal,
                                                     short = 1, short = 0, short = 1);
  QORPersistentBody* CreatePersistentBodyFromJournalReportingCreationOrders(const QORListPtrQORPersistentBody& iOrigins,
                                                                            const QORRawCollint& iOrders,
                                                                            QORVUXJournalList* iJournal, QORBody* iBody,
                                                                            short = 1);
  // Names by shared cells only.
  QORPersistentBody* CreatePersistentBodyFromEmptyJournal(QORBody* iBody, QORPersistentBody* iOrigin);
  QORPersistentBody* CreatePersistentBodyWithMinimalJournal(QORBody* iBody, QORPersistentBody* iOrigin);
  QORPersistentBody* CreatePersistentBodyWithNoInfo(QORBody* iBody, short = 1);

  /// These cells with what bounds them: a shell, wire or single vertex for each connected set. Null without cells.
  QORPersistentBody* CreateExtractPersistentBody(QORPersistentBody* iBody, const QORListPtrQORPersistentCell& iNames,
                                                 const QORRawCollint* iDirections = 0, short = 0);
  QORPersistentBody* CreateExtractPersistentBody(QORPersistentBody* iBody, const QORListPtrQORCell& iCells,
                                                 const QORRawCollint* iDirections = 0, short = 0);
  QORPersistentBody* CreateExtractPersistentBody(QORPersistentBody* iBody, const QORListPtrQORPersistentFace& iFaces,
                                                 short = 1, short = 0);
  QORPersistentBody* CreateNewPersistentBodyWithDomainList(const QORListPtrQORDomain& iDomains,
                                                           const QORListPtrQORPersistentBody& iOrigins, QORkyvContext*,
                                                           short = 0, short = 1);

  // Cell → exact name. Cells without a name are left out.
  void GetListOfPersistentCellsInContainer(const QORListPtrQORCell& iCells, QORPersistentBody* iBody,
                                           QORListPtrQORPersistentCell& ioNames);
  void GetListOfPersistentCellsInContainer(const QORListPtrQORCell& iCells, const QORListPtrQORPersistentBody& iBodies,
                                           QORListPtrQORPersistentCell& ioNames);
  template <class Bodies>
  void GetListOfPersistentFacesInContainer(const QORListPtrQORFace& iFaces, const Bodies& iBodies,
                                           QORListPtrQORPersistentFace& ioNames) {
    Typed(iFaces, ioNames,
          [&](auto& cells, auto& names) { GetListOfPersistentCellsInContainer(cells, iBodies, names); });
  }
  template <class Bodies>
  void GetListOfPersistentEdgesInContainer(const QORListPtrQOREdge& iEdges, const Bodies& iBodies,
                                           QORListPtrQORPersistentEdge& ioNames) {
    Typed(iEdges, ioNames,
          [&](auto& cells, auto& names) { GetListOfPersistentCellsInContainer(cells, iBodies, names); });
  }
  template <class Bodies>
  void GetListOfPersistentVerticesInContainer(const QORListPtrQORVertex& iVertices, const Bodies& iBodies,
                                              QORListPtrQORPersistentVertex& ioNames) {
    Typed(iVertices, ioNames,
          [&](auto& cells, auto& names) { GetListOfPersistentCellsInContainer(cells, iBodies, names); });
  }

  // The exact name, made when there is none; null when the body does not hold the cell.
  QORPersistentEdge* CreatePersistentEdge(QORPersistentBody* iBody, QOREdge* iEdge);
  QORPersistentEdge* CreateUserPersistentEdge(QORPersistentBody* iBody, QOREdge* iEdge);
  QORPersistentEdge* GetExistingOrCreatePersistentEdge(QORPersistentBody* iBody, QOREdge* iEdge);
  QORPersistentVertex* CreatePersistentVertex(QORPersistentBody* iBody, QORVertex* iVertex);

  // Name → cells, also those of its refinements. Positions tell which name each cell answers.
  void GetListOfPersistentCellsRepresentation(const QORListPtrQORPersistentCell& iNames, QORPersistentBody* iBody,
                                              QORListPtrQORCell& ioCells, QORRawCollint* ioDirections = 0,
                                              QORRawCollint* ioPositions = 0);
  void GetListOfPersistentFacesRepresentation(const QORListPtrQORPersistentFace& iNames, QORPersistentBody* iBody,
                                              QORListPtrQORFace& ioFaces, QORRawCollint* ioDirections = 0,
                                              QORRawCollint* ioPositions = 0);
  void GetListOfPersistentEdgesRepresentation(const QORListPtrQORPersistentEdge& iNames, QORPersistentBody* iBody,
                                              QORListPtrQOREdge& ioEdges, QORRawCollint* ioDirections = 0,
                                              QORRawCollint* ioPositions = 0);
  void GetListOfPersistentVerticesRepresentation(const QORListPtrQORPersistentVertex& iNames, QORPersistentBody* iBody,
                                                 QORListPtrQORVertex& ioVertices, QORRawCollint* ioDirections = 0,
                                                 QORRawCollint* ioPositions = 0);
  void GetPersistentFaceRepresentation(QORPersistentFace* iName, QORPersistentBody* iBody, QORListPtrQORFace& ioFaces);
  void GetPersistentEdgeRepresentation(QORPersistentEdge* iName, QORPersistentBody* iBody, QORListPtrQOREdge& ioEdges);
  void GetPersistentVertexRepresentation(QORPersistentVertex* iName, QORPersistentBody* iBody,
                                         QORListPtrQORVertex& ioVertices);

  // The same with all that was created from them, over any number of bodies and across dimensions: the face rounded
  // onto an edge, the border left by a face. The typed forms answer cells of their kind, whatever the names are.
  void GetListOfPersistentCellsRepresentationByModificationAndCreation(const QORListPtrQORPersistentCell& iNames,
                                                                       QORPersistentBody* iBody,
                                                                       QORListPtrQORCell& ioCells);
  template <class Names>
  void GetListOfPersistentFacesRepresentationByModificationAndCreation(const Names& iNames, QORPersistentBody* iBody,
                                                                       QORListPtrQORFace& ioFaces) {
    Follow(iNames, iBody, true, ioFaces);
  }
  template <class Names>
  void GetListOfPersistentEdgesRepresentationByModificationAndCreation(const Names& iNames, QORPersistentBody* iBody,
                                                                       QORListPtrQOREdge& ioEdges) {
    Follow(iNames, iBody, true, ioEdges);
  }
  template <class Names>
  void GetListOfPersistentVerticesRepresentationByModificationAndCreation(const Names& iNames, QORPersistentBody* iBody,
                                                                          QORListPtrQORVertex& ioVertices) {
    Follow(iNames, iBody, true, ioVertices);
  }
  // The way back: what they came from, in an earlier body.
  void GetListOfPersistentCellsRepresentationByModificationAndCreationAncestors(
      const QORListPtrQORPersistentCell& iNames, QORPersistentBody* iBody, QORListPtrQORCell& ioCells);
  template <class Names>
  void GetListOfPersistentFacesRepresentationByModificationAndCreationAncestors(const Names& iNames,
                                                                                QORPersistentBody* iBody,
                                                                                QORListPtrQORFace& ioFaces) {
    Follow(iNames, iBody, false, ioFaces);
  }
  template <class Names>
  void GetListOfPersistentEdgesRepresentationByModificationAndCreationAncestors(const Names& iNames,
                                                                                QORPersistentBody* iBody,
                                                                                QORListPtrQOREdge& ioEdges) {
    Follow(iNames, iBody, false, ioEdges);
  }

  // Name → names.
  static constexpr int AllSteps = int(0x80000000);
  /// Created from them within so many steps; not themselves.
  void GetCreatedPersistentCells(const QORListPtrQORPersistentCell& iNames, QORListPtrQORPersistentCell& ioCreated,
                                 int iSteps = AllSteps);
  template <class Names>
  void GetCreatedPersistentFaces(const Names& iNames, QORListPtrQORPersistentFace& ioCreated, int iSteps = AllSteps) {
    Created(iNames, ioCreated, iSteps, false);
  }
  template <class Names>
  void GetCreatedPersistentEdges(const Names& iNames, QORListPtrQORPersistentEdge& ioCreated, int iSteps = AllSteps) {
    Created(iNames, ioCreated, iSteps, false);
  }
  template <class Names>
  void GetCreatedPersistentVertices(const Names& iNames, QORListPtrQORPersistentVertex& ioCreated,
                                    int iSteps = AllSteps) {
    Created(iNames, ioCreated, iSteps, false);
  }
  template <class Names>  // from nothing else
  void GetExclusiveCreatedPersistentEdges(const Names& iNames, QORListPtrQORPersistentEdge& ioCreated,
                                          int iSteps = AllSteps) {
    Created(iNames, ioCreated, iSteps, true);
  }
  void GetModifiedPersistentFaces(const QORListPtrQORPersistentFace& iNames,
                                  QORListPtrQORPersistentFace& ioRefinements);
  void GetParentPersistentCells(QORPersistentCell* iName, QORListPtrQORPersistentCell& ioParents);  // direct origins
  void GetParentPersistentCellsInContainers(QORPersistentCell* iName, const QORListPtrQORPersistentBody& iBodies,
                                            QORListPtrQORPersistentCell& ioParents);  // those seen there
  void GetParentModifiedPersistentCellsInContainers(const QORListPtrQORPersistentCell& iNames,
                                                    const QORListPtrQORPersistentBody& iBodies,
                                                    QORListPtrQORPersistentCell& ioParents);  // with refinements
  void GetAllCells(QORPersistentBody* iBody, QORListPtrQORPersistentCell& ioNames, int iDimension = -1);
  void GetExpectedCellsForReporting(QORPersistentBody* iBody, QORListPtrQORCell& ioCells);
  // Inner edges and vertices are always followed, whether a journal speaks of them or not.
  void ActiveNewPCellLevel(int) {}
  void AddPersistentVerticesToFollowInContainers(const QORListPtrQORPersistentVertex&,
                                                 const QORListPtrQORPersistentBody&) {}

  // Operators. The context's caller may interrupt them. Ordinary errors are kept as the last error and become a
  // negative code, unless they are to pass on; a partial result that comes with it is the caller's to remove.
  long RunTopOperator(QORTopOperator* iOperator, const QORListPtrQORPersistentBody& iInputs,
                      QORPersistentBody*& oResult, QORkyvContext* iContext, QORTopJournalSpy* iSpy = 0, short = 0,
                      short = 0, short iPassErrors = 0, short = 0);
  long RunTopOperator(QORTopMultiResult* iOperator, const QORListPtrQORPersistentBody& iInputs,
                      QORListPtrQORPersistentBody& ioResults, QORkyvContext* iContext, QORTopJournalSpy* iSpy = 0,
                      short = 0);
  long RunTopOperatorRethrowingError(QORTopOperator* iOperator, const QORListPtrQORPersistentBody& iInputs,
                                     QORPersistentBody*& oResult, QORkyvContext* iContext, QORTopJournalSpy* iSpy = 0,
                                     short = 0, short = 0);
  long RunTopOperatorWithoutCreatePersistentBody(QORTopOperator* iOperator, QORBody*& oResult, QORkyvContext* iContext,
                                                 short = 0, short = 0);
  /// For operators on bodies that are named here; a persistent operator must work with this very infrastructure.
  long RunSameInfraOperator(QORTopOperator* iOperator, QORPersistentBody*& oResult, QORkyvContext* iContext,
                            short iPassErrors = 0);

  /// From the names alone, through all steps between: what became of the cells of the origins in the result, and from
  /// what the others were created. Order 0 for an origin: only what was modified of it.
  long FillVUXJournal(QORPersistentBody* iResult, QORVUXJournalList* ioJournal,
                      const QORListPtrQORPersistentBody& iOrigins, const QORRawCollint* iOrders = 0, short = 0);

 private:
  template <class From, class To, class Question>
  static void Typed(const From& iFrom, To& ioTo, Question iQuestion) {
    QORListPtrQORCell cells;
    QORListPtrQORPersistentCell names;
    for (auto* cell : iFrom) cells.Append(cell);
    iQuestion(cells, names);
    AppendAs(names, ioTo);
  }
  static void AppendAs(const QORListPtrQORPersistentCell& iNames, QORListPtrQORPersistentFace& ioFaces);
  static void AppendAs(const QORListPtrQORPersistentCell& iNames, QORListPtrQORPersistentEdge& ioEdges);
  static void AppendAs(const QORListPtrQORPersistentCell& iNames, QORListPtrQORPersistentVertex& ioVertices);
  template <class Names, class List>
  void Follow(const Names& iNames, QORPersistentBody* iBody, bool iForward, List& ioCells) {
    QORListPtrQORPersistentCell names;
    names.Append(iNames);
    FollowTyped(names, iBody, iForward, ioCells);
  }
  void FollowTyped(const QORListPtrQORPersistentCell&, QORPersistentBody*, bool iForward, QORListPtrQORFace&);
  void FollowTyped(const QORListPtrQORPersistentCell&, QORPersistentBody*, bool iForward, QORListPtrQOREdge&);
  void FollowTyped(const QORListPtrQORPersistentCell&, QORPersistentBody*, bool iForward, QORListPtrQORVertex&);
  template <class Names, class List>
  void Created(const Names& iNames, List& ioCreated, int iSteps, bool iExclusive) {
    QORListPtrQORPersistentCell names, created;
    names.Append(iNames);
    CreatedFrom(names, created, iSteps, iExclusive);
    AppendAs(created, ioCreated);
  }
  void CreatedFrom(const QORListPtrQORPersistentCell&, QORListPtrQORPersistentCell&, int iSteps, bool iExclusive);

  QORPersistentBody* Enter(QORBody* iBody, const QORListPtrQORPersistentBody& iOrigins, const QORRawCollint* iOrders,
                           QORVUXJournalList* iJournal, QORTopJournalSpy* iSpy);  // names all its cells

  QORPersistentBody* NameResult(QORBody* iResult, const QORListPtrQORPersistentBody& iInputs,
                                QORVUXJournalList* iJournal, QORTopJournalSpy* iSpy);

  QORPersistentCellFactory _names;
  QORAutoBaseThreadContext _context;
};
