// The context of the operator itself: it knows the areas, wires and points of the run.
#include <cstdlib>

#include "Base/System.h"
#include "QORhvoInput.h"
#include "QORhvoSmoothZone.h"
#include "QORhvoSubBodyOffset.h"

// The hermetization target starts at the resolution, and the environment is read last so that its
// presets replace such defaults.
QORhvoHybridVariableOffsetContext::QORhvoHybridVariableOffsetContext(QORBody* iBaseSurface, QORTopOperator* iOperator)
    : QORhvoContext(iBaseSurface, iOperator), g0HermetizationTarget(GetResolution()), _inputBody(iBaseSurface) {
  // Areas, wires, points and zones are looked up through these chains, so the chains must exist
  // before the first element is created.
  AddChain("SubBody"), AddChain("InputW"), AddChain("InputV"), AddChain("Connect");
  AddChain("SthZone"), AddChain("CCInter"), AddChain("Anomaly"), AddChain("SthZSpltr");
  AddChain("HvoBox");
  ReadEnvironment();
}

QORhvoHybridVariableOffsetContext::~QORhvoHybridVariableOffsetContext() = default;

// Presets of a whole session; the setters of the operator come later and win.
void QORhvoHybridVariableOffsetContext::ReadEnvironment() {
  // Takes a value only when it lies within the bounds, both included; otherwise the output keeps
  // its default and the matching switch stays off. Text that is no number reads as 0, which these
  // ranges shut out, and the negated test also rejects a value that is not a number.
  auto number = [](const char* iVariable, double iLow, double iHigh, double& oValue) {
    const char* const text = QORGetEnv(iVariable);
    const double value = text ? std::atof(text) : 0;
    if (!text || !(value >= iLow && value <= iHigh)) return false;
    oValue = value;
    return true;
  };
  const double resolution = GetResolution();
  double split = 0;
  // The fraction is cut off, so 1.7 means 1.
  if (number("QORVariableOffset_AutoSplit", 1, 2, split)) variableAreasAutomaticSplit = short(split);
  // With a resolution of 0.001, values from 0.001 to 0.1 are taken. The same variable sets the
  // target and turns the option on.
  if (number("QORVariableOffset_G0Hermetization", resolution, 100 * resolution, g0HermetizationTarget))
    g0Hermetization = 1;
  if (number("QORVariableOffset_G1Smoothing", 0.5, 5, g1SmoothingTarget)) g1Smoothing = 1;
  if (number("QORVariableOffset_Deviation", resolution, 100 * resolution, deviationAllowed)) deviationMode = true;
}

// The vector is the caller's own, so callers can erase areas from it without touching the chain.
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

// An area is found by its input body or by its extrapolated one. A null body matches nothing;
// without that test it would match an area that has no extrapolated body yet.
QORhvoSubBodyOffset* QORhvoHybridVariableOffsetContext::GetSubBodyOffset(const QORBody* iBody, bool iRequired) const {
  for (QORhvoSubBodyOffset* area : GetSubBodies())
    if (iBody && (area->_BodyToOffset == iBody || area->_ExtrapolatedBodyToOffset == iBody)) return area;
  QORhvoRequire(!iRequired);
  return nullptr;
}

// Compares with the input wire only, not with the body that was laid down for it.
QORhvoInputWire* QORhvoHybridVariableOffsetContext::GetInputWire(const QORBody* iWire, bool iRequired) const {
  for (QORhvoInputWire* wire : GetInputWires())
    if (iWire && wire->_WireBody == iWire) return wire;
  QORhvoRequire(!iRequired);
  return nullptr;
}

// The composite and linear deformation modes each turn the split off, whatever the preset says.
bool QORhvoHybridVariableOffsetContext::IsVariableAreasAutomaticSplitActive() const {
  return variableAreasAutomaticSplit && !compositeOptionsMode && !linearDeformationMode && GetPilot().TolerantExtrapol;
}

void QORhvoHybridVariableOffsetContext::SetSubBodyProgress(int iFaces) {
  // Offsetting the faces makes up 70 percent of the whole: 5 faces out of 20 add 17.5. With no
  // faces counted yet, nothing is added, which also avoids dividing by zero.
  if (facesToOffset) AddProgress(70. * iFaces / facesToOffset);
}

// The argument is an increment, and the total stops at 100. When the progress bar answers that the
// run is to stop, this throws, so each place that reports progress can be left by an exception.
void QORhvoHybridVariableOffsetContext::AddProgress(double iPercent) {
  static const bool isTold = QORMathDebug::integerGetEnv("QORHybridVariableOffset_DisplaySetProgress") != 0;
  _progress = std::min(100., _progress + iPercent);
  if (isTold) QORVUXOutput::GetOut() << "QORHybridVariableOffset - ProgressBar = " << _progress << "%\n";
  QORVUXProgressBar* const bar = GetOperator()->RequireExtensible()->GetProgressBar();
  if (bar && !bar->SetProgress(_progress)) QORError::Throw(QORVUXInterruptCreation());
}
