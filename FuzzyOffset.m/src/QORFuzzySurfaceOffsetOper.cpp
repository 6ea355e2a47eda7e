/*
 * Offsets a skin by a distance within an allowed deviation, as a topological operator around a
 * Work object. The setters store their values in Work, RunOperator clears what an earlier run left
 * and hands over to Work::Run, and the getters read the state found in Work afterwards. The type
 * of offset is kept in Work's rough step, where the constructor, SetTypeOfOperation and the record
 * find it. The memory estimate needs no operator, and Dump calls it with the current settings.
 */
#include "QORFuzzySurfaceOffsetOper.h"

#include <algorithm>
#include <cmath>

#include "Base/Progress.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "FuzzyOffsetWork.h"
#include "Maths/Boxes.h"
#include "Maths/Tolerance.h"
#include "Topology/Queries.h"

QORVUXImplementMetaClass(QORFuzzySurfaceOffsetOper, QORTopOperator);

namespace {

/// In debug mode a variable sets the type for all: 1 stands for the adaptive one.
int ForcedType() {
  // The environment is read once, at the first call; a change of the variable later in the same
  // process has no effect.
  static const int type = [] {
    const int wish = QORMathDebug::integerGetEnv("FuzzySurfaceOffset_TypeOfOperation");
    // A value that is neither 1 nor in the polyhedral range ends as 0, which the callers take as
    // "not forced".
    return wish == 1 ? int(AdaptiveRoughOffset) : wish >= PolyRoughOffset && wish <= PolyThickSurface ? wish : 0;
  }();
  return type;
}

}  // namespace

/// Without a skin there is none: the run will tell.
static QORGeoFactory* FactoryOf(QORBody* iSkin) { return iSkin ? iSkin->GetFactory() : nullptr; }

// The base class is built before _work, so the extension made here already exists when Extension()
// is called, and the cast fits because it is of just that type.
QORFuzzySurfaceOffsetOper::QORFuzzySurfaceOffsetOper(const QORTopData& iData, QORBody* iSkin)
    : QORTopOperator(FactoryOf(iSkin), iData, QORBodyFreezeOn, new QORFuzzySurfaceOffsetTopExt(iSkin, iData)),
      _work(std::make_unique<Work>(*this, static_cast<QORFuzzySurfaceOffsetTopExt&>(Extension()), iSkin)) {
  // A forced type is marked as set, like one chosen by the caller, so the record stores it too.
  if (!ForcedType()) return;
  _work->rough.SetTypeOfOperation(QORFuzzySurfaceOffsetOperType(ForcedType()));
  _work->typeIsSet = true;
}
QORFuzzySurfaceOffsetOper::~QORFuzzySurfaceOffsetOper() = default;

// ------------------------------------------------------------------ settings

void QORFuzzySurfaceOffsetOper::SetDeviationAllowed(double iDeviation) {
  // A negative value is reported but not refused: -0.5 is kept as 0.5.
  if (iDeviation < 0) QORVUXOutput::GetOut() << "Deviation value must be positive.\n";
  _work->deviation = std::abs(iDeviation);
}
void QORFuzzySurfaceOffsetOper::SetClientOffsetValue(double iOffset) {
  // The flag tells an offset of 0 that was given from the default; Dump and the record both use
  // it.
  _work->offset = iOffset, _work->offsetIsSet = true;
}
void QORFuzzySurfaceOffsetOper::SetTypeOfOperation(QORFuzzySurfaceOffsetOperType iType) {
  // A forced type wins over the caller, and also over a record being read, since Describe goes
  // through this setter.
  if (ForcedType()) return;
  _work->rough.SetTypeOfOperation(iType);
  _work->typeIsSet = true;
}
void QORFuzzySurfaceOffsetOper::SetOrientation(unsigned char iAsSkin) { _work->asSkin = iAsSkin; }
void QORFuzzySurfaceOffsetOper::SetSmoothOption(unsigned char iOn) { _work->smooths = iOn; }
void QORFuzzySurfaceOffsetOper::SetPercentOfSuccessInFit(double iShare) { _work->share = iShare; }
void QORFuzzySurfaceOffsetOper::SetCallback(QORVUXProgressBar* iProgress) {
  Extension().SetParentProgressBar(iProgress, 0, 100);
}

// ------------------------------------------------------------------ run and answers

long QORFuzzySurfaceOffsetOper::Run(double iShare, int iVersion) {
  // Both settings must be stored before Run starts. Nothing is caught here, so an error thrown by
  // the run reaches the caller instead of becoming E_FAIL.
  SetPercentOfSuccessInFit(iShare), SetClientVersionning(iVersion);
  return Run() == 0 ? S_OK : E_FAIL;
}

int QORFuzzySurfaceOffsetOper::RunOperator() {
  // Cleared before the skin is tested, so a run that fails does not show the result or warnings of
  // the one before.
  RemoveAllWarning();
  SetResult(nullptr);
  if (!_work->skin) QORError::Throw(new QORTopOpInError(0, "TopOpInNull", "QORTopologicalOperators"));
  _work->Run();
  // Reached on the path that throws nothing; the finer code is kept in Work for GetError.
  return 0;
}

int QORFuzzySurfaceOffsetOper::GetError() const { return _work->error; }

void QORFuzzySurfaceOffsetOper::GetInformation(int& oBorders, int& oBranches, int& oOffsetBorders, int& oOffsetBranches,
                                               unsigned char& oIsOffset, int& oSimpleBorders, int& oSimpleBranches,
                                               unsigned char& oIsSimple, unsigned char& oIsFitted,
                                               unsigned char& oIsDone) const {
  const auto& [skin, offset, simple] = _work->checks;
  oBorders = skin.borders, oBranches = skin.branches;
  oOffsetBorders = offset.borders, oOffsetBranches = offset.branches;
  oSimpleBorders = simple.borders, oSimpleBranches = simple.branches;
  // The count of finished stages is spread over the flags: with done = 2 the skin is offset and
  // simplified, while fitted and done stay 0.
  oIsOffset = _work->done > 0, oIsSimple = _work->done > 1, oIsFitted = oIsDone = _work->done > 2;
}

// The two lists run in parallel: the deviation at a position belongs to the point at the same
// position. They are filled whatever the outcome, so the return value must be tested before the
// numbers are used.
long QORFuzzySurfaceOffsetOper::GetMaxDeviation(double& oMost, int& oPoints, QORListValQORMathPoint& oBeyond,
                                                QORRawColldouble& oDeviations) const {
  oBeyond.RemoveAll(), oDeviations.RemoveAll();
  oMost = _work->measured.most, oPoints = _work->measured.points;
  for (const auto& [point, off] : _work->measured.beyond) oBeyond.Append(point), oDeviations.Append(off);
  return _work->hasDeviation ? S_OK : E_FAIL;
}

/// From the cells that the skin fills at most, and what each of them takes in the steps.
int QORFuzzySurfaceOffsetOper::GetMemoryAllocationGuessDiag(QORSoftwareConfiguration*, QORBody* iSkin,
                                                            double iDeviation, double iOffset,
                                                            QORFuzzySurfaceOffsetOperType iType) {
  const FuzzyShares shares(iDeviation);
  // When the deviation is too small for the shares, the answer is the worst verdict, before the
  // cell size is used as a divisor.
  if (!shares.Suffice()) return 2;
  QORMathBox box;
  double sides[3] = {0, 0, 0};
  // If the skin yields no box, the sides stay 0, and so does the estimate.
  if (iSkin && iSkin->GetBox(box) >= 0) box.GetSides(sides[0], sides[1], sides[2]);
  std::sort(sides, sides + 3, std::greater<>());
  // The longest side times the diagonal of the other two bounds a flat face lying askew in the
  // box: sides 100, 40 and 30 with a cell of 1 give 100 * 50 = 5000 cells. This relies on the
  // sort, largest first.
  const double cells = sides[0] / shares.cell * std::hypot(sides[1], sides[2]) / shares.cell;
  // The number of cell layers grows with the offset to either side: an offset of 10 or -10 with a
  // cell of 1 gives 3.5 + 20 = 23.5.
  const double band = 3.5 + (std::abs(iOffset) > QORResolution ? 2 * std::abs(iOffset) / shares.cell : 0);
  const double meshes = 128 * cells, grid = cells * band * 0.25 * 68;
  const bool fits =
      iType == ExactRoughOffset || (iType == AdaptiveRoughOffset && !QORTopTools::IsAVUXPolyhedralTopology(iSkin));
  // The cap is reached at 45000 cells; beyond that the estimate for fitting grows no more.
  const double fitting = fits ? std::min(cells * 1000, 45e6) / shares.fitting : 0;
  // The steps count one by one and not as a sum, so the hungriest decides. For 5000 cells, a band
  // of 23.5 and no fitting, the first gives 2637500 and wins over 4 * 640000 = 2560000.
  const double whole = std::max({grid + meshes, 4 * meshes, 2 * meshes + fitting});
  const double room = double(QORSysEstimateAllocatableArea());
  if (whole <= 0.8 * room) return 0;
  uint64_t largest = 0;
  QORSysFragmentationControl(largest);
  if (whole > 1.2 * double(largest)) return 2;
  // Gives 1 or 0. With a room of 100 and an estimate of 85, a largest block of 90 sets the limit
  // at 72 and gives 1, while one of 110 sets it at 88 and gives 0.
  return whole > std::min(0.8 * double(largest), room);
}

// ------------------------------------------------------------------ record

void QORFuzzySurfaceOffsetOper::RequireDefinitionOfInputAndOutputObjects() {
  // Keeps the skin from being added again when the definition is already complete.
  if (IsFullyDefinedForInputAndOutputObjects()) return;
  AddInputBody(_work->skin, QORTopOtherInput);
  QORTopOperator::RequireDefinitionOfInputAndOutputObjects();
}

// The same calls write and read, so their order is the format of the record. The locals hold what
// is written and are overwritten on reading.
void QORFuzzySurfaceOffsetOper::Describe(QORRecordFields& ioFields) {
  short version = 2, type = short(_work->rough.GetTypeOfOperation()), client = 0;
  ioFields("VUXRepVersion", version);
  if (version < 0 || version > 2) return;  // of a newer kind: with the presets
  ioFields.Length("", _work->deviation);
  // Version 0 has no flag, and its offset counts as given.
  if (version >= 1)
    ioFields("", _work->offsetIsSet);
  else
    _work->offsetIsSet = true;
  ioFields.Length("", _work->offset);
  ioFields("", _work->asSkin), ioFields("", _work->smooths), ioFields("", _work->share), ioFields("", client);
  // Below version 2 this is false, so such a record leaves the type as it was.
  bool typeIsSet = _work->typeIsSet && version >= 2;
  if (version >= 2) ioFields("", typeIsSet);
  if (typeIsSet) ioFields("", type);
  if (ioFields.IsReading() && typeIsSet) {
    if (type < ExactRoughOffset || type > AdaptiveRoughOffset) ioFields.Refuse("this type of offset is not known");
    SetTypeOfOperation(QORFuzzySurfaceOffsetOperType(type));
  }
}
// The skin comes back from the list of other inputs, where
// RequireDefinitionOfInputAndOutputObjects put it; the constructor takes the factory from it.
QORImplementRecord(QORFuzzySurfaceOffsetOper, FuzzySurfaceOffset, .header = "") {
  return new QORFuzzySurfaceOffsetOper(iData, iInputs.Other(1));
}

// The memory verdict is worked out anew at each call, so two dumps of the same operator can differ
// with the state of the memory.
void QORFuzzySurfaceOffsetOper::Dump(QORVUXOutput& ioOut) {
  QORTopOperator::Dump(ioOut);
  const FuzzyShares shares = _work->GetShares();
  ioOut << "            Body initial = " << _work->skin->GetPersistentTag()
        << "\n**************** SURFACIC FUZZY OFFSET *****************\n";
  if (_work->rough.GetTypeOfOperation() != ExactRoughOffset)
    ioOut << "Polyhedral RoughOffset mode. No fitting. Polyhedral Result.\n";
  ioOut << " Input Data :\n =======\n _RespectInitOrientation = " << _work->asSkin
        << "\n _SmoothOption = " << _work->smooths << "\n _PercentOfSuccessInFit = " << _work->share
        << (_work->offsetIsSet ? "\n _ClientOffsetVal = " : "\n _ClientOffsetVal : NOT DEFINED -> default value = ")
        << _work->offset << "\n _ToleranceOverall = " << _work->deviation << "\n =====> Memory Guess Diag "
        << NameOfMemoryGuess(GetMemoryAllocationGuessDiag(GetSoftwareConfiguration(), _work->skin, _work->deviation,
                                                          _work->offset, _work->rough.GetTypeOfOperation()))
        << "\n Private Data (depending on input data and versionning level):\n ========\n Tessellation SAG: "
        << shares.sag << "\n Tessellation tolerance: " << shares.mesh
        << "\n Polyhedral fuzzy offset tolerance: " << shares.offset << "\n Voxel size: " << shares.cell
        << "\n Fitting tolerance: " << shares.fitting << "\n";
}

void QORFuzzySurfaceOffsetOper::DumpOutput(QORVUXOutput& ioOut) {
  // The position is the error code, so the order must follow the codes: 3 prints
  // eTessellationError.
  constexpr const char* Names[] = {"eNoError",
                                   "eToleranceTooSmall",
                                   "eToleranceTooLarge",
                                   "eTessellationError",
                                   "eVRepError",
                                   "eIsoSurfaceExtractionError",
                                   "ePolyFuzzyOffsetError",
                                   "eDecimationError",
                                   "eFittingError",
                                   "eMemoryError",
                                   "eInterrupted"};
  QORTopOperator::DumpOutput(ioOut);
  const int error = _work->error;
  ioOut << " _ErrorCode = " << error << " : " << (error < int(std::size(Names)) ? Names[error] : "Unknown value ! ")
        << "\n";
  DumpFuzzyDeviation(ioOut, "QORFuzzySurfaceOffsetOper", _work->deviation,
                     _work->hasDeviation ? &_work->measured : nullptr);
}
