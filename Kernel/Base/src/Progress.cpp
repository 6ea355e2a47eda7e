#include "Base/Progress.h"

#include <algorithm>
#include <mutex>
#include <vector>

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
  while (former < iReached && !_progress.compare_exchange_weak(former, iReached)) {
  }
  if (_parent && _from != _to) _parent->Advance(_from + (_to - _from) * _progress / 100);
}

int QORVUXProgressBar::SetProgress(double iDone, double iTotal, int iKey, const QORVUXProgressData*) {
  if (iTotal > 0) Advance(std::clamp(100 * iDone / iTotal, 0., 100.));
  return !MustInterruptExecution(iKey);
}

bool QORVUXProgressBar::Ask(Interrupt iFunction, int iCheckpoint, int iStep) {
  try {
    return iFunction(iCheckpoint, iStep);
  } catch (...) {
    const std::lock_guard lock(_thrownMutex);
    if (!_thrown) _thrown = std::current_exception();
    return true;
  }
}

bool QORVUXProgressBar::MustInterruptExecution(int iCheckpoint, int iStep) {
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

void QORVUXProgressBar::RethrowCallersException() {
  std::exception_ptr thrown;
  {
    const std::lock_guard lock(_thrownMutex);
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
  return iKind != 0x4000 || Transactions().empty() ? nullptr : Transactions().back();
}
