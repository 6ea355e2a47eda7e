#pragma once
#include "AutoBase/Generator.h"
#include "Zones/SupportEdge.h"

/// From the lines beside the walls of a shell to their zones.
class QORAutoDraftBuildableObjectsGenerator : public QORAutoBuildableObjectsGenerator {
  QORVUXDeclareMetaClass(QORAutoDraftBuildableObjectsGenerator);

 public:
  QORAutoDraftBuildableObjectsGenerator(QORAutoTool* iTool, const WallSlope& iSlope);
  QORAutoTool* GetCoupleBuilderContext() override { return _tool; }
  void GenerateForAtomicOperation(QORAutoBaseAtomicOperation* iShell, QORListPtrQORAutoBaseZone& ioZones,
                                  QORListPtrQORAutoBaseBuildableObject& ioObjects, QORAutoBaseProgressBar* iBar,
                                  int iStep) override;

 private:
  void RunCoupling(const QORListPtrQORAutoBasePolyLineSegmentation& iLines,
                   QORListPtrQORAutoBasePolyPointCouple& oCouples) const;

  QORAutoTool* _tool;
  const WallSlope& _slope;
};
