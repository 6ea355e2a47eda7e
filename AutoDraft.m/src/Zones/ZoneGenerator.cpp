#include "Zones/ZoneGenerator.h"

#include "AutoBase/AtomicOperation.h"
#include "AutoBase/Segmentation.h"
#include "AutoBase/Skeleton.h"
#include "Zones/DraftZones.h"
#include "Zones/WallLines.h"

QORVUXImplementMetaClass(QORAutoDraftBuildableObjectsGenerator, QORAutoBuildableObjectsGenerator);

using Generator = QORAutoDraftBuildableObjectsGenerator;

Generator::QORAutoDraftBuildableObjectsGenerator(QORAutoTool* iTool, const WallSlope& iSlope)
    : QORAutoBuildableObjectsGenerator(QORVUXCheck(iTool)->GetOracle()), _tool(iTool), _slope(iSlope) {}

/// Lines of all kinds in one run: a couple has the kind of the line that its wall hangs from.
void Generator::RunCoupling(const QORListPtrQORAutoBasePolyLineSegmentation& iLines,
                            QORListPtrQORAutoBasePolyPointCouple& oCouples) const {
  QORAutoDraftCouplingEngine(GetOracle(), iLines, _slope.up).Run(oCouples);
}

void Generator::GenerateForAtomicOperation(QORAutoBaseAtomicOperation* iShell, QORListPtrQORAutoBaseZone& ioZones,
                                           QORListPtrQORAutoBaseBuildableObject& ioObjects, QORAutoBaseProgressBar*,
                                           int) {
  GetOracle()->CheckForInterruption();
  QORListPtrQORAutoBasePolyLineSegmentation lines;
  CreateSegmentations(iShell, lines, true);
  GetSegmentations().Append(lines);
  QORListPtrQORAutoBasePolyPointCouple facing;
  RunCoupling(lines, facing);
  QORListPtrQORAutoBasePolyLineExtractCouple couples;
  CreatePolyLineExtractCouples(iShell, lines, facing, couples);
  for (QORAutoBasePolyPointCouple* couple : facing) delete couple;

  QORListPtrQORAutoBasePolyLineExtractContainer containers;
  CollectSegmentationExtracts(lines, containers);
  QORAutoBaseSkeleton skeleton(GetOracle());
  QORAutoBaseSkeletonCreator skeletonCreator(GetOracle());
  skeletonCreator.CreateSkeleton(containers, couples, skeleton);
  skeletonCreator.CreateJoints(couples, skeleton);  // where a wall ends at a face that stays, it meets no other zone

  QORAutoBaseBuildableObjectsInstanciator instanciator(GetOracle());
  QORAutoDraftMultiZoneCreator creator(GetOracle(), &instanciator, _slope);
  creator.SetSkin(iShell->GetSkinRepresentation());
  QORListPtrQORAutoBaseZone zones;
  QORListPtrQORAutoBaseTrack tracks;
  creator.CreateZonesFromSkeleton(skeleton, zones, tracks, ioObjects);
  // The kernel needs no borders: tracks only tell which zones meet.
  for (QORAutoBaseTrack* track : tracks) track->UseWaitConstructor({}), ioObjects.Append(track);
  for (QORAutoBaseZone* zone : zones) ioObjects.Append(zone);
  ioZones.Append(zones);
}
