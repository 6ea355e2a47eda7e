#include "Support/Operators/Mending.h"

#include "Offset/OffsetClosed.h"
#include "Offset/OffsetRoads.h"
#include "Topology/OcctBridge.h"

QORBody* MendedOffset(QORGeoFactory* iFactory, QORBody* iSolid, double iInwards) {
  const auto distance = [=](const TopoDS_Face&) { return -iInwards; };
  const offsets::Part part{offsets::Part::Solid, QOROcctBridge::ToOcct(iSolid), distance, {}, 0};
  const QORShapeOutcome outcome = offsets::Follow(part, offsets::MoveAndMend, Message_ProgressRange());
  return outcome.shape.IsNull() ? nullptr : Shapes::FromOcct(iFactory, outcome.shape);
}

QORBody* LayerBetween(QORGeoFactory* iFactory, QORBody* iLarger, QORBody* iSmaller) {
  const QORShapeOutcome outcome = offsets::Carve(QOROcctBridge::ToOcct(iLarger), QOROcctBridge::ToOcct(iSmaller), {});
  return outcome.shape.IsNull() ? nullptr : Shapes::FromOcct(iFactory, outcome.shape);
}
