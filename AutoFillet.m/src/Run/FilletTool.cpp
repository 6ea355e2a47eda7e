#include "Run/FilletTool.h"

#include "AutoBase/Dressmaker.h"
#include "Zones/FilletZone.h"

QORVUXImplementMetaClass(QORAutoFilletShell, QORAutoBaseAtomicOperation);
QORVUXImplementMetaClass(QORAutoConstantFilletTool, QORAutoTool);
QORVUXImplementMetaClass(QORAutoFilletBody, QORAutoBaseOperation);

namespace {

struct WorkBodyCreator : QORAutoWorkBodyCreator {
  using QORAutoWorkBodyCreator::QORAutoWorkBodyCreator;
  void Run(QORListPtrQORAutoBaseAtomicOperation& ioOperations) override {
    auto* const shell = new QORAutoFilletShell(GetOracle());
    shell->SetWorkBody(GetWorkBody());
    ioOperations.Append(shell);
  }
};

struct Generator : QORAutoBuildableObjectsGenerator {
  explicit Generator(QORAutoConstantFilletTool* iTool)
      : QORAutoBuildableObjectsGenerator(iTool->GetOracle()), tool(iTool) {}
  QORAutoTool* GetCoupleBuilderContext() override { return tool; }
  void GenerateForAtomicOperation(QORAutoBaseAtomicOperation* iShell, QORListPtrQORAutoBaseZone& ioZones,
                                  QORListPtrQORAutoBaseBuildableObject& ioObjects, QORAutoBaseProgressBar*,
                                  int) override {
    for (const FilletGroup& group : tool->GetPlan().groups) {
      auto* const zone = new QORAutoFilletGroupZone(GetOracle(), iShell->GetWorkBody(), group);
      zone->CreateConstructor();
      ioZones.Append(zone);
      ioObjects.Append(zone);
    }
  }
  QORAutoConstantFilletTool* tool;
};

}  // namespace

QORAutoWorkBodyCreator* QORAutoConstantFilletTool::CreateWorkBodyCreator() { return new WorkBodyCreator(GetOracle()); }
QORAutoBuildableObjectsGenerator* QORAutoConstantFilletTool::CreateGenerator() { return new Generator(this); }
void QORAutoConstantFilletTool::ConfigureDressmaker(QORAutoBaseDressmaker* ioDressmaker) {
  ioDressmaker->SetTrimAllFaces(true);  // the zones have no tracks that would tell which faces to trim
}

QORPersistentBody* QORAutoFilletBody::Round(QORPersistentBody* iPart, QORPersistentCellsJournal* ioJournal) {
  QORListPtrQORAutoBaseAtomicOperation shells;
  SetInputBody(iPart, shells);
  AddAtomicOperations(shells);
  GenerateBuildableObjects();
  BuildObjects(ioJournal);
  return GetResultBody();
}
