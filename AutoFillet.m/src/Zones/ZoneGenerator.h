#pragma once
// From the lines on the skins of a shell to the zones of its fillets.
#include "AutoBase/Dressmaker.h"
#include "AutoBase/Generator.h"
#include "QORAutoBaseScan.h"

class QORAutoConstantFilletTool;

class QORAutoFilletBuildableObjectsGenerator : public QORAutoBuildableObjectsGenerator {
  QORVUXDeclareMetaClass(QORAutoFilletBuildableObjectsGenerator);

 public:
  explicit QORAutoFilletBuildableObjectsGenerator(QORTopOracle* iOracle) : QORAutoBuildableObjectsGenerator(iOracle) {}
  void SetTool(QORAutoConstantFilletTool* iTool) { _tool = iTool; }
  void SetHardZoneSubdivisionSpec(const QORHardZoneSubdivisionSpec* iSpec) { _subdivision = iSpec; }
  void SetUseBlendForLinearZones(bool iOn) { _blends = iOn; }
  void SetFitTrimRibbon(bool iOn) { _trimsRibbons = iOn; }

  /// Two scans, the caller's: the lines in which fillets will end, and borders that stay sharp.
  void BuildPreview(QORListPtrQORAutoBaseScan& oScans);

  QORAutoTool* GetCoupleBuilderContext() override;
  void GenerateForAtomicOperation(QORAutoBaseAtomicOperation* iShell, QORListPtrQORAutoBaseZone& ioZones,
                                  QORListPtrQORAutoBaseBuildableObject& ioObjects, QORAutoBaseProgressBar* iBar,
                                  int iStep) override;

 private:
  using Segmentations = QORListPtrQORAutoBasePolyLineSegmentation;
  using PointCouples = QORListPtrQORAutoBasePolyPointCouple;
  /// 1 both sides of an edge, 2 of a low step, 3 of a thin wall, 5 of one just two radii thick.
  void RunCoupling(QORAutoBaseAtomicOperation* iShell, const Segmentations& iLines, int iKind, PointCouples& ioCouples);
  void FilterTightWallCouples(const PointCouples& iAcross, PointCouples& ioOwn) const;

  QORAutoConstantFilletTool* _tool = nullptr;
  const QORHardZoneSubdivisionSpec* _subdivision = nullptr;
  bool _blends = false, _trimsRibbons = false;
};

class QORAutoFilletBuildableObjectsInstanciator : public QORAutoBaseBuildableObjectsInstanciator {
  QORVUXDeclareMetaClass(QORAutoFilletBuildableObjectsInstanciator);

 public:
  using QORAutoBaseBuildableObjectsInstanciator::QORAutoBaseBuildableObjectsInstanciator;
  QORAutoBaseHardZoneInit* CreateHardZoneInit(QORAutoBaseHardZone* iZone) override;
};
