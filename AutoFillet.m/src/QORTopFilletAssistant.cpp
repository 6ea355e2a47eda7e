#include "QORTopFilletAssistant.h"

#include <algorithm>

#include "AutoBase/Debug.h"
#include "BallRoom.h"
#include "Base/Replay.h"
#include "QORAutoFilletMessages.h"
#include "QORFilletAssistantSubSet.h"
#include "QORTopFilletAssistantImpl.h"
#include "RoundNeighbours.h"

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

int QORTopFilletAssistantImpl::RunOperator() {
  groupSet.reset(), operationSet.reset();
  RemoveAllWarning();  // of a run before
  QORAUTOOPDEBUG::Init();
  QORBody* const body = QORVUXCheck(GetInputBody());
  CheckRadii();
  const std::vector<SharpEdge> edges = FindSharpEdges(body, options);
  if (edges.empty()) Fail(QORFilletNoSharpEdge);
  const BallRoom room(body, std::ranges::min_element(edges, {}, &SharpEdge::radius)->radius);
  if (FitsNowhere(edges, room)) Fail(QORFilletRadiusTooLarge);
  const QORListPtrQORCell present = FindFilletsOfRadius(body, options.convexRadius, options.concaveRadius);
  if (present.Size()) Warn(QORFilletsOfSameRadius, present);
  groupSet = CreateFilletAssistantGroupSet(body, options, edges, room);
  operationSet.reset(QORFilletAssistantOperationBuilder(*groupSet, body, GetTopData().GetSoftwareConfiguration())
                         .ComputeOperationSet());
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
