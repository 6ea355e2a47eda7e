#include "Operators/Heal.h"

#include "ComputedOperator.h"
#include "Geometry/Factory.h"
#include "ShapeHeal.h"

QORVUXImplementMetaClass(QORTopHealOperator, QORTopOperator);

QORTopHealOperator::QORTopHealOperator(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody)
    : QORTopOperator(iFactory, iData), _body(iBody) {
  AddInputBody(iBody, QORTopMainInput);
}

int QORTopHealOperator::RunOperator() {
  _open.clear();
  bool changed = false;
  int status = QORRunAlgorithm(*this, [&](QORShapeRun& run) {
    std::vector<cutting::EdgeGap> left;
    TopoDS_Shape shape = run.GetShape(_body);
    QORShapeOutcome outcome = cutting::CloseGaps(shape, run.GetShapes(_only),
                                                 _tolerance > 0 ? _tolerance : GetFactory()->GetResolution(), left);
    for (const cutting::EdgeGap& open : left)
      if (QORCell* cell = run.GetCell(open.edge)) _open.emplace_back(cell->CastToEdge(), open.gap);
    changed = !outcome.shape.IsSame(shape);
    return changed ? outcome : QORShapeOutcome();
  });
  if (!changed) SetResult(_body);
  return status;
}

void QORTopHealOperator::GetEdgesWithGap(QORListPtrQOREdge& ioEdges, QORRawColldouble& ioGaps) const {
  for (auto& [edge, gap] : _open) {
    ioEdges.Append(edge);
    ioGaps.Append(gap);
  }
}

QORTopHealOperator* QORCreateTopHealOperator(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                             QORShell*) {
  return iFactory && iBody ? new QORTopHealOperator(iFactory, iData, iBody) : nullptr;
}
