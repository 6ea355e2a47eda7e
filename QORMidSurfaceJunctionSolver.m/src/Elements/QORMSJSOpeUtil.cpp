/*
 * Wraps the geometric operators that the solver needs, from a distance between borders to the
 * filling of gaps. Each method creates its operator from the factory and configuration of the
 * context, runs it through the persistent cell infrastructure, and lets it go on return. The
 * methods that make a body share the two local Run functions and so the same meaning of the return
 * code. Nothing is kept between calls: what an operator knows beyond its body is copied into the
 * caller's list first.
 */
#include "QORMSJSOpeUtil.h"

#include <memory>

#include "Operators/Fill.h"
#include "Operators/GeneralFuse.h"
#include "Operators/Measure.h"
#include "Operators/Simplify.h"
#include "Operators/SkinExtrapolation.h"
#include "Persistence/PersistentCellInfra.h"
#include "Topology/Objects.h"

using Util = QORMSJSOpeUtil;

namespace {

QORListPtrQORCell CellsOf(const QORListPtrQOREdge& iEdges) {
  QORListPtrQORCell cells;
  for (QOREdge* edge : iEdges) cells.Append(edge);
  return cells;
}

long Run(QORkyvMSJSContext* iContext, QORTopOperator* iOperator, const QORListPtrQORPersistentBody& iInputs,
         QORPersistentBody*& oResult) {
  const long code = iContext->GetPersistentCellInfra().RunTopOperator(iOperator, iInputs, oResult, iContext);
  // Success without a body becomes S_FALSE, so that S_OK from here means that oResult is set.
  return code == S_OK && !oResult ? S_FALSE : code;
}

long Run(QORkyvMSJSContext* iContext, QORTopOperator* iOperator, QORPersistentBody* iInput,
         QORPersistentBody*& oResult) {
  QORListPtrQORPersistentBody inputs;
  inputs.Append(iInput);
  return Run(iContext, iOperator, inputs, oResult);
}

}  // namespace

double Util::ComputeDistance(QORkyvMSJSContext* iContext, const QORListPtrQOREdge& iFirst,
                             const QORListPtrQOREdge& iSecond) {
  // -1 stands for an empty side or a failed run; it cannot be taken for borders that touch, whose
  // distance is 0.
  if (!iFirst.Size() || !iSecond.Size()) return -1;
  const std::unique_ptr<QORDistanceMinBodyBody> distance(QORCreateDistanceBodyBodyOp(
      iContext->GetFactory(), QORTopData(iContext->GetSoftwareConfiguration()), CellsOf(iFirst), CellsOf(iSecond)));
  const long code = iContext->GetPersistentCellInfra().RunTopOperatorWithoutResult(distance.get(), iContext);
  return code == S_OK ? distance->GetDistance() : -1;
}

double Util::ComputeEdgesLength(const QORListPtrQOREdge& iEdges) {
  double length = 0;
  for (QOREdge* edge : iEdges) length += edge->GetLength();
  return length;
}

long Util::RunJoin(QORkyvMSJSContext* iContext, const QORListPtrQORPersistentBody& iBodies,
                   QORPersistentBody*& oResult) {
  const std::unique_ptr<QORGMMultiBodyMergerOpe> merger(
      QORCreateGMMultiBodyMergerOpe(iContext->GetFactory(), QORTopData(iContext->GetSoftwareConfiguration()), iBodies,
                                    &iContext->GetPersistentCellInfra()));
  // Skins that close round a space are to stay shells and not turn into a solid.
  merger->SetDontCreateVolumesForClosedShells(1);
  return Run(iContext, merger.get(), iBodies, oResult);
}

long Util::RunSimplify(QORkyvMSJSContext* iContext, QORPersistentBody* iBody, const QORListPtrQOREdge& iProtected,
                       QORPersistentBody*& oResult) {
  const std::unique_ptr<QORTopSimplify> simplify(
      QORCreateTopSimplify(iContext->GetFactory(), QORTopData(iContext->GetSoftwareConfiguration()), iBody->GetBody()));
  // These must be edges of iBody as it is now, not of an earlier body of the same skin.
  simplify->SetCellsToProtect(CellsOf(iProtected));
  return Run(iContext, simplify.get(), iBody, oResult);
}

long Util::RunFuzzyExtrapol(QORkyvMSJSContext* iContext, QORPersistentBody* iSkin, const std::vector<Border>& iBorders,
                            QORPersistentBody*& oResult, QORListPtrQOREdge& ioLeft) {
  const std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateFuzzyExtrapolOpe(
      iContext->GetFactory(), QORTopData(iContext->GetSoftwareConfiguration()), iSkin->GetBody()));
  extrapol->SetPropagationMode(0);
  extrapol->SetPartialExtrapolationAllowed(1);
  // Each border is appended with its own length, so one run can grow several borders by different
  // amounts.
  for (const Border& border : iBorders) extrapol->Append(border.edges, border.length);
  const long code = Run(iContext, extrapol.get(), iSkin, oResult);
  // Asked for whatever the code is, and before the operator is destroyed at the end of this
  // method.
  extrapol->GetTrickyEdges(ioLeft);
  return code;
}

long Util::RunAutoSkinFiller(QORkyvMSJSContext* iContext, QORPersistentBody* iSkin, const QORListPtrQOREdge& iEdges,
                             QORPersistentBody*& oResult, QORListPtrQOREdge& ioOpen) {
  QORAutoSkinFillerOpe filler(iContext->GetFactory(), QORTopData(iContext->GetSoftwareConfiguration()),
                              iSkin->GetBody());
  filler.SetBorderEdges(iEdges);
  const long code = Run(iContext, &filler, iSkin, oResult);
  // Manifold::Fill takes a gap as closed when none of its edges is in this list.
  ioOpen.Append(filler.GetUnfilledBorderEdges());
  return code;
}
