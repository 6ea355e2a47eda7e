#include "Lines/FilletBody.h"

#include <algorithm>

#include "AutoBase/AtomicOperation.h"
#include "AutoBase/Support.h"
#include "Base/Trace.h"
#include "Persistence/PersistentBody.h"
#include "QORAutoFilletMessages.h"
#include "Topology/Places.h"

QORVUXImplementMetaClass(QORAutoFilletBody, QORAutoBaseOperation);

bool QORAutoFilletBody::IsSupportExcludedFromSewing(QORAutoBasePolyLineSupport* iSupport) {
  return iSupport->HasFreeEdges();
}

void QORAutoFilletBody::CheckPolyLinesCreated(bool iAnySucceeded, int iMostPolyLines) {
  if (iAnySucceeded && iMostPolyLines) return;
  GetOracle()->AttachError(
      new QORTopOpInError(iAnySucceeded ? QORFilletRadiusTooLarge : QORFilletNoSharpEdge, "QORTopologicalOperators"));
}

void QORAutoFilletBody::ComputeScore(const std::vector<QOREdge*>& iSharp, size_t iAll, int iMute) {
  if (iAll > 0) {
    if (iSharp.empty()) QORVUXOutput::GetOut() << "^_^ AutoFillet total success !\n";
    char text[256];
    std::snprintf(text, sizeof text, "^_^ AutoFillet score -> %.1f%% (%zu remaining unfilleted edge(s) out of %zu)\n",
                  (1 - double(iSharp.size()) / double(iAll)) * 100, iSharp.size(), iAll);
    QORVUXOutput::GetOut() << text;
  }

  GetOracle()->RemoveWarning(QORMessage(0, QORFilletEdgesWithinSkin, "").GetId());  // of the whole part
  if (iMute > 1) return;
  QORListPtrQOREdge within;
  for (int i = 1; i <= GetNumberOfAtomicOperations(); i++) {
    const QORAutoBaseAtomicOperation& shell = *GetAtomicOperation(i);
    for (int k = 1; k <= shell.GetNumberOfPolyLineSupports(); k++)
      for (QOREdge* edge : shell.GetPolyLineSupportAt(k)->GetSharpEdges())
        if (std::ranges::count(iSharp, edge)) within.Append(edge);
  }
  if (!within.Size()) return;
  QORVUXDiagnosis* const warning =
      QORCreateDiagnosis(QORFilletEdgesWithinSkin, GetOracle()->GetThreadContext()->GetFactory(), within);
  GetOracle()->SendWarning(warning);
  warning->Release();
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
