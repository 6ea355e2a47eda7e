/*
 * Holds what the steps of one offset run share: operator, factory, resolution, version pilot, the
 * chains of algorithm elements and the bodies to remove at the end. The derived context sets up
 * nine chains, gives typed access to some of them, reads presets from the environment and reports
 * progress. Steps hand their temporary bodies to AddBodyToClean, and these live until the context
 * is destroyed, so journals may go on naming their cells during the run. QORhvoTimer measures a
 * step from its construction to its destruction.
 */
#include "QORhvoContext.h"

#include <cstdlib>

#include "Base/Configuration.h"
#include "Base/System.h"
#include "QORHybridVariableOffsetMessages.h"
#include "QORhvoInput.h"
#include "QORhvoSmoothZone.h"
#include "QORhvoSubBodyOffset.h"

namespace {

// Who names no version wants the newest behaviour.
short GetLevel(const QORTopOperator* iOperator) {
  const QORSoftwareConfiguration* const configuration = QORhvoNeeded(iOperator)->GetSoftwareConfiguration();
  return configuration ? GetVUXLevel(configuration, "QORhvoContext") : QORVUXVersionLevel_Newest;
}

}  // namespace

// The resolution is read through _factory, so that member has to be declared ahead of _resolution
// in the class: members are initialised in the order of declaration, whatever the order of this
// list.
QORhvoContext::QORhvoContext(QORBody* iBody, QORTopOperator* iOperator)
    : _operator(QORhvoNeeded(iOperator)),
      _factory(QORhvoNeeded(QORhvoNeeded(iBody)->GetFactory())),
      _pilot(GetLevel(iOperator)),
      _resolution(_factory->GetResolution()) {
  layDownTolerance = _resolution;
  modelerMode = short(QORMathDebug::integerGetEnv("QORHybridVariableOffset_VUXMode"));
}

QORhvoContext::~QORhvoContext() {
  // The elements go before the bodies, because they hold pointers to them.
  for (auto& chain : _chains) chain->DeleteAllElements();
  _chains.clear();
  for (QORBody* body : _toClean) RemoveObject(body);
}

double QORhvoContext::GetValueTolerance() const { return _factory->GetTolerance()->GetSmallLength(); }
double QORhvoContext::GetScale() const { return _factory->GetTolerance()->GetScale(); }
// The allowed difference grows with the larger value, and the null length keeps the test usable
// near zero. With a relative factor of 0.001 and a null length of 0.0001, 100 and 100.05 are the
// same: 0.05 is below 0.10015.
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
  // Looks at the newest element of a chain only; an empty chain passes.
  for (auto& chain : _chains) QORhvoRequire(!chain->GetNewest() || chain->GetNewest()->GetContext() == this);
}

// Null, an object that has no factory and a locked object are passed over without an error.
void QORhvoContext::RemoveObject(QORGeometry* iObject) {
  if (iObject && iObject->GetFactory() && !iObject->IsLocked()) _factory->Remove(iObject, 1);
}
void QORhvoContext::AddBodyToClean(QORBody* iBody) const {
  // A body given twice is listed once, so the destructor does not remove it a second time. Null is
  // accepted, which lets callers pass the outcome of a step unchecked.
  if (iBody) _toClean.AppendUnique(iBody);
}

void QORhvoContext::TransferWarnings(QORTopOperator* iInternal) {
  if (!IsWarningModeOn()) return;
  QORTopOpInError* const warning = QORhvoNeeded(iInternal)->GetWarning();
  if (!warning) return;
  QORListPtrQORVUXDiagnosis diagnoses;
  warning->GetDiagnosisList(diagnoses);
  for (QORVUXDiagnosis* diagnosis : diagnoses) {
    // The operator has to get the diagnosis before this reference to it is released.
    _operator->AppendWarning(diagnosis);
    diagnosis->Release();
  }
  warning->Flush();
}

// Writes two separate dumps: one goes chain by chain, the other merges the elements of all chains
// and sorts them by tag. Either is skipped when the pilot opens no output for it.
void QORhvoContext::DumpElements(const char* iSuffix) {
  if (const auto output = _pilot.OpenDump(iSuffix))
    for (auto& chain : _chains) chain->Dump(*output, 1);
  const auto output = _pilot.OpenChronologicalDump(iSuffix);
  if (!output) return;
  std::vector<const QORhvoAlgoElt*> elements;
  for (auto& chain : _chains)
    for (const QORhvoAlgoElt* element : chain->GetElements<QORhvoAlgoElt>()) elements.push_back(element);
  std::sort(elements.begin(), elements.end(), [](auto* a, auto* b) { return a->GetTag() < b->GetTag(); });
  for (const QORhvoAlgoElt* element : elements) element->Dump(*output, 1);
}

QORhvoTimer::QORhvoTimer(const QORhvoContext& iContext, int iLevel, const char* iStep, int iNumber) {
  const int asked = iContext.GetPilot().TimeConsuming;
  // The level is the highest setting at which a step is still measured: a step of level 3 is timed
  // for settings 1 to 3, one of level 1 for setting 1 only.
  if (asked < 1 || asked > iLevel) return;
  _handle = QORResetTimes();
  _step = iStep;
  if (iNumber) _step += "(#" + std::to_string(iNumber) + ")";
}

QORhvoTimer::~QORhvoTimer() {
  // A negative handle marks a timer that was not started, so there is nothing to read or release.
  if (_handle < 0) return;
  unsigned cpu = 0, elapsed = 0;
  QORGetTimes(_handle, cpu, elapsed);
  QORReleaseTimes(_handle);
  QORhvoTrace() << " |HybridVariableOffset - " << _step << " - Time CPU (ms) - " << cpu << " - Time Elapsed (ms)- "
                << elapsed << " |\n";
}

// The base class is complete before the members here are set, which is why GetResolution can
// already serve as the default target.
QORhvoHybridVariableOffsetContext::QORhvoHybridVariableOffsetContext(QORBody* iBaseSurface, QORTopOperator* iOperator)
    : QORhvoContext(iBaseSurface, iOperator), g0HermetizationTarget(GetResolution()), _inputBody(iBaseSurface) {
  // The getters below address their chains by rank, so this order has to agree with the ranks
  // SubBody, InputW, InputV and SthZone.
  AddChain("SubBody"), AddChain("InputW"), AddChain("InputV"), AddChain("Connect");
  AddChain("SthZone"), AddChain("CCInter"), AddChain("Anomaly"), AddChain("SthZSpltr");
  AddChain("HvoBox");
  ReadEnvironment();
}

QORhvoHybridVariableOffsetContext::~QORhvoHybridVariableOffsetContext() = default;

// Presets of a whole session; the setters of the operator come later and win.
void QORhvoHybridVariableOffsetContext::ReadEnvironment() {
  auto number = [](const char* iVariable, double iLow, double iHigh, double& oValue) {
    const char* const text = QORGetEnv(iVariable);
    const double value = text ? std::atof(text) : 0;
    // Text that is no number reads as 0, which lies below the lower bounds used here, and the
    // negated test also turns away a NaN. A refused value leaves the default and its mode
    // untouched.
    if (!text || !(value >= iLow && value <= iHigh)) return false;
    oValue = value;
    return true;
  };
  const double resolution = GetResolution();
  double split = 0;
  // The cast drops the fraction, so 1.7 selects 1.
  if (number("QORVariableOffset_AutoSplit", 1, 2, split)) variableAreasAutomaticSplit = short(split);
  if (number("QORVariableOffset_G0Hermetization", resolution, 100 * resolution, g0HermetizationTarget))
    g0Hermetization = 1;
  if (number("QORVariableOffset_G1Smoothing", 0.5, 5, g1SmoothingTarget)) g1Smoothing = 1;
  if (number("QORVariableOffset_Deviation", resolution, 100 * resolution, deviationAllowed)) deviationMode = true;
}

std::vector<QORhvoSubBodyOffset*> QORhvoHybridVariableOffsetContext::GetSubBodies() const {
  return GetChainMaster(SubBody)->GetElements<QORhvoSubBodyOffset>();
}
std::vector<QORhvoSubBodyOffset*> QORhvoHybridVariableOffsetContext::GetInputSubBodies() const {
  std::vector<QORhvoSubBodyOffset*> areas = GetSubBodies();
  std::erase_if(areas, [](QORhvoSubBodyOffset* area) { return !area->_ComesFromInputData; });
  return areas;
}
std::vector<QORhvoInputWire*> QORhvoHybridVariableOffsetContext::GetInputWires() const {
  return GetChainMaster(InputW)->GetElements<QORhvoInputWire>();
}
std::vector<QORhvoInputVertex*> QORhvoHybridVariableOffsetContext::GetInputVertices() const {
  return GetChainMaster(InputV)->GetElements<QORhvoInputVertex>();
}
std::vector<QORhvoSmoothZone*> QORhvoHybridVariableOffsetContext::GetSmoothZones() const {
  return GetChainMaster(SthZone)->GetElements<QORhvoSmoothZone>();
}

// An area is found by its body or by the extrapolated form of it. A null body matches nothing, and
// a miss is an error only if iRequired is set.
QORhvoSubBodyOffset* QORhvoHybridVariableOffsetContext::GetSubBodyOffset(const QORBody* iBody, bool iRequired) const {
  for (QORhvoSubBodyOffset* area : GetSubBodies())
    if (iBody && (area->_BodyToOffset == iBody || area->_ExtrapolatedBodyToOffset == iBody)) return area;
  QORhvoRequire(!iRequired);
  return nullptr;
}

QORhvoInputWire* QORhvoHybridVariableOffsetContext::GetInputWire(const QORBody* iWire, bool iRequired) const {
  for (QORhvoInputWire* wire : GetInputWires())
    if (iWire && wire->_WireBody == iWire) return wire;
  QORhvoRequire(!iRequired);
  return nullptr;
}

bool QORhvoHybridVariableOffsetContext::IsVariableAreasAutomaticSplitActive() const {
  return variableAreasAutomaticSplit && !compositeOptionsMode && !linearDeformationMode && GetPilot().TolerantExtrapol;
}

void QORhvoHybridVariableOffsetContext::SetSubBodyProgress(int iFaces) {
  // Offsetting the areas makes up 70 percent of the bar, shared out by faces: an area with 5 of 20
  // faces adds 17.5. Without a face count nothing is added, which avoids a division by zero.
  if (facesToOffset) AddProgress(70. * iFaces / facesToOffset);
}

void QORhvoHybridVariableOffsetContext::AddProgress(double iPercent) {
  // Read once per process; a later change of the variable has no effect.
  static const bool isTold = QORMathDebug::integerGetEnv("QORHybridVariableOffset_DisplaySetProgress") != 0;
  _progress = std::min(100., _progress + iPercent);
  if (isTold) QORVUXOutput::GetOut() << "QORHybridVariableOffset - ProgressBar = " << _progress << "%\n";
  QORVUXProgressBar* const bar = GetOperator()->RequireExtensible()->GetProgressBar();
  // A false answer from the bar becomes an interrupt exception, so callers must be ready for this
  // call to throw.
  if (bar && !bar->SetProgress(_progress)) QORError::Throw(QORVUXInterruptCreation());
}
