#include <algorithm>
#include <climits>
#include <cmath>

#include "Base/System.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "PliesTools.h"
#include "PliesWork.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"

QORTopAutoFilletOnPliesImpl::QORTopAutoFilletOnPliesImpl(QORGeoFactory* iFactory, const QORTopData& iData,
                                                         QORBody* iBody, const QORFOPRange& iConvex,
                                                         const QORFOPRange& iConcave,
                                                         const QORListPtrQORFace& iKeepFaces)
    : QORExtTopOperator(iFactory, iData),
      _input(iBody),
      _convex(iConvex),
      _concave(iConcave),
      _slopeConvex(iConvex),
      _slopeConcave(iConcave),
      _keepFaces(iKeepFaces),
      _trace(&QORVUXOutput::GetOut()) {}

QORTopAutoFilletOnPliesImpl::~QORTopAutoFilletOnPliesImpl() {
  for (QORBody* wire : _wires) GetFactory()->Remove(wire, 1);
}

double QORTopAutoFilletOnPliesImpl::Resolution() const { return GetFactory()->GetResolution(); }

// ------------------------------------------------------------------ the run

int QORTopAutoFilletOnPliesImpl::Run() {
  if (std::exchange(_started, true)) return 1;
  CheckRadii();
  PropagateKeepFaces();
  PropagateSlopeEdges();
  Work work(GetFactory(), Configuration(), QORVUXCheck(_input));
  if (_previewOnly) {
    RunPreview(work);
    return 0;
  }
  for (const Pass pass : {Together, ByRules}) RunPass(pass, work);
  if (work.body == _input) RaiseNoGeometry();
  Finish(work);
  return 0;
}

void QORTopAutoFilletOnPliesImpl::CheckRadii() const {
  const double resolution = Resolution();
  for (const QORFOPRange& range : {_convex, _concave})
    if (resolution > range.smallest || resolution > range.largest || !(range.smallest <= range.largest - resolution))
      QORError::Throw(new QORTopOpInError("TopOpInAutoFilletTooSmallInputRadius_6125", plies::catalogue));
}

void QORTopAutoFilletOnPliesImpl::RunPass(Pass iPass, Work& ioWork) {
  for (Failure& failure : _failures) failure.isSetAside = false;
  int open = 0, fewest = INT_MAX, idle = 0;
  while (!RunRibbonIteration(iPass, ioWork, open)) {
    idle = open < fewest ? 0 : idle + 1;
    fewest = std::min(fewest, open);
    if (idle <= std::max(8, _ribbonsAtStart)) continue;
    // Fillets that leave ever new sharp edges would go on for ever. What was done so far is good.
    AppendWarningOnEdges("TopOpInRibbon_InternalErrorForInfiniteLoop_ERR_6135", SharpEdgesOf(ioWork).all);
    return;
  }
}

// True when the pass is over.
bool QORTopAutoFilletOnPliesImpl::RunRibbonIteration(Pass iPass, Work& ioWork, int& oOpen) {
  QORListPtrQOREdge edges = SharpEdgesOf(ioWork).all;
  const int count = edges.Size();
  oOpen = count - CountSetAside();
  if (!count) return true;
  QORFOPNet net;
  BuildRibbons(ioWork.body, edges, net);
  if (edges.Size()) SetAside(edges, "TopOpIntRibbonBadNumberOfEdges");  // they are in no ribbon
  if (!_selections) OfferPatches(net);
  ShowProgress(net.ribbons.Size());

  QORFOPChoice choice;
  choice.adapts = !_nominalPreferred || iPass == ByRules;
  SelectRibbonsToFillet(net, iPass, choice);
  if (!choice.ribbons.Size()) return true;
  RecordEdgesToFillet(choice.ribbons);
  const bool done = FilletRibbons(choice, ioWork);
  _attempts.Append(done);

  *_trace << "\n";
  QORVUXOutputColor::SetTextColor(done ? 10 : 12, 0);
  *_trace << "AutoFilletOnPlies(" << _selections << ") " << (iPass == Together ? "Regular" : "Fallback")
          << " SharpEdges=" << count << " Ribbons=" << net.ribbons.Size() << " ToFilletNow=" << choice.ribbons.Size()
          << " " << choice.rule << " => " << (done ? "   OK   " : "***KO***")
          << "                      Failed Edges=" << CountSetAside() << "          " << _lastError;
  QORVUXOutputColor::SetTextColor(7, 0);
  *_trace << "\n" << std::string(125, '_') << "\n";
  return false;
}

const QORTopAutoFilletOnPliesImpl::SharpEdges& QORTopAutoFilletOnPliesImpl::SharpEdgesOf(Work& ioWork) const {
  if (ioWork.analysed != ioWork.body) {
    ioWork.edges = {};
    AnalyseSharpEdges(ioWork.body, ioWork.edges);
    ioWork.analysed = ioWork.body;
  }
  return ioWork.edges;
}

void QORTopAutoFilletOnPliesImpl::ShowProgress(int iRibbons) {
  if (!_progress) {
    _progress = std::make_unique<QORkyvProgressBarManager>(GetTopOperator());
    _ribbonsAtStart = iRibbons;
    _progressKey = QORGiveUniqueAttributeKey();
  }
  const double start = std::max(1, _ribbonsAtStart);
  _progress->SetProgress(std::pow(std::clamp((1.2 * start - iRibbons) / start, 0., 1.), 1.2), 1, true, _progressKey);
}

// ------------------------------------------------------------------ from one body to the next

namespace {

template <class Cell, int Slots>
void Follow(const QORVUXCellTracker& iTracker, QORGMList<Cell, Slots>& ioCells) {
  QORListPtrQORCell old, images;
  old.Append(ioCells);
  iTracker.GetImages(old, images);
  ioCells.RemoveAll();
  for (QORCell* image : images)
    if (auto* cell = dynamic_cast<Cell*>(image)) ioCells.AppendUnique(cell);
}

}  // namespace

void QORTopAutoFilletOnPliesImpl::TransferCellsToNewBody(QORBody* iNew, QORVUXJournalList& iJournal) {
  const std::unique_ptr<QORVUXCellTracker> tracker(QORVUXCellTracker::CreateCellTracker(Configuration()));
  tracker->SetBody(iNew, &iJournal);
  Follow(*tracker, _propagatedKeepFaces);
  Follow(*tracker, _propagatedSlopeEdges);
  for (Patch& patch : _openPatches) {
    QORListPtrQORVertex vertices;
    vertices.Append(patch.now);
    Follow(*tracker, vertices);
    patch.now = vertices.Size() ? vertices[1] : nullptr;
  }
  std::vector<Failure> failures;
  for (const Failure& failure : _failures) {
    QORListPtrQOREdge edges;
    edges.Append(failure.edge);
    Follow(*tracker, edges);
    for (QOREdge* edge : edges) failures.push_back({edge, failure.reason, failure.isSetAside});
  }
  _failures = failures;
}

void QORTopAutoFilletOnPliesImpl::SetAside(const QORListPtrQOREdge& iEdges, const char* iReason) {
  for (QOREdge* edge : iEdges) {
    const auto known = std::ranges::find(_failures, edge, &Failure::edge);
    if (known == _failures.end())
      _failures.push_back({edge, iReason, true});
    else
      known->isSetAside = true;  // the first reason counts: later ones often come from what its neighbours have become
  }
}

int QORTopAutoFilletOnPliesImpl::CountSetAside() const {
  return int(std::ranges::count_if(_failures, &Failure::isSetAside));
}

// ------------------------------------------------------------------ the end

void QORTopAutoFilletOnPliesImpl::Finish(Work& ioWork) {
  const SharpEdges& edges = SharpEdgesOf(ioWork);
  _remaining = edges.all.Size();
  if (GetWarningMode() == QORVUXWarningCollect) AddEndOfRunWarnings(edges);
  ioWork.journal.Tass();
  ComputeStatistics(ioWork.body, ioWork.journal);
  if (QORVUXJournalList* const journal = GetJournal()) ioWork.journal.Duplicate(journal);
  SetResult(ioWork.Release());
}
