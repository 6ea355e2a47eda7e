// The automatic fillet in several steps, as the assistant proposes them.
#include <algorithm>
#include <functional>
#include <map>
#include <utility>

#include "AutoBase/CheckData.h"
#include "Base/AtEnd.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Operators/FilletResolution.h"
#include "Persistence/PersistentBody.h"
#include "QORAutoFilletMessages.h"
#include "QORTopFilletAssistantImpl.h"
#include "QORTopSwitchAutoFilletImpl.h"
#include "Run/RoundingAttempt.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"

QORVUXImplementMetaClass(QORTopMetaAutoFillet, QORTopQWTAutoFillet);

/// Fillets one after the other, each on the body that the one before has left. Faces keep their names from step to
/// step.
class FilletSteps {
 public:
  using Faces = QORListPtrQORPersistentFace;

  explicit FilletSteps(const QORTopAutoFilletImpl& iOperator)
      : _operator(iOperator),
        _thread(iOperator.GetInputBody()->GetFactory()),
        _names(iOperator.GetTopData().GetSoftwareConfiguration()),
        _input(_names.CreatePersistentBodyHelper(&_thread, iOperator.GetInputBody(), 1, true, true, false)),
        _current(_input),
        _journal(iOperator.GetTopData().GetSoftwareConfiguration()) {}
  ~FilletSteps();
  FilletSteps(const FilletSteps&) = delete;

  Faces GetNames(const QORListPtrQORFace& iFaces) {  // of the input
    Faces names;
    QORPersistentFace::GetPersistentFaces(&_names, iFaces, names);
    return names;
  }
  /// False when an edge among these faces stays sharp, or gets less than it should. Unless that may be, all stays as it
  /// was then. The fillets between them are of them from now on. The range is of the operator's progress.
  bool Round(Faces& ioFaces, bool iMayLeaveEdges, double iFrom, double iTo) {
    return Round({}, ioFaces, iMayLeaveEdges, iFrom, iTo);
  }
  bool RoundAll(double iFrom, double iTo) {
    Faces faces = GetNames(_operator.options.onlyFaces);
    return Round(GetNames(_operator.options.keepFaces), faces, true, iFrom, iTo);
  }

  QORBody* GetBody() const { return _current == _input ? nullptr : _current->GetBody(); }
  QORBody* TakeBody() {
    QORBody* const body = GetBody();
    _names.RemoveBody(std::exchange(_current, _input), 0);
    return body;
  }
  const QORVUXJournalList& GetJournal() const { return _journal; }  // from the input to the body
  // Of the last fillet that was free to leave edges, and what all of them have done.
  const QORListPtrQORVUXDiagnosis& GetMessages() const { return _messages; }
  int CountSharpEdges() const;
  /// As attempts of one run are compared.
  bool IsBetterThan(const FilletSteps& iOther) const;
  QORQWTAutoBaseCheckData* TakeCounts() { return _counts.release(); }
  const QORListPtrQORFace& GetMissingSlivers() const { return _missingSlivers; }
  /// When no fillet at all was made.
  [[noreturn]] void Fail() {
    if (_error) QORError::Throw(_error.release());
    _operator.Fail(QORFilletNothingCreated);
  }

 private:
  bool Round(const Faces& iKept, Faces& ioOnly, bool iMayLeaveEdges, double iFrom, double iTo);
  QORListValQORAutoFilletRadiusData GetRadii();
  QORListPtrQORGeometry FindOrigins(QORGeometry* iObject) const;
  QORListPtrQORVUXDiagnosis TellOfInput(const QORTopOpInError* iMessages) const;
  void GoOnFrom(QORTopSingleAutoFillet& ioStep, const QORVUXJournalList& iJournal, Faces& ioOnly);

  const QORTopAutoFilletImpl& _operator;
  QORAutoBaseThreadContext _thread;
  QORPersistentCellFactory _names;
  QORPersistentBody *const _input, *_current;
  QORVUXJournalList _journal;
  QORListPtrQORVUXDiagnosis _messages;
  std::unique_ptr<QORError> _error;
  std::unique_ptr<QORQWTAutoBaseCheckData> _counts = std::make_unique<QORQWTAutoBaseCheckData>();
  QORListPtrQORFace _missingSlivers;
};

static bool IsMissedEdge(const QORVUXDiagnosis* iMessage) {
  const std::string key = iMessage->GetKey();
  return key == std::string(QORFilletEdgesStaySharp) || key == std::string(QORFilletRadiusReduced);
}

FilletSteps::~FilletSteps() {
  for (QORVUXDiagnosis* message : _messages) message->Release();
  if (GetBody()) _names.RemoveBody(_current);
}

int FilletSteps::CountSharpEdges() const {
  int count = 0;
  for (const QORVUXDiagnosis* message : _messages) {
    QORListPtrQORBody places, context;
    QORListPtrQORCell edges;
    if (QORFilletEdgesStaySharp == message->GetKey()) message->GetLocation(places, context);
    for (QORBody* place : places) place->GetCells(1, edges);
    count += edges.Size();
  }
  return count;
}

bool FilletSteps::IsBetterThan(const FilletSteps& iOther) const {
  if (!GetBody() || !iOther.GetBody()) return GetBody();
  const std::vector<SharpEdge> edges = FindSharpEdges(_input->GetBody(), _operator.options);
  const auto attemptOf = [&](const FilletSteps& steps) {
    auto made = std::make_unique<Rounding>(_operator.GetTopData().GetSoftwareConfiguration());
    made->body = steps.GetBody();
    steps._journal.Duplicate(&made->journal);
    return RoundingAttempt(_input->GetBody(), edges, std::move(made));
  };
  RoundingAttempt own = attemptOf(*this), other = attemptOf(iOther);
  const QORAtEnd keep([&] { own.Take(), other.Take(); });  // the bodies stay with their steps
  return own.IsBetterThan(other, edges);
}

// ------------------------------------------------------------------ from body to body

QORListPtrQORGeometry FilletSteps::FindOrigins(QORGeometry* iObject) const {
  QORListPtrQORGeometry origins;
  _journal.FindFirsts(iObject, origins);
  if (!origins.Size()) origins.Append(iObject);
  return origins;
}

/// Those of single edges, for the pieces of them that are left.
QORListValQORAutoFilletRadiusData FilletSteps::GetRadii() {
  QORListValQORAutoFilletRadiusData radii;
  for (const QORAutoFilletRadiusData& own : _operator.options.radii) {
    QORListPtrQOREdge edges;
    if (auto* const name = QORPersistentEdge::GetUniquePersistentEdgeFromQOREdge(&_names, own.GetEdge(), false))
      name->GetEdgeRepresentationInContainer(&_thread, _current, edges);
    for (QOREdge* edge : edges) radii.Append(QORAutoFilletRadiusData(edge, own.GetRadius()));
  }
  return radii;
}

/// The same messages at the edges of the input. Those that fillets have made stay where they are.
QORListPtrQORVUXDiagnosis FilletSteps::TellOfInput(const QORTopOpInError* iMessages) const {
  QORListPtrQORVUXDiagnosis messages;
  if (iMessages) iMessages->GetDiagnosisList(messages);
  if (_current == _input) return messages;
  for (QORVUXDiagnosis* message : messages) {
    QORListPtrQORBody places, context;
    message->GetLocation(places, context);
    QORListPtrQORCell cells;
    for (QORBody* place : places) {
      QORListPtrQORCell edges;
      place->GetCells(1, edges);
      for (QORCell* edge : edges) {
        const QORListPtrQORGeometry origins = FindOrigins(edge);
        auto* const origin = origins.Size() == 1 ? dynamic_cast<QOREdge*>(origins[1]) : nullptr;
        cells.AppendUnique(origin ? origin : edge);
      }
    }
    QORShowPlaces(*message, QORCreatePlace(_thread.GetFactory(), cells));
    for (QORBody* place : places) _thread.GetFactory()->Remove(place, 1);
  }
  return messages;
}

/// Steps tell less than that they have ended.
static void Advance(const QORTopAutoFilletImpl& iOperator, double iTo) {
  if (QORVUXProgressBar* const bar = iOperator.GetProgressBar()) bar->SetProgress(iTo);
}

bool FilletSteps::Round(const Faces& iKept, Faces& ioOnly, bool iMayLeaveEdges, double iFrom, double iTo) {
  QORListPtrQORFace left;
  QORPersistentFace::GetListPOfPersistentFacesRepresentation(&_thread, ioOnly, _current, left);
  if (ioOnly.Size() && !left.Size()) return true;  // fillets have taken them all, and no face means every face

  QORSoftwareConfiguration* const configuration = _operator.GetTopData().GetSoftwareConfiguration();
  QORVUXJournalList journal(configuration);
  const std::unique_ptr<QORTopSingleAutoFillet> step(QORCreateTopSingleAutoFilletOnPersistentBody(
      _thread.GetFactory(), QORTopData(configuration, &journal), _current, &_names, _operator.options.convexRadius,
      _operator.options.concaveRadius, iKept, GetNames(_operator.options.removeFaces), ioOnly, &_thread, &_operator));
  step->SetRadData(GetRadii());
  step->SetFullSuccessOnly(!iMayLeaveEdges);
  step->SetMute(GetBody() || !iMayLeaveEdges);  // what is told of the part is told once
  step->RequireExtensible()->SetParentProgressBar(_operator.GetProgressBar(), iFrom, iTo);
  auto error = QORTry([&] { step->Run(); });
  Advance(_operator, iTo);
  if (error && std::string(error->GetKey()) == std::string(QORFilletNoSharpEdge)) {  // all round already
    if (!_error) _error = std::move(error);
    return true;
  }

  const std::unique_ptr<QORTopOpInError> warning(step->GetWarning());
  QORListPtrQORVUXDiagnosis messages =
      TellOfInput(error ? dynamic_cast<const QORTopOpInError*>(error.get()) : warning.get());
  const bool isWhole = !error && step->GetResult() && std::ranges::none_of(messages, IsMissedEdge);
  if (iMayLeaveEdges) std::swap(messages, _messages);
  for (QORVUXDiagnosis* message : messages) message->Release();
  if (error)
    _error = std::move(error);
  else if (step->GetResult())
    GoOnFrom(*step, journal, ioOnly);
  return isWhole;
}

void FilletSteps::GoOnFrom(QORTopSingleAutoFillet& ioStep, const QORVUXJournalList& iJournal, Faces& ioOnly) {
  QORListPtrQORFace missing;
  ioStep.GetPotentiallyMissingSliversAndCracks(missing);
  for (QORFace* face : missing)
    for (QORGeometry* origin : FindOrigins(face))
      if (auto* const first = dynamic_cast<QORFace*>(origin)) _missingSlivers.AppendUnique(first);
  QORBody* const body = ioStep.GetResult();
  const QORVUXAttrId* const kind = &QORQWTAutoBaseCheckData::_UAID;
  if (const auto* counts = dynamic_cast<const QORQWTAutoBaseCheckData*>(body->GetAttribute(kind))) {
    counts->AddToOtherCheckData(*_counts);
    body->RemoveAttribute(kind);
  }
  _counts->AddSuccessfulMetaOperation();
  iJournal.Duplicate(&_journal);
  if (GetBody()) _names.RemoveBody(_current);
  _current = ioStep.GetResultPersistentBody();
  for (QORFace* face : body->GetFaces())
    if (!QORPersistentFace::GetUniquePersistentFaceFromQORFace(&_names, face, false))
      ioOnly.Append(_current->AddQORCell(&_thread, face)->GetAsPersistentFace());
  _journal.Tass();  // now nothing of the body before counts as still there
}

// ------------------------------------------------------------------ the proposal of the assistant

namespace {

struct Entry {
  FilletSteps::Faces faces;
  bool isGood;  // no fillet among them has failed
};
/// Gets the fillets of the program by their ranks, from the first one on, with all faces that each of them is about.
/// The answer is whether it succeeded.
using Work = std::function<bool(int iRank, Entry& ioEntry)>;

Entry Walk(const QORTopFilletAssistantGroupSet& iGroups, const QORTopFilletAssistantOperationSet& iSteps,
           FilletSteps& ioFillets, const Work& iWork) {
  std::vector<Entry> stack;
  const auto unite = [&](int count) {
    Entry all{{}, true};
    for (; count > 0; count--, stack.pop_back()) {
      all.faces.Append(stack.back().faces);
      all.isGood &= stack.back().isGood;
    }
    all.faces.RemoveDuplicates();
    return all;
  };
  std::map<int, bool> known;  // fillets that have run
  for (int i = 1, value, number; i <= iSteps.GetNbOperations(); i++) {
    const QORTopFilletAssistantOperation& step = iSteps.GetOperation(i);
    if (step.IsLoadGroup(value)) {
      QORListPtrQORFace faces;
      iGroups.GetFacesOfGroup(value, faces);
      stack.push_back({ioFillets.GetNames(faces), true});
      continue;
    }
    const bool isFillet = step.IsAutoFillet(value, number);
    Entry entry = unite(value);
    const auto former = known.find(number);
    if (isFillet) entry.isGood = number && former != known.end() ? former->second : iWork(i, entry);
    if (isFillet && number) known[number] = entry.isGood;
    stack.push_back(std::move(entry));
  }
  return unite(int(stack.size()));
}

}  // namespace

std::unique_ptr<QORTopFilletAssistant> QORTopMetaAutoFilletImpl::RunFilletAssistant(double iFrom, double iTo) const {
  std::unique_ptr<QORTopFilletAssistant> assistant = CreateFilletAssistantOperator();
  assistant->RequireExtensible()->SetParentProgressBar(GetProgressBar(), iFrom, iTo);
  assistant->Run();
  return assistant;
}

void QORTopMetaAutoFilletImpl::RunOperations(QORTopFilletAssistant& ioAssistant, double iFrom,
                                             FilletSteps& ioSteps) const {
  const std::unique_ptr<QORTopFilletAssistantGroupSet> allGroups(ioAssistant.GetFilletAssistantGroupSet());
  const std::unique_ptr<QORTopFilletAssistantOperationSet> allSteps(ioAssistant.GetFilletAssistantOperationSet());
  const QORTopFilletAssistantGroupSet& groups = *QORVUXCheck(allGroups.get());
  const QORTopFilletAssistantOperationSet& steps = *QORVUXCheck(allSteps.get());
  double work = 0;  // in faces
  int fillets = 0;
  Walk(groups, steps, ioSteps, [&](int, const Entry& entry) {
    work += double(entry.faces.Size());
    return ++fillets;
  });
  if (fillets < 2) return;
  double done = iFrom;
  bool isFinished = false;
  int runs = 0;
  QORVUXOutput& trace = QORVUXOutput::GetOut();
  Entry all = Walk(groups, steps, ioSteps, [&](int rank, Entry& entry) {
    trace << "@op@ Processing operation " << rank << " / " << steps.GetNbOperations() << "\n";
    const QORTopFilletAssistantOperation& step = steps.GetOperation(rank);
    const bool isLast = step.IsFinalFillet() || step.IsFinalMergedGroupFillet();
    const double from = std::exchange(done, done + (100 - iFrom) * double(entry.faces.Size()) / work);
    if (entry.isGood ? step.IsFinalMergedGroupFillet() : !isLast) return entry.isGood;
    isFinished |= isLast;
    if (isLast) trace << "Last autofillet\n";
    const bool isWhole = ioSteps.Round(entry.faces, isLast, from, done);
    if (++runs; !isWhole && !isLast) trace << "@op@ AutoFillet #" << runs << " is KO\n";
    return isWhole;
  });
  // Steps that all succeeded may have left out edges between them.
  if (!isFinished) ioSteps.Round(all.faces, true, done, 100);
}

void QORTopMetaAutoFilletImpl::CopyWarningsFrom(const FilletSteps& iAtOnce, const FilletSteps& iBest) {
  const auto isOfPart = [](const QORVUXDiagnosis* message) {
    return QORFilletsOfSameRadius == message->GetKey() || QORFilletBesideNearlyRadius == message->GetKey();
  };
  for (QORVUXDiagnosis* message : iAtOnce.GetMessages())
    if (isOfPart(message)) AppendWarning(message);
  for (QORVUXDiagnosis* message : iBest.GetMessages())
    if (!isOfPart(message)) AppendWarning(message);
}

int QORTopMetaAutoFilletImpl::RunOperator() {
  StartRun();
  CheckTooSmallInputRadius();
  CheckCells();
  QORFindFilletResolution(_body);
  // Most corners can be made at once all the same, and then no fillet has to run on over another one. What only got
  // less than it should has no room, in steps either.
  constexpr double kMiddle = 40, kAfterProposal = 43;  // of the progress
  FilletSteps atOnce(*this), inSteps(*this);
  FilletSteps* best = &atOnce;
  if (!atOnce.RoundAll(0, kMiddle) && (!atOnce.GetBody() || atOnce.CountSharpEdges() > 0)) {
    // Where the assistant finds no room for any ball, what was made at once may still have run past kept faces.
    auto error = QORTry([&] { RunOperations(*RunFilletAssistant(kMiddle, kAfterProposal), kAfterProposal, inSteps); });
    if (error && !atOnce.GetBody()) QORError::Throw(error.release());
    if (!error && inSteps.IsBetterThan(atOnce)) best = &inSteps;
  }

  Advance(*this, 100);
  if (!best->GetBody()) best->Fail();
  CopyWarningsFrom(atOnce, *best);
  missingSlivers = best->GetMissingSlivers();
  if (GetJournal()) best->GetJournal().Duplicate(GetJournal());
  SetResult(best->TakeBody());
  if (options.attachesCheckData) {
    QORQWTAutoBaseCheckData* const counts = best->TakeCounts();
    QORVUXOutput::GetOut() << "Check data attached on result :\n";
    counts->Dump(QORVUXOutput::GetOut());
    GetResult()->PutAttribute(counts);
  }
  return 0;
}

QORTopAutoFillet* QORCreateTopMetaAutoFillet(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                             double iConvexRadius, double iConcaveRadius,
                                             const QORTopAutoFilletImpl* iOptions) {
  auto* const made = QORTopAutoFilletImpl::Create<QORTopSwitchAutoFilletImpl>(iFactory, iData, iBody, iConvexRadius,
                                                                              iConcaveRadius, iOptions);
  made->PreferSteps();
  return new QORTopMetaAutoFillet(iFactory, iData, made);
}

void QORTopMetaAutoFillet::Describe(QORRecordFields& ioFields) { GetAutoFilletImpl().Describe(ioFields); }

QORImplementRecord(QORTopMetaAutoFillet, TopMetaAutoFillet, .header = "") {
  auto* const made =
      static_cast<QORTopQWTAutoFillet*>(QORCreateTopMetaAutoFillet(iFactory, iData, iInputs.Other(1), 0, 0, nullptr));
  made->SetAttachCheckDataOnResult(1);
  return made;
}
