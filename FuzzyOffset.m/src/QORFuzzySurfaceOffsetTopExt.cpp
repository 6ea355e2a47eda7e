/*
 * Makes a rough polyhedral offset of a skin and returns the outcome as an error code. An exact
 * skin is first turned into facets; then the input is checked, the offset run and its result taken
 * over. After a refusal by the check, _least holds the smallest value that would do, and after
 * success _maxDeviation holds the deviation reached.
 */
#include "QORFuzzySurfaceOffsetTopExt.h"

#include <functional>
#include <memory>

#include "Base/Error.h"
#include "Base/Progress.h"
#include "FuzzySteps.h"
#include "Geometry/Factory.h"
#include "Operators/PolyhedralBody.h"
#include "Topology/Queries.h"

/// Without a skin there is no factory: the run will tell.
QORFuzzySurfaceOffsetTopExt::QORFuzzySurfaceOffsetTopExt(QORBody* iSkin, const QORTopData& iData)
    : QORExtTopOperator(iSkin ? iSkin->GetFactory() : nullptr, iData), _skin(iSkin) {}

FuzzyOffsetError QORFuzzySurfaceOffsetTopExt::RunRoughOffset(double iOffset, double iDeviation, double iMeshDeviation,
                                                             QORListPtrQORVUXDiagnosis& oReasons) {
  _least = _maxDeviation = 0;
  if (_type < ExactRoughOffset || _type > AdaptiveRoughOffset) return Other;
  QORGeoFactory* const factory = _skin->GetFactory();
  const bool isExact = !QORTopTools::IsAVUXPolyhedralTopology(_skin);
  // Meshing uses up part of the deviation: of 1.0 with 0.2 for the mesh, 0.8 is left for the
  // offset. That part is added back to the deviations kept below.
  const double ofMesh = isExact ? iMeshDeviation : 0, allowed = iDeviation - ofMesh;
  // Written as negated comparisons, so that NaN is refused too.
  if (!(allowed > 0) || (isExact && !(ofMesh > 0))) return ToleranceTooSmall;
  QORBody* faceted = _skin;
  if (isExact) {
    const std::unique_ptr<QORConverterToPolyhedralBody> convert(
        QORPGMCreateConverterToPolyhedralBody(factory, QORTopData(), _skin));
    convert->SetTolerance(ofMesh);
    if (QORTry([&] { convert->Run(); }) || !convert->GetResult()) return TessellationError;
    faceted = convert->GetResult();
  }
  // Removes the facets made here on every way out. For a polyhedral skin the holder is null and
  // its deleter does not run, so the caller's body stays.
  const std::unique_ptr<QORBody, std::function<void(QORBody*)>> between(
      isExact ? faceted : nullptr, [=](QORBody* body) { factory->Remove(body, 1); });
  const auto isStopped = [&] { return GetProgressBar() && GetProgressBar()->MustInterruptExecution(); };
  if (isStopped()) return Interrupted;

  const std::unique_ptr<QORIPGMPolyhedralRoughOffset> rough(
      QORPGMCreatePolyhedralRoughOffset(factory, QORTopData(), faceted));
  rough->SetOffsetValue(iOffset);
  if (_type == PolyEnvelopOffset) rough->SetEnvelopeMode(1);
  if (_type == PolyThickSurface) rough->SetThickSurfaceMode(1);
  const FuzzyStep step(GetProgressBar(), 5, 95);
  rough->RequireExtensible()->SetParentProgressBar(step, 0, 100);
  int level = 0, failure = 0;
  if (rough->CheckInput(allowed, level, failure) != S_OK) {
    _least = failure == 1 ? rough->GetMinOffsetValue() : rough->GetMinDeviation() + ofMesh;
    return failure == 1 ? OffsetTooSmall : ToleranceTooSmall;
  }
  // The level found by CheckInput has to be set before the run.
  rough->SetLevel(level);
  const auto failed = QORTry([&] { rough->Run(); });
  // Tested before the error, so that a stopped run is not reported as Other.
  if (isStopped()) return Interrupted;
  if (const auto* const located = dynamic_cast<const QORTopOpInError*>(failed.get()))
    located->GetDiagnosisList(oReasons);
  if (failed) return Other;
  if (!rough->GetResult()) return ToleranceTooLarge;
  _maxDeviation = rough->GetMaxDeviation() + ofMesh;
  SetResult(rough->GetResult());
  return NoError;
}
