/*
 * Rebuilds a body on spline geometry through Open CASCADE, as a copy of its shape.
 */
#include "Support/AsSplines.h"

#include <BRepBuilderAPI_NurbsConvert.hxx>

#include "Support/Shapes.h"
#include "Topology/OcctBridge.h"

QORBody* Shapes::AsSplines(QORGeoFactory* iFactory, QORBody* iBody) {
  return FromOcct(iFactory, BRepBuilderAPI_NurbsConvert(QOROcctBridge::ToOcct(iBody), true).Shape());
}
