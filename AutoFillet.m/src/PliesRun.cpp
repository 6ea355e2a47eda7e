/*
 * Rounds the sharp edges of a body in repeated attempts: each turn gathers the edges that are
 * still sharp into ribbons, chooses some of them, fillets these and lets FollowAttempt turn the
 * outcome into the state of the next turn. Run makes two passes over this loop, Together and then
 * ByRules, and Loop holds the bodies, the joined journal and the stall guard that both passes
 * share. The report fills up on the way with wires, successes and statistics. In preview mode the
 * loop is not entered, and the patches at vertices are built alone.
 */
#include <algorithm>
#include <climits>
#include <cmath>
#include <map>
#include <memory>

#include "Base/AtEnd.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "Base/TraceSwitch.h"
#include "Geometry/Factory.h"
#include "Operators/Domains.h"
#include "PliesAttempt.h"
#include "QORAutoFilletMessages.h"
#include "QORTopAutoFilletOnPliesImpl.h"
#include "SharpEdgeRounding.h"
#include "Topology/FilletRecognition.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"
#include "Topology/ShapeUtilities.h"

namespace {

/// The bodies on the way live until the end, as the journal speaks of their cells. After an error nothing stays.
class Bodies {
 public:
  // Runs at a normal end as well as when an error unwinds the run. The newest body goes first, and
  // one that was released is no longer in the list.
  ~Bodies() {
    for (auto body = _bodies.rbegin(); body != _bodies.rend(); ++body) (*body)->GetFactory()->Remove(*body, 1);
  }
  // Takes null too, so that the outcome of a failed attempt can be passed on without a test.
  void Keep(QORBody* iBody) {
    if (iBody) _bodies.push_back(iBody);
  }
  QORBody* Release(QORBody* iBody) {  // the caller's from now on
    std::erase(_bodies, iBody);
    return iBody;
  }

 private:
  std::vector<QORBody*> _bodies;
};

/// Ends a run whose fillets leave ever new sharp edges.
class StallGuard {
 public:
  // The limit _most stays as it was, so the second pass is measured by the first body as well.
  void Restart() { _fewest = INT_MAX, _idle = 0; }
  // Only a new lowest count of open edges sets the idle turns back to 0; an equal count is idle.
  // With 3 ribbons at the start the limit is 8: after a low of 18 open edges, eight turns with 18
  // or more are allowed and the ninth gives 9 > 8, thus true.
  bool IsOver(int iOpenEdges, int iRibbons) {
    if (!_most) _most = std::max(8, iRibbons);  // of the first body
    // Has to come before _fewest is lowered, or no turn would ever count as a gain.
    _idle = iOpenEdges < _fewest ? 0 : _idle + 1;
    _fewest = std::min(_fewest, iOpenEdges);
    return _idle > _most;
  }

 private:
  int _most = 0, _fewest = INT_MAX, _idle = 0;
};

/// Ribbons become fewer while the work goes on.
class Progress {
 public:
  explicit Progress(QORTopOperator* iOperator) : _bar(iOperator), _key(QORGiveUniqueAttributeKey()) {}
  void Show(int iRibbons) {
    // At least 1, as the next line divides by it.
    if (!_first) _first = std::max(1, iRibbons);
    // With 10 ribbons at first, 10 give (12 - 10) / 10 = 0.2 and a bar at about 0.15, while 2 or
    // fewer give a full bar. More than 12 would make the base negative, for which the power with
    // exponent 1.2 is not a number, hence the clamp before it.
    _bar.SetProgress(std::pow(std::clamp((1.2 * _first - iRibbons) / _first, 0., 1.), 1.2), 1, true, _key);
  }

 private:
  QORkyvProgressBarManager _bar;
  const int _key;
  double _first = 0;
};

std::string TextOf(const char* iKey) {
  return QORVUXDiagnosis(iKey, "QORTopologicalOperators").GetMessageText().CastToCharPtr();
}

// A variable that is not set, or whose text does not begin with a number, reads as 0 and so as
// off.
int ReadSwitch(const char* iName) {
  const char* const text = QORGetEnv(iName);
  return text ? std::atoi(text) : 0;
}

// Both ranges must start at the resolution or above and be at least one resolution wide. With a
// resolution of 0.001 the range 2 to 2 is refused, as 2 <= 1.999 is false, and 2 to 2.5 passes.
// The last test is written as a negation so that a radius that is not a number fails too.
void CheckRadii(const PliesSettings& iSettings, QORGeoFactory* iFactory) {
  const double resolution = iFactory->GetResolution();
  for (const QORFOPRange& range : {iSettings.convex, iSettings.concave})
    if (resolution > range.smallest || resolution > range.largest || !(range.smallest <= range.largest - resolution))
      QORFail(QORFilletRadiusTooSmall, iFactory);
}

std::vector<PliesPatch> PlanPatches(const PliesPlace& iPlace, const PliesSettings& iSettings, const QORFOPNet& iNet) {
  // Read at the first call and kept for the whole process; a change of the variable after that has
  // no effect.
  static const int always = ReadSwitch("AutoFilletOnPliesWithVertexPatch");
  QORListPtrQORVertex vertices = iSettings.patchVertices;
  // Vertices named in the settings win. The search is made only without them, and then only for a
  // preview or with the switch on.
  if (!vertices.Size() && (iSettings.previewOnly || always))
    vertices = FindSpecialVertices(iPlace, iNet, iSettings.convex.Middle());
  std::vector<PliesPatch> patches;
  for (QORVertex* vertex : vertices) patches.push_back({vertex, vertex});
  return patches;
}

/// The edges of an attempt, as a wire body.
void RecordEdgesToFillet(const PliesPlace& iPlace, const QORListPtrQORFOPRibbon& iRibbons, PliesReport& ioReport) {
  QORListPtrQORCell edges;
  // AppendUnique keeps an edge from entering the wires twice.
  for (const QORFOPRibbon* ribbon : iRibbons) edges.AppendUnique(ribbon->GetEdges());
  QORBody* const body = iPlace.factory->CreateBody();
  QORListPtrQORDomain wires;
  const std::unique_ptr<QORTopCreateDomains> create(
      QORCreateTopCreateDomains(body, edges, QORRawCollint(), wires, iPlace.Data()));
  create->Run();
  ioReport.wires.Append(body);
}

// Has to be called before FollowAttempt, so that the counts are those the attempt started from.
void TraceAttempt(QORVUXOutput& ioTrace, PliesPass iPass, int iRank, const PliesState& iState, const QORFOPNet& iNet,
                  const QORFOPChoice& iChoice, const PliesAttempt& iAttempt) {
  if (!ioTrace.IsOpen()) return;
  ioTrace << "AutoFilletOnPlies(" << iRank << ") " << (iPass == PliesPass::Together ? "Regular" : "Fallback")
          << " SharpEdges=" << iState.sharp.all.Size() << " Ribbons=" << iNet.ribbons.Size()
          << " ToFilletNow=" << iChoice.ribbons.Size() << " " << iChoice.rule << " => "
          << (iAttempt.body ? "OK" : "***KO*** ") << iAttempt.error << "\n";
  for (const QORFOPRibbon* ribbon : iChoice.ribbons) ioTrace << "  " << *ribbon << "\n";
}

/// The new faces, by their radius.
void ComputeStatistics(const PliesPlace& iPlace, const PliesSettings& iSettings, QORBody* iBody,
                       QORVUXJournalList& iJournal, PliesReport& ioReport) {
  QORListPtrQORCell created;
  QORTopJournalSpy(iPlace.configuration).GetCreatedCells(&iJournal, 2, created);
  for (QORCell* cell : created) {
    QORFace* const face = cell->CastToFace();
    QORFilletForm form;
    // Faces made by an early attempt may have been used up by a later one, and only those that are
    // still in the final body are sorted by radius.
    if (!face->IsIn(iBody)) continue;
    if (!QORRecogniseFillet(face, iBody, form)) {
      ioReport.noFillet.Append(face);
    } else if (form.constant) {
      // Either nominal radius will do, whatever the convexity of the fillet. With middles of 3 and
      // 5, a face of radius 5 has the distances 2 and 0, and the smaller one counts.
      const bool isNominal =
          std::min(std::fabs(iSettings.convex.Middle() - form.radius),
                   std::fabs(iSettings.concave.Middle() - form.radius)) <= iPlace.factory->GetResolution();
      (isNominal ? ioReport.nominal : ioReport.otherRadius).Append(face);
      if (!isNominal) ioReport.otherRadii.Append(form.radius);
    }
  }
  QORVUXOutput::GetOut() << "Number of created faces at end of run: " << created.Size()
                         << "\nNumber of remaining sharp edges in result body: " << ioReport.sharpEdges
                         << "\nNumber of faces with nominal radius: " << ioReport.nominal.Size()
                         << "\nNumber of faces with another radius: " << ioReport.otherRadius.Size()
                         << "\nNumber of faces that are not fillet surfaces: " << ioReport.noFillet.Size() << "\n";
}

/// One message for each reason, so that every edge is named once.
QORListPtrQORVUXDiagnosis ExplainSharpEdges(const PliesPlace& iPlace, const PliesState& iState) {
  // The map sorts by the text of the reason, so the order of the messages does not hang on the
  // order of the edges.
  std::map<std::string, QORListPtrQOREdge> edgesByReason;
  for (QOREdge* edge : iState.sharp.all) {
    // An edge can be sharp without a failure on record, as it may never have been chosen; it then
    // gets the general reason.
    const auto failure = std::ranges::find(iState.failures, edge, &PliesFailure::edge);
    edgesByReason[failure == iState.failures.end() ? "they run on into edges that cannot be rounded" : failure->reason]
        .Append(edge);
  }
  QORListPtrQORVUXDiagnosis messages;
  for (const auto& [reason, edges] : edgesByReason) {
    messages.Append(QORCreateDiagnosis(QORFilletEdgesStaySharp, iPlace.factory, edges));
    // These lists count from 1, so the index Size() is the message just appended.
    messages[messages.Size()]->SetRequestParameter(1, reason.c_str());
  }
  return messages;
}

}  // namespace

// What both passes work on. Members are destroyed from the last to the first, so the bodies, being
// declared first, outlive the journal that speaks of their cells.
struct QORTopAutoFilletOnPliesImpl::Loop {
  Loop(QORTopOperator* iOperator, QORSoftwareConfiguration* iConfiguration)
      : journal(iConfiguration), progress(iOperator) {}
  Bodies bodies;
  QORVUXJournalList journal;  // from the first body to the last
  Progress progress;
  StallGuard guard;
};

// ------------------------------------------------------------------ the run

int QORTopAutoFilletOnPliesImpl::Run() {
  // The flag is set before any work is done, so a run that fails counts as well, and a second call
  // returns 1 with the report untouched.
  if (std::exchange(_hasRun, true)) return 1;
  // Declared after the early return, so a repeated call cannot reopen anything, and before the
  // work, so it also acts when an error leaves the run.
  const QORAtEnd reopen([&] {  // a run that its caller has stopped does not count
    if (GetProgressBar() && GetProgressBar()->WasInterrupted()) _hasRun = false, _report = {};
  });
  CheckRadii(_settings, GetFactory());
  const PliesPlace place = Place();
  CheckCells();
  PliesState state = StartPlies(place, _settings);
  if (_settings.previewOnly) return SetResult(Preview(state)), 0;

  Loop loop(GetTopOperator(), place.configuration);
  for (const PliesPass pass : {PliesPass::Together, PliesPass::ByRules}) {
    // Edges set aside in the pass before get another try under the rules of this one; their first
    // reasons are kept.
    state.TakeUpFailures();
    loop.guard.Restart();
    while (state.sharp.all.Size() && RunRibbonIteration(pass, loop, state)) continue;
  }
  // Still the body that was given: no attempt has led to a new one, and all reasons go into the
  // error instead of into warnings.
  if (state.body == _settings.body) QORFail(QORFilletNothingRounded, ExplainSharpEdges(place, state));

  _report.sharpEdges = state.sharp.all.Size();
  AddEndOfRunWarnings(state);
  loop.journal.Tass();
  ComputeStatistics(place, _settings, state.body, loop.journal, _report);
  if (GetJournal()) loop.journal.Duplicate(GetJournal());
  // Released at the very end, so that an error in the steps above still removes this body with the
  // others.
  SetResult(loop.bodies.Release(state.body));
  return 0;
}

/// Cells that are not of the body, such as those of a former version of it, would be overlooked without a word.
void QORTopAutoFilletOnPliesImpl::CheckCells() {
  QORListPtrQORCell cells, foreign;
  cells.Append(_settings.keepFaces), cells.Append(_settings.slopeEdges), cells.Append(_settings.patchVertices);
  // Has to precede the loop, which calls a method on each cell.
  cells.RemoveNulls();
  for (QORCell* cell : cells)
    if (!cell->IsIn(_settings.body)) foreign.Append(cell);
  if (foreign.Size()) Warn(QORFilletForeignCells, foreign);
}

/// False: nothing is left to try in this pass.
bool QORTopAutoFilletOnPliesImpl::RunRibbonIteration(PliesPass iPass, Loop& ioLoop, PliesState& ioState) {
  const PliesPlace place = Place();
  // Counted before BuildRibbons and SetAside change the state, so the guard below judges what this
  // turn started with.
  const int open = ioState.CountOpen();
  QORFOPNet net;
  BuildRibbons(place, ioState, net);
  ioState.SetAside(net.left, TextOf(QORFilletEdgesInNoChain));
  // The list of successes has an entry for each attempt, failed ones included. Patches are thus
  // planned until the first attempt is on record, and after that the state carries them along.
  if (!_report.successes.Size()) ioState.patches = PlanPatches(place, _settings, net);
  ioLoop.progress.Show(net.ribbons.Size());

  const QORFOPChoice choice = SelectRibbonsToFillet(place, _settings, ioState, net, iPass);
  if (!choice.ribbons.Size()) return false;
  RecordEdgesToFillet(place, choice.ribbons, _report);
  PliesAttempt attempt(place.configuration);
  FilletRibbons(place, _settings, ioState, choice, attempt);
  // A failed attempt appends false, which makes the size of the list the rank of the attempt in
  // the trace.
  _report.successes.Append(attempt.body != nullptr);
  TraceAttempt(place.trace, iPass, _report.successes.Size(), ioState, net, choice, attempt);
  ioLoop.bodies.Keep(attempt.body);
  // Failed attempts stay out of the joined journal, which is to lead from the first body to the
  // last.
  if (attempt.body) attempt.journal.Duplicate(&ioLoop.journal);
  ioState = FollowAttempt(place, ioState, choice, attempt, _report);

  // Stops this pass alone; after Together, Run still goes on to ByRules.
  if (!ioLoop.guard.IsOver(open, net.ribbons.Size())) return true;
  Warn(QORFilletWithoutEnd, ioState.sharp.all);  // what was done so far is good
  return false;
}

/// The new faces at the vertices for patch, alone.
QORBody* QORTopAutoFilletOnPliesImpl::Preview(PliesState iState) {
  const PliesPlace place = Place();
  QORFOPNet net;
  BuildRibbons(place, iState, net);
  iState.patches = PlanPatches(place, _settings, net);
  Progress progress(GetTopOperator());
  Bodies bodies;
  QORListPtrQORBody previews;
  // Ends when no patch is left or none can be chosen, so each turn has to take its patches out of
  // iState, a copy that the caller does not see.
  while (!iState.patches.empty()) {
    const QORFOPChoice choice = SelectRibbonsToFillet(place, _settings, iState, net, PliesPass::Together);
    if (!choice.patches.Size()) break;
    progress.Show(net.ribbons.Size());
    PliesAttempt attempt(place.configuration);
    FilletRibbons(place, _settings, iState, choice, attempt);
    bodies.Keep(attempt.body);
    previews.Append(attempt.body);
    ReportPatches(choice, attempt.body, iState, _report);
  }
  previews.RemoveNulls();
  // Several previews are merged into a further body, and the pieces go when bodies ends. A single
  // one is released to the caller, and none at all gives null.
  if (previews.Size() > 1)
    return QORGMLumoShapeUtilities::CreateNewBodyByMergingBodyList(place.configuration, previews);
  return previews.Size() ? bodies.Release(previews[1]) : nullptr;
}

/// The fillets that edges would have which are left, with radii below those that were asked for: the new faces alone.
/// Null: not even such ones fit.
QORBody* QORTopAutoFilletOnPliesImpl::PreviewFailingEdges(PliesState iState) {
  const PliesPlace place = Place();
  // Done on a copy of the state, so that edges set aside are tried here while the caller's state
  // keeps its marks.
  iState.TakeUpFailures();
  QORFOPNet net;
  BuildRibbons(place, iState, net);
  // Filled by hand and not by SelectRibbonsToFillet: all ribbons go into one attempt, with the
  // lower least radius.
  QORFOPChoice all;
  all.ribbons = net.ribbons;
  all.least = GetSmallestRadius(_settings.convex.smallest, GetFactory()->GetResolution());
  if (!all.ribbons.Size()) return nullptr;
  PliesSettings settings = _settings;
  settings.previewOnly = true;
  PliesAttempt attempt(place.configuration);
  FilletRibbons(place, settings, iState, all, attempt);
  return attempt.body;
}

// Without a caller that collects warnings, the further attempt for the preview would be wasted, so
// nothing is done at all.
void QORTopAutoFilletOnPliesImpl::AddEndOfRunWarnings(const PliesState& iState) {
  if (GetWarningMode() != QORVUXWarningCollect) return;
  QORListPtrQORVUXDiagnosis messages = ExplainSharpEdges(Place(), iState);
  // No messages means no sharp edges, and then no preview is tried.
  if (QORBody* const preview = messages.Size() ? PreviewFailingEdges(iState) : nullptr) {
    messages.Append(QORCreateDiagnosis(QORFilletEdgesStaySharp, GetFactory(), {}));
    messages[messages.Size()]->SetRequestParameter(1, "smaller fillets would fit there, as these are");
    QORShowPlaces(*messages[messages.Size()], preview);
  }
  // The messages were created for this method, which releases them once AppendWarning has had
  // them.
  for (QORVUXDiagnosis* message : messages) {
    AppendWarning(message);
    message->Release();
  }
  if (iState.sharp.nonManifold.Size()) Warn(QORFilletNonManifold, iState.sharp.nonManifold);
}

// Put together anew at each call. A trace set in _trace comes first, then the output of this
// operator if it is open, and then the usual one.
PliesPlace QORTopAutoFilletOnPliesImpl::Place() {
  QORVUXOutput& own = QORTraceOutput("AutoFilletOnPlies");
  QORVUXOutput& usual = own.IsOpen() ? own : QORTraceOutput("QORAutoBaseFrontier");
  return {GetFactory(), GetTopData().GetSoftwareConfiguration(), GetProgressBar(), _trace ? *_trace : usual};
}
