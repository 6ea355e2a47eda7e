#include "AutoBase/Generator.h"

#include <algorithm>
#include <memory>
#include <unordered_set>

#include "AutoBase/AtomicOperation.h"
#include "AutoBase/Debug.h"
#include "AutoBase/ExtractCouple.h"
#include "AutoBase/HardZone.h"
#include "AutoBase/Levels.h"
#include "AutoBase/Operation.h"
#include "AutoBase/PolyLine.h"
#include "AutoBase/PolyPoint.h"
#include "AutoBase/Segmentation.h"

QORVUXImplementMetaClass(QORAutoBuildableObjectsGenerator, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBaseBuildableObjectsInstanciator, QOROracleObject);

using Generator = QORAutoBuildableObjectsGenerator;
using Segmentation = QORAutoBasePolyLineSegmentation;
using Couple = QORAutoBasePolyPointCouple;

/// Distances between points may be corrected before they are compared.
static constexpr short QORVUXVersionLevel_AutoDraft_MissingSubSubSectors = 5005;

Generator::~QORAutoBuildableObjectsGenerator() {
  _segmentations.RemoveDuplicates();
  for (Segmentation* segmentation : _segmentations) delete segmentation;
}

void Generator::SetAtomicOperations(const QORAutoBaseOperation* iOperation) {
  _operations.RemoveAll();
  for (int i = 1; i <= QORVUXCheck(iOperation)->GetNumberOfAtomicOperations(); i++)
    _operations.Append(iOperation->GetAtomicOperation(i));
}

void Generator::GenerateBuildableObjects(QORListPtrQORAutoBaseZone& oZones,
                                         QORListPtrQORAutoBaseBuildableObject& oObjects, QORRawCollint& oGroupSizes) {
  oZones.RemoveAll(QORCollec::ReleaseMemory);
  oObjects.RemoveAll(QORCollec::ReleaseMemory);
  oGroupSizes.RemoveAll(QORCollec::ReleaseMemory);
  const int count = _operations.Size();
  QORAutoBaseProgressBar bar(GetOracle(), 100);
  for (int i = 1; i <= count; i++) bar.AddStep(i, 1);
  if (count) GetOracle()->ReadProgressBar()->StartStepWithChildBar(QORAutoBaseOperation::StepGeneration, &bar);
  for (int i = 1; i <= count; i++) {
    const int before = oObjects.Size();
    GetOracle()->CheckForInterruption();
    GenerateForAtomicOperation(QORVUXCheck(_operations[i]), oZones, oObjects, &bar, i);
    oGroupSizes.Append(oObjects.Size() - before);
  }
  if (QORAUTOOPDEBUG::IsCldMatchingDebugEnabled() || QORAUTOOPDEBUG::IsExtractCoupleDebugEnabled())
    AutoFilletInternalError();  // the run was to show couples only
}

// ------------------------------------------------------------------ steps

void Generator::CreateSegmentations(QORAutoBaseAtomicOperation* iOperation,
                                    QORListPtrQORAutoBasePolyLineSegmentation& oSegmentations, bool iCollectPieces) {
  oSegmentations.RemoveAll();
  for (int i = 1; i <= QORVUXCheck(iOperation)->GetNumberOfPolyLines(); i++) {
    std::unique_ptr<Segmentation> whole(iOperation->GetPolyLine(i)->CreateSegmentation());
    if (iCollectPieces) {
      QORListPtrQORAutoBasePolyLineSegmentation pieces;
      whole->CreatePieces(pieces);
      oSegmentations.Append(pieces);
    } else {
      oSegmentations.Append(whole.release());
    }
  }
}

void Generator::CreatePolyLineExtractCouples(QORAutoBaseAtomicOperation* iOperation,
                                             const QORListPtrQORAutoBasePolyLineSegmentation& iSegmentations,
                                             const QORListPtrQORAutoBasePolyPointCouple& iCouples,
                                             QORListPtrQORAutoBasePolyLineExtractCouple& oExtractCouples) {
  QORAutoBaseExtractCoupleBuilder builder(GetOracle(), iCouples, iSegmentations);
  builder.SetCoupleFactory(GetCoupleBuilderContext());
  if (QORVUXCheck(iOperation)->GetAsAutoDraftShell()) {
    builder.SetSameOrientationRequired(false);
    builder.SetSameFacingRequired(iOperation->GetNumberOfSkins() > 1);
  }
  builder.Run(oExtractCouples);
}

void Generator::CollectSegmentationExtracts(const QORListPtrQORAutoBasePolyLineSegmentation& iSegmentations,
                                            QORListPtrQORAutoBasePolyLineExtractContainer& oContainers) {
  oContainers.RemoveAll();
  for (const Segmentation* segmentation : iSegmentations)
    oContainers.AppendUnique(QORVUXCheck(segmentation)->GetPolyLine()->GetExtractContainer());
}

// ------------------------------------------------------------------ the nearest partner

void Generator::FilterPolyPointCouples(const QORListPtrQORAutoBasePolyLineSegmentation& iSegmentations, int iType,
                                       QORListPtrQORAutoBasePolyPointCouple& ioCouples) {
  QORListPtrQORAutoBasePolyPointCouple rejected;
  for (const Segmentation* segmentation : iSegmentations)
    for (int i = 1; i <= QORVUXCheck(segmentation)->GetNumberOfPoints(); i++) {
      QORAutoBasePolyPoint* const point = segmentation->GetPolyPoint(i);
      QORListPtrQORAutoBasePolyPointCouple ofType, others;
      point->GetCouples(iType, ofType, others);
      FilterCouplesOfPoint(point, ofType, rejected);
    }
  const std::unordered_set<Couple*> gone(rejected.begin(), rejected.end());
  QORListPtrQORAutoBasePolyPointCouple kept;
  for (Couple* couple : ioCouples)
    if (!gone.count(couple)) kept.Append(couple);
  ioCouples = kept;
  for (Couple* couple : gone) delete couple;
}

void Generator::FilterCouplesOfPoint(QORAutoBasePolyPoint* iPoint, const QORListPtrQORAutoBasePolyPointCouple& iCouples,
                                     QORListPtrQORAutoBasePolyPointCouple& ioRejected) {
  const auto acrossOf = [&](const Couple* iCouple) {
    const int side = iCouple->GetSide(iPoint);
    if (!side) AutoFilletInternalError();
    return iCouple->GetSegmentation(3 - side);
  };
  QORListPtrQORAutoBasePolyLineSegmentation across;
  for (const Couple* couple : iCouples) across.AppendUnique(acrossOf(couple));
  if (across.Size() < 2) return;

  const Segmentation* nearest = nullptr;
  double least = QORMathInfinite;
  for (const Segmentation* segmentation : across) {
    double distance = QORMathInfinite;
    int best = 0;
    for (int i = 1; i <= iCouples.Size(); i++) {
      if (acrossOf(iCouples[i]) != segmentation) continue;
      const double square =
          iCouples[i]->GetOtherPolyPoint(iPoint)->GetMathPoint().SquareDistanceTo(iPoint->GetMathPoint());
      if (square < distance) distance = square, best = i;
    }
    if (QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_AutoDraft_MissingSubSubSectors))
      AdjustBestCoupleDistance(distance, best, iCouples, iPoint);
    if (distance < least) least = distance, nearest = segmentation;
  }
  for (Couple* couple : iCouples)
    if (acrossOf(couple) != nearest) ioRejected.Append(couple);
}

QORAutoBaseHardZoneInit* QORAutoBaseBuildableObjectsInstanciator::CreateHardZoneInit(QORAutoBaseHardZone* iZone) {
  return new QORAutoBaseHardZoneInit(GetOracle(), iZone);
}
