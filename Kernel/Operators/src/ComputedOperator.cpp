#include "ComputedOperator.h"

#include <memory>

int QORRunAlgorithm(QORTopOperator& ioOperator, const QORShapeAlgorithm& iAlgorithm, QORShapeRun::Inputs iInputs,
                    const std::function<void(QORShapeRun&, QORBody*)>& iComplete) {
  ioOperator.RemoveAllWarning();
  ioOperator.SetResult(nullptr);
  QORShapeRun run(ioOperator, iInputs);
  QORBody* result = run.Deliver(run.Compute([&] { return iAlgorithm(run); }), ioOperator.GetJournal());
  if (result && iComplete) iComplete(run, result);
  ioOperator.SetResult(result);
  return 0;
}

QORBody* QORRunOnce(QORTopOperator* iOperator) {
  std::unique_ptr<QORTopOperator> owner(iOperator);
  if (!iOperator) return nullptr;
  iOperator->Run();
  return iOperator->GetResult();
}

void QORWriteLinks(const QORShapeRun& iRun, const std::vector<std::pair<TopoDS_Shape, TopoDS_Shape>>& iLinks) {
  for (const auto& [shape, carrier] : iLinks) {
    QORCell *cell = iRun.GetCell(shape), *support = iRun.GetCell(carrier);
    if (cell && support) cell->AddSupport(support, 1);
  }
}
