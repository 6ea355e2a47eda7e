#include "QORTopWallThickness3DImpl.h"

#include <cmath>

#include "AutoBase/Debug.h"
#include "Geometry/Factory.h"
#include "QORWallThicknessDebug.h"
#include "QORWallThicknessMessages.h"
#include "QORWallThicknessRayMethod.h"
#include "QORWallThicknessSphereMethod.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"
#include "WallThicknessSwitches.h"

// ------------------------------------------------------------------ what runs share

QORTopOracle* QORWallThicknessRunContext::GetOrCreateOracle(QORGeoFactory* iFactory, const QORTopData& iData) {
  if (_oracle) return _oracle.get();
  if (iData.GetSoftwareConfiguration()) {
    _configuration = iData.GetSoftwareConfiguration();
  } else {
    _configuration = QORCreateSoftwareConfiguration();
    _configuration->Release();  // the handle keeps it
  }
  _names = std::make_unique<QORPersistentCellFactory>(_configuration);
  _thread = std::make_unique<QORAutoBaseThreadContext>(iFactory);
  _oracle = std::make_unique<QORTopOracle>(_configuration, *iFactory->GetTolerance(), _thread.get(), _names.get());
  _oracle->ReadProgressBar()->AddStep(0, .01);
  _oracle->ReadProgressBar()->AddStep(1, .99);
  return _oracle.get();
}

QORWallThicknessGlobalAnalysisDomain* QORWallThicknessRunContext::GetOrCreateGlobalDomain(QORBody* iBody, double iSag,
                                                                                          double iMaxLength) {
  auto isSame = [&](double iA, double iB) {
    return std::fabs(iA - iB) <=
           (std::max(std::fabs(iA), std::fabs(iB)) + 1) * _oracle->Tolerance().GetRelativeFactor();
  };
  if (_domain && _body == iBody && isSame(_domain->GetSag(), iSag) && isSame(_domain->GetMaxLength(), iMaxLength))
    return _domain.get();
  _domain = QORWallThicknessAnalysisDomainFactory(_oracle.get(), iSag, iMaxLength).NewGlobalAnalysisDomain(iBody);
  _body = iBody;
  return _domain.get();
}

// ------------------------------------------------------------------ running

void QORTopWallThickness3DImpl::SetTessellationSettings(double iSag, double iMaxLength) {
  _sag = iSag, _maxLength = iMaxLength;
  _automaticSag = _automaticMaxLength = false;
}

static QORListPtrQORCell CellsOf(QORBody* iBody) {
  QORListPtrQORCell cells;
  for (int dimension = 3; dimension >= 0 && !cells.Size(); dimension--) iBody->GetCells(dimension, cells);
  return cells;
}

int QORTopWallThickness3DImpl::RunOperator() {
  _polyhedralBody.reset();
  RemoveAllWarning();
  if (std::exchange(_isRunning, true)) _context.Forget();  // the last run failed, and its bodies may have gone
  QORAUTOOPDEBUG::Init();
  QORTopOracle& oracle = *_context.GetOrCreateOracle(GetFactory(), GetTopData());
  oracle.SetMasterOperator(this);
  oracle.SetVUXProgressBar(GetProgressBar());
  if (_automaticSag) _sag = QORWallThicknessComputeDefaultSag(oracle, _body);
  if (_automaticMaxLength) _maxLength = QORWallThicknessComputeDefaultMaxLength(_body);
  // Points closer to each other are one; the mesh would never end.
  if (!_automaticMaxLength && _maxLength > 0 && _maxLength < GetFactory()->GetResolution())
    Fail(QORWallsTooFine, CellsOf(_body));
  QORWallThicknessGlobalAnalysisDomain& domain = *_context.GetOrCreateGlobalDomain(_body, _sag, _maxLength);
  if (domain.GetVolumes().empty()) Fail(QORWallsNoSolid, CellsOf(_body));
  std::unique_ptr<QORWallThicknessMethod> method;
  if (_method == QORTopWallThickness3D::SphereMethod)
    method = std::make_unique<QORWallThicknessSphereMethod>(&oracle);
  else
    method = std::make_unique<QORWallThicknessRayMethod>(&oracle);
  if (SUCCEEDED(domain.Accept(*method))) _polyhedralBody = method->DetachResultingPolyhedralBody();
  oracle.ReallySendWarnings();
  if (!_polyhedralBody && !(_sag > 0)) Fail(QORWallsTooFine, CellsOf(_body));
  if (!_polyhedralBody) {  // what would have been warnings beside a result
    QORListPtrQORVUXDiagnosis messages;
    if (const std::unique_ptr<QORTopOpInError> warnings(GetWarning()); warnings) warnings->GetDiagnosisList(messages);
    QORFail(QORWallsNotMeasured, messages);
  }
  if (wallThicknessSwitches.compareRuns) {
    if (wallThicknessSwitches.traces) {
      constexpr const char* where = "QORTopWallThickness3DImpl::RunOperator";
      WallThicknessTrace(where) << " MinThickness " << _polyhedralBody->GetMinThickness() << "\n";
      WallThicknessTrace(where) << " MaxThickness " << _polyhedralBody->GetMaxThickness() << "\n";
    }
    QORWallThicknessDebug::AddRun(_sag, _maxLength, _polyhedralBody.get());
  }
  _isRunning = false;
  return 0;
}

void QORTopWallThickness3DImpl::RequireDefinitionOfInputAndOutputObjects() {
  if (IsFullyDefinedForInputAndOutputObjects()) return;
  AddInputBody(_body, QORTopOtherInput);
  SetFullyDefinedForInputAndOutputObjects(1);
}
