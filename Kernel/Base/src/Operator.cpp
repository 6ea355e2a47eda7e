/*
 * Runs an operator through its extension, which holds the algorithm, the progress bar and the
 * options. The two point at each other, and whichever ends first clears the other's pointer. Run
 * asks whether to stop, lets the extension prepare, and calls RunOperator under a guard that turns
 * failures into a QORError; an observer hears of the start and the end. Calls for recording,
 * dumping and checking are passed on to the extension, which is created when first needed.
 */
#include "Base/Operator.h"

#include "Base/AtEnd.h"
#include "Base/Error.h"
#include "Base/ProgressStep.h"
#include "Base/Stream.h"

QORVUXImplementMetaClass(QORVUXOperator, QORVUXVirtual);

// Implementation.

QORExtGeoOperator::~QORExtGeoOperator() {
  // The operator may have taken another extension meanwhile; its pointer is cleared only if it
  // still leads here.
  if (_operator && _operator->_extension == this) _operator->_extension = nullptr;
  if (_progress) _progress->Release();
}

int QORExtGeoOperator::RunOperator() {
  QORError::Throw(new QORTopOpIntError("OperatorWithoutRun", "QORTopologicalOperators"));
}

QORVUXOperator* QORExtGeoOperator::CreateOrUpdate(QORVUXStream&, short, short) { return _operator; }

QORExtVUXReplay* QORExtGeoOperator::IsRecordable(short& oLevel, short& oVersion) {
  oLevel = oVersion = 0;
  return nullptr;
}

QORVUXWarning QORExtGeoOperator::GetWarningMode() const {
  // The second bit cancels the first: options of 0x80000 collect warnings, while 0x180000 leave
  // the choice to _warningMode.
  constexpr unsigned forced = 0x80000, unforced = 0x100000;
  return (_options & forced) && !(_options & unforced) ? QORVUXWarningCollect : _warningMode;
}

void QORExtGeoOperator::SetParentProgressBar(QORVUXProgressBar* iParent, double iFrom, double iTo) {
  // The function is read before the old bar is released, for it may come from that bar or from one
  // of its parents. It is then set on the new bar, so a change of parent does not lose it. With no
  // parent but a function, a bar of its own is made to hold it.
  const auto interrupt = _progress ? _progress->GetInterruptFunction() : nullptr;
  if (_progress) _progress->Release();
  _progress = iParent ? iParent->CreateChild(iFrom, iTo) : nullptr;
  if (interrupt) SetInterruptFunction(interrupt);
}

void QORExtGeoOperator::SetInterruptFunction(QORVUXProgressBar::Interrupt iFunction) {
  if (!_progress) _progress = new QORVUXProgressBar;
  _progress->SetInterruptFunction(iFunction);
}

QORTopOperator* QORExtGeoOperator::GetTopOperator() const { return _operator ? _operator->IsTopological() : nullptr; }

// Operator.

static std::atomic<int> sessions{0};

QORVUXOperator::QORVUXOperator(QORGeoFactory* iFactory, QORExtGeoOperator* iExtension)
    : _factory(iFactory), _session(++sessions) {
  if (iExtension) SetExtension(iExtension);
}

QORVUXOperator::~QORVUXOperator() {
  QORExtGeoOperator* const extension = std::exchange(_extension, nullptr);
  if (!extension) return;
  // The extension forgets the operator before it is deleted, so its destructor does not reach back
  // into this one.
  extension->SetOperator(nullptr);
  if (_owned) delete extension;
}

void QORVUXOperator::SetExtension(QORExtGeoOperator* iExtension, bool iOwned) {
  // Setting the same extension again changes nothing, not even who owns it: iOwned is ignored
  // then.
  if (iExtension == _extension) return;
  if (QORExtGeoOperator* const former = std::exchange(_extension, iExtension)) {
    former->SetOperator(nullptr);
    // Here _owned still speaks of the former extension; it takes the new value only afterwards.
    if (_owned) delete former;
  }
  _owned = iOwned;
  if (!_extension) return;
  _extension->SetOperator(this);
  // A factory that the operator already has is imposed on the extension; only without one does the
  // operator take over the extension's.
  if (_factory)
    _extension->DefineFactory(_factory);
  else
    _factory = _extension->GetFactory();
}

QORExtGeoOperator* QORVUXOperator::RequireExtensible() {
  if (!_extension) SetExtension(QORVUXCheck(CreateExtension()));
  return _extension;
}

QORGeoFactory* QORVUXOperator::GetFactory() const { return _factory; }

void QORVUXOperator::DefineFactory(QORGeoFactory* iFactory) {
  _factory = iFactory;
  if (_extension) _extension->DefineFactory(iFactory);
}

void QORVUXOperator::EnableInterrupt(QORVUXProgressBar::Interrupt iFunction) {
  // The function lives in the extension's progress bar, so an extension is created if there is
  // none yet.
  RequireExtensible()->SetInterruptFunction(iFunction);
}

QORSoftwareConfiguration* QORVUXOperator::GetSoftwareConfiguration() const {
  // Merely asking does not create an extension: without one the answer is null.
  return _extension ? _extension->GetTopData().GetSoftwareConfiguration() : nullptr;
}

const QORString* QORVUXOperator::GetOperatorId() {
  const QORString* const id = _id.IsEmpty() ? RequireExtensible()->GetOperatorId() : nullptr;
  // The result is not null: when the extension has no identifier either, the empty _id is
  // returned.
  return id ? id : &_id;
}

// Running.

static std::atomic<QORVUXRunObserver*> observer{nullptr};

void QORVUXRunObserver::Register(QORVUXRunObserver* iObserver) { observer = iObserver; }

// Gives the status of RunOperator, or E_FAIL when BeforeRun refuses; a refused run is neither
// counted nor shown to the observer. Errors are thrown. AfterRun and the completion of the bar
// follow only when no error came, though the status may still be negative.
int QORVUXOperator::Run() {
  QORExtGeoOperator& extension = *RequireExtensible();
  QORVUXProgressBar* const progress = extension.GetProgressBar();
  if (progress) progress->Restart();  // who has stopped one run may want another
  // Without a bar of its own it ends with the operator around it.
  QORVUXProgressBar* const asked = progress ? progress : QORVUXProgressBar::OfRun();
  if (asked && asked->MustInterruptExecution()) {
    // If the interrupt function itself threw, that exception goes to the caller; the plain
    // interruption below is raised only when none was kept.
    if (progress) progress->RethrowCallersException();
    QORError::Throw(QORVUXInterruptCreation());
  }
  if (!extension.BeforeRun(0, 0)) return int(E_FAIL);

  // Read once, so that Before and After reach the same observer even if another is registered
  // during the run.
  QORVUXRunObserver* const recorder = observer;
  void* const record = recorder ? recorder->Before(*this) : nullptr;
  int status = int(E_FAIL);
  _runs++;
  QORError* error = nullptr;
  try {
    // Outside of what a crash jumps out of: there they would not end.
    _timer.Start();
    const QORAtEnd stop([&] { _timer.Stop(); });
    // Without a bar of its own the operator gets a child of the running bar, or null where none is
    // running. Steps and inner operators find the running bar through OfRun, so it has to be set
    // before RunOperator starts and is put back when this block ends.
    const QORVar<QORVUXProgressBar> bar(progress ? QORVar(progress) : QORProgressStep::CreateBarOfInner());
    const QORVUXProgressBar::Running running(bar);
    error = VUXTkCompatCtx::Run([&] {
      status = RunOperator();
      // An algorithm that was told to stop ends early; what it leaves is no result.
      if (status >= 0 && asked && asked->WasInterrupted()) QORError::Throw(QORVUXInterruptCreation());
    });
  } catch (...) {  // one of the caller's own
    if (recorder) recorder->After(*this, record, int(E_FAIL), nullptr);
    throw;
  }
  if (recorder) recorder->After(*this, record, status, error);
  if (error) {
    // The error is owned here because the next line may throw the caller's exception instead; the
    // error is then deleted rather than lost.
    std::unique_ptr<QORError> owner(error);
    if (progress && progress->WasInterrupted()) progress->RethrowCallersException();
    QORError::Throw(owner.release());
  }
  extension.AfterRun(0, 0, status);
  if (progress) progress->ForceComplete();
  return status;
}

// This calls the extension's Run, not the one above: an operator that does not override this
// method leaves the work to its extension.
int QORVUXOperator::RunOperator() { return RequireExtensible()->Run(); }

// The recording slots go through the implementation.

QORExtVUXReplay* QORVUXOperator::IsRecordable(short& oLevel, short& oVersion) {
  return RequireExtensible()->IsRecordableExt(oLevel, oVersion);
}
void QORVUXOperator::WriteTopOutput(QORVUXStream& ioStream) { RequireExtensible()->WriteTopOutputExt(ioStream); }
QORTopCheckJournal* QORVUXOperator::ReadTopOutput(QORVUXStream& ioStream) {
  return RequireExtensible()->ReadTopOutputExt(ioStream);
}
void QORVUXOperator::DumpTopOutput(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut) {
  RequireExtensible()->DumpTopOutputExt(iRecorded, ioOut);
}
unsigned char QORVUXOperator::ValidateTopOutput(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut) {
  return RequireExtensible()->ValidateTopOutputExt(iRecorded, ioOut);
}
void QORVUXOperator::Dump(QORVUXOutput& ioOut) { RequireExtensible()->DumpExt(ioOut); }
void QORVUXOperator::CheckInput(QORVUXOutput& ioOut) { RequireExtensible()->CheckInputExt(ioOut); }
void QORVUXOperator::WriteInput(QORVUXStream& ioStream) { RequireExtensible()->WriteInputExt(ioStream); }
void QORVUXOperator::DumpOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) {
  RequireExtensible()->DumpOutputExt(ioStream, ioOut, iVersion);
}
void QORVUXOperator::DumpOutput(QORVUXOutput& ioOut) { RequireExtensible()->DumpOutputExt(ioOut); }
int QORVUXOperator::CheckOutput(QORVUXOutput& ioOut) { return RequireExtensible()->CheckOutputExt(ioOut); }
void QORVUXOperator::WriteOutput(QORVUXStream& ioStream) { RequireExtensible()->WriteOutputExt(ioStream); }
unsigned char QORVUXOperator::ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) {
  return RequireExtensible()->ValidateOutputExt(ioStream, ioOut, iVersion);
}
