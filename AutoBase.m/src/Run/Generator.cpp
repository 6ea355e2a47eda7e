/*
 * Turns the atomic operations of an operation into zones and buildable objects.
 * GenerateBuildableObjects takes them one by one and leaves the work to
 * GenerateForAtomicOperation, which appends to the shared output lists. The other methods are
 * steps for such work: polylines are segmented, segmentations are matched into extract couples,
 * and their extract containers are collected. SetAtomicOperations has to come first, since without
 * atomic operations the outputs are merely emptied.
 */
#include "AutoBase/Generator.h"

#include <algorithm>
#include <memory>

#include "AutoBase/AtomicOperation.h"
#include "AutoBase/Debug.h"
#include "AutoBase/ExtractCouple.h"
#include "AutoBase/HardZone.h"
#include "AutoBase/Levels.h"
#include "AutoBase/Operation.h"
#include "AutoBase/PolyLine.h"
#include "AutoBase/PolyPoint.h"
#include "AutoBase/Segmentation.h"
#include "Base/System.h"
#include "Base/Trace.h"

QORVUXImplementMetaClass(QORAutoBuildableObjectsGenerator, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBaseBuildableObjectsInstanciator, QOROracleObject);

using Generator = QORAutoBuildableObjectsGenerator;
using Segmentation = QORAutoBasePolyLineSegmentation;
using Couple = QORAutoBasePolyPointCouple;

Generator::~QORAutoBuildableObjectsGenerator() {
  // The same segmentation may be listed more than once, and it must not be deleted twice.
  _segmentations.RemoveDuplicates();
  for (Segmentation* segmentation : _segmentations) delete segmentation;
}

void Generator::SetAtomicOperations(const QORAutoBaseOperation* iOperation) {
  _operations.RemoveAll();
  // The operation stays the owner of its atomic operations; the list here only points to them.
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
    // Objects of one atomic operation lie side by side, so their number is enough to find them
    // again: 5 objects before and 8 after give a group of 3. An atomic operation without objects
    // adds a 0, which keeps one size for each.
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
    // When pieces are collected, the whole is deleted at the end of the turn and only they go out;
    // otherwise the whole itself is released into the list, and the receiver becomes its owner.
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
  // For a draft shell the couples may differ in orientation, and the same facing is required only
  // when there is more than one skin.
  if (QORVUXCheck(iOperation)->GetAsAutoDraftShell()) {
    builder.SetSameOrientationRequired(false);
    builder.SetSameFacingRequired(iOperation->GetNumberOfSkins() > 1);
  }
  QORTimer timer;
  timer.Start();
  builder.Run(oExtractCouples);
  timer.Stop();
  QORVUXOutput::GetOut() << "QORAutoBuildableObjectsGenerator::CreatePolyLineExtractCouples lasted "
                         << int(timer.GetElapsed()) << " ms\n";
}

void Generator::CollectSegmentationExtracts(const QORListPtrQORAutoBasePolyLineSegmentation& iSegmentations,
                                            QORListPtrQORAutoBasePolyLineExtractContainer& oContainers) {
  // Several segmentations can lead to the same container, which is listed once only.
  oContainers.RemoveAll();
  for (const Segmentation* segmentation : iSegmentations)
    oContainers.AppendUnique(QORVUXCheck(segmentation)->GetPolyLine()->GetExtractContainer());
}

QORAutoBaseHardZoneInit* QORAutoBaseBuildableObjectsInstanciator::CreateHardZoneInit(QORAutoBaseHardZone* iZone) {
  return new QORAutoBaseHardZoneInit(GetOracle(), iZone);
}
