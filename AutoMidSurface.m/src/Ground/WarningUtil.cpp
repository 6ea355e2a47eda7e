#include "Ground/WarningUtil.h"

#include <algorithm>
#include <cstring>

#include "Ground/Context.h"
#include "Ground/Run.h"
#include "Operators/Check.h"
#include "QORAutoMidSurfaceMessages.h"
#include "Topology/Debug.h"
#include "Topology/Places.h"
#include "Topology/ShapeUtilities.h"

namespace {

/// What a developer sees the places of a warning as.
const char* NameOf(const char* iKey) {
  const std::pair<const char*, const char*> names[] = {{QORMidSurfaceWallLeftOut, "Warning-Offset"},
                                                       {QORMidSurfaceZoneFailed, "Warning-MSM-KO"},
                                                       {QORMidSurfaceJunctionFailed, "Warning-KO-SIMPLE-JUNCTION"},
                                                       {QORMidSurfaceJunctionsFailed, "Warning-KO-MULTI-JUNCTION"},
                                                       {QORMidSurfaceSeveralPieces, "Warning-KO-MULTI-DOMAIN"},
                                                       {QORMidSurfaceNotMerged, "Warning-KO-RESULT-MERGE"},
                                                       {QORMidSurfaceNotTrimmed, "Warning-MSM-KO-RELIMIT"},
                                                       {QORMidSurfaceFacesUngrouped, "Warning-KO-GRAPH-INPUTS"},
                                                       {QORMidSurfaceOpenEdges, "AMS::WarningBody-Holes"}};
  for (const auto& [key, name] : names)
    if (!std::strcmp(key, iKey)) return name;
  return "Warning";
}

/// Open edges stand out for everybody.
void ShowWarningBody(const QORkyvAutoMidSurfaceContext* iContext, QORBody* ioPlace, const char* iKey) {
  if (!std::strcmp(iKey, QORMidSurfaceOpenEdges))
    QORkyvUtilDebug::PutNameAndColorOnBody(ioPlace, "WarningBody", 15, 0, 0);
  if (iContext->_Debug.IsDebugVerbose()) QORBodyPutName(ioPlace, NameOf(iKey));
}

}  // namespace

void QORAutoMidSurfaceWarningUtil::AddWarningOnBodies(QORkyvAutoMidSurfaceContext* iContext, const char* iKey,
                                                      const QORAnyCells& iCells) {
  iContext->SetStatus(AutoMidSurface_PARTIAL);
  QORAutoMidSurfaceRun* const operation = iContext->GetOperator();
  if (operation->GetWarningMode() != QORVUXWarningCollect) return;
  QORVUXDiagnosis* const warning = QORCreateDiagnosis(iKey, iContext->GetFactory(), iCells);
  QORListPtrQORBody places, around;
  warning->GetLocation(places, around);
  for (QORBody* place : places) ShowWarningBody(iContext, place, iKey);
  operation->AppendAMSWarning(warning);
}

void QORAutoMidSurfaceWarningUtil::RemoveMicroHoleWarnings(QORkyvAutoMidSurfaceContext* iContext, QORBody* iResult) {
  const double size = 100 * iContext->GetLengthTolerance();
  QORListPtrQORVUXDiagnosis warnings;
  const auto isCrack = [&](QORBody* iPlace) {
    QORListPtrQOREdge rim;
    QORListPtrListPOfQOREdge chains;
    const QORListPtrQORFace faces = iPlace->GetFaces();
    faces.Size() ? QORGMLumoShapeUtilities::GetBorders(faces, rim) : void(rim = iPlace->GetEdges());
    QORGMLumoShapeUtilities::GetGroupsOfConnexEdges(iPlace, rim, chains);
    const int count = chains.Size();
    for (QORListPtrQOREdge* chain : chains) delete chain;
    QORDetectMicroHoles detector(iContext->GetFactory(), iContext->GetSoftwareConfiguration(), iResult, size);
    detector.SetListOfEdgesToAnalyze(rim);
    return count && detector.Run() == count;
  };
  const auto isOfCracks = [&](const QORVUXDiagnosis* iWarning) {
    QORListPtrQORBody places, around;
    iWarning->GetLocation(places, around);
    const bool mayBe = !std::strcmp(iWarning->GetKey(), QORMidSurfaceOpenEdges) ||
                       !std::strcmp(iWarning->GetKey(), QORMidSurfaceWallLeftOut);
    return mayBe && places.Size() && std::all_of(places.begin(), places.end(), isCrack);
  };
  iContext->GetOperator()->GetListOfWarnings(warnings, 1);
  if (iResult->GetNbDomains() != 1 || !warnings.Size() || !std::all_of(warnings.begin(), warnings.end(), isOfCracks))
    return;
  iContext->GetOperator()->GetListOfWarnings(warnings, 0);
  for (QORVUXDiagnosis* warning : warnings) warning->Release();
  iContext->SetStatus(AutoMidSurface_OK);
}

void QORAutoMidSurfaceWarningUtil::TransferWarnings(QORkyvAutoMidSurfaceContext* iContext) {
  QORListPtrQORVUXDiagnosis warnings;
  iContext->GetOperator()->GetListOfWarnings(warnings, 0);
  for (QORVUXDiagnosis* warning : warnings) {
    iContext->GetOperator()->AppendWarning(warning);
    warning->Release();
  }
}

void QORAutoMidSurfaceWarningUtil::MoveWarningsToErrorManager(QORkyvAutoMidSurfaceContext* iContext, QORBody* iResult) {
  QORListPtrQORVUXDiagnosis warnings;
  QORListPtrQORBody result;
  result.Append(iResult);
  iContext->GetOperator()->GetListOfWarnings(warnings, 0);
  for (QORVUXDiagnosis* warning : warnings) {
    QORListPtrQORBody places, around;
    warning->GetLocation(places, around);
    places.Append(around);
    warning->SetLocation(result, places);
    iContext->_ErrorManager.AddDiagnosis(warning);
  }
}
