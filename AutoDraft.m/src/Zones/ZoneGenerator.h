#pragma once
#include "AutoBase/Generator.h"
#include "Maths/PointVector.h"

/// From the lines beside the walls of a shell to their zones.
class QORAutoDraftBuildableObjectsGenerator : public QORAutoBuildableObjectsGenerator {
  QORVUXDeclareMetaClass(QORAutoDraftBuildableObjectsGenerator);

 public:
  /// Up: towards the neutral lines. The sine is that of the angle.
  QORAutoDraftBuildableObjectsGenerator(QORAutoTool* iTool, const QORMathVector& iUp, double iSine);
  QORAutoTool* GetCoupleBuilderContext() override { return _tool; }
  void GenerateForAtomicOperation(QORAutoBaseAtomicOperation* iShell, QORListPtrQORAutoBaseZone& ioZones,
                                  QORListPtrQORAutoBaseBuildableObject& ioObjects, QORAutoBaseProgressBar* iBar,
                                  int iStep) override;

 private:
  QORAutoTool* _tool;
  QORMathVector _up;
  double _sine;
};
