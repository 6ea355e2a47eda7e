#include "Run/FilletTool.h"

#include <utility>

#include "AutoBase/Dressmaker.h"
#include "Lines/FilletShell.h"
#include "Zones/FilletZone.h"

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
  explicit Generator(PlannedFilletTool* iTool) : QORAutoBuildableObjectsGenerator(iTool->GetOracle()), tool(iTool) {}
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
  PlannedFilletTool* tool;
};

/// Sews all fillets in at once; where that fails, by halves.
class Strategist : public QORAutoBaseDressmakerStrategist {
 public:
  using QORAutoBaseDressmakerStrategist::QORAutoBaseDressmakerStrategist;
  void OnTrialFailed(QORAutoBaseSewingTrial* iTrial, const QORListPtrQORPersistentCell& iCells) override {
    const QORListPtrQORAutoBaseZone& zones = iTrial->GetZones();
    if (zones.Size() == 1) return static_cast<QORAutoFilletGroupZone*>(zones[1])->Blame(iCells);
    QORListPtrQORAutoBaseZone halves[2];
    for (int i = 1; i <= zones.Size(); i++) halves[2 * i > zones.Size()].Append(zones[i]);
    _next.insert(_next.end(), halves, halves + 2);
  }
  bool ComputeTrials(QORListPtrQORAutoBaseSewingTrial& ioTrials) override {
    if (GetPassNumber() == 1) {
      _next.emplace_back();
      for (QORAutoBaseZone* zone : GetZones())
        if (zone->IsSewable()) _next.back().Append(zone);
    }
    for (const QORListPtrQORAutoBaseZone& zones : std::exchange(_next, {})) {
      if (!zones.Size()) continue;
      ioTrials.Append(new QORAutoBaseSewingTrial(GetOracle()));
      ioTrials[ioTrials.Size()]->SetZones(zones);
    }
    return ioTrials.Size() > 0;
  }

 private:
  std::vector<QORListPtrQORAutoBaseZone> _next;
};

}  // namespace

QORAutoWorkBodyCreator* PlannedFilletTool::CreateWorkBodyCreator() { return new WorkBodyCreator(GetOracle()); }
QORAutoBuildableObjectsGenerator* PlannedFilletTool::CreateGenerator() { return new Generator(this); }
void PlannedFilletTool::ConfigureDressmaker(QORAutoBaseDressmaker* ioDressmaker) {
  ioDressmaker->SetZonesEndOnBody(true);
  ioDressmaker->SetStrategist(new Strategist(GetOracle()));
}

QORPersistentBody* RoundPlanned(QORAutoFilletBody& ioOperation, QORPersistentBody* iPart,
                                QORPersistentCellsJournal* ioJournal) {
  QORListPtrQORAutoBaseAtomicOperation shells;
  ioOperation.SetInputBody(iPart, shells);
  ioOperation.AddAtomicOperations(shells);
  ioOperation.GenerateBuildableObjects();
  ioOperation.BuildObjects(ioJournal);
  return ioOperation.GetResultBody();
}
