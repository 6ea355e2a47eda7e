/*
 * Replaces a skin by a simpler one within an allowed deviation. Run meshes the skin and, if the
 * mesh shows no faults, tries the fuzzy offset operator on the skin itself. Otherwise, or if that
 * fails on a skin with borders, it builds a middle mesh, thins it out and fits one face to it.
 * Work::offset tells which way was taken: while it is set, the getters ask that inner operator,
 * else they answer from Work's own measures or with defaults.
 */
#include "QORFuzzyTopoSimplifyOper.h"

#include <cmath>

#include "Base/Configuration.h"
#include "Base/Progress.h"
#include "Base/Trace.h"
#include "FuzzySteps.h"
#include "Geometry/Factory.h"
#include "Meshes/Offsets.h"
#include "QORFuzzyOffsetMessages.h"
#include "QORFuzzySurfaceOffsetOper.h"
#include "Topology/Places.h"

QORVUXImplementMetaClass(QORFuzzyTopoSimplifyOper, QORTopOperator);

/// The middle skin is tried first, which bridges slits and steps; before, the skin itself was fitted.
inline constexpr short QORVUXVersionLevel_FuzzySimplify_OffsetBothSidesThenMedianMesh = 15006;

// Holds the settings, the steps of both ways and what the last run left for the getters.
class QORFuzzyTopoSimplifyOper::Work {
 public:
  Work(QORFuzzyTopoSimplifyOper& iOperator, QORBody* iSkin) : skin(iSkin), _operator(iOperator) {}

  QORBody* const skin;
  double deviation = 0, radius = 0;
  bool deviationIsSet = false, radiusIsSet = false;

  void Run();
  std::unique_ptr<QORFuzzySurfaceOffsetOper> offset;  // when the skin itself was fitted
  // Run sets this back to false but leaves measured as it is, so measured counts only while this
  // is true.
  bool hasDeviation = false;
  FuzzyDeviation measured;

 private:
  // Work is owned by this operator, so the reference stays valid as long as Work lives.
  QORFuzzyTopoSimplifyOper& _operator;

  FuzzyMesh RunPolySimplifyOnInputTess(const FuzzyMesh& iMesh, const FuzzyShares& iShares, double& oLost);
  FuzzyMesh DecimateFuzzySimplify(const FuzzyMesh& iMiddle, const FuzzyShares& iShares);
  bool RunPolygon2SurfaceOnSimplify(const FuzzyMesh& iSkin, const FuzzyMesh& iMiddle, const FuzzyMesh& iSimple,
                                    const FuzzyShares& iShares);
  bool AdvancedRun(const FuzzyMesh& iMesh, const FuzzyShares& iShares);
  void RunFuzzyOffsetWithNullValue();
  void CheckInterruption();
};

// ------------------------------------------------------------------ settings

QORFuzzyTopoSimplifyOper::QORFuzzyTopoSimplifyOper(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSkin)
    : QORTopOperator(iFactory, iData), _work(std::make_unique<Work>(*this, QORVUXCheck(iSkin))) {}
// Defined here because unique_ptr can delete Work only where the class is complete.
QORFuzzyTopoSimplifyOper::~QORFuzzyTopoSimplifyOper() = default;

void QORFuzzyTopoSimplifyOper::SetDeviationAllowed(double iDeviation) {
  _work->deviation = iDeviation, _work->deviationIsSet = true;
}
void QORFuzzyTopoSimplifyOper::SetRadiusValue(double iRadius) { _work->radius = iRadius, _work->radiusIsSet = true; }
void QORFuzzyTopoSimplifyOper::SetCallback(QORVUXProgressBar* iProgress) {
  Extension().SetParentProgressBar(iProgress, 0, 100);
}

QORFuzzyTopoSimplifyOper* QORCreateFuzzyTopoSimplifyOper(QORGeoFactory* iFactory, const QORTopData& iData,
                                                         QORBody* iSkin, double iDeviation) {
  // Answers with a null pointer and a message instead of throwing, so callers have to test what
  // they get.
  if (!iSkin) {
    QORVUXOutput::GetOut() << " Null Body makes the operation undefined !  \n";
    return nullptr;
  }
  auto* const simplify = new QORFuzzyTopoSimplifyOper(iFactory, iData, iSkin);
  simplify->SetDeviationAllowed(iDeviation);
  return simplify;
}

QORFuzzyTopoSimplifyOper* QORCreateFuzzyTopoSimplifyOper(QORGeoFactory* iFactory, const QORTopData& iData,
                                                         const QORListPtrQORBody& iSkins) {
  // The list counts from 1. The deviation stays 0 here, and Run refuses that as too small, so
  // SetDeviationAllowed must be called before the run.
  if (iSkins.Size() == 1 && iSkins[1]) return new QORFuzzyTopoSimplifyOper(iFactory, iData, iSkins[1]);
  QORVUXOutput::GetOut() << " iBodies2Simplify has to contain exactly one shape, to define the Simplify Operation !\n";
  return nullptr;
}

// ------------------------------------------------------------------ run

int QORFuzzyTopoSimplifyOper::RunOperator() {
  // Clears the warnings and the result first, so that nothing of an earlier run is left if this
  // one throws.
  RemoveAllWarning();
  SetResult(nullptr);
  _work->Run();
  return 0;
}

// Leaves by throwing when the user has stopped the run; without a progress bar it does nothing. It
// is called after the long steps and before their results are judged, so that a stop does not pass
// for a failure.
void QORFuzzyTopoSimplifyOper::Work::CheckInterruption() {
  QORVUXProgressBar* const progress = _operator.RequireExtensible()->GetProgressBar();
  if (progress && progress->MustInterruptExecution()) QORError::Throw(QORVUXInterruptCreation());
}

/// A skin that is one sheet is fitted as it is, which keeps all its places. Else the middle skin bridges its slits.
void QORFuzzyTopoSimplifyOper::Work::Run() {
  // Both are reset before the first check that can throw; otherwise the getters would go on
  // answering for the run before.
  offset.reset();
  hasDeviation = false;
  QORGeoFactory* const factory = _operator.GetFactory();
  const FuzzyShares shares(deviation);
  // The negated test also refuses NaN, which a plain "less than" would let through.
  if (constexpr double least = 4 * FuzzyShares::Least; !(deviation >= least)) {
    QORVUXOutput::GetOut() << " Too small deviation for Simplify operator, please increase value greater than " << least
                           << "\n";
    QORVUXDiagnosis* const tooSmall = QORCreateDiagnosis(QORFuzzyDeviationBelow, factory, {});
    // The limit is written out as text, so it has to be kept in step with the one tested above.
    tooSmall->SetRequestParameter(1, "0.2");
    QORListPtrQORVUXDiagnosis reasons;
    reasons.Append(tooSmall);
    QORFail(QORFuzzyFailed, reasons);
  }
  // Infinity passes the lower limit and has to be refused on its own.
  if (std::isinf(deviation)) QORFail(QORFuzzyFailed, factory);
  const QORSoftwareConfiguration* const configuration = _operator.GetSoftwareConfiguration();
  // With an older configuration the skin itself is fitted and nothing else is tried. Without a
  // configuration the newer behaviour applies.
  if (configuration &&
      !QORTopCheckRibVersion(QORVUXVersionLevel_FuzzySimplify_OffsetBothSidesThenMedianMesh, configuration))
    return RunFuzzyOffsetWithNullValue();

  int borders;
  // This one mesh serves the search for faults, the middle skin and the final fit.
  const FuzzyMesh mesh = QORFuzzyTessellateInPolyMesh(skin, shares);
  CheckInterruption();
  if (!mesh) QORFail(QORFuzzyFailed, factory);
  const QORListPtrQORVUXDiagnosis faults = FindFuzzySkinFaults(skin, *mesh, borders);
  std::unique_ptr<QORError> error;
  // With faults the first way is skipped and error stays null; without them it is tried, and its
  // error is kept in case the second way fails too.
  if (!faults.Size() && !(error = QORTry([&] { RunFuzzyOffsetWithNullValue(); }))) return;
  if (error && !borders) QORError::Throw(error.release());  // closed: it has no slits either
  // The failed inner operator must go, or the getters would answer from it and not from the second
  // way.
  offset.reset();
  if (AdvancedRun(mesh, shares)) {
    // There is a result in spite of the faults, so they are passed on as warnings and no longer
    // stop the run.
    for (QORVUXDiagnosis* fault : faults) _operator.AppendWarning(fault), fault->Release();
    return;
  }
  if (faults.Size()) QORFail(QORFuzzySkinIsNoSheet, faults);
  // Without faults the first way was tried and failed, or Run would have returned, so error is set
  // here.
  QORError::Throw(error.release());
}

/// The middle between both sides of the skin, moved outwards and back; null when it cannot be made.
FuzzyMesh QORFuzzyTopoSimplifyOper::Work::RunPolySimplifyOnInputTess(const FuzzyMesh& iMesh, const FuzzyShares& iShares,
                                                                     double& oLost) {
  const FuzzyMesh middle = NewFuzzyMesh();
  const std::unique_ptr<QORPolyMeshMorphoClosure> closure(
      QORCreateQORPolyMeshMorphoClosure(nullptr, QORTolerance(), iMesh, middle, 2 * iShares.cell, iShares.cell));
  // The three steps of this way share the progress bar without overlap: 2 to 50, 50 to 75 and 75
  // to 100.
  const FuzzyStep closing(&_operator, 2, 50);
  closure->SetCallback(closing);
  const long result = closure->Run();
  CheckInterruption();
  if (result != S_OK) return {};
  // Smaller pieces are dropped before the check, which therefore judges the piece that is kept.
  // What was lost goes back to AdvancedRun for its warning.
  oLost = QORFuzzyKeepLargestMeshComponent(middle);
  return QORFuzzyCheckPolyMesh(middle, "fuzzy simplify").IsSheet() ? middle : FuzzyMesh();
}

/// Null when that leaves no sheet.
FuzzyMesh QORFuzzyTopoSimplifyOper::Work::DecimateFuzzySimplify(const FuzzyMesh& iMiddle, const FuzzyShares& iShares) {
  FuzzyMesh simple = QORFuzzyDecimatePolyMesh(iMiddle, iShares.cell, FuzzyStep(&_operator, 50, 75));
  CheckInterruption();
  // The mesh is tested for null before it is checked, since the decimation may give none.
  return simple && QORFuzzyCheckPolyMesh(simple, "decimation").IsSheet() ? std::move(simple) : FuzzyMesh();
}

/// One face within the deviation of the skin becomes the result.
bool QORFuzzyTopoSimplifyOper::Work::RunPolygon2SurfaceOnSimplify(const FuzzyMesh& iSkin, const FuzzyMesh& iMiddle,
                                                                  const FuzzyMesh& iSimple,
                                                                  const FuzzyShares& iShares) {
  // The fit gets the mesh of the input skin as well as the deviation, while the face itself is
  // made from the middle and the thinned mesh. The share of 0.99 is the same as in
  // RunFuzzyOffsetWithNullValue.
  FuzzyFitting fitting(_operator.GetFactory(), _operator.GetSoftwareConfiguration(), iSkin, 0, deviation);
  QORBody* const face = fitting.Run(iMiddle, iSimple, iShares.fitting, 0.99, FuzzyStep(&_operator, 75, 100));
  CheckInterruption();
  // Nothing has been stored so far, so a failed fit leaves the result and the measures untouched.
  if (!face) return false;
  QORFuzzyCreateResultBody(_operator, skin, face);
  measured = fitting.GetDeviation(), hasDeviation = true;
  return true;
}

// Each step needs the mesh of the one before, and the first that fails ends this way with false.
// The warnings come last, so a failed attempt adds none and Run can report the cause itself.
bool QORFuzzyTopoSimplifyOper::Work::AdvancedRun(const FuzzyMesh& iMesh, const FuzzyShares& iShares) {
  double lost = 0;
  const FuzzyMesh middle = RunPolySimplifyOnInputTess(iMesh, iShares, lost);
  if (!middle) return false;
  const FuzzyMesh simple = DecimateFuzzySimplify(middle, iShares);
  if (!simple || !RunPolygon2SurfaceOnSimplify(iMesh, middle, simple, iShares)) return false;
  // A loss up to the limit for crumbs passes without a warning.
  if (lost > kFuzzyCrumbs) _operator.Warn(QORFuzzyFellApart);
  WarnOfFuzzyDeviation(_operator, measured);
  return true;
}

void QORFuzzyTopoSimplifyOper::Work::RunFuzzyOffsetWithNullValue() {
  // The inner operator works with the data of the outer one.
  QORTopData data;
  _operator.GetTopData(data);
  // Stored in the member before it runs, so that GetError can still ask it if the run throws. The
  // offset value is not set and keeps its default.
  offset = std::make_unique<QORFuzzySurfaceOffsetOper>(data, skin);
  offset->SetSmoothOption(1);
  offset->SetDeviationAllowed(deviation);
  offset->SetCallback(_operator.RequireExtensible()->GetProgressBar());
  offset->Run(0.99, 1);
  _operator.SetResult(offset->GetResult());
  // Passed on after the run, because the inner operator clears its own warnings when it starts.
  QORPassOnWarnings(*offset, _operator);
}

// ------------------------------------------------------------------ answers

int QORFuzzyTopoSimplifyOper::GetError() const { return _work->offset ? _work->offset->GetError() : 1; }

void QORFuzzyTopoSimplifyOper::GetInformation(int& oBorders, int& oBranches, unsigned char& oIsOffset,
                                              unsigned char& oIsSimple, unsigned char& oIsDone) const {
  // Without an inner operator, as after a success of the second way, the counts stay -1 for
  // unknown and the flags stay 0.
  oBorders = oBranches = -1;
  oIsOffset = oIsSimple = oIsDone = 0;
  if (!_work->offset) return;
  int borders[3], branches[3];
  unsigned char isFitted;
  _work->offset->GetInformation(borders[0], branches[0], borders[1], branches[1], oIsOffset, borders[2], branches[2],
                                oIsSimple, isFitted, oIsDone);
  // The worst of the three stages is reported: 1, 3 and 2 borders give 3.
  oBorders = *std::max_element(borders, borders + 3), oBranches = *std::max_element(branches, branches + 3);
}

long QORFuzzyTopoSimplifyOper::GetMaxDeviation(double& oMost, int& oPoints, QORListValQORMathPoint& oBeyond,
                                               QORRawColldouble& oDeviations) const {
  // The inner operator made the result in this case, so its measures count and not those in Work.
  if (_work->offset) return _work->offset->GetMaxDeviation(oMost, oPoints, oBeyond, oDeviations);
  oBeyond.RemoveAll(), oDeviations.RemoveAll();
  oMost = _work->measured.most, oPoints = _work->measured.points;
  for (const auto& [point, off] : _work->measured.beyond) oBeyond.Append(point), oDeviations.Append(off);
  return _work->hasDeviation ? S_OK : E_FAIL;
}

long QORFuzzyTopoSimplifyOper::GetG0Deviation(double& oGap, double& oMost, int& oWithin, int& oBeyond,
                                              QORListValQORMathPoint& oPoints) const {
  oGap = 0;
  int points = 0;
  QORRawColldouble deviations;
  const long result = GetMaxDeviation(oMost, points, oPoints, deviations);
  // Has to follow GetMaxDeviation, which fills both numbers: of 200 points with 5 beyond, 195 are
  // within.
  oBeyond = oPoints.Size(), oWithin = points - oBeyond;
  return result;
}

int QORFuzzyTopoSimplifyOper::GetMemoryAllocationGuessDiag(QORSoftwareConfiguration* iConfiguration, QORBody* iSkin,
                                                           double iDeviation) {
  // An offset of 0 keeps the band of cells at its least width, and the exact type makes the
  // estimate include the fitting.
  return QORFuzzySurfaceOffsetOper::GetMemoryAllocationGuessDiag(iConfiguration, iSkin, iDeviation, 0,
                                                                 ExactRoughOffset);
}

// ------------------------------------------------------------------ record

void QORFuzzyTopoSimplifyOper::RequireDefinitionOfInputAndOutputObjects() {
  // The skin must be added once, so a complete definition is left alone.
  if (IsFullyDefinedForInputAndOutputObjects()) return;
  AddInputBody(_work->skin, QORTopOtherInput);
  QORTopOperator::RequireDefinitionOfInputAndOutputObjects();
}

// The order of the calls is the format, both for writing and for reading. With an unknown version
// the fields are not touched and the values from the constructor stay.
void QORFuzzyTopoSimplifyOper::Describe(QORRecordFields& ioFields) {
  short version = 0;
  ioFields("VUXRepVersion", version);
  if (version != 0) return;  // of a newer kind: with the presets
  ioFields.Length("", _work->deviation), ioFields.Length("", _work->radius);
  ioFields("", _work->deviationIsSet), ioFields("", _work->radiusIsSet);
}
QORImplementRecord(QORFuzzyTopoSimplifyOper, FuzzySimplify, .header = "") {
  return new QORFuzzyTopoSimplifyOper(iFactory, iData, iInputs.Other(1));
}

void QORFuzzyTopoSimplifyOper::Dump(QORVUXOutput& ioOut) {
  QORTopOperator::Dump(ioOut);
  ioOut << "\n =====> Memory Guess Diag "
        << NameOfMemoryGuess(GetMemoryAllocationGuessDiag(GetSoftwareConfiguration(), _work->skin, _work->deviation))
        << "            Body initial = " << _work->skin->GetPersistentTag() << "\n  SET  USER_DEVIATION   "
        << _work->deviation << "\n";
}

void QORFuzzyTopoSimplifyOper::DumpOutput(QORVUXOutput& ioOut) {
  QORTopOperator::DumpOutput(ioOut);
  FuzzyDeviation deviation;
  QORListValQORMathPoint beyond;
  QORRawColldouble deviations;
  const long result = GetMaxDeviation(deviation.most, deviation.points, beyond, deviations);
  // Joins the two parallel lists, which count from 1, into the pairs that the dump takes.
  for (int i = 1; i <= beyond.Size(); i++) deviation.beyond.emplace_back(beyond[i], deviations[i]);
  // Null tells the dump that there is no measured deviation to print.
  DumpFuzzyDeviation(ioOut, "QORFuzzyTopoSimplifyOperImp", _work->deviation, result == S_OK ? &deviation : nullptr);
}
