#include "Zones/ZoneGenerator.h"

#include <algorithm>
#include <memory>
#include <unordered_set>

#include "AutoBase/AtomicOperation.h"
#include "AutoBase/Debug.h"
#include "AutoBase/Extract.h"
#include "AutoBase/ExtractCouple.h"
#include "AutoBase/Levels.h"
#include "AutoBase/PolyLine.h"
#include "AutoBase/Segmentation.h"
#include "AutoBase/Skeleton.h"
#include "Base/Trace.h"
#include "Lines/CouplingEngine.h"
#include "Lines/OffsetCouples.h"
#include "QORAutoConstantFilletTool.h"
#include "QORTopAutoFillet.h"
#include "Zones/ZoneCreators.h"

QORVUXImplementMetaClass(QORAutoFilletBuildableObjectsGenerator, QORAutoBuildableObjectsGenerator);
QORVUXImplementMetaClass(QORAutoFilletBuildableObjectsInstanciator, QORAutoBaseBuildableObjectsInstanciator);

using Generator = QORAutoFilletBuildableObjectsGenerator;
using PointCouples = QORListPtrQORAutoBasePolyPointCouple;
using Segmentations = QORListPtrQORAutoBasePolyLineSegmentation;

QORAutoTool* Generator::GetCoupleBuilderContext() { return _tool; }

void Generator::BuildPreview(QORListPtrQORAutoBaseScan& oScans) {
  oScans.RemoveAll();
  for (const QORAutoBaseScan::ScanType kind : {QORAutoFilletScan::Tracks, QORAutoFilletScan::NonFilletBorders})
    oScans.Append(new QORAutoFilletScan(kind));
  for (const QORAutoBaseAtomicOperation* shell : GetAtomicOperations())
    for (int i = 1; i <= shell->GetNumberOfPolyLines(); i++) shell->GetPolyLine(i)->ComputeSubIntervalSets(oScans);
  if (!QORAUTOOPDEBUG::IsDumpPreviewEnabled()) return;
  oScans[1]->GenerateCode(QORVUXOutput::GetOut(), "FilletScan");
  oScans[2]->GenerateCode(QORVUXOutput::GetOut(), "NonFilletScan");
}

// ------------------------------------------------------------------ what faces what

void Generator::RunCoupling(QORAutoBaseAtomicOperation* iShell, const Segmentations& iLines, int iKind,
                            PointCouples& ioCouples) {
  using Criteria = QORAutoFilletCollisionCriteria;
  const auto run = [&](QORAutoFilletCouplingEngine&& coupling, const QORAutoBaseFaceCoupleSet* sides = nullptr) {
    coupling.SetFaceCoupleSet(sides);
    coupling.SetLines(iLines);
    coupling.Run(ioCouples);
  };
  if (iKind == 1) return run(QORAutoFilletToolCouplingEngine(GetOracle()));
  if (iKind == 2) return run({GetOracle(), &Criteria::DifferentSupports, 2});
  if (iKind == 3) return run({GetOracle(), &Criteria::SameSupport, 3});
  QORAutoFilletFindOffsetCouples sides(GetOracle(), _tool->GetConvexRadius(), _tool->GetConcaveRadius());
  sides.Run(iShell->GetShell(GetOracle()->GetThreadContext()));
  run({GetOracle(), &Criteria::OffsetCentres, 3}, &sides);
  run({GetOracle(), &Criteria::TouchingFillets, 3});  // between cones, free forms or edges with radii of their own
}

/// Where a fillet goes over a whole wall or step, those of its edges are none of their own.
void Generator::FilterTightWallCouples(const PointCouples& iAcross, PointCouples& ioOwn) const {
  std::unordered_set<const QORAutoBasePolyPointCouple*> gone;
  for (const QORAutoBasePolyPointCouple* couple : iAcross)
    for (const int side : {1, 2}) {
      PointCouples own, others;
      couple->GetPolyPoint(side)->GetCouples(1, own, others);
      gone.insert(own.begin(), own.end());
    }
  PointCouples kept;
  for (QORAutoBasePolyPointCouple* couple : ioOwn) {
    if (gone.count(couple))
      delete couple;
    else
      kept.Append(couple);
  }
  ioOwn = kept;
}

// ------------------------------------------------------------------ zones

void Generator::GenerateForAtomicOperation(QORAutoBaseAtomicOperation* iShell, QORListPtrQORAutoBaseZone& ioZones,
                                           QORListPtrQORAutoBaseBuildableObject& ioObjects, QORAutoBaseProgressBar*,
                                           int) {
  GetOracle()->CheckForInterruption();
  Segmentations lines;
  CreateSegmentations(iShell, lines, QORAutoBaseIsSharpEdgeInSmoothSkinActive(GetOracle()));
  GetSegmentations().Append(lines);
  PointCouples pointCouples, own;
  if (!_blends && !QORAUTOOPDEBUG::IsTightWallCouplingDisabled()) RunCoupling(iShell, lines, 5, pointCouples);
  if (!_blends && (!_subdivision || !_subdivision->enabled))
    for (const int kind : {3, 2}) RunCoupling(iShell, lines, kind, pointCouples);
  RunCoupling(iShell, lines, 1, own);
  FilterTightWallCouples(pointCouples, own);
  pointCouples.Append(own);
  QORListPtrQORAutoBasePolyLineExtractCouple couples;
  CreatePolyLineExtractCouples(iShell, lines, pointCouples, couples);
  for (QORAutoBasePolyPointCouple* couple : pointCouples) delete couple;

  QORListPtrQORAutoBasePolyLineExtractContainer containers;
  CollectSegmentationExtracts(lines, containers);
  QORAutoBaseSkeleton skeleton(GetOracle());
  QORAutoBaseSkeletonCreator(GetOracle()).CreateSkeleton(containers, couples, skeleton);

  QORAutoFilletBuildableObjectsInstanciator instanciator(GetOracle());
  QORAutoFilletZoneCreatorRegistry registry(GetOracle(), &instanciator, _tool, iShell->GetWorkBody());
  registry.SetSupportConnexion(iShell->GetPolyLineSupportConnexion());
  registry.SetSkin(iShell->GetSkinRepresentation());
  registry.SetTrackOption(HasFreeEdges());
  if (_blends) registry.SetUseBlendForLinearZones(true);
  if (_trimsRibbons) registry.SetFitTrimRibbon(true);
  QORListPtrQORAutoBaseZone zones;
  QORListPtrQORAutoBaseTrack tracks;
  QORListPtrQORAutoBaseBuildableObject inits;
  registry.CreateZonesFromSkeleton(skeleton, zones, tracks, inits);
  ioZones.Append(zones);
  if (_blends) {  // zones first: they give their tracks the constructors that they need
    for (QORAutoBaseZone* zone : zones) ioObjects.Append(zone);
    for (QORAutoBaseTrack* track : tracks) ioObjects.Append(track);
    return ioObjects.Append(inits);
  }
  // The kernel needs no borders: tracks only tell which zones meet.
  for (QORAutoBaseTrack* track : tracks) track->UseWaitConstructor({});
  for (QORAutoBaseTrack* track : tracks) ioObjects.Append(track);
  ioObjects.Append(inits);
  for (QORAutoBaseZone* zone : zones) ioObjects.Append(zone);
}

QORAutoBaseHardZoneInit* QORAutoFilletBuildableObjectsInstanciator::CreateHardZoneInit(QORAutoBaseHardZone* iZone) {
  return new QORAutoFilletHardZoneInit(GetOracle(), iZone);
}
