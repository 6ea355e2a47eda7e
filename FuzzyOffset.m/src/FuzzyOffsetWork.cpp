/*
 * Runs a fuzzy offset from its settings to one fitted face, or to triangles. Run clears what the
 * last run has left and goes to MakeFace or MakeTriangles. MakeFace meshes the skin, looks for
 * faults in it and gives the mesh to TryCell with finer and finer cells until a face comes out or
 * Stop throws. A try offsets the mesh, thins a copy of it and fits a face to the first with the
 * second as its base. Steps return codes, which Stop turns into errors with a message. The borders
 * of the skin must be counted before the first try, since later steps judge by them.
 */
#include "FuzzyOffsetWork.h"

#include <cmath>
#include <memory>

#include "Base/Configuration.h"
#include "Base/Progress.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Maths/Boxes.h"
#include "Meshes/Edits.h"
#include "Meshes/Offsets.h"
#include "QORFuzzyOffsetMessages.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"

/// Meshes of the skin may stray by twice their sag, not by three times.
inline constexpr short QORVUXVersionLevel_FuzzySurfaceOffset_AdjustTessTol = 14005;
/// A skin with several borders, or one that branches, is refused instead of warned of.
inline constexpr short QORVUXVersionLevel_FuzzySurfaceOffset_ForceErrorIfBadInput = 14004;

// Without a configuration the newest behaviour holds.
static bool Reaches(const QORTopOperator& iOperator, short iLevel) {
  const QORSoftwareConfiguration* const configuration = iOperator.GetSoftwareConfiguration();
  return !configuration || QORTopCheckRibVersion(iLevel, configuration);
}

// With a deviation of 1 the sag is 0.05 either way; the mesh may then stray by 0.1, or by 0.15 at
// older levels.
FuzzyShares QORFuzzySurfaceOffsetOper::Work::GetShares() const {
  const bool isTight = Reaches(_operator, QORVUXVersionLevel_FuzzySurfaceOffset_AdjustTessTol);
  return FuzzyShares(deviation, isTight ? 2 : 3);
}

// The adaptive type decides by the skin: an exact one gets a face, a polyhedral one triangles.
bool QORFuzzySurfaceOffsetOper::Work::MakesFace() const {
  const QORFuzzySurfaceOffsetOperType type = rough.GetTypeOfOperation();
  return type == ExactRoughOffset || (type == AdaptiveRoughOffset && !QORTopTools::IsAVUXPolyhedralTopology(skin));
}

void QORFuzzySurfaceOffsetOper::Work::Run() {
  error = done = 0;
  hasDeviation = false;
  _refused = {};
  for (FuzzyMeshCheck& check : checks) check = {};
  // After a good run the faults are still held here, though they were passed on as warnings. They
  // must be released before the list forgets them.
  for (QORVUXDiagnosis* fault : _faults) fault->Release();
  _faults.RemoveAll();
  // An infinite deviation would give infinite cells, and NaN makes comparisons false, so neither
  // may reach the steps.
  if (!std::isfinite(deviation) || !std::isfinite(offset)) Stop(Other);
  MakesFace() ? MakeFace() : MakeTriangles();
}

// The most telling reason wins: an interruption, then faults of the skin, then the place where a
// refused face strays, then the reasons given, and last a message chosen by the code alone.
void QORFuzzySurfaceOffsetOper::Work::Stop(Code iCode, double iLeast, const QORListPtrQORVUXDiagnosis& iReasons) {
  error = iCode;
  QORVUXOutput::GetOut() << "QORFuzzySurfaceOffsetOper::Run (KO): Error Code: " << error << "\n";
  if (iCode == Interrupted) QORError::Throw(QORVUXInterruptCreation());
  if (_faults.Size()) {
    // The list is emptied before the throw, because the next Run releases whatever it finds there.
    const QORListPtrQORVUXDiagnosis faults = _faults;
    _faults.RemoveAll();
    QORFail(QORFuzzySkinIsNoSheet, faults);
  }
  if (QORVUXDiagnosis* const stray = iCode == FittingError ? TellFuzzyStray(skin->GetFactory(), _refused) : nullptr) {
    QORListPtrQORVUXDiagnosis places;
    places.Append(stray);
    QORFail(QORFuzzyNoSurface, places);
  }
  if (iReasons.Size()) QORFail(QORFuzzyFailed, iReasons);
  const char* key = QORFuzzyFailed;
  if (iCode == FittingError) key = QORFuzzyNoSurface;
  // With a value that would do, the message can name it; with 0 it just says that the deviation is
  // too small.
  if (iCode == ToleranceTooSmall || iCode == MemoryError)
    key = iLeast > 0 ? QORFuzzyDeviationBelow : QORFuzzyDeviationTooSmall;
  if (iCode == ToleranceTooLarge) key = QORFuzzyNothingLeft;
  if (iCode == DecimationError && !_borders) key = QORFuzzySkinIsNoSheet;  // closed: no deviation would do
  if (iCode == OffsetTooSmall) key = QORFuzzyOffsetBelow;
  QORTopOpInError* const raised = QORCreateError(key, skin->GetFactory(), {});
  char least[32];
  std::snprintf(least, sizeof least, "%g", iLeast);
  raised->SetRequestParameter(1, least);
  QORError::Throw(raised);
}

// Called after a long step and before its result is judged. Otherwise a step that failed because
// it was stopped would be reported as an error of its own.
void QORFuzzySurfaceOffsetOper::Work::CheckInterruption() {
  QORVUXProgressBar* const progress = _operator.RequireExtensible()->GetProgressBar();
  if (progress && progress->MustInterruptExecution()) Stop(Interrupted);
}

/// The offset of the largest part. Slits that are none of the skin are filled.
QORFuzzySurfaceOffsetOper::Work::Code QORFuzzySurfaceOffsetOper::Work::ApplyPolyMeshOffset(QORIPolyMesh* iSkin,
                                                                                           double iCell,
                                                                                           QORIPolyMesh* oMesh) {
  // An offset below the resolution moves nothing. The skin is meshed again instead, with sides no
  // longer than the cell.
  if (std::abs(offset) < skin->GetFactory()->GetResolution()) {
    const FuzzyMesh fine = QORFuzzyTessellateInPolyMesh(skin, GetShares(), iCell);
    if (!fine) return TessellationError;
    QORPolyMeshCopier::Copy(fine, oMesh);
  } else {
    const FuzzyStep step(&_operator, 5, 50);
    const std::unique_ptr<QORPolyMeshOffset> move(
        QORCreateQORPolyMeshOffset(nullptr, QORTolerance(), iSkin, oMesh, offset, iCell));
    move->SetCallback(step);
    const long result = move->Run();
    CheckInterruption();
    if (result != S_OK) return result == E_OUTOFMEMORY ? MemoryError : PolyFuzzyOffsetError;
  }
  // The small parts have to go before the check, or their borders would count as borders of the
  // offset.
  _lost = QORFuzzyKeepLargestMeshComponent(oMesh);
  if (!oMesh->GetNbTriangles()) return ToleranceTooLarge;
  checks[1] = QORFuzzyCheckPolyMesh(oMesh, "fuzzy offset");
  // A skin with one border should give an offset with one, so further ones are slits. If filling
  // fails, the check from before stands.
  if (_borders == 1 && checks[1].borders > 1) {
    QORPolyFillAllHolesOper fill(oMesh);
    if (fill.Run() == S_OK) checks[1] = QORFuzzyCheckPolyMesh(oMesh, "fuzzy offset, holes filled");
  }
  return NoError;
}

static double SizeOf(const QORIPolyMesh& iMesh) {
  QORMathBox box;
  iMesh.GetBox(box);
  return box.GetDiagonal();
}

void QORFuzzySurfaceOffsetOper::Work::MakeFace() {
  const FuzzyShares shares = GetShares();
  // A sag of 0 marks a refused deviation and must not reach the tessellation.
  if (!shares.Suffice()) Stop(ToleranceTooSmall);
  const FuzzyMesh mesh = QORFuzzyTessellateInPolyMesh(skin, shares);
  CheckInterruption();
  if (!mesh) Stop(TessellationError);
  checks[0] = QORFuzzyCheckPolyMesh(mesh, "tessellation");
  _faults = FindFuzzySkinFaults(skin, *mesh, _borders);
  // At older levels the faults are kept instead and end as warnings once there is a face.
  if (_faults.Size() && Reaches(_operator, QORVUXVersionLevel_FuzzySurfaceOffset_ForceErrorIfBadInput))
    Stop(TessellationError);

  // Coarse cells give an exact offset, too, without its details. Where these matter, the deviation tells. A large one
  // allows cells so coarse that thin places and holes suffer: then finer ones are tried as long as they cost little.
  const double size = SizeOf(*mesh), least = std::min(shares.cell, std::max(shares.cell / 3, size / 300));
  // Size 600 tries 6, 2 and 1.29, size 90 tries 1.29 and 0.43. The maximum makes the cells land
  // exactly on shares.cell and then on the least, where the loop ends.
  for (double cell = std::max(shares.cell, size / 100);;
       cell = std::max(cell > shares.cell ? shares.cell : least, cell / 3)) {
    const Code code = TryCell(mesh, shares, cell);
    if (code == NoError) break;
    const bool isClosed = code == DecimationError && !_borders;  // no finer cells make a sheet of it
    if (cell <= least || isClosed) Stop(code);
  }
  if (_lost > kFuzzyCrumbs) _operator.Warn(QORFuzzyFellApart);
  WarnOfFuzzyDeviation(_operator, measured);
  for (QORVUXDiagnosis* fault : _faults) _operator.AppendWarning(fault);
}

/// Null when that leaves no sheet.
FuzzyMesh QORFuzzySurfaceOffsetOper::Work::DecimateFuzzyOffset(const FuzzyMesh& iMoved, double iCell) {
  // The temporary step lives until the call returns, and then completes its part of the bar.
  FuzzyMesh simple = QORFuzzyDecimatePolyMesh(iMoved, iCell, FuzzyStep(&_operator, 50, 75));
  CheckInterruption();
  if (simple) checks[2] = QORFuzzyCheckPolyMesh(simple, "decimation");
  return simple && checks[2].IsSheet() ? std::move(simple) : FuzzyMesh();
}

QORFuzzySurfaceOffsetOper::Work::Code QORFuzzySurfaceOffsetOper::Work::TryCell(QORIPolyMesh* iSkin,
                                                                               const FuzzyShares& iShares,
                                                                               double iCell) {
  // Set back for each try, so that a failed one does not show the steps of a coarser one.
  done = 0;
  const FuzzyMesh moved = NewFuzzyMesh();
  if (const Code code = ApplyPolyMeshOffset(iSkin, iCell, moved)) return code;
  if (checks[1].branches) return IsoSurfaceExtractionError;
  // Extra borders may come from coarse cells, so finer ones are tried first. At shares.cell or
  // below they are accepted.
  if (checks[1].borders > std::max(1, _borders) && iCell > iShares.cell) return VRepError;
  done = 1;

  const FuzzyMesh simple = DecimateFuzzyOffset(moved, iCell);
  if (!simple) return DecimationError;
  done = 2;

  if (smooths) {
    QORPolyMeshMeanFilterOper filter;
    filter.SetSmoothingParameters(iShares.cell, 50, 0.005 * iShares.cell);
    filter.SetMesh(moved);
    // A failed smoothing is only traced; the try goes on.
    if (filter.Run() != S_OK) QORVUXOutput::GetOut() << " Echec Smooth4Fitting\n";
  }
  // Both meshes are turned together, so that the base still faces as the mesh it was made from.
  if (!asSkin) TurnFuzzyMesh(moved), TurnFuzzyMesh(simple);
  FuzzyFitting fitting(skin->GetFactory(), _operator.GetSoftwareConfiguration(), iSkin, offset, deviation);
  QORBody* const face = fitting.Run(moved, simple, iShares.fitting, share, FuzzyStep(&_operator, 75, 100));
  CheckInterruption();
  if (!face) {
    // Zero points mean that no face was measured. What an earlier try has found is then kept for
    // the message in Stop.
    if (fitting.GetDeviation().points) _refused = fitting.GetDeviation();
    return FittingError;
  }
  done = 3;
  measured = fitting.GetDeviation(), hasDeviation = true;
  QORFuzzyCreateResultBody(_operator, skin, face);
  return NoError;
}

void QORFuzzySurfaceOffsetOper::Work::MakeTriangles() {
  QORListPtrQORVUXDiagnosis reasons;
  if (const Code code = rough.RunRoughOffset(offset, deviation, GetShares().mesh, reasons))
    Stop(code, rough.GetLeast(), reasons);
  done = 3;
  // Only the largest deviation is known here, so there are no points and no places to show.
  measured = {rough.GetMaxDeviation(), 0, {}}, hasDeviation = true;
  if (measured.most > deviation) {
    QORVUXDiagnosis* const message = QORCreateDiagnosis(QORFuzzyTrianglesStray, skin->GetFactory(), {});
    char most[32];
    std::snprintf(most, sizeof most, "%.3g", measured.most);
    message->SetRequestParameter(1, most);
    _operator.AppendWarning(message);
    message->Release();
  }
  // The operator gets its own result back, for the sake of the journal.
  QORFuzzyCreateResultBody(_operator, skin, _operator.GetResult());
}
