#include "Lines/FilletBody.h"

#include "AutoBase/Support.h"
#include "QORAutoFilletMessages.h"

QORVUXImplementMetaClass(QORAutoFilletBody, QORAutoBaseOperation);

bool QORAutoFilletBody::IsSupportExcludedFromSewing(QORAutoBasePolyLineSupport* iSupport) {
  return iSupport->HasFreeEdges();
}

void QORAutoFilletBody::CheckPolyLinesCreated(bool iAnySucceeded, int iMostPolyLines) {
  if (iAnySucceeded && iMostPolyLines) return;
  GetOracle()->AttachError(
      new QORTopOpInError(iAnySucceeded ? QORFilletRadiusTooLarge : QORFilletNoSharpEdge, "QORTopologicalOperators"));
}
