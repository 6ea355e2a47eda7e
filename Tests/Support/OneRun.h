#pragma once
// An operator run and kept until the next one, with a factory and a journal:
//
//   OneRun run;
//   QORBody* part = run.Result(QORCreateTopSplitShell(&run.factory, run.data, plate, wall, 1));
#include <memory>

#include "Geometry/Factory.h"
#include "Topology/Objects.h"
#include "Topology/Operator.h"

struct OneRun {
  QORGeoFactory factory;
  QORVUXJournalList journal;  // of all runs
  QORTopData data{nullptr, &journal};
  std::unique_ptr<QORTopOperator> operation;

  QORBody* Result(QORTopOperator* iOperation) {
    operation.reset(iOperation);
    if (!iOperation) return nullptr;
    operation->Run();
    return operation->GetResult();
  }
};
