#include "Topology/RoughBox.h"

#include "Geometry/OcctBoxes.h"
#include "Geometry/OcctGeometry.h"
#include "Topology/OcctBridge.h"

QORMathBox QORRoughBoxOf(QORCell* iCell) {
  Bnd_Box box;
  QORAddBox(QOROcctBridge::ToOcct(iCell), box);
  if (box.IsVoid() || box.IsOpen()) return {};
  return {QORFromOcct(box.CornerMin()), QORFromOcct(box.CornerMax())};
}
