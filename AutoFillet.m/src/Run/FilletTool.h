#pragma once
#include "AutoBase/Generator.h"
#include "Ground/FilletPlan.h"
#include "Lines/FilletBody.h"

/// The tool of a run whose fillets are planned beforehand, by their edges.
class PlannedFilletTool : public QORAutoConstantFilletTool {
 public:
  PlannedFilletTool(QORTopOracle* iOracle, const FilletPlan& iPlan)
      : QORAutoConstantFilletTool(iOracle), _plan(iPlan) {}
  QORAutoWorkBodyCreator* CreateWorkBodyCreator() override;
  QORAutoBaseFrontiersExtractor* PrepareAtomicOperation(QORAutoBaseAtomicOperation*) override { return nullptr; }
  QORAutoBuildableObjectsGenerator* CreateGenerator() override;
  QORAutoBasePolyLineExtractCouple* CreatePolyLineExtractCouple(QORAutoBasePolyPointCouple*) override {
    return nullptr;
  }
  void ConfigureDressmaker(QORAutoBaseDressmaker* ioDressmaker) override;
  const FilletPlan& GetPlan() const { return _plan; }

 private:
  const FilletPlan& _plan;
};

/// One pass over a part: the part with those fillets that could be laid; null when there are none.
QORPersistentBody* RoundPlanned(QORAutoFilletBody& ioOperation, QORPersistentBody* iPart,
                                QORPersistentCellsJournal* ioJournal);
