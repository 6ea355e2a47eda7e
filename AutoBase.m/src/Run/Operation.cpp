/*
 * Runs one operation from an input body to a sewn result. SetInputBody comes first, as it creates
 * the construction body that AddAtomicOperations hands on. RunAtomicOperations then makes the
 * polylines, GenerateBuildableObjects derives zones and objects from them, and BuildObjects builds
 * these in one or several threads and sews the zones. RemoveFatVertices and Simplify replace the
 * result afterwards and do nothing without one. _groupSizes links the generated stretches of
 * _objects to their atomic operations.
 */
#include "AutoBase/Operation.h"

#include "AutoBase/AtomicOperation.h"
#include "AutoBase/Context.h"
#include "AutoBase/Debug.h"
#include "AutoBase/Dressmaker.h"
#include "AutoBase/Generator.h"
#include "AutoBase/Levels.h"
#include "AutoBase/Support.h"
#include "AutoBase/Tool.h"
#include "AutoBase/Zone.h"
#include "Base/AtEnd.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Operators/Simplify.h"
#include "Persistence/PersistentBody.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

/// With a new edge that is simplified away go older ones on its curve, between the same faces.
inline constexpr short QORVUXVersionLevel_AutoBase_SimplifyRemoteEdgesWithSameGeometry = 10012;

QORVUXImplementMetaClass(QORAutoBaseOperation, QOROracleObject);

using Objects = QORListPtrQORAutoBaseBuildableObject;

QORAutoBaseOperation::QORAutoBaseOperation(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}

QORAutoBaseOperation::~QORAutoBaseOperation() {
  // Objects go before the atomic operations they were generated for, and the construction body
  // goes last, since the operations were handed it. In its debug mode that body stays behind.
  for (QORAutoBaseBuildableObject* object : _objects) delete object;
  for (QORAutoBaseAtomicOperation* operation : _operations) delete operation;
  _workBodyCreator.reset();
  if (!QORAUTOOPDEBUG::IsConstructionBodyDebugEnabled()) ReleaseConstructionBody();
}

QORPersistentBody* QORAutoBaseOperation::GetInputBody(bool iAllowNull) const {
  return iAllowNull ? _input : QORVUXCheck(_input);
}

void QORAutoBaseOperation::SetResultBody(QORPersistentBody* iBody) {
  // The replaced body is removed from its factory unless it is the input or the very body now
  // being set.
  if (_result && _result != _input && _result != iBody) _result->GetPersistentCellFactory()->RemoveBody(_result);
  _result = iBody;
}

void QORAutoBaseOperation::SetResultFrom(QORBody* iBody, QORVUXJournalList* iJournal) {
  QORPersistentCellFactory& names = GetOracle()->PersistentCellFactory();
  QORPersistentBody* const next = QORVUXCheck(names.CreatePersistentBody(GetThreadContext(), FreezeQORBody(iBody)));
  QORTopJournalSpy spy(GetOracle()->GetSoftwareConfiguration());
  // The cells of the old result are carried over to the new body here, so the old one has to exist
  // until SetResultBody removes it at the end.
  _result->CreateCellsRepresentationFromJournal(GetThreadContext(), next, iJournal, &spy);
  next->Freeze();
  SetResultBody(next);
}

// ------------------------------------------------------------------ the input

void QORAutoBaseOperation::CreateWorkBody(QORListPtrQORAutoBaseAtomicOperation& ioOperations) {
  _workBodyCreator.reset(QORVUXCheck(QORVUXCheck(_tool)->CreateWorkBodyCreator()));
  _workBodyCreator->SetWorkBody(GetInputBody());
  _workBodyCreator->Run(ioOperations);
}

void QORAutoBaseOperation::SetInputBody(QORPersistentBody* iInput, QORListPtrQORAutoBaseAtomicOperation& ioOperations,
                                        QORPersistentBody* iSource, QORVUXJournalList* iJournal) {
  if (_result) AutoFilletInternalError();
  _input = QORVUXCheck(iInput);
  QORListPtrQORDomain shells;
  QORVUXCheck(_input->GetBody(GetThreadContext()))->GetDomains(shells, 2, 3);
  for (QORDomain* shell : shells) {
    BoundingOfDomain bounding(shell);
    QORListPtrQORCell border;
    bounding.Run();
    bounding.GetCells(border);
    // One shell with a border is enough; the generator is told of it later.
    if (border.Size()) _hasFreeEdges = true;
  }
  if (iSource && iJournal) {
    QORTopJournalSpy spy(GetOracle()->GetSoftwareConfiguration());
    iSource->CreateCellsRepresentationFromJournal(GetThreadContext(), _input, iJournal, &spy);
  }
  // Starts empty; building fills it, and the sewing works on it.
  QORBody* const empty = QORVUXCheck(GetThreadContext()->GetFactory())->CreateBody();
  _construction = QORVUXCheck(GetOracle()->PersistentCellFactory().CreatePersistentBody(GetThreadContext(), empty));

  bool done = false;
  // If CreateWorkBody throws, the atomic operations in the list are deleted and the list is
  // emptied, those the caller had put in included. After success they stay in the list for the
  // caller.
  const QORAtEnd clean([&] {
    if (done) return;
    for (QORAutoBaseAtomicOperation* operation : ioOperations) delete operation;
    ioOperations.RemoveAll();
  });
  CreateWorkBody(ioOperations);
  done = true;
}

void QORAutoBaseOperation::AddAtomicOperations(const QORListPtrQORAutoBaseAtomicOperation& iOperations) {
  for (QORAutoBaseAtomicOperation* operation : iOperations) {
    // From here on the destructor deletes the operation, an invalid one included. The construction
    // body is set before the hook and the validity check, so both can use it.
    _operations.Append(QORVUXCheck(operation));
    operation->SetConstructionBody(_construction);
    OnAtomicOperationAdded(operation);
    if (!operation->IsValid()) AutoFilletInternalError();
  }
}

// ------------------------------------------------------------------ polylines, then what is to be built

void QORAutoBaseOperation::RunAtomicOperations() {
  QORAutoBaseProgressBar bar(GetOracle(), 100);
  double total = 0;
  // Steps are shares of the whole: weights 1 and 3 give 0.25 and 0.75. A total of 0 would divide
  // by zero, so no steps are added then.
  for (const QORAutoBaseAtomicOperation* operation : _operations) total += operation->GetWeight();
  if (total > 0)
    for (int i = 1; i <= _operations.Size(); i++) bar.AddStep(i, _operations[i]->GetWeight() / total);
  GetOracle()->ReadProgressBar()->StartStepWithChildBar(StepPolyLines, &bar);

  // A failing atomic operation does not end the loop. CheckPolyLinesCreated judges by whether one
  // succeeded and by the largest number of polylines among those that did.
  bool anySucceeded = false;
  int most = 0;
  for (int i = 1; i <= _operations.Size(); i++)
    if (_operations[i]->CreatePolyLines(&bar, i)) {
      anySucceeded = true;
      most = std::max(most, _operations[i]->GetNumberOfPolyLines());
    }
  CheckPolyLinesCreated(anySucceeded, most);
}

void QORAutoBaseOperation::GenerateBuildableObjects() {
  const std::unique_ptr<QORAutoBuildableObjectsGenerator> generator(QORVUXCheck(QORVUXCheck(_tool)->CreateGenerator()));
  generator->SetHasFreeEdges(_hasFreeEdges);
  generator->SetAtomicOperations(this);
  // The segmentations go with the generator at the end of this method; zones, objects and group
  // sizes stay.
  generator->GenerateBuildableObjects(_zones, _objects, _groupSizes);
}

// ------------------------------------------------------------------ building

void QORAutoBaseOperation::BuildObjects(QORPersistentCellsJournal* ioJournal) {
  const std::unique_ptr<QORAutoOpConstructionContext> context(
      QORVUXCheck(QORVUXCheck(_tool)->CreateConstructionContext(GetThreadContext())));
  // The debug switch takes the threaded way even for one thread; BuildInThreads then runs a single
  // worker.
  if (_threads > 1 || QORAUTOOPDEBUG::IsMultiThreadEnabled())
    BuildInThreads(*context, ioJournal);
  else
    BuildInOneThread(*context, ioJournal);
  GetOracle()->CheckForInterruption();
  OnZonesBuilt(_zones);
  if (!QORAUTOOPDEBUG::IsGroupSurfacesDebugEnabled()) Sew(ioJournal);
  if (_result) context->GenerateWarnings(_result);
}

/// Those that the sewing needs; the others are built only when one of these waits for them.
static void SelectObjects(const Objects& iObjects, const QORRawCollint& iGroupSizes, Objects& oObjects,
                          QORRawCollint& oGroupSizes) {
  // next runs on through the groups: with sizes 2 and 3, objects 1 and 2 form the first group and
  // 3 to 5 the second. If only 2 and 3 are needed, the new sizes are 1 and 1. A group that loses
  // all its objects keeps a size of 0, so the groups stay numbered alike.
  int next = 1;
  for (int group = 1; group <= iGroupSizes.Size(); group++) {
    const int before = oObjects.Size();
    for (int i = 0; i < iGroupSizes[group]; i++, next++)
      if (QORVUXCheck(iObjects[next])->IsNeededForSewing() || QORAUTOOPDEBUG::IsInBuildOnlyMode())
        oObjects.Append(iObjects[next]);
    oGroupSizes.Append(oObjects.Size() - before);
  }
}

void QORAutoBaseOperation::TakeOverCreatedObjects(const QORAutoBaseObjectBuilder& iBuilder) {
  Objects created;
  iBuilder.GetAllCreatedObjects(created);
  // Objects created during building join the others, so the destructor deletes them as well.
  _objects.Append(created);
}

void QORAutoBaseOperation::BuildInOneThread(QORAutoOpConstructionContext& ioContext,
                                            QORPersistentCellsJournal* ioJournal) {
  Objects objects;
  QORRawCollint sizes;
  SelectObjects(_objects, _groupSizes, objects, sizes);
  ioContext.SetConstructionBody(GetConstructionBody());
  QORAutoBaseObjectBuilder builder(GetOracle(), &ioContext, true);
  builder.AppendObjects(objects, sizes);
  // Costs are reckoned over all objects, as an unselected one may still be built when a selected
  // one waits for it.
  builder.SetObjectsForBuildCostComputation(_objects);
  builder.SetPersistentCellsJournal(ioJournal);
  builder.SetProgressBar(GetOracle()->ReadProgressBar(), StepBuilding);
  builder.Run();
  TakeOverCreatedObjects(builder);
}

void QORAutoBaseOperation::BuildInThreads(QORAutoOpConstructionContext& ioContext,
                                          QORPersistentCellsJournal* ioJournal) {
  Objects objects;
  QORRawCollint sizes;
  SelectObjects(_objects, _groupSizes, objects, sizes);

  // Members are destroyed from the last to the first: the thread goes before the builder it was
  // given, and the builder before its context.
  struct Worker {
    std::unique_ptr<QORAutoOpConstructionContext> context;
    std::unique_ptr<QORAutoBaseObjectBuilder> builder;
    std::unique_ptr<QORAutoBaseThreadObjectBuilder> thread;
  };
  const int count = std::max(_threads, 1);
  std::vector<Worker> workers{size_t(count)};
  std::vector<QORVUXThread*> threads;
  for (int t = 0; t < count; t++) {
    Worker& worker = workers[size_t(t)];
    // Worker 0 uses the context of the calling thread; the others are given none.
    worker.context.reset(QORVUXCheck(_tool->CreateConstructionContext(t ? nullptr : GetThreadContext())));
    worker.builder = std::make_unique<QORAutoBaseObjectBuilder>(GetOracle(), worker.context.get(), false);
    Objects share;
    // Deals the objects out in turn. With 3 workers and 7 objects, worker 0 gets 3 and 6, worker 1
    // gets 1, 4 and 7, and worker 2 gets 2 and 5. The groups are given up here: a share counts as
    // one group.
    for (int k = 1; k <= objects.Size(); k++)
      if (k % count == t) share.Append(objects[k]);
    QORRawCollint size;
    size.Append(share.Size());
    worker.builder->AppendObjects(share, size);
    worker.builder->SetPersistentCellsJournal(ioJournal);
    worker.thread = std::make_unique<QORAutoBaseThreadObjectBuilder>(worker.builder.get());
    threads.push_back(worker.thread.get());
  }
  QORVUXThreadManager::MultiRun(threads.data(), count, count);
  for (const Worker& worker : workers) {
    TakeOverCreatedObjects(*worker.builder);
    ioContext.TakeOverRecords(*worker.context);
  }

  for (QORAutoBaseZone* zone : _zones) {
    // Zones built in threads can have bodies of their own, which are merged one after another into
    // the construction body that the sewing reads. A zone that cannot be merged is ignored rather
    // than ending the operation, and gives up its body like the others.
    if (!zone->GetResultBody()) continue;
    if (!zone->GetResultBody()->MergeBodyInto(GetThreadContext(), GetConstructionBody(), nullptr,
                                              zone->GetResultCells())) {
      QORListPtrQORTopRibObject traced;
      traced.Append(zone);
      Trace("#t: Couldn't incorporate #o into construction body", &traced);
      zone->SetIgnored(true);
    }
    zone->ForgetResultBody();
  }
}

// ------------------------------------------------------------------ sewing

void QORAutoBaseOperation::Sew(QORPersistentCellsJournal* ioJournal) {
  QORAutoBaseDressmaker dressmaker(GetOracle(), GetConstructionBody(), GetSewingReferenceBody(), _zones);
  QORVUXCheck(_tool)->ConfigureDressmaker(&dressmaker);
  dressmaker.SetSewingParameter(ioJournal);
  dressmaker.SetOperationFlag(_connectedZonesOnly);
  CollectSewingGroups(dressmaker);
  dressmaker.Run();
  _result = dressmaker.GetSewnBody();
}

void QORAutoBaseOperation::CollectSewingGroups(QORAutoBaseDressmaker& ioDressmaker) {
  QORListPtrQORAutoBasePolyLineSupport supports;
  for (const QORAutoBaseZone* zone : _zones) {
    QORListPtrQORAutoBaseTrack tracks;
    zone->CollectTracksToSew(tracks, supports);
  }
  // Several zones can name the same support, whose faces are to be appended as a group once only.
  supports.RemoveDuplicates();
  for (QORAutoBasePolyLineSupport* support : supports)
    if (!IsSupportExcludedFromSewing(QORVUXCheck(support))) ioDressmaker.AppendGroup(support->GetFaces());
}

// ------------------------------------------------------------------ afterwards

void QORAutoBaseOperation::ReleaseConstructionBody() {
  if (_construction) _construction->GetPersistentCellFactory()->RemoveBody(_construction);
}

void QORAutoBaseOperation::RemoveFatVertices() {
  QORListPtrQORPersistentShell shells;
  for (const QORAutoBaseZone* zone : _zones)
    if (QORPersistentShell* const shell = zone->GetBuiltShell()) shells.Append(shell);
  if (_result && shells.Size()) SetResultBody(_result->CreateFatVertexFreeBody(GetThreadContext(), shells));
}

void QORAutoBaseOperation::Simplify(QORPersistentCellsJournal* iJournal, bool iWholeBody) {
  if (!_result) return;
  QORSoftwareConfiguration* const configuration = GetOracle()->GetSoftwareConfiguration();
  const QORVar<QORVUXJournalList> journal(new QORVUXJournalList(configuration));
  QORListPtrQORCell cells;
  if (!iWholeBody) {
    // From this level on only created faces and edges are simplified; below it created cells of
    // other kinds go in as well.
    const bool facesAndEdges = QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_AutoFillet_SkinJournal);
    QORListPtrQORPersistentCell created;
    QORVUXCheck(iJournal)->GetAllCreatedCells(created);
    for (QORPersistentCell* cell : created)
      if (!facesAndEdges || QORVUXCheck(cell)->GetAsPersistentFace() || cell->GetAsPersistentEdge())
        cell->GetRepresentationInContainer(GetThreadContext(), _result, cells);
    cells.RemoveDuplicates();
  }
  QORBody* simplified = nullptr;
  // If no created cell is found in the result, the operator is not run; the result stays, and the
  // trace below is written as after a failure.
  if (iWholeBody || cells.Size()) {
    const QORAutoBaseCpuScope time("QORTopSimplify");
    const std::unique_ptr<QORTopSimplify> simplify(QORCreateTopSimplify(
        GetThreadContext()->GetFactory(), QORTopData(configuration, journal), _result->GetBody(GetThreadContext())));
    if (!iWholeBody) simplify->SetCellsToSimplify(cells);
    simplify->SetRemoteEdgesMode(
        QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_AutoBase_SimplifyRemoteEdgesWithSameGeometry));
    simplify->Run();
    simplified = simplify->GetResult();
  }
  if (simplified)
    SetResultFrom(simplified, journal);
  else
    Trace("#t : Simplif KO");
}

void QORAutoBaseOperation::DumpZones(QORVUXOutput& ioOut) {
  const std::string line(52, '*');
  ioOut << line.c_str() << "\n\n AutoFillet Zones Dump <--\n\n" << _zones.Size() << " zones\n\n";
  for (QORAutoBaseZone* zone : _zones) {
    // The result is dumped against when there is one; the construction body serves before the
    // sewing and in its debug mode.
    zone->Dump(QORAUTOOPDEBUG::IsConstructionBodyDebugEnabled() || !_result ? _construction : _result, ioOut);
    ioOut << "\n";
  }
  ioOut << "\n" << line.c_str();
}
