/*
 * Marks a run as partial when something goes wrong on some cells, keeps a diagnosis of it with the
 * operation, and later hands the diagnoses to the error manager with the result body as their
 * place.
 */
#include "AutoMidSurface/WarningUtil.h"

#include "AutoMidSurface/Operation.h"
#include "Topology/Places.h"

void QORAutoMidSurfaceWarningUtil::AddWarningOnBodies(QORkyvAutoMidSurfaceContext* iContext, const char* iKey,
                                                      const QORAnyCells& iCells) {
  // The run counts as partial even if warnings are not collected.
  iContext->SetStatus(AutoMidSurface_PARTIAL);
  QORAutoMidSurfaceOpeImpl* const operation = iContext->GetOperator();
  if (operation->GetWarningMode() == QORVUXWarningCollect)
    operation->AppendAMSWarning(QORCreateDiagnosis(iKey, iContext->GetFactory(), iCells));
}

void QORAutoMidSurfaceWarningUtil::MoveWarningsToErrorManager(QORkyvAutoMidSurfaceContext* iContext, QORBody* iResult) {
  QORListPtrQORVUXDiagnosis warnings;
  QORListPtrQORBody result;
  result.Append(iResult);
  iContext->GetOperator()->GetListOfWarnings(warnings, 0);
  for (QORVUXDiagnosis* warning : warnings) {
    QORListPtrQORBody places, around;
    warning->GetLocation(places, around);
    // Both former lists become the second one, as the result takes the first.
    places.Append(around);
    warning->SetLocation(result, places);
    iContext->_ErrorManager.AddDiagnosis(warning);
  }
}
