/*
 * Collects what the objects working for one oracle share: the first error, the queued warnings,
 * the progress and the check for interruption. Errors and warnings are kept under one mutex.
 * Progress climbs from a child bar into the step at which its parent stands, until the oracle's
 * own bar passes the ratio to the VUX bar. The attribute manager and the geometry container take
 * back in their destructors what was put on cells or held for removal.
 */
#include "Persistence/Oracle.h"

#include <algorithm>
#include <cmath>

#include "Base/Trace.h"
#include "Geometry/Attributes.h"
#include "Geometry/Factory.h"
#include "Topology/Operator.h"

QORVUXImplementMetaClass(QORTopOracle, QORTopRibObject);
QORVUXImplementMetaClass(QOROracleObject, QORTopRibTraceObject);
QORVUXImplementMetaClass(QORAutoBaseProgressBar, QORVUXVirtual);

// ------------------------------------------------------------------ the oracle

QORTopOracle::QORTopOracle(QORSoftwareConfiguration* iConfiguration, const QORTolerance& iTolerance,
                           QORAutoBaseThreadContext* iContext, QORPersistentCellFactory* iNames)
    : _configuration(iConfiguration),
      _tolerance(iTolerance),
      _context(iContext),
      _names(iNames),
      _silent(new QORVUXProgressBar),
      _steps(std::make_unique<QORAutoBaseProgressBar>(this)) {}

QORTopOracle::~QORTopOracle() {
  // An error that nobody detached is flushed here. Warnings still queued give back the reference
  // that SendWarning took.
  if (_error) _error->Flush();
  for (QORVUXDiagnosis* warning : _warnings) warning->Release();
  _silent->Release();
}

void QORTopOracle::AttachError(QORError* iError, short) {
  const std::lock_guard lock(_mutex);
  // The first error stays and a later, different one is flushed at once. Attaching the stored one
  // again must do nothing, or _error would point to a flushed error.
  if (!_error)
    _error = iError;
  else if (iError && iError != _error)
    iError->Flush();
}

QORError* QORTopOracle::GetAttachedError() const {
  const std::lock_guard lock(_mutex);
  // The error stays attached and the destructor still flushes it; whoever wants to keep it calls
  // DetachError.
  return _error;
}

QORError* QORTopOracle::DetachError() {
  const std::lock_guard lock(_mutex);
  return std::exchange(_error, nullptr);
}

bool QORTopOracle::AreWarningsOn() const {
  // Without a master operator warnings count as wanted, so they are queued until there is one.
  return !GetMasterOperator() || GetMasterOperator()->GetWarningMode() != QORVUXWarningOff;
}

void QORTopOracle::SendWarning(QORVUXDiagnosis* iWarning, short) {
  if (!iWarning || !AreWarningsOn()) return;
  const std::lock_guard lock(_mutex);
  iWarning->AddRef();
  _warnings.Append(iWarning);
}

void QORTopOracle::RemoveWarning(int iMessageNumber) {
  const std::lock_guard lock(_mutex);
  // Backwards, so that a removal does not shift the positions still to be visited.
  for (int i = _warnings.Size(); i > 0; i--)
    if (_warnings[i]->GetId() == iMessageNumber) {
      _warnings[i]->Release();
      _warnings.RemovePosition(i);
    }
}

void QORTopOracle::ReallySendWarnings() {
  const std::lock_guard lock(_mutex);
  if (!GetMasterOperator()) return;  // they wait for one
  for (QORVUXDiagnosis* warning : _warnings) {
    GetMasterOperator()->AppendWarning(warning);
    warning->Release();
  }
  // The references are given back above, so the list must be emptied, or the destructor would
  // release them again.
  _warnings.RemoveAll();
}

void QORTopOracle::SetVUXProgressBar(QORVUXProgressBar* iBar) { _bar = iBar; }
QORVUXProgressBar* QORTopOracle::GetVUXProgressBar() const { return _bar ? _bar : _silent; }
QORAutoBaseProgressBar* QORTopOracle::ReadProgressBar() const { return _steps.get(); }

void QORTopOracle::CheckForInterruption() {
  // Leaves by an exception when the bar asks for a stop.
  if (GetVUXProgressBar()->MustInterruptExecution()) QORError::Throw(QORVUXInterruptCreation());
  QORTopRibObject::ThrowIfInterrupted();
}

// ------------------------------------------------------------------ working objects

void QOROracleObject::ThrowIfInterrupted() {
  if (_oracle) _oracle->CheckForInterruption();
}

const char* QOROracleObject::GetClassName() const { return GetMetaClass()->GetName(); }

void QOROracleObject::AutoFilletInternalError(const char* iFile, int iLine) const {
  QORError::Throw(QORhvoCreateInvalidInternalDataError(iFile, iLine));
}

void QOROracleObject::AutoFilletTrace(const char* iText, int iLevel) { Trace(iText, nullptr, iLevel); }

// ------------------------------------------------------------------ progress

QORAutoBaseProgressBar::QORAutoBaseProgressBar(QORTopOracle* iOracle, int iUnits, QORAutoBaseProgressBar* iParent)
    : _oracle(iOracle), _units(iUnits) {
  if (iParent) Fill(iParent);
}

QORAutoBaseProgressBar::~QORAutoBaseProgressBar() {
  // Both neighbours forget this bar, otherwise they would report into a deleted one.
  if (_parent) _parent->_child = nullptr;
  if (_child) _child->_parent = nullptr;
}

// It reports into the step at which the parent stands.
void QORAutoBaseProgressBar::Fill(QORAutoBaseProgressBar* iParent) {
  if (iParent == this || iParent == _parent) return;
  // A bar has one parent and one child at most, so the old links on both sides are cut before the
  // new one is set.
  if (_parent) _parent->_child = nullptr;
  if (iParent->_child) iParent->_child->_parent = nullptr;
  _parent = iParent;
  _parent->_child = this;
}

void QORAutoBaseProgressBar::AddStep(int iStep, double iWeight) { _steps.push_back({iStep, std::max(iWeight, 0.)}); }

double QORAutoBaseProgressBar::RatioOf(double iDoneOfStep) const {
  // Steps before the current one count in full, the current one in part. With weights 1 and 3,
  // half way through the second, this gives (1 + 1.5) / 4 = 0.625.
  double all = 0, done = 0;
  for (size_t i = 0; i < _steps.size(); i++) {
    all += _steps[i].weight;
    if (i < _current) done += _steps[i].weight;
    if (i == _current) done += _steps[i].weight * std::clamp(iDoneOfStep, 0., 1.);
  }
  return all > 0 ? done / all : 0;
}

void QORAutoBaseProgressBar::StartStep(int iStep, int iSubsteps) {
  auto found = std::find_if(_steps.begin(), _steps.end(), [&](const Step& iOne) { return iOne.id == iStep; });
  if (found == _steps.end()) return;
  _current = size_t(found - _steps.begin());
  // At least 1, because SetSubstep divides by it.
  _substeps = std::max(iSubsteps, 1);
  Report(RatioOf(0));
}

void QORAutoBaseProgressBar::StartStepWithChildBar(int iStep, QORAutoBaseProgressBar* iChild) {
  StartStep(iStep);
  // StartStep ignores an unknown step, and the child would then report into whichever step was
  // current before.
  const bool known = _current < _steps.size() && _steps[_current].id == iStep;
  if (iChild && known) iChild->Fill(this);
}

void QORAutoBaseProgressBar::SetSubstep(int iDone) {
  if (!_steps.empty()) Report(RatioOf(double(iDone) / _substeps));
}

void QORAutoBaseProgressBar::ForceComplete() {
  if (!_steps.empty()) Report(1);
}

void QORAutoBaseProgressBar::Report(double iRatio) {
  // The ratio never falls: going back to an earlier step leaves the bar where it was.
  _ratio = std::max(_ratio, iRatio);
  if (_oracle) _oracle->OnProgress(int(std::lround(_ratio * _units)));
  if (_parent)
    _parent->Report(_parent->RatioOf(_ratio));
  else if (_oracle && _oracle->ReadProgressBar() == this)
    _oracle->GetVUXProgressBar()->SetProgress(_ratio, 1);
}

// ------------------------------------------------------------------ what goes with its owner

QORAutoBaseAttributeManager::~QORAutoBaseAttributeManager() {
  for (auto& [cell, attribute] : _put) {
    // The attribute is removed only if it is still the one put here; another may have replaced it.
    if (cell->GetFactory() && cell->GetAttribute(_kind) == attribute) cell->RemoveAttribute(_kind);
    attribute->Release();
    cell->Release();
  }
}

void QORAutoBaseAttributeManager::PutAttributeOnCell(QORVUXAttribute* iAttribute, QORCell* iCell) {
  if (!iAttribute || !iCell) return;
  // References come first: if the attribute already sits on the cell, RemoveAttribute could drop
  // its last one.
  iAttribute->AddRef();
  iCell->AddRef();
  iCell->RemoveAttribute(_kind);
  iCell->PutAttribute(iAttribute);
  _put.emplace_back(iCell, iAttribute);
}

QORAutoBaseGeometryContainer::~QORAutoBaseGeometryContainer() {
  for (size_t i = _objects.size(); i-- > 0;)  // later ones may stand on earlier ones
    if (_objects[i] && _objects[i]->GetFactory()) _factory->Remove(_objects[i], 1);
}
