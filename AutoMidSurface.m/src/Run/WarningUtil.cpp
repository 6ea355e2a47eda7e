#include "AutoMidSurface/WarningUtil.h"

#include "AutoMidSurface/Operation.h"
#include "Topology/Places.h"

void QORAutoMidSurfaceWarningUtil::AddWarningOnBodies(QORkyvAutoMidSurfaceContext* iContext, const char* iKey,
                                                      const QORAnyCells& iCells) {
  iContext->SetStatus(AutoMidSurface_PARTIAL);
  QORAutoMidSurfaceOpeImpl* const operation = iContext->GetOperator();
  if (operation->GetWarningMode() == QORVUXWarningCollect)
    operation->AppendAMSWarning(QORCreateDiagnosis(iKey, iContext->GetFactory(), iCells));
}
