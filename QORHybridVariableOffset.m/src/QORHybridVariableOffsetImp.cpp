/*
 * Computes an offset of a surface whose value may differ from area to area. The Append methods
 * enter areas, wires and points in the shared _context, and Run() turns them into constraints and
 * smooth zones. It tries QORhvoJointOffset first; if that gives neither a result nor an error to
 * throw, the input areas are offset one after the other and the zones joined. On both ways failed
 * faces gather in _removedFaces and _keptError, which decide between another try and a throw.
 * FinishResult hands _journal over at the end, so all inputs and options must be set before Run().
 */
#include "QORHybridVariableOffsetImp.h"

#include "Base/Trace.h"
#include "Operators/Primitives.h"
#include "QORHybridVariableOffsetMessages.h"
#include "QORhvoAnomaly.h"
#include "QORhvoConnectedConstantSubBodies.h"
#include "QORhvoConstraintsComputerIntermediary.h"
#include "QORhvoInput.h"
#include "QORhvoInputChecks.h"
#include "QORhvoJointOffset.h"
#include "QORhvoResultSteps.h"
#include "QORhvoSmoothZone.h"
#include "QORhvoUtil.h"
#include "QORhvoUtilOperator.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"

QORHybridVariableOffsetImp::QORHybridVariableOffsetImp(QORTopOperator* iOwner, QORBody* iBaseSurface)
    : _context(iBaseSurface, iOwner), _journal(new QORVUXJournalList(iOwner->GetSoftwareConfiguration())) {
  const char* const mediumCurve = QORGetEnv("QORVariableOffset_MediumCurve");
  // Only the value 1 counts here. It gives mode 2 if the pilot has NewConstraintComputer or the
  // second variable is a nonzero integer, else mode 1, because || binds tighter than the
  // conditional operator. Inputs and setters called later may overwrite this preset.
  if (mediumCurve && std::atoi(mediumCurve) == 1)
    _context.mediumCurveMode =
        _context.GetPilot().NewConstraintComputer || QORMathDebug::integerGetEnv("QORVariableOffset_DevR17") ? 2 : 1;
}

QORHybridVariableOffsetImp::~QORHybridVariableOffsetImp() {
  _context.DumpElements("");
  // The boundaries are kept until here because CreateSubBodyOffsetChildren uses the same pair for
  // every variable area. _context is a member and so still exists while this body runs.
  for (QORBody* boundary : _boundaries) _context.AddBodyToClean(boundary);
}

// ------------------------------------------------------------------ inputs

void QORHybridVariableOffsetImp::AppendSubBody(QORBody* iShell, short iOrientation,
                                               const QORListPtrQORFace& iFacesToRemove, const double* iValue) {
  // A shell may be entered only once. No member keeps the new area here: the call at the end finds
  // it again by its shell, so its constructor has to enter it in the context.
  QORhvoRequire(!_context.GetSubBodyOffset(iShell, false));
  auto* const area = new QORhvoSubBodyOffset(&_context, iShell, iOrientation, iValue);
  // Describe() writes out only areas with this mark, so areas that come into the context in
  // another way stay out of the record.
  area->_ComesFromInputData = true;
  AppendFacesToRemoveToSubBody(iShell, iFacesToRemove);
}

void QORHybridVariableOffsetImp::AppendFacesToRemoveToSubBody(QORBody* iShell, const QORListPtrQORFace& iFaces) {
  QORhvoSubBodyOffset* const area = _context.GetSubBodyOffset(iShell, true);
  // This list is kept for the record, the call below changes what the area works on.
  // TakeFailedFaces makes only the second call, as its faces were not asked for by the caller.
  area->_Given.facesToRemove.AppendUnique(iFaces);
  area->AppendFacesToRemove(iFaces);
}

void QORHybridVariableOffsetImp::AppendWireBody(QORBody* iWire, const double* iStart, const double* iEnd) {
  QORhvoRequire(!_context.GetInputWire(iWire, false));
  new QORhvoInputWire(&_context, iWire, iStart, iEnd);
}

// A wire without a value follows the points on it.
void QORHybridVariableOffsetImp::AppendWireBody(QORBody* iWire, const QORListValQORMathPoint& iPlaces,
                                                const QORRawColldouble& iValues) {
  // Places and values go in pairs, with indices from 1. The wire itself gets neither a start nor
  // an end value: the values sit on vertex bodies made here, which are left to the context to
  // clean up.
  QORhvoRequire(iPlaces.Size() == iValues.Size());
  AppendWireBody(iWire, nullptr, nullptr);
  for (int i = 1; i <= iPlaces.Size(); i++) {
    QORBody* const point = QORCreateVertex(_context.GetFactory(), QORTopData(), iPlaces[i]);
    _context.AddBodyToClean(point);
    new QORhvoInputVertex(&_context, point, iValues[i]);
  }
}

void QORHybridVariableOffsetImp::AppendMediumWireBody(QORBody* iWire, double iValue) {
  AppendWireBody(iWire, &iValue, nullptr);
  QORhvoInputWire* const wire = _context.GetInputWire(iWire, true);
  // The wire was entered like an ordinary one with just a start value, so both types are set
  // afterwards. Mode 3 switches on the medium curve checks and makes Describe() write this wire in
  // a list of its own.
  wire->_InputWireType = wire->_OriginalInputWireType = MediumCurveInputWireConstraint;
  _context.mediumCurveMode = 3;
}

void QORHybridVariableOffsetImp::SetLayDownTolerance(double iTolerance) {
  const double resolution = _context.GetResolution();
  // The relative factor lowers the limit, so that a tolerance equal to the resolution but for
  // rounding still passes. With a resolution of 0.001 and a factor of 0.1, for example, the limit
  // is 0.0009: 0.00095 is accepted, 0.0008 is not.
  QORhvoRequire(iTolerance >= resolution * (1 - _context.GetFactory()->GetTolerance()->GetRelativeFactor()));
  _context.layDownTolerance = iTolerance;
}

// ------------------------------------------------------------------ the way

void QORHybridVariableOffsetImp::Run() {
  const QORhvoTimer timer(_context, 1, "QORHybridVariableOffsetImp::Run");
  _context.BeginProgress();
  ComputeConstraints();
  QORhvoJointOffset joint(_context);
  // Another try needs a failure at a variable area, new failed faces and partial results allowed.
  // TakeFailedFaces must stand before the test of partialResultMode: it fills _keptError, which
  // the throw below needs when partial results are off. As each round must bring a face not yet in
  // _removedFaces, the loop ends.
  do {
    _result = joint.Run();
  } while (!_result && joint.FailsAtVariableArea() && TakeFailedFaces() && _context.partialResultMode);
  if (!_context.partialResultMode && _keptError) QORError::Throw(_keptError.release());
  if (_result) {
    for (const QORhvoSubBodyOffset* area : _context.GetSubBodies()) area->TransferChildJournal(_journal.get());
    _journal->InsertJournal(joint.TakeJournal());
  } else {
    OffsetOneByOne();
  }
  FinishResult();
}

void QORHybridVariableOffsetImp::OffsetOneByOne() {
  for (QORhvoSmoothZone* zone : _context.GetSmoothZones()) zone->PrepareOffset();
  RunOnSubBodies();
  // Without partial results a failed area stops the run before the join. With them the error stays
  // in _keptError and the join goes on with what is left.
  if (!_context.partialResultMode && _keptError) QORError::Throw(_keptError.release());
  RunJoin();
}

void QORHybridVariableOffsetImp::ComputeConstraints() {
  const QORhvoTimer timer(_context, 1, "QORHybridVariableOffsetImp::ComputeConstraints");
  for (QORhvoSubBodyOffset* area : _context.GetSubBodies()) area->CountInitialFaces();
  QORhvoCheckInputAreas(_context);
  // With this pilot flag areas are first divided into children, which must exist before the
  // constraints are computed, and the zones are worked out from the result. Without it one zone
  // takes all areas to offset.
  const bool hasZones = _context.GetPilot().DevR18TrimExtrapol;
  if (hasZones) CreateSubBodyOffsetChildren();
  DetectMediumCurves();
  QORhvoConstraintsComputerIntermediary intermediary(&_context, _context.GetInputBody());
  intermediary.ComputeConstraints();
  hasZones ? CreateSmoothZones(intermediary) : CreateOnlyOneSmoothZone(intermediary);
  CheckMediumCurveIntersections();
  if (_context.multiConstantMode) {
    // Every zone creates its groups before any group is checked, so that one error can tell of
    // them all.
    for (QORhvoSmoothZone* zone : _context.GetSmoothZones()) zone->CreateConnectedConstantSubBodies();
    ConnectedConstantSubBodiesCheckInput();
  }
  intermediary.CheckConstantsUsed();
  if (_context.IsWarningModeOn())
    for (const QORhvoSubBodyOffset* area : _context.GetSubBodies())
      if (area->_OffsetKind == QORhvoSubBodyOffset::Variable) area->WarnOfHighVariation();
  _context.AddConstraintsProgress();
}

void QORHybridVariableOffsetImp::DetectMediumCurves() {
  if (!_context.mediumCurveMode) return;
  QORListPtrQORVUXDiagnosis diagnoses;
  // Diagnoses are gathered over all wires before the throw, so the caller learns of every bad wire
  // and not just the first.
  for (QORhvoInputWire* wire : _context.GetInputWires()) wire->DetectMediumCurve(diagnoses);
  QORhvoUtil::ThrowDiagnosesAsError(diagnoses);
}

void QORHybridVariableOffsetImp::CheckMediumCurveIntersections() {
  if (!_context.mediumCurveMode) return;
  QORListPtrQORVUXDiagnosis diagnoses;
  for (QORhvoSubBodyOffset* area : _context.GetSubBodies()) area->CheckMediumCurves(diagnoses);
  QORhvoUtil::ThrowDiagnosesAsError(diagnoses);
}

void QORHybridVariableOffsetImp::ConnectedConstantSubBodiesCheckInput() {
  QORListPtrQORVUXDiagnosis diagnoses;
  for (auto* group : _context.GetChainMaster(QORhvoHybridVariableOffsetContext::Connect)
                         ->GetElements<QORhvoConnectedConstantSubBodies>())
    group->CheckInput(diagnoses);
  QORhvoUtil::ThrowDiagnosesAsError(diagnoses);
}

// Areas in several pieces, those with holes, and constant ones of which only a part goes on smoothly in a variable one.
void QORHybridVariableOffsetImp::CreateSubBodyOffsetChildren() {
  const QORhvoTimer timer(_context, 2, "QORHybridVariableOffsetImp::CreateSubBodyOffsetChildren");
  const bool mayDivide = _context.IsVariableAreasAutomaticSplitActive();
  for (QORhvoSubBodyOffset* area : _context.GetSubBodies()) {
    if (area->_OffsetKind != QORhvoSubBodyOffset::Variable) continue;
    // The boundaries are computed at the first variable area and then reused, so nothing is
    // assembled when there is none. Without the automatic split the children are made with null
    // boundaries.
    if (mayDivide) ComputeBoundaryBodies();
    area->CreateChildren(mayDivide ? _boundaries[0] : nullptr, mayDivide ? _boundaries[1] : nullptr);
  }
  QORhvoConstraintsComputerIntermediary(&_context, _context.GetInputBody()).ComputeSmoothContacts();
}

void QORHybridVariableOffsetImp::CreateOnlyOneSmoothZone(const QORhvoConstraintsComputerIntermediary& iOfAllAreas) {
  auto* const zone = new QORhvoSmoothZone(&_context);
  for (QORhvoSubBodyOffset* area : _context.GetSubBodies())
    if (area->IsToOffset()) zone->AddSubBody(area);
  // Both arguments come from the constraint computer, so its ComputeConstraints() must have run
  // before.
  zone->SetSewnSurface(iOfAllAreas.GetJoinedBody(), iOfAllAreas.GetConstantBorderFaces());
}

void QORHybridVariableOffsetImp::CreateSmoothZones(const QORhvoConstraintsComputerIntermediary& iOfAllAreas) {
  const QORhvoTimer timer(_context, 2, "QORHybridVariableOffsetImp::CreateSmoothZones");
  QORhvoSmoothZonesCreator(_context).Run(iOfAllAreas);
}

void QORHybridVariableOffsetImp::ComputeBoundaryBodies() {
  // Slot 0 is for the boundary of all inputs, slot 1 for that of the constant ones. A null result
  // is not remembered: without a constant area or wire, slot 1 is tried again for each variable
  // area, which assembles nothing.
  for (const bool ofConstant : {false, true})
    if (!_boundaries[ofConstant]) _boundaries[ofConstant] = CreateBoundaryOfJoinedInputs(ofConstant);
}

QORBody* QORHybridVariableOffsetImp::CreateBoundaryOfJoinedInputs(bool iOfConstant) {
  QORBody* boundary = nullptr;
  // With a resolution of 0.001, for example, the pieces are assembled at 0.1.
  const double tolerance = 100 * _context.GetResolution();
  QORListPtrQORBody skins, wires;
  for (QORhvoSubBodyOffset* area : _context.GetInputSubBodies())
    if (!iOfConstant || area->_OffsetKind == QORhvoSubBodyOffset::Constant ||
        area->_OffsetKind == QORhvoSubBodyOffset::SplitAlongContact)
      skins.Append(area->_BodyToOffset);
  for (QORhvoInputWire* wire : _context.GetInputWires())
    if (!iOfConstant || wire->_InputWireType == ConstantInputWireConstraint) wires.Append(wire->_WireBody);
  if (skins.Size()) {
    QORBody* const joined = QORhvoUtilOperator::RunAssemble(_context, skins, tolerance, nullptr);
    boundary = QORhvoUtilOperator::CreateBoundaryBody(_context, joined);
    _context.AddBodyToClean(joined);
  }
  if (wires.Size()) {
    // The border of the skins becomes one more piece among the wires, so that both end up in a
    // single body. It is still used after AddBodyToClean, which therefore must not delete at once.
    // With neither skins nor wires the method returns null.
    if (boundary) wires.Append(boundary), _context.AddBodyToClean(boundary);
    boundary = QORhvoUtilOperator::RunAssemble(_context, wires, tolerance, nullptr);
  }
  return boundary;
}

// ------------------------------------------------------------------ offset of the areas

void QORHybridVariableOffsetImp::RunOnSubBodies() {
  for (QORhvoSubBodyOffset* area : _context.GetInputSubBodies()) {
    const QORhvoTimer timer(_context, 1, "QORHybridVariableOffsetImp::RunOnSubBody", area->GetNumber());
    // The failed faces are taken before the mode is tested, so that without partial results the
    // error is still kept and OffsetOneByOne can throw it after the last area.
    do {
      area->RunOffset();
    } while (TakeFailedFaces() && _context.partialResultMode);
    area->UpdateProgress();
  }
}

// The faces that have failed since go into the error, with all that the offsets said of them. With partial results they
// are taken out. False when there is no new one: nothing is gained by another try.
bool QORHybridVariableOffsetImp::TakeFailedFaces() {
  QORListPtrQORCell found;
  QORListPtrQORVUXDiagnosis diagnoses;
  for (QORhvoSubBodyOffset* area : _context.GetInputSubBodies()) {
    QORListPtrQORFace tricky, fresh;
    area->GetTrickyFaces(tricky);
    // If an area reports A and B, and A was taken in an earlier round, only B is fresh. An area
    // without fresh faces is skipped, so its diagnoses are not collected again.
    for (QORFace* face : tricky)
      if (!_removedFaces.Locate(face)) fresh.Append(face);
    if (!fresh.Size()) continue;
    found.Append(fresh);
    _removedFaces.Append(fresh);
    if (auto* const error = dynamic_cast<QORTopOpInError*>(area->GetOffsetError())) error->GetDiagnosisList(diagnoses);
    for (QORFace* face : fresh) {
      QORListPtrQORCell edges;
      face->GetCells(1, edges);
      for (QORCell* edge : edges) _edgesOfRemovedFaces.AppendUnique(edge->CastToEdge());
    }
    if (_context.partialResultMode) area->AppendFacesToRemove(fresh);
  }
  if (!found.Size()) return false;
  // One error gathers the failures of all rounds: its list is read, extended and set back.
  if (!_keptError) _keptError = std::make_unique<QORTopOpInError>(QORhvoUpdateFails, "QORTopologicalOperators");
  QORListPtrQORVUXDiagnosis all;
  _keptError->GetDiagnosisList(all);
  all.Append(QORCreateDiagnosis(QORhvoUpdateFails, _context.GetFactory(), found));
  // A diagnosis already in the list is released, since it is not handed on; the others go to the
  // error with the list.
  for (QORVUXDiagnosis* diagnosis : diagnoses)
    all.Locate(diagnosis) ? void(diagnosis->Release()) : void(all.Append(diagnosis));
  _keptError->SetDiagnosisList(all);
  return true;
}

// ------------------------------------------------------------------ join

void QORHybridVariableOffsetImp::RunJoin() {
  const QORhvoTimer timer(_context, 1, "QORHybridVariableOffsetImp::RunJoin");
  const std::vector<QORhvoSmoothZone*> zones = _context.GetSmoothZones();
  for (QORhvoSmoothZone* zone : zones) zone->RunJoin();
  if (_context.GetPilot().DevR18TrimExtrapol)
    for (QORhvoSmoothZone* zone : zones) zone->RunSplit();
  for (const QORhvoSubBodyOffset* area : _context.GetSubBodies()) area->TransferChildJournal(_journal.get());
  for (const QORhvoSmoothZone* zone : zones) zone->TransferJournals(_journal.get());
  RunJoinWithAllSmoothZoneResults();
  const bool isSound = _result->IsSound();
  const QORListPtrQORFace crossing =
      isSound ? QORhvoUtilOperator::GetCrossingFaces(_context, _result, _journal.get()) : QORListPtrQORFace();
  if (isSound && !crossing.Size()) return;
  // A rejected body must not stay in _result, where RunOperator would take it for a finished one.
  _context.RemoveObject(std::exchange(_result, nullptr));
  bool isTold = false;
  // The |= does not cut short, so each area can keep its share of the crossing faces even after
  // another has said yes. For an unsound body the list is empty.
  for (QORhvoSubBodyOffset* area : _context.GetSubBodies()) isTold |= area->KeepCrossing(crossing);
  if (!isTold)  // the areas do not fit together, and none of them stands out
    for (QORhvoSubBodyOffset* area : _context.GetSubBodies()) area->SetAllFacesTricky();
  // Turns the faces just marked into _keptError. The throw follows even with partial results, as
  // there is no further try after the join.
  TakeFailedFaces();
  QORhvoNeeded(_keptError.get());
  QORError::Throw(_keptError.release());
}

void QORHybridVariableOffsetImp::FinishResult() {
  const QORhvoTimer timer(_context, 1, "QORHybridVariableOffsetImp::FinishResult");
  for (QORhvoSubBodyOffset* area : _context.GetSubBodies()) area->UpdateProgress();
  // Filled by the thick surface step and needed again when the journal is completed. Healing comes
  // after that step, so it works on the body with its thickness.
  QORListPtrQORFace sides[2];
  QORhvoMakeThickSurface(_context, _result, _journal.get(), sides);
  _journal->Tass();
  QORhvoHealResult(_context, _result, _journal.get());
  if (_context.multiConstantMode == 2 || _context.IsWarningModeOn())
    QORhvoCheckCracks(_context, _result, _journal.get(), _edgesOfRemovedFaces);

  // _journal is completed before it is given away: release() leaves it null, so no step after this
  // block may use it. If the operator has no journal, it stays with this object.
  if (QORVUXJournalList* const journal = _context.GetOperator()->GetJournal()) {
    QORTopJournalTools tools(_journal.get(), _result, _context.GetConfiguration());
    for (QORhvoSubBodyOffset* area : _context.GetInputSubBodies()) tools.AddInputCopyBody(area->_BodyToOffset);
    tools.CorrectOutputs();
    if (_context.thickSurfaceMode) QORhvoUtilJournal::PutInfoOnJournal(_journal.get(), sides[0], sides[1]);
    journal->InsertJournal(_journal.release());
  }
  AppendWarnings();
  _context.AddJoinProgress();
}

void QORHybridVariableOffsetImp::RunJoinWithAllSmoothZoneResults() {
  QORhvoRequire(!_result);
  QORListPtrQORBody results;
  for (const QORhvoSmoothZone* zone : _context.GetSmoothZones())
    if (zone->GetResult()) results.Append(zone->GetResult());
  if (!results.Size()) {
    QORhvoTrace() << "HybridVariableOffset Error -- No offset to assemble.\n";
    QORFail(QORhvoAllOffsetsFail, _context.GetFactory(), _removedFaces);
  }
  // A single result needs no assembly and adds no journal. It is copied, so that _result is a body
  // apart from the zone's own.
  if (results.Size() == 1) {
    _result = QORhvoUtil::CreateCopy(_context, results[1]);
    return;
  }
  auto journal = std::make_unique<QORVUXJournalList>(_context.GetConfiguration());
  _result = QORhvoUtilOperator::RunAssemble(_context, results, 100 * _context.GetResolution(), journal.get());
  _journal->InsertJournal(journal.release());
  if (_context.modelerMode > 0) QORhvoUtil::PutNameAndColor(_result, "FinalJoin");
}

void QORHybridVariableOffsetImp::AppendWarnings() {
  if (!_context.IsWarningModeOn()) return;
  for (const QORhvoAnomaly* anomaly : _context.GetAnomalyChainMaster()->GetElements<QORhvoAnomaly>()) {
    // Fatal anomalies are no warnings and are left out. The reference held here is given up at the
    // end of each round, so the diagnosis must not be used after that.
    if (anomaly->IsFatal()) continue;
    QORVUXDiagnosis* const warning = anomaly->CreateDiagnosis();
    _context.GetOperator()->AppendWarning(warning);
    warning->Release();
  }
}
