#include "Lines/FilletBody.h"

#include <algorithm>

#include "AutoBase/AtomicOperation.h"
#include "AutoBase/Support.h"
#include "Persistence/PersistentBody.h"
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

void QORAutoFilletBody::GetPotentiallyMissingSliversAndCracks(const std::function<bool(QORFace*)>& iIsGone,
                                                              QORListPtrQORFace& oFaces) {
  oFaces.RemoveAll();
  for (int i = 1; i <= GetNumberOfAtomicOperations(); i++) {
    const QORAutoBaseAtomicOperation& shell = *GetAtomicOperation(i);
    for (int k = 1; k <= shell.GetNumberOfPolyLineSupports(); k++) {
      const QORAutoBasePolyLineSupport& skin = *shell.GetPolyLineSupportAt(k);
      QORListPtrQORFace faces;
      QORPersistentFace::GetListPOfPersistentFacesRepresentation(GetOracle()->GetThreadContext(), skin.GetFaces(),
                                                                 shell.GetSkinRepresentation(), faces);
      if (!_tool->IsRemovedFaceSupport(&skin) && std::ranges::all_of(faces, iIsGone) &&
          skin.HasUniformBorderConvexity())
        oFaces.Append(faces[1]);
    }
  }
}
