/*
 * Carries progress up and requests to stop down a tree of bars. A child covers the stretch from
 * _from to _to, in percent of its parent. Each thread knows its running bar; a QORProgressStep
 * puts a child in its place for a while, and operators within take their stretch from that. Bars
 * count their references, and a child keeps its parent alive. An exception from an interrupt
 * function is held back until RethrowCallersException. A separate list, under its own lock, holds
 * the open transactions.
 */
#include "Base/Progress.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <utility>
#include <vector>

#include "Base/ProgressStep.h"

QORVUXImplementMetaClass(QORVUXProgressBar, QORVUXVirtual);

QORVUXProgressBar::QORVUXProgressBar(QORVUXProgressBar* iParent, double iFrom, double iTo)
    : _parent(iParent), _from(iFrom), _to(iTo) {
  if (_parent) _parent->AddRef();
}

QORVUXProgressBar::~QORVUXProgressBar() {
  if (_parent) _parent->Release();
}

unsigned QORVUXProgressBar::Release() {
  const unsigned left = --_count;
  if (!left) delete this;
  return left;
}

void QORVUXProgressBar::Advance(double iReached) {
  // Several threads may report; a bar never goes back.
  double former = _progress;
  // A failed exchange reloads former, so the loop ends as soon as another thread has come further.
  while (former < iReached && !_progress.compare_exchange_weak(former, iReached)) {
  }
  // A child from 20 to 60 that stands at 50 moves its parent to 20 + 40 * 50 / 100 = 40. A child
  // with equal ends serves for interruption only and leaves the parent where it is.
  if (_parent && _from != _to) _parent->Advance(_from + (_to - _from) * _progress / 100);
}

int QORVUXProgressBar::SetProgress(double iDone, double iTotal, int iKey, const QORVUXProgressData*) {
  if (iTotal > 0) Advance(std::clamp(100 * iDone / iTotal, 0., 100.));
  // Nonzero means go on, zero means stop.
  return !MustInterruptExecution(iKey);
}

bool QORVUXProgressBar::Ask(Interrupt iFunction, int iCheckpoint, int iStep) {
  try {
    return iFunction(iCheckpoint, iStep);
  } catch (...) {
    const std::lock_guard lock(_thrownMutex);
    // The first exception is kept, and throwing counts as a wish to stop.
    if (!_thrown) _thrown = std::current_exception();
    return true;
  }
}

bool QORVUXProgressBar::MustInterruptExecution(int iCheckpoint, int iStep) {
  // Once given, a yes stays without asking again; setting an interrupt function clears it.
  if (_stopped) return true;
  const Interrupt own = _interrupt;
  if ((own && Ask(own, iCheckpoint, iStep)) || (_parent && _parent->MustInterruptExecution(iCheckpoint, iStep)))
    _stopped = true;
  return _stopped;
}

void QORVUXProgressBar::SetInterruptFunction(Interrupt iFunction) {
  _interrupt = iFunction;
  _stopped = false;
}

static thread_local QORVUXProgressBar* running = nullptr;

QORVUXProgressBar* QORVUXProgressBar::OfRun() { return running; }
QORVUXProgressBar::Running::Running(QORVUXProgressBar* iBar) : _former(running) {
  if (iBar) running = iBar;  // without one of its own, an operator ends with the one that called it
}
QORVUXProgressBar::Running::~Running() { running = _former; }

// The bar of the innermost step, while no operator runs within it. A crash leaves it behind: then it is not running.
static thread_local QORVUXProgressBar* opened = nullptr;

static QORVar<QORVUXProgressBar> CreateBarWithin(double iFrom, double iTo) {
  const QORVar<QORVUXProgressBar> bar(running ? running->CreateChild(iFrom, iTo) : nullptr);
  if (bar) bar->Release();  // it is kept above
  return bar;
}

static QORVar<QORVUXProgressBar> CreateNext(double iShare) {
  const double done = running ? running->GetProgress() : 0;
  // The share is taken of what is left: at 40, a share of 0.5 gives the stretch from 40 to 70.
  return CreateBarWithin(done, std::lerp(done, 100., std::clamp(iShare, 0., 1.)));
}

QORProgressStep::QORProgressStep(double iShare)
    : _bar(CreateNext(iShare)), _formerStep(std::exchange(opened, _bar)), _running(_bar) {}

QORProgressStep::~QORProgressStep() {
  if (_bar) _bar->ForceComplete();
  opened = _formerStep;
}

void QORProgressStep::Reach(double iDone, double iTotal) {
  if (running) running->SetProgress(iDone, iTotal);
}

QORVar<QORVUXProgressBar> QORProgressStep::CreateBarOfInner() {
  // Only an operator directly within a step fills that step's bar. Elsewhere the stretch is 0 to
  // 0, so that it can be stopped but does not move the bar of the operator around it.
  return CreateBarWithin(0, running && running == opened ? 100 : 0);
}

void QORVUXProgressBar::RethrowCallersException() {
  std::exception_ptr thrown;
  {
    const std::lock_guard lock(_thrownMutex);
    // The exception is taken out, so it is thrown once only. If this bar has none, the parents are
    // searched, for it may have been their function that threw.
    thrown.swap(_thrown);
  }
  if (thrown) std::rethrow_exception(thrown);
  if (_parent) _parent->RethrowCallersException();
}

QORVUXProgressBar::Interrupt QORVUXProgressBar::GetInterruptFunction() const {
  const Interrupt own = _interrupt;
  return own || !_parent ? own : _parent->GetInterruptFunction();
}

int QORGiveUniqueAttributeKey() {
  static std::atomic<int> last{0};
  return ++last;
}

// Applications at work, the latest one last.

static std::mutex transactionMutex;
static auto& Transactions() {
  static auto* const transactions = new std::vector<QORVUXTransaction*>;
  return *transactions;
}

QORVUXTransaction::QORVUXTransaction(QORGeoFactory* iFactory, ProgressDataFunction iFunction)
    : _factory(iFactory), _function(iFunction) {
  std::lock_guard lock(transactionMutex);
  Transactions().push_back(this);
}

QORVUXTransaction::~QORVUXTransaction() {
  std::lock_guard lock(transactionMutex);
  std::erase(Transactions(), this);
}

QORVUXTransaction* QORVUXTransaction::Search(int iKind, int) {
  std::lock_guard lock(transactionMutex);
  // Only the kind 0x4000 has an answer: the latest transaction still open, whichever thread began
  // it.
  return iKind != 0x4000 || Transactions().empty() ? nullptr : Transactions().back();
}
