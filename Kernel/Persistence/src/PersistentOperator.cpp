#include "Persistence/PersistentOperator.h"

#include "Geometry/Factory.h"

QORVUXImplementMetaClass(QORPersistentOperator, QORAdvancedOperator);
QORVUXImplementMetaClass(QORPersistentMultiResult, QORPersistentOperator);

QORPersistentOperator::QORPersistentOperator(QORGeoFactory* iFactory, const QORTopData& iData,
                                             QORPersistentExtTopOperator* iExtension)
    : QORAdvancedOperator(iFactory, iData, QORBodyFreezeOn, QORVUXCheck(iExtension)), _persistent(iExtension) {}

QORContextForFastRun* QORPersistentOperator::GetContextForFastRun(unsigned char iCreate) {
  return iCreate ? _persistent->GetOrCreateContextForFastRun() : _persistent->GetContextForFastRun();
}

// ------------------------------------------------------------------ the implementation

QORPersistentExtTopOperator::QORPersistentExtTopOperator(QORGeoFactory* iFactory,
                                                         QORSoftwareConfiguration* iConfiguration,
                                                         QORPersistentCellInfra* iInfra)
    : QORAdvancedExtTopOperator(iFactory, QORTopData(iConfiguration)), _infra(iInfra) {
  if (_infra) return;
  _own = std::make_unique<QORPersistentCellInfra>(iFactory, iConfiguration);
  _infra = _own.get();
}

QORPersistentExtTopOperator::QORPersistentExtTopOperator(QORGeoFactory* iFactory, QORBody* iBody,
                                                         QORSoftwareConfiguration* iConfiguration,
                                                         QORPersistentCellInfra* iInfra, short, short)
    : QORPersistentExtTopOperator(iFactory, iConfiguration, iInfra) {
  if (iBody) SetInputBody(0, iBody);
}

QORPersistentExtTopOperator::QORPersistentExtTopOperator(QORGeoFactory* iFactory, QORPersistentBody* iBody,
                                                         QORSoftwareConfiguration* iConfiguration,
                                                         QORPersistentCellInfra& iInfra, short)
    : QORPersistentExtTopOperator(iFactory, iConfiguration, &iInfra) {
  if (iBody) SetInputPersistentBody(0, iBody);
}

QORPersistentExtTopOperator::~QORPersistentExtTopOperator() {
  _context.reset();  // it leans on everything else here
  for (Input& input : _inputs) Keep(input, nullptr);
  SetJournalForLastResult(nullptr);
  SetContextForFastRun(nullptr);
}

void QORPersistentExtTopOperator::RequireDefinitionOfInputAndOutputObjects() {
  if (IsFullyDefinedForInputAndOutputObjects()) return;
  for (const Input& input : _inputs) AddInputBody(input.body, QORTopMainInput);
  SetFullyDefinedForInputAndOutputObjects(1);
}

// ------------------------------------------------------------------ the run

int QORPersistentExtTopOperator::RunOperator() {
  // An operator that shares the names of another one shares its list of errors, too: what stood there is not ours.
  struct FormerError {
    QORPersistentCellInfra& infra;
    QORError* error;
    explicit FormerError(QORPersistentCellInfra& iInfra) : infra(iInfra), error(iInfra.TakeLastError()) {}
    ~FormerError() {
      if (error) infra.SetLastError(error);
    }
  } former(*_infra);
  ForgetResults();
  if (!JustBeforeRunPersistentOperator()) return 0;
  int code = 0;
  QORError* error = VUXTkCompatCtx::Run([&] {
    code = RunPersistentOperator();
    JustAfterRunPersistentOperator();
  });
  if (error) {
    if (QORError* kept = _infra->TakeLastError()) kept->Flush();
    HandOver(false);
    QORError::Throw(error);
  }
  error = _infra->TakeLastError();
  HandOver(code == 0);
  if (!error) return code;
  if (code != 0 || !HasAnyResult()) QORError::Throw(error);
  // A run that got through in part tells what it could not do.
  QORListPtrQORVUXDiagnosis diagnoses;
  if (auto* located = dynamic_cast<QORTopOpInError*>(error)) located->GetDiagnosisList(diagnoses);
  if (!diagnoses.Size()) diagnoses.Append(new QORVUXDiagnosis(error->GetKey(), error->GetCatalogue()));
  for (QORVUXDiagnosis* diagnosis : diagnoses) {
    AppendWarning(diagnosis);
    diagnosis->Release();
  }
  error->Flush();
  return 0;
}

// The journal of the result goes to the caller. A run that failed leaves the best it had, with a journal read from the
// names.
void QORPersistentExtTopOperator::HandOver(bool iDone) {
  QORPersistentBody* best = _current ? _current->GetBestResultPersistentBody() : nullptr;
  if (!iDone && !_persistentResult && QORTopRibObject::StillExists(best)) {
    auto* journal = new QORVUXJournalList(GetTopData().GetSoftwareConfiguration());
    QORListPtrQORPersistentBody inputs;
    GetInputPersistentBodies(inputs);
    _infra->FillVUXJournal(best, journal, inputs);
    SetPersistentBodyResultAndLastJournalResult(best, journal);
  }
  if (_lastJournal && GetJournal() && _lastJournal != GetJournal()) _lastJournal->Duplicate(GetJournal());
}

void QORPersistentExtTopOperator::ForgetResults() {
  SetPersistentResultBody(nullptr);
  SetJournalForLastResult(nullptr);
  RemoveAllWarning();
}

// ------------------------------------------------------------------ inputs

bool QORPersistentExtTopOperator::AppendInputBody(QORBody* iBody, short, QORPersistentBody*& oBody) {
  oBody = nullptr;
  if (!iBody || !iBody->GetFactory() || iBody->GetFactory() != GetFactory()) return false;
  const int index = int(_inputs.size());
  SetInputBody(index, iBody);
  oBody = GetInputPersistentBody(index);
  return true;
}

QORBody* QORPersistentExtTopOperator::GetInputBody(int iIndex) const {
  return iIndex >= 0 && iIndex < int(_inputs.size()) ? _inputs[iIndex].body : nullptr;
}

QORBody* QORPersistentExtTopOperator::GetInputBodyWithCheck(int iIndex) const {
  return QORVUXCheck(GetInputBody(iIndex));
}

void QORPersistentExtTopOperator::Keep(Input& ioInput, QORPersistentBody* iBody) {
  if (ioInput.persistent == iBody) return;
  // Its names may have gone before us, and it with them.
  if (QORTopRibObject::StillExists(ioInput.persistent)) _infra->KeepKernelBody(ioInput.persistent, false);
  ioInput.persistent = iBody;
  if (iBody) _infra->KeepKernelBody(iBody);
}

QORPersistentBody* QORPersistentExtTopOperator::GetInputPersistentBody(int iIndex, short iCreate) {
  if (!GetInputBody(iIndex)) return nullptr;
  Input& input = _inputs[iIndex];
  if (!QORTopRibObject::StillExists(input.persistent)) {
    QORPersistentBody* body = _infra->GetPersistentBodyFromBody(input.body);
    if (!body && iCreate) body = _infra->CreatePersistentBodyWithNoInfo(input.body);
    input.persistent = nullptr;
    Keep(input, body);
  }
  return input.persistent;
}

void QORPersistentExtTopOperator::SetInputBody(int iIndex, QORBody* iBody) {
  if (iIndex < 0) return;
  if (iIndex >= int(_inputs.size())) _inputs.resize(iIndex + 1);
  Keep(_inputs[iIndex], nullptr);
  _inputs[iIndex].body = iBody;
}

void QORPersistentExtTopOperator::SetInputPersistentBody(int iIndex, QORPersistentBody* iBody) {
  SetInputBody(iIndex, iBody ? iBody->GetBody() : nullptr);
  if (iIndex >= 0) Keep(_inputs[iIndex], iBody);
}

void QORPersistentExtTopOperator::GetInputPersistentBodies(QORListPtrQORPersistentBody& ioBodies) {
  for (int i = 0; i < int(_inputs.size()); i++)
    if (QORPersistentBody* body = GetInputPersistentBody(i)) ioBodies.Append(body);
}

bool QORPersistentExtTopOperator::IsInputOrResult(const QORPersistentBody* iBody) const {
  for (const Input& input : _inputs)
    if (input.persistent == iBody || input.body == iBody->GetBody()) return true;
  return iBody == _persistentResult || iBody->GetBody() == const_cast<QORPersistentExtTopOperator*>(this)->GetResult();
}

// ------------------------------------------------------------------ results

void QORPersistentExtTopOperator::SetPersistentResultBody(QORPersistentBody* iBody) {
  _persistentResult = iBody;
  SetResult(iBody ? iBody->GetBody() : nullptr);
}

// Journals are counted and start at 0. One that has an owner already comes with his reference, unless it is shared.
static QORVUXJournalList* Owned(QORVUXJournalList* iJournal, bool iShared = false) {
  if (iJournal && iJournal->AddRef() > 1 && !iShared) iJournal->Release();
  return iJournal;
}

void QORPersistentExtTopOperator::SetJournalForLastResult(QORVUXJournalList* iJournal, short, short) {
  if (iJournal && iJournal == _lastJournal) return;
  if (_lastJournal) _lastJournal->Release();
  _lastJournal = Owned(iJournal);
}

void QORPersistentExtTopOperator::SetPersistentBodyResultAndLastJournalResult(QORPersistentBody* iBody,
                                                                              QORVUXJournalList* iJournal,
                                                                              short iShared) {
  SetPersistentResultBody(iBody);
  SetJournalForLastResult(iShared ? Owned(iJournal, true) : iJournal);
}

// ------------------------------------------------------------------ context

QORkyvPersistentContext* QORPersistentExtTopOperator::GetRunContext() {
  if (!_current) {
    _context = std::make_unique<QORkyvPersistentContext>(GetFactory(), this, GetTopData().GetSoftwareConfiguration());
    _current = _context.get();
  }
  return _current;
}

void QORPersistentExtTopOperator::Forget(const QORkyvPersistentContext* iContext) {
  if (_current == iContext) _current = nullptr;
}

void QORPersistentExtTopOperator::DeleteContextWithCheck(QORkyvContext*& ioContext) {
  QORkyvContext* context = std::exchange(ioContext, nullptr);
  if (!context) return;
  context->DeleteChains();  // elements may still ask what a derived context knows
  if (context == _context.get())
    _context.reset();
  else
    delete context;
}

void QORPersistentExtTopOperator::WriteMultiInputData(QORMathStream& ioStream) {
  GetRunContext()->WriteElements(ioStream);
}

void QORPersistentExtTopOperator::ReadMultiInputData(QORMathStream& ioStream) {
  GetRunContext()->ReadElements(ioStream, [&] {
    QORkyvStreamableAlgoElt* reader = GetInputDataObject();
    return reader ? reader : GetRunContext()->GetInputDataObject();
  });
}

QORContextForFastRun* QORPersistentExtTopOperator::GetOrCreateContextForFastRun() {
  if (!_fastRun) {
    SetContextForFastRun(new QORContextForFastRunAdapt);
    _fastRun->SetOperator(dynamic_cast<QORPersistentOperator*>(GetTopOperator()));
  }
  return _fastRun;
}

void QORPersistentExtTopOperator::SetContextForFastRun(QORContextForFastRun* iContext) {
  if (_fastRun && _fastRun != iContext) _fastRun->Release();
  _fastRun = iContext;
}

// ------------------------------------------------------------------ several results

QORPersistentMultiResult::QORPersistentMultiResult(QORGeoFactory* iFactory, const QORTopData& iData,
                                                   QORPersistentExtTopMultiResult* iExtension)
    : QORPersistentOperator(iFactory, iData, iExtension), _results(iExtension) {}

void QORPersistentMultiResult::GetResultBodies(QORListPtrQORBody& ioBodies, QORListValQORUnicodeString& ioNames) const {
  _results->GetResultBodies(ioBodies, ioNames);
}

QORPersistentExtTopMultiResult::~QORPersistentExtTopMultiResult() { RemoveAllResults(); }

void QORPersistentExtTopMultiResult::AddResult(QORPersistentBody* iBody, QORVUXJournalList* iJournal,
                                               QORUnicodeString iName) {
  _results.push_back({iBody ? iBody->GetBody() : nullptr, Owned(iJournal), std::move(iName)});
}

void QORPersistentExtTopMultiResult::RemoveAllResults() {
  for (Result& result : _results)
    if (result.journal) result.journal->Release();
  _results.clear();
  SetPersistentResultBody(nullptr);
  SetJournalForLastResult(nullptr);
}

void QORPersistentExtTopMultiResult::GetResultBodies(QORListPtrQORBody& ioBodies,
                                                     QORListValQORUnicodeString& ioNames) const {
  for (const Result& result : _results) {
    ioBodies.Append(result.body);
    ioNames.Append(result.name);
  }
}

QORVUXJournalList* QORPersistentExtTopMultiResult::GetResultJournal(int iRank) const {
  return iRank >= 1 && iRank <= int(_results.size()) ? _results[iRank - 1].journal : nullptr;
}

void QORPersistentExtTopMultiResult::MatchBodiesWithResults(const QORListPtrQORBody&,
                                                            const QORListValQORUnicodeString&) {}

int QORPersistentExtTopMultiResult::CheckOutput(QORVUXOutput&) {
  QORListPtrQORBody bodies;
  QORListValQORUnicodeString names;
  GetResultBodies(bodies, names);
  MatchBodiesWithResults(bodies, names);
  for (QORBody* body : bodies)
    if (body && !body->IsSound()) return 2;
  return 0;
}
