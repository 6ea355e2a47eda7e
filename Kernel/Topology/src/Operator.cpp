#include "Topology/Operator.h"

#include <algorithm>
#include <cstdlib>
#include <unordered_set>

#include "Base/Stream.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Geometry/OcctGeometry.h"
#include "Model/Access.h"
#include "Model/BodyIndex.h"
#include "Topology/BodyBuilding.h"
#include "Topology/FilletRecognition.h"
#include "Topology/JournalTools.h"
#include "Topology/Places.h"
#include "Topology/Recorder.h"

QORVUXImplementMetaClass(QORTopCheckJournal, QORVUXVirtual);
QORVUXImplementMetaClass(QORTopOperator, QORVUXOperator);
QORVUXImplementMetaClass(QORTopMultiResult, QORTopOperator);
QORVUXImplementMetaClass(QORDRepOperator, QORTopOperator);
QORVUXImplementMetaClass(QORAdvancedOperator, QORDRepOperator);

// ------------------------------------------------------------------ recording

namespace {

std::unique_ptr<QORTopRecorder>& Installed() {
  static std::unique_ptr<QORTopRecorder> installed;
  return installed;
}

}  // namespace

void QORTopRecorder::Install(QORTopRecorder* iRecorder) { Installed().reset(iRecorder); }
QORTopRecorder* QORTopRecorder::Get() { return Installed().get(); }

QORTopCheckJournal::QORTopCheckJournal(QORGeoFactory* iFactory, QORBody* iBody, QORVUXJournalList* iJournal)
    : _factory(iFactory), _body(iBody), _journal(iJournal) {}
QORTopCheckJournal::~QORTopCheckJournal() { delete _journal; }

// ------------------------------------------------------------------ the implementation

QORExtTopOperator::QORExtTopOperator(QORGeoFactory* iFactory, const QORTopData& iData)
    : QORExtGeoOperator(iFactory, iData) {}

QORExtTopOperator::~QORExtTopOperator() { RemoveAllWarning(); }

QORBody* QORExtTopOperator::GetResult() { return _result; }

QORBody* QORExtTopOperator::GetResult(QORVUXJournalList* ioJournal) {
  if (ioJournal && GetJournal() && ioJournal != GetJournal()) GetJournal()->Duplicate(ioJournal);
  return _result;
}

void QORExtTopOperator::SetResult(QORBody* iBody) {
  _result = iBody;
  if (iBody && _freeze != QORBodyFreezeOff) iBody->Freeze();
}

QORTopOpInError* QORExtTopOperator::GetWarning() const {
  if (!_warnings.Size()) return nullptr;
  struct Warning : QORTopOpInError {  // says what the first one says, with its figures
    explicit Warning(const QORVUXDiagnosis& iFirst) : QORTopOpInError(iFirst.GetKey(), iFirst.GetCatalogue()) {
      SetText(iFirst.GetMessageText());
    }
  };
  auto* const warning = new Warning(*_warnings[1]);
  for (QORVUXDiagnosis* diagnosis : _warnings) diagnosis->AddRef();
  warning->SetDiagnosisList(_warnings);
  return warning;
}

void QORExtTopOperator::AppendWarning(QORVUXDiagnosis* iWarning) {
  if (!iWarning || GetWarningMode() == QORVUXWarningOff) return;
  iWarning->AddRef();
  _warnings.Append(iWarning);
}

void QORExtTopOperator::RemoveAllWarning() {
  for (QORVUXDiagnosis* diagnosis : _warnings) diagnosis->Release();
  _warnings.RemoveAll();
}

void QORExtTopOperator::Warn(const char* iKey, const QORAnyCells& iCells) {
  QORVUXDiagnosis* const diagnosis = QORCreateDiagnosis(iKey, GetFactory(), iCells);
  AppendWarning(diagnosis);
  diagnosis->Release();
}

void QORExtTopOperator::Fail(const char* iKey, const QORAnyCells& iCells) const { QORFail(iKey, GetFactory(), iCells); }

void QORExtTopOperator::AddInputBody(QORBody* iBody, QORTopCheckJournalType iType) { AddInputObject(iBody, iType); }

void QORExtTopOperator::AddInputObject(QORIVUXObject* iObject, QORTopCheckJournalType iType) {
  if (iObject) _inputs.push_back({iObject, iType});
}

void QORExtTopOperator::GetInputObjects(QORTopCheckJournalType iType, QORListPtrQORIVUXObject& ioObjects) const {
  for (auto& input : _inputs)
    if (input.type == iType) ioObjects.Append(input.object);
}

void QORExtTopOperator::WriteInput(QORVUXStream& ioStream) {
  if (QORTopRecorder* records = QORTopRecorder::Get()) records->WriteInput(ioStream, *this);
}

void QORExtTopOperator::WriteTopOutput(QORVUXStream& ioStream) {
  if (QORTopRecorder* records = QORTopRecorder::Get()) records->WriteResult(ioStream, *this);
}

QORTopCheckJournal* QORExtTopOperator::ReadTopOutput(QORVUXStream& ioStream) {
  QORTopRecorder* records = QORTopRecorder::Get();
  return records ? records->ReadResult(ioStream, *this) : nullptr;
}

unsigned char QORExtTopOperator::ValidateTopOutput(QORTopCheckJournal* iReference, QORVUXOutput& ioOut) {
  QORTopRecorder* records = QORTopRecorder::Get();
  return records && records->IsSame(*this, iReference, ioOut);
}

// ------------------------------------------------------------------ the operator

QORTopOperator::QORTopOperator(QORGeoFactory* iFactory, const QORTopData& iData, int iFreeze,
                               QORExtTopOperator* iExtension)
    : QORVUXOperator(iFactory, iExtension ? iExtension : new QORExtTopOperator(iFactory, iData)),
      _top(static_cast<QORExtTopOperator*>(GetExtension())) {
  if (iData.GetSoftwareConfiguration() || iData.GetJournal()) _top->SetTopData(iData);
  _top->SetFreezeMode(iFreeze);
}

QORTopOperator::~QORTopOperator() { SetVUXQWTScaleManager(nullptr); }

int QORTopOperator::Run() {
  QORGeoFactory* const factory = GetFactory();
  const QORGeoFactory::Use use(factory);
  const unsigned newest = factory ? factory->GetNewestTag() : 0;
  // What the run before has made is no result of one that fails. Some leave the best they had; and one that is stopped
  // before it begins changes nothing.
  const QORBody* const former = Extension().QORExtTopOperator::GetResult();
  const short runs = GetNumberOfReplay();
  const auto forgetFormer = [&] {
    if (former && GetNumberOfReplay() != runs && Extension().QORExtTopOperator::GetResult() == former)
      SetResult(nullptr);
  };
  // A journal that goes on telling of cells that are gone would give later runs a wrong history. Some leave a result,
  // though, and that keeps its own.
  QORVUXJournalList* const journal = GetJournal();
  const int known = journal ? journal->GetNbItems() : 0;
  const auto forgetItems = [&] {
    if (!journal || Extension().QORExtTopOperator::GetResult()) return;
    const std::vector<QORVUXJournalItem*> items = journal->GetItems();
    for (size_t i = size_t(known); i < items.size(); i++) items[i]->SetActiveMode(0);
  };
  // Few steps reckon with being broken off, and a crash leaves all functions without their ends.
  const auto cleanUp = [&] {
    RemoveAllWarning();
    if (!factory) return;
    const std::vector<QORGeometry*> made = QOROcctGeometry::GetNewerOfRun(factory, newest);
    Extension()._remains.insert(Extension()._remains.end(), made.begin(), made.end());
    QORTopoAccess::RemoveUnused(made);
    QORBody* const result = Extension().QORExtTopOperator::GetResult();
    if (result && !result->GetFactory()) SetResult(nullptr);
  };
  int status = int(E_FAIL);
  // What follows the run works on the model, too: a crash there would jump over the end of the use.
  QORError* error = nullptr;
  try {
    error = VUXTkCompatCtx::Run([&] {
      status = QORVUXOperator::Run();
      QORListPtrQORBody inputs;
      ReadInputBodies(inputs, inputs);
      if (QORBody* const result = Extension().QORExtTopOperator::GetResult(); result && factory)
        if (QORBody* const own = QORBroughtHome(result, factory, inputs, GetJournal()); own != result) SetResult(own);
      if (GetJournal()) GetJournal()->ReportRun(inputs, Extension().GetResult());
      QORCellManifoldsManager features;
      if (status >= 0) Extension().AddDeclarativeManifoldAgents(&features);
      features.Mark(Extension().GetResult(), GetJournal());
    });
  } catch (...) {  // one of the caller's own
    forgetFormer();
    cleanUp();
    forgetItems();
    throw;
  }
  if (!error) return status;
  forgetFormer();
  if (!error->IsSoft()) cleanUp();  // a refusal shows places that lie in the factory
  forgetItems();
  QORError::Throw(error);
}

QORBody* QORTopOperator::GetResult() { return Extension().GetResult(); }
QORBody* QORTopOperator::GetResult(QORVUXJournalList* ioJournal) { return Extension().GetResult(ioJournal); }
void QORTopOperator::RequireDefinitionOfInputAndOutputObjects() {
  Extension().RequireDefinitionOfInputAndOutputObjects();
}

void QORTopOperator::GetInputObjectsForJournal(unsigned char& oComplete, QORListPtrQORIVUXObject& ioObjects,
                                               QORTopCheckJournalType iType, unsigned) {
  if (!IsFullyDefinedForInputAndOutputObjects()) RequireDefinitionOfInputAndOutputObjects();
  oComplete = 1;
  Extension().GetInputObjects(iType, ioObjects);
}

unsigned char QORTopOperator::HasConsistentResult(int& oCount, QORError**& oErrors) const {
  oCount = 0;
  oErrors = nullptr;
  QORBody* result = Extension().GetResult();
  return !result || result->IsSound();
}

void QORTopOperator::SetSoftwareConfiguration(QORSoftwareConfiguration* iConfiguration) {
  Extension().SetTopData(QORTopData(iConfiguration, GetJournal()));
}

unsigned char QORTopOperator::GivesValidJournalAsResult(QORVUXJournalList** oJournal) const {
  if (oJournal) *oJournal = GetJournal();
  return GetJournal() != nullptr;
}

QORVUXCellTracker* QORTopOperator::CreateCellTracker() {
  QORVUXCellTracker* tracker = QORVUXCellTracker::CreateCellTracker(GetSoftwareConfiguration());
  tracker->SetBody(GetResult(), GetJournal());
  return tracker;
}

void QORTopOperator::ReadInputBodies(QORListPtrQORBody& ioMain, QORListPtrQORBody& ioOthers) {
  auto append = [&](QORTopCheckJournalType iType, QORListPtrQORBody& ioBodies) {
    QORListPtrQORIVUXObject objects;
    Extension().GetInputObjects(iType, objects);
    for (QORIVUXObject* object : objects)
      if (auto* body = dynamic_cast<QORBody*>(object)) ioBodies.Append(body);
  };
  append(QORTopMainInput, ioMain);
  append(QORTopOtherInput, ioOthers);
}

int QORTopOperator::BasicCheckJournal(int, QORVUXOutput* iOut) {
  QORBody* result = GetResult();
  if (!result || !GetJournal()) return 0;
  std::unordered_set<const QORGeometry*> replaced, made;
  for (QORVUXJournalItem* item : GetJournal()->GetItems()) {
    if (item->GetType() >= QORVUXJournal::Modification && item->GetType() <= QORVUXJournal::Deletion)
      replaced.insert(item->GetFirstObjs()->begin(), item->GetFirstObjs()->end());
    if (item->GetType() <= QORVUXJournal::Absorption)
      made.insert(item->GetLastObjs()->begin(), item->GetLastObjs()->end());
  }
  QORListPtrQORBody inputs, others;
  ReadInputBodies(inputs, others);
  int missing = 0;
  auto check = [&](QORCell* iCell, const std::unordered_set<const QORGeometry*>& iExplained, const char* iWhat) {
    if (iExplained.count(iCell)) return;
    missing++;
    if (iOut) *iOut << QORVUXName(iCell, 0) << iWhat << "\n";
  };
  for (int dimension = 0; dimension < 3; dimension++) {
    for (QORBody* input : inputs)
      for (QORCell* cell : QORTopoAccess::Index(input).Cells(dimension))
        if (!result->Contains(cell)) check(cell, replaced, " has gone without a word");
    for (QORCell* cell : QORTopoAccess::Index(result).Cells(dimension)) {
      bool old = false;
      for (QORBody* input : inputs) old |= input->Contains(cell) != 0;
      for (QORBody* input : others) old |= input->Contains(cell) != 0;
      if (!old) check(cell, made, " has no origin");
    }
  }
  return missing;
}

void QORTopOperator::LoadInOutput(QORVUXStream& ioStream, QORGeoFactory*& oFactory, QORTopData& oData,
                                  QORBodyFreezeMode& oFreeze, QORListPtrQORIVUXObject& ioMain,
                                  QORListPtrQORIVUXObject& ioOthers, QORBody*& oResult,
                                  QORListPtrQORIVUXObject* ioReferences, QORVUXQWTScaleManager* iScale,
                                  QORContextForFastRunExt*) {
  oFactory = nullptr;
  oResult = nullptr;
  QORTopRecorder* records = QORTopRecorder::Get();
  if (!records) QORError::Throw(new QORTopOpIntError("Nothing here reads recorded runs", QORTopologyCatalogue));
  QORTopRecorder::Input input;
  records->ReadInput(ioStream, iScale, input);
  oFactory = input.factory;
  oData = input.data;
  oFreeze = input.freeze;
  oResult = input.result;
  ioMain.Append(input.main);
  ioOthers.Append(input.others);
  if (ioReferences) ioReferences->Append(input.references);
}

void QORTopOperator::DefineInputAndOutputObjects(const QORListPtrQORIVUXObject& iMain,
                                                 const QORListPtrQORIVUXObject& iOthers, QORBody* iResult,
                                                 const QORListPtrQORIVUXObject* iReferences) {
  Extension().RemoveInputObjects();
  for (QORIVUXObject* object : iMain) AddInputObject(object, QORTopMainInput);
  for (QORIVUXObject* object : iOthers) AddInputObject(object, QORTopOtherInput);
  if (iReferences)
    for (QORIVUXObject* object : *iReferences) AddInputObject(object, QORTopReference);
  if (iResult) SetResult(iResult);
  SetFullyDefinedForInputAndOutputObjects(1);
}

void QORTopOperator::SetVUXQWTScaleManager(QORVUXQWTScaleManager* iScale) {
  if (_scale == iScale) return;
  if (_scale && QORTopRecorder::Get()) QORTopRecorder::Get()->Delete(_scale);
  _scale = iScale;
}

void QORTopOperator::CleanNewerUnused(QORGeoFactory* iFactory, QORBody* iMarker) {
  if (iFactory && iMarker) QORTopoAccess::RemoveNewer(iFactory, iMarker->GetPersistentTag());
}

void QORTopoAccess::RemoveNewer(QORGeoFactory* iFactory, unsigned int iTag) {
  RemoveUnused(QOROcctGeometry::GetNewer(iFactory, iTag));
}

// Users are younger than what they use, but for lists that grew later: from the youngest on, until nothing more goes.
void QORTopoAccess::RemoveUnused(std::vector<QORGeometry*> iObjects) {
  for (bool more = true; std::exchange(more, false);)
    for (auto object = iObjects.rbegin(); object != iObjects.rend(); ++object) {
      QORGeoFactory* const factory = *object ? (*object)->GetFactory() : nullptr;
      if (!factory || (*object)->GetNumberOfUsers()) continue;
      factory->Remove(*object, 0);
      more |= !(*object)->GetFactory();
      *object = nullptr;
    }
}

// ------------------------------------------------------------------ several results

QORExtTopMultiResult::~QORExtTopMultiResult() {
  for (const Result& result : _results)
    if (result.journal) result.journal->Release();
}

void QORExtTopMultiResult::AddResults(QORBody** iBodies, QORVUXJournalList** iJournals, int iCount, void*) {
  for (int i = 0; i < iCount; i++) {
    if (iBodies[i] && GetFreezeMode() != QORBodyFreezeOff) iBodies[i]->Freeze();
    _results.push_back({iBodies[i], iJournals ? iJournals[i] : nullptr});
    if (_results.back().journal) _results.back().journal->AddRef();
  }
}

void QORExtTopMultiResult::GetAllResults(QORBody**& oBodies, QORVUXJournalList**& oJournals, int& oCount) const {
  oCount = int(_results.size());
  oBodies = static_cast<QORBody**>(std::calloc(oCount + 1, sizeof(QORBody*)));
  oJournals = static_cast<QORVUXJournalList**>(std::calloc(oCount + 1, sizeof(QORVUXJournalList*)));
  for (int i = 0; i < oCount; i++) oBodies[i] = _results[i].body, oJournals[i] = _results[i].journal;
}

QORTopMultiResult::QORTopMultiResult(short, QORGeoFactory* iFactory, const QORTopData& iData, int iFreeze,
                                     QORExtTopMultiResult* iExtension)
    : QORTopOperator(iFactory, iData, iFreeze, iExtension ? iExtension : new QORExtTopMultiResult(iFactory, iData)) {}

int QORTopMultiResult::Run() {
  for (const auto& result : Results()._results)
    if (result.journal) result.journal->Release();
  Results()._results.clear();
  _current = 0;
  return QORTopOperator::Run();
}

int QORTopMultiResult::GetNumberOfResults() const { return int(Results()._results.size()); }

unsigned char QORTopMultiResult::NextResult() {
  if (_current >= GetNumberOfResults()) return 0;
  return ++_current, 1;
}

QORBody* QORTopMultiResult::GetResult() { return GetResult(nullptr); }

QORBody* QORTopMultiResult::GetResult(QORVUXJournalList* ioJournal) {
  if (_current < 1 || _current > GetNumberOfResults()) return nullptr;
  auto& result = Results()._results[_current - 1];
  if (ioJournal && result.journal && result.journal != ioJournal) result.journal->Duplicate(ioJournal);
  return result.body;
}

// ------------------------------------------------------------------ descendants

void QORDRepExtTopOperator::WriteDRepInputData(QORVUXStream& ioStream) {
  long long position = 0;
  short mark = 0;
  ioStream.OpenWriteStreamHeader(1, "DRep", position, mark);
  ioStream.CloseWriteStreamHeader(position, mark);
}

void QORDRepExtTopOperator::ReadDRepInputData(QORVUXStream& ioStream, QORGeoFactory*) {
  long long position = 0;
  short version = 0;
  ioStream.OpenReadStreamHeader(1, "DRep", position, version);
  ioStream.CloseReadStreamHeader(position, version);
}

QORDRepOperator::QORDRepOperator(QORGeoFactory* iFactory, const QORTopData& iData, int iFreeze,
                                 QORDRepExtTopOperator* iExtension)
    : QORTopOperator(iFactory, iData, iFreeze, iExtension ? iExtension : new QORDRepExtTopOperator(iFactory, iData)) {}

// ------------------------------------------------------------------ progress

QORkyvProgressBarManager::QORkyvProgressBarManager(QORTopOperator* iOperator) : _operator(iOperator) {}

void QORkyvProgressBarManager::SetProgress(double iValue, double iTotal, bool, int iKey, const char*) {
  QORVUXProgressBar* bar = _operator ? _operator->RequireExtensible()->GetProgressBar() : nullptr;
  if (bar && !bar->SetProgress(iValue, iTotal, iKey)) QORError::Throw(QORVUXInterruptCreation());
}

QORVUXProgressBar* QORkyvProgressBarManager::CreateAChildProgressBar(double iFrom, double iTo) {
  QORVUXProgressBar* bar = _operator ? _operator->RequireExtensible()->GetProgressBar() : nullptr;
  return new QORVUXProgressBar(bar, iFrom, iTo);
}
