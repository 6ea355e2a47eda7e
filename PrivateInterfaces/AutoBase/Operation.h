#pragma once
// AutoBase.m: the place to begin reading.
//
// The engine behind runs by zones. It sees how all fillets of a part, or all walls of a draft, hang together before the
// first of them is laid: where each of them will end, and what meets at a corner. It knows neither balls nor angles;
// those come from the tool of the operator.
//
// When it runs:
//   fillets  all of it, in a run by zones: by the first generation or by options of the test harness
//            (AutoFillet.m/src/Run/ForcedZones.h). Up to the polylines in every run, for previews and for hints on the
//            part (FilletSketch.h)
//   drafts   to find out how inclined walls meet, and what closes their corners (AutoDraft.m/src/Zones/DraftByZones.h)
//   others   use single tools of it: skins, meshes that probe, names of debug switches
// In all other runs the kernel's operators find their way themselves.
//
// What comes of what, with the room of AutoBase.m/src that does it; each room sees those before it:
//   skin       faces that go on smoothly in each other                                          Ground, Mesh
//   frontier   the line on a skin where a fillet or a wall will end, as points: a polyline      Mesh, Lines
//   couple     two stretches of frontiers with one fillet between them                          Couples
//   skeleton   couples as bones, and joints where they meet                                     Couples
//   track      a side of a zone: along a frontier, or where two zones meet                      Tracks
//   zone       of each bone a linear one, of each joint a hard one: a corner                    Zones
//   ribbon     the surface of a zone. Its constructor says what it waits for, and what else to
//              try when it fails. Who has the kernel lay it only prepares a request             Ribbons
//   sewing     which zones go into the part together, and what is tried without some of them    Sewing
//
// What the words mean stands in TERMS.md, under Runs by zones.
//
// One run over a body:
//
//   MyOperation operation(&oracle);
//   operation.SetTool(&tool);
//   QORListPtrQORAutoBaseAtomicOperation shells;
//   operation.SetInputBody(part, shells);
//   operation.AddAtomicOperations(shells);
//   operation.RunAtomicOperations();                    // frontiers → polylines      progress step -2
//   operation.GenerateBuildableObjects();               // → couples, skeleton, zones               -3
//   operation.BuildObjects(&journal);                   // → surfaces, sewn into the body           -4, -5
//   if (QORPersistentBody* result = operation.GetResultBody()) …                     // null: no zone was built
#include <memory>

#include "AutoBase/Objects.h"

class QORExport QORAutoBaseOperation : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseOperation);

 public:
  // Progress steps of a run, to be declared with their weights on the bar of the oracle.
  static constexpr int StepPolyLines = -2, StepGeneration = -3, StepBuilding = -4, StepSewing = -5;

  explicit QORAutoBaseOperation(QORTopOracle* iOracle);
  ~QORAutoBaseOperation() override;

  // For the operator's own operation.
  virtual void OnZonesBuilt(const QORListPtrQORAutoBaseZone&) {}  // before they are sewn
  virtual void CreateWorkBody(QORListPtrQORAutoBaseAtomicOperation& ioOperations);
  virtual void OnAtomicOperationAdded(QORAutoBaseAtomicOperation*) {}
  virtual QORPersistentBody* GetSewingReferenceBody() { return GetInputBody(); }
  virtual bool IsSupportExcludedFromSewing(QORAutoBasePolyLineSupport* iSupport) = 0;
  /// Here the operator tells the user that there is nothing to do.
  virtual void CheckPolyLinesCreated(bool iAnySucceeded, int iMostPolyLines) = 0;

  // The run.
  void SetTool(QORAutoTool* iTool) { _tool = iTool; }
  /// One atomic operation for each shell comes back. With a source and a journal the names of the source go on to it.
  void SetInputBody(QORPersistentBody* iInput, QORListPtrQORAutoBaseAtomicOperation& ioOperations,
                    QORPersistentBody* iSource = 0, QORVUXJournalList* iJournal = 0);
  void SetOperationFlag(bool iOn) { _connectedZonesOnly = iOn; }  // sew connected zones only, in one pass
  void AddAtomicOperations(const QORListPtrQORAutoBaseAtomicOperation& iOperations);  // taken over
  void RunAtomicOperations();
  void GenerateBuildableObjects();
  void SetNumberOfThreads(int iNumber) { _threads = iNumber; }  // that build; preset 1
  void BuildObjects(QORPersistentCellsJournal* ioJournal);
  QORPersistentBody* GetResultBody() const { return _result; }  // the caller's
  void SetResultBody(QORPersistentBody* iBody);                 // removes the former one, unless it is the input

  // Afterwards, each if wanted, in this order.
  void ReleaseConstructionBody();
  void RemoveFatVertices();
  void Simplify(QORPersistentCellsJournal* iJournal, bool iWholeBody);  // else what was created only
  void DumpZones(QORVUXOutput& ioOut);

  QORPersistentBody* GetInputBody(bool iAllowNull = false) const;
  QORPersistentBody* GetConstructionBody() const { return QORVUXCheck(_construction); }
  int GetNumberOfAtomicOperations() const { return _operations.Size(); }
  QORAutoBaseAtomicOperation* GetAtomicOperation(int iRank) const { return QORVUXCheck(_operations[iRank]); }
  const QORListPtrQORAutoBaseZone& GetZones() const { return _zones; }
  bool HasFreeEdges() const { return _hasFreeEdges; }

 private:
  void BuildInOneThread(QORAutoOpConstructionContext& ioContext, QORPersistentCellsJournal* ioJournal);
  void BuildInThreads(QORAutoOpConstructionContext& ioContext, QORPersistentCellsJournal* ioJournal);
  void TakeOverCreatedObjects(const QORAutoBaseObjectBuilder& iBuilder);
  void Sew(QORPersistentCellsJournal* ioJournal);
  void CollectSewingGroups(QORAutoBaseDressmaker& ioDressmaker);
  void SetResultFrom(QORBody* iBody, QORVUXJournalList* iJournal);  // a later state of the result
  QORAutoBaseThreadContext* GetThreadContext() const { return GetOracle()->GetThreadContext(); }

  QORAutoTool* _tool = nullptr;
  std::unique_ptr<QORAutoWorkBodyCreator> _workBodyCreator;
  QORPersistentBody *_input = nullptr, *_result = nullptr, *_construction = nullptr;
  int _threads = 1;
  bool _connectedZonesOnly = false, _hasFreeEdges = false;
  QORListPtrQORAutoBaseAtomicOperation _operations;
  QORListPtrQORAutoBaseBuildableObject _objects;  // zones, tracks and all others, its own; one group for each shell
  QORRawCollint _groupSizes;
  QORListPtrQORAutoBaseZone _zones;  // those among them
};
