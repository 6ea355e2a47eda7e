// Errors of a run, and operators run on named bodies.
#include <algorithm>
#include "Base/Operator.h"
#include "Geometry/Factory.h"
#include "NameBook.h"

#include "Persistence/PersistentCellInfra.h"
#include "Persistence/PersistentOperator.h"
#include "Persistence/RunContext.h"
#include "Topology/Debug.h"
#include "Topology/JournalTools.h"
#include "Topology/Operator.h"
#include "Topology/Places.h"

QORVUXImplementMetaClass(QORGMBaseInfra, QORVUXVirtual);

QORGMBaseInfra::~QORGMBaseInfra() {
  if (_error) _error->Flush();
}

void QORGMBaseInfra::SetLastError(QORError* iError) {
  if (_error && _error != iError) _error->Flush();
  _error = iError;
}

void QORGMBaseInfra::SetLastError(const char* iKey, const QORListPtrQORCell& iCells, const char* iCatalogue, int) {
  QORListPtrQORVUXDiagnosis diagnoses;
  diagnoses.Append(CreateDiagnosis(iKey, iCells, iCatalogue));
  auto* error = new QORTopOpInError(iKey, iCatalogue);
  error->SetDiagnosisList(diagnoses);
  SetLastError(error);
}

QORError* QORGMBaseInfra::GetCopyOfLastError() const {
  if (!_error) return nullptr;
  if (auto* located = dynamic_cast<QORTopOpInError*>(_error)) return QORPGMErrorStreamTools::CopyTopOpInError(located);
  if (dynamic_cast<QORVUXInternalError*>(_error))
    return new QORTopOpIntError(_error->GetId(), _error->GetKey(), _error->GetCatalogue());
  return new QORError(_error->GetId(), _error->GetKey(), _error->GetCatalogue());
}

const char* QORGMBaseInfra::GetMainErrorKey() const { return _error ? _error->GetKey() : ""; }

QORVUXDiagnosis* QORGMBaseInfra::CreateDiagnosis(const char* iKey, const QORListPtrQORCell& iCells,
                                                 const char* iCatalogue) const {
  auto* diagnosis = new QORVUXDiagnosis(iKey, iCatalogue);
  if (iCells.Size()) {
    QORBody* place = QORPersistentUtilities(_factory, _configuration).CreateBodyFromCellPack(iCells);
    QORShowPlaces(*diagnosis, place);
  }
  return diagnosis;
}

void QORGMBaseInfra::SetLastWarning(QORTopOperator* iOperator, const char* iKey, const QORListPtrQORCell& iCells,
                                    const char* iCatalogue) {
  QORVUXDiagnosis* diagnosis = CreateDiagnosis(iKey, iCells, iCatalogue);
  SetLastWarning(iOperator, diagnosis);
  diagnosis->Release();
}

void QORGMBaseInfra::SetLastWarning(QORTopOperator* iOperator, const QORVUXDiagnosis* iWarning) {
  if (!iWarning) return;
  if (_warning.empty()) _warning = iWarning->GetKey();
  if (!iOperator) return;
  auto* copy = new QORVUXDiagnosis(*iWarning);
  iOperator->AppendWarning(copy);
  copy->Release();
}

// ------------------------------------------------------------------ running

namespace {

/// One run of an operator for a context: its journal, its interruption, its errors.
class OperatorRun {
 public:
  OperatorRun(QORGMBaseInfra& ioInfra, QORTopOperator* iOperator, QORkyvContext* iContext)
      : _infra(ioInfra), _operator(iOperator), _stopped(iContext && iContext->IsInterrupted(0, -1, "")) {
    QORExtGeoOperator* extension = iOperator->RequireExtensible();
    if (iContext && !extension->GetProgressBar()) iContext->CreateAChildProgressBar(0, 0, iOperator)->Release();
    // Without a journal the names could not follow: the run gets one of ours.
    if (iOperator->GetJournal()) return;
    _own = std::make_unique<QORVUXJournalList>(iOperator->GetSoftwareConfiguration());
    extension->SetTopData(QORTopData(iOperator->GetSoftwareConfiguration(), _own.get()));
  }
  ~OperatorRun() {
    if (_own) _operator->RequireExtensible()->SetTopData(QORTopData(_operator->GetSoftwareConfiguration()));
  }
  OperatorRun(const OperatorRun&) = delete;

  QORVUXJournalList* GetJournal() const { return _operator->GetJournal(); }

  /// The status, negative after an ordinary error, which is kept. Interruption and the like pass on, as do all errors
  /// when they are to.
  long Run(bool iPassErrors) {
    long status = 0;
    QORError* error = _stopped ? QORVUXInterruptCreation() : VUXTkCompatCtx::Run([&] { status = _operator->Run(); });
    if (!error) return status;
    if (iPassErrors || !error->IsSoft()) {
      _error = error;
      return E_FAIL;
    }
    _infra.SetLastError(error);
    return E_FAIL;
  }
  void RaiseError() {
    if (_error) QORError::Throw(std::exchange(_error, nullptr));
  }

 private:
  QORGMBaseInfra& _infra;
  QORTopOperator* _operator;
  const bool _stopped;  // the whole run is, before this step
  std::unique_ptr<QORVUXJournalList> _own;
  QORError* _error = nullptr;  // to be raised
};

}  // namespace

long QORGMBaseInfra::RunTopOperatorWithoutResult(QORTopOperator* iOperator, QORkyvContext* iContext,
                                                 short iPassErrors) {
  if (!iOperator) return E_FAIL;
  OperatorRun run(*this, iOperator, iContext);
  const long status = run.Run(iPassErrors);
  run.RaiseError();
  return status;
}

long QORPersistentCellInfra::RunTopOperator(QORTopOperator* iOperator, const QORListPtrQORPersistentBody& iInputs,
                                            QORPersistentBody*& oResult, QORkyvContext* iContext,
                                            QORTopJournalSpy* iSpy, short, short, short iPassErrors, short) {
  oResult = nullptr;
  if (!iOperator) return E_FAIL;
  OperatorRun run(*this, iOperator, iContext);
  const long status = run.Run(iPassErrors);
  if (QORBody* result = iOperator->GetResult()) {
    oResult = NameResult(result, iInputs, run.GetJournal(), iSpy);
  }
  run.RaiseError();
  return status;
}

long QORPersistentCellInfra::RunTopOperator(QORTopMultiResult* iOperator, const QORListPtrQORPersistentBody& iInputs,
                                            QORListPtrQORPersistentBody& ioResults, QORkyvContext* iContext,
                                            QORTopJournalSpy* iSpy, short) {
  if (!iOperator) return E_FAIL;
  OperatorRun run(*this, iOperator, iContext);
  const long status = run.Run(false);
  for (iOperator->BeginningResult(); iOperator->NextResult();) {
    QORVUXJournalList journal(iOperator->GetSoftwareConfiguration());
    QORBody* result = iOperator->GetResult(&journal);
    if (result) ioResults.Append(NameResult(result, iInputs, &journal, iSpy));
  }
  run.RaiseError();
  return status;
}

long QORPersistentCellInfra::RunTopOperatorRethrowingError(QORTopOperator* iOperator,
                                                           const QORListPtrQORPersistentBody& iInputs,
                                                           QORPersistentBody*& oResult, QORkyvContext* iContext,
                                                           QORTopJournalSpy* iSpy, short, short) {
  return RunTopOperator(iOperator, iInputs, oResult, iContext, iSpy, 0, 0, 1);
}

long QORPersistentCellInfra::RunTopOperatorWithoutCreatePersistentBody(QORTopOperator* iOperator, QORBody*& oResult,
                                                                       QORkyvContext* iContext, short, short) {
  oResult = nullptr;
  const long status = RunTopOperatorWithoutResult(iOperator, iContext);
  if (iOperator) oResult = iOperator->GetResult();
  return status;
}

long QORPersistentCellInfra::RunSameInfraOperator(QORTopOperator* iOperator, QORPersistentBody*& oResult,
                                                  QORkyvContext* iContext, short iPassErrors) {
  oResult = nullptr;
  if (!iOperator) return E_FAIL;
  auto* persistent = dynamic_cast<QORPersistentOperator*>(iOperator);
  if (!persistent) {  // it knows kernel bodies only: the names follow its journal
    QORListPtrQORBody main, others;
    iOperator->ReadInputBodies(main, others);
    QORListPtrQORPersistentBody inputs;
    for (QORBody* body : main)
      if (QORPersistentBody* named = GetPersistentBodyFromBody(body)) inputs.Append(named);
    return inputs.Size() ? RunTopOperator(iOperator, inputs, oResult, iContext, 0, 0, 0, iPassErrors) : E_FAIL;
  }
  QORPersistentExtTopOperator& extension = persistent->GetPersistentExtension();
  if (&extension.GetPersistentCellInfra() != this) return E_FAIL;
  // The names are ours already: nothing has to be read from a journal.
  OperatorRun run(*this, iOperator, iContext);
  const long status = run.Run(iPassErrors);
  oResult = extension.GetPersistentResultBody();
  run.RaiseError();
  return status;
}

// Operators of the kernel leave a complete journal; what others leave out is found by what lies round it.
QORPersistentBody* QORPersistentCellInfra::NameResult(QORBody* iResult, const QORListPtrQORPersistentBody& iInputs,
                                                      QORVUXJournalList* iJournal, QORTopJournalSpy* iSpy) {
  QORNameBook& book = _names.GetBook();
  QORLockBook(book);
  std::unordered_set<const QORGeometry*> made;
  for (QORVUXJournalItem* item : iJournal->GetItems())
    made.insert(item->GetLastObjs()->begin(), item->GetLastObjs()->end());
  QORListPtrQORCell cells;
  iResult->GetCells(-1, cells);
  const bool complete = std::all_of(cells.begin(), cells.end(), [&](QORCell* iCell) {
    return iCell->GetDimension() > 2 || made.count(iCell) || !book.NamesOf(iCell).empty();
  });
  if (complete) return Enter(iResult, iInputs, nullptr, iJournal, iSpy);
  QORListPtrQORBody bodies;
  for (QORPersistentBody* input : iInputs)
    if (book.Owns(input)) bodies.Append(input->GetBody());
  QORVUXJournalList copy;  // the caller's journal may speak of other runs, too
  iJournal->Duplicate(&copy);
  copy.Tass();
  if (bodies.Size()) QORkyvJournalUtil::CompleteMinimalValidJournal(&copy, bodies, iResult);
  return Enter(iResult, iInputs, nullptr, &copy, iSpy);
}
