#pragma once
// Flat faces that are taken as they are given, sound or not.
#include <vector>

#include "Topology/Objects.h"

namespace Shapes {

/// Corners in the plane z = 0. With a weight, a point is no corner: it pulls the side that passes it into a parabola
/// (weight 1) or an arc.
struct OutlinePoint {
  double x, y;
  double weight = 0;
};
QORBody* FaceWithin(QORGeoFactory* iFactory, const std::vector<std::vector<OutlinePoint>>& iOutlines);

}  // namespace Shapes
