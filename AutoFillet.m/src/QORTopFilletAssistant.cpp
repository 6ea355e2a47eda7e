#include "QORTopFilletAssistant.h"

#include <algorithm>

#include "AutoBase/Debug.h"
#include "BallRoom.h"
#include "Base/Replay.h"
#include "Lines/FilletShell.h"
#include "Lines/FilletSketch.h"
#include "Operators/FilletResolution.h"
#include "QORAutoFilletMessages.h"
#include "QORFilletAssistantSubSet.h"
#include "QORTopFilletAssistantImpl.h"
#include "SideFaces.h"

QORVUXImplementMetaClass(QORTopFilletAssistant, QORTopAutoFillet);

QORTopFilletAssistant::QORTopFilletAssistant(QORGeoFactory* iFactory, const QORTopData& iData,
                                             QORTopFilletAssistantImpl* iImplementation)
    : QORTopAutoFillet(iFactory, iData, iImplementation), _implementation(*iImplementation) {}

QORTopFilletAssistant* QORCreateTopFilletAssistant(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                   double iConvexRadius, double iConcaveRadius) {
  auto* const implementation = new QORTopFilletAssistantImpl(QORVUXCheck(iFactory), iData, iBody);
  implementation->options.convexRadius = iConvexRadius;
  implementation->options.concaveRadius = iConcaveRadius;
  return new QORTopFilletAssistant(iFactory, iData, implementation);
}

QORTopFilletAssistantOperationSet* QORTopFilletAssistant::GetFilletAssistantOperationSet() {
  return _implementation.operationSet.release();
}
QORTopFilletAssistantGroupSet* QORTopFilletAssistant::GetFilletAssistantGroupSet() {
  return _implementation.groupSet.release();
}

/// What the ball of an edge meets besides the skins on its sides, as seen from each of these.
static void RecordCollisions(const SharpEdge& iEdge, const BallRoom& iRoom) {
  QORAutoBasePolyLineSupport* sides[2];
  for (const int i : {0, 1}) sides[i] = QORAutoBasePolyLineSupport::GetSupportOfCell(iEdge.sides[i]);
  for (QORFace* obstacle : iRoom.FindObstacles(iEdge)) {
    QORAutoBasePolyLineSupport* const third = QORAutoBasePolyLineSupport::GetSupportOfCell(obstacle);
    if (sides[0] == sides[1] || third == sides[0] || third == sides[1] || third->GetShell() != sides[0]->GetShell())
      continue;
    for (const int i : {0, 1}) {
      QORListPtrQORAutoBasePolyLineSupport met;
      met.Append(sides[1 - i]), met.Append(third);
      sides[i]->GetAsAutoFilletSupport()->RecordCollisionGroup(met);
    }
  }
}

int QORTopFilletAssistantImpl::RunOperator() {
  groupSet.reset(), operationSet.reset();
  RemoveAllWarning();  // of a run before
  QORAUTOOPDEBUG::Init();
  QORBody* const body = QORVUXCheck(GetInputBody());
  CheckTooSmallInputRadius();
  QORFindFilletResolution(body);
  const std::vector<SharpEdge> edges = FindSharpEdges(body, options);
  if (edges.empty()) {
    const QORListPtrQORCell nonManifold = FindNonManifold(body, MeantFaces(body, options));
    Fail(nonManifold.Size() ? QORFilletNonManifold : QORFilletNoSharpEdge, nonManifold);
  }
  const BallRoom room(body, std::ranges::min_element(edges, {}, &SharpEdge::radius)->radius);
  if (FitsNowhere(edges, room)) Fail(QORFilletRadiusTooLarge);
  CheckExistingSameRadiusFillets();
  FilletSketch sketch(body, edges, nullptr, this, true);
  for (const SharpEdge& edge : edges) RecordCollisions(edge, room);
  groupSet = sketch.GetOperation().CreateFilletAssistantGroupSet();
  operationSet = QORFilletAssistantOperationBuilder(*groupSet, body, GetTopData().GetSoftwareConfiguration())
                     .ComputeOperationSet();
  if (QORVUXProgressBar* const progress = GetProgressBar()) progress->ForceComplete();
  return 0;
}

// ------------------------------------------------------------------ recording

const QORString* QORTopFilletAssistant::GetDefaultOperatorId() {
  static const QORString id("TopFilletAssistant");
  return &id;
}

extern "C" QORExport QORVUXOperator* QORLoadTopFilletAssistant(QORVUXStream& ioStream, short, short iVersion) {
  return QORTopAutoFillet::recordFrame.Load(ioStream, iVersion);
}
static const QORReplayLoader loader("TopFilletAssistant", &QORLoadTopFilletAssistant);
