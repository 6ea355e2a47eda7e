#pragma once
#include "AutoBase/AtomicOperation.h"
#include "AutoBase/Generator.h"
#include "AutoBase/Operation.h"
#include "Ground/FilletPlan.h"
#include "QORAutoConstantFilletTool.h"

/// The part as a whole: its fillets are found by their edges, not by frontiers.
class QORAutoFilletShell : public QORAutoBaseAtomicOperation {
  QORVUXDeclareMetaClass(QORAutoFilletShell);

 public:
  using QORAutoBaseAtomicOperation::QORAutoBaseAtomicOperation;
  QORAutoFilletShell* GetAsAutoFilletShell() override { return this; }
};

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

/// One pass over a part.
class QORAutoFilletBody : public QORAutoBaseOperation {
  QORVUXDeclareMetaClass(QORAutoFilletBody);

 public:
  QORAutoFilletBody(QORTopOracle* iOracle, QORAutoConstantFilletTool* iTool) : QORAutoBaseOperation(iOracle) {
    SetTool(iTool);
  }
  bool IsSupportExcludedFromSewing(QORAutoBasePolyLineSupport*) override { return false; }
  void CheckPolyLinesCreated(bool, int) override {}

  /// The part with those fillets that could be laid; null when there are none.
  QORPersistentBody* Round(QORPersistentBody* iPart, QORPersistentCellsJournal* ioJournal);
};
