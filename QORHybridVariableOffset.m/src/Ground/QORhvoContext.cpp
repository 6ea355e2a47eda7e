/*
 * Holds what one run of the operator shares: the factory, tolerances, version switches, chains of
 * elements and bodies to remove at the end. The operator's configuration gives the level from
 * which the pilot sets its switches. During the run, bodies are registered for cleaning and
 * warnings of internal operators are passed on to the main one. Dumps and timers only report on
 * the run.
 */
#include "QORhvoContext.h"

#include <cstdlib>

#include "Base/Configuration.h"
#include "Base/System.h"

namespace {

// Who names no version wants the newest behaviour.
short GetLevel(const QORTopOperator* iOperator) {
  const QORSoftwareConfiguration* const configuration = QORhvoNeeded(iOperator)->GetSoftwareConfiguration();
  return configuration ? GetVUXLevel(configuration, "QORhvoContext") : QORVUXVersionLevel_Newest;
}

}  // namespace

// Members are initialised in the order of their declaration, so _factory has to be declared before
// _resolution, which reads it.
QORhvoContext::QORhvoContext(QORBody* iBody, QORTopOperator* iOperator)
    : _operator(QORhvoNeeded(iOperator)),
      _factory(QORhvoNeeded(QORhvoNeeded(iBody)->GetFactory())),
      _pilot(GetLevel(iOperator)),
      _resolution(_factory->GetResolution()) {
  layDownTolerance = _resolution;
  modelerMode = short(QORMathDebug::integerGetEnv("QORHybridVariableOffset_VUXMode"));
}

// Elements unhook themselves from their chain when deleted, so the chains must still exist while
// they are emptied. The bodies go last, once no element is left that could refer to them.
QORhvoContext::~QORhvoContext() {
  for (auto& chain : _chains) chain->DeleteAllElements();
  _chains.clear();
  for (QORBody* body : _toClean) RemoveObject(body);
}

double QORhvoContext::GetValueTolerance() const { return _factory->GetTolerance()->GetSmallLength(); }
double QORhvoContext::GetScale() const { return _factory->GetTolerance()->GetScale(); }
// The fixed part lets values close to 0 match. With a relative factor of 0.001 and a null length
// of 0.01, 100 and 100.1 are the same (0.1 against 0.1101), but 100 and 100.2 are not (0.2 against
// 0.1102).
bool QORhvoContext::AreSameValues(double iFirst, double iSecond) const {
  const double relative = _factory->GetTolerance()->GetRelativeFactor();
  return std::abs(iFirst - iSecond) <=
         relative * std::max(std::abs(iFirst), std::abs(iSecond)) + _factory->GetTolerance()->GetNullLength();
}

QORhvoChainMaster* QORhvoContext::GetChainMaster(int iRank) const {
  QORhvoRequire(iRank >= 0 && iRank < GetNbChains());
  return _chains[iRank].get();
}

void QORhvoContext::CheckValid() const {
  // Looks only at the newest element of each chain; an empty chain passes.
  for (auto& chain : _chains) QORhvoRequire(!chain->GetNewest() || chain->GetNewest()->GetContext() == this);
}

// Null, locked objects and objects without a factory are passed over, so the object may still
// exist afterwards.
void QORhvoContext::RemoveObject(QORGeometry* iObject) {
  if (iObject && iObject->GetFactory() && !iObject->IsLocked()) _factory->Remove(iObject, 1);
}
void QORhvoContext::AddBodyToClean(QORBody* iBody) const {
  // A body registered twice is listed once, so the destructor does not try to remove it again.
  if (iBody) _toClean.AppendUnique(iBody);
}

void QORhvoContext::TransferWarnings(QORTopOperator* iInternal) {
  // With warnings off, those of the internal operator are left untouched.
  if (!IsWarningModeOn()) return;
  QORTopOpInError* const warning = QORhvoNeeded(iInternal)->GetWarning();
  if (!warning) return;
  QORListPtrQORVUXDiagnosis diagnoses;
  warning->GetDiagnosisList(diagnoses);
  for (QORVUXDiagnosis* diagnosis : diagnoses) {
    // The operator receives the diagnosis before the reference from the list is released.
    _operator->AppendWarning(diagnosis);
    diagnosis->Release();
  }
  warning->Flush();
}

void QORhvoContext::DumpElements(const char* iSuffix) {
  if (const auto output = _pilot.OpenDump(iSuffix))
    for (auto& chain : _chains) chain->Dump(*output, 1);
  const auto output = _pilot.OpenChronologicalDump(iSuffix);
  if (!output) return;
  std::vector<const QORhvoAlgoElt*> elements;
  for (auto& chain : _chains)
    for (const QORhvoAlgoElt* element : chain->GetElements<QORhvoAlgoElt>()) elements.push_back(element);
  // Sorting by tag mixes the chains into one sequence, which numbers could not do, as they repeat
  // from chain to chain.
  std::sort(elements.begin(), elements.end(), [](auto* a, auto* b) { return a->GetTag() < b->GetTag(); });
  for (const QORhvoAlgoElt* element : elements) element->Dump(*output, 1);
}

QORhvoTimer::QORhvoTimer(const QORhvoContext& iContext, int iLevel, const char* iStep, int iNumber) {
  const int asked = iContext.GetPilot().TimeConsuming;
  // The setting is the lowest level measured: with 2, timers of level 2 and above run and those of
  // level 1 do not. Below 1, none run.
  if (asked < 1 || asked > iLevel) return;
  _handle = QORResetTimes();
  _step = iStep;
  if (iNumber) _step += "(#" + std::to_string(iNumber) + ")";
}

QORhvoTimer::~QORhvoTimer() {
  // A negative handle marks a timer that was not started, so there is nothing to print or release.
  if (_handle < 0) return;
  unsigned cpu = 0, elapsed = 0;
  QORGetTimes(_handle, cpu, elapsed);
  QORReleaseTimes(_handle);
  QORhvoTrace() << " |HybridVariableOffset - " << _step << " - Time CPU (ms) - " << cpu << " - Time Elapsed (ms)- "
                << elapsed << " |\n";
}
