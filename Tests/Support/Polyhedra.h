#pragma once
#include "Geometry/Factory.h"
#include "Topology/Objects.h"

namespace Shapes {

/// A solid of plane faces, each with one border that may pass a corner twice. Corners run counter-clockwise when seen
/// from outside.
QORExport QORBody* Polyhedron(QORGeoFactory* iFactory, const std::vector<QORMathPoint>& iCorners,
                              const std::vector<std::vector<std::vector<int>>>& iFaces);

/// 20 x 20 x 10 with a small dent in its top that comes to the front edge with a corner, in (10, 0, 10).
QORExport QORBody* BoxWithDentAtEdge(QORGeoFactory* iFactory);

/// 20 x 20 x 10. Two edges of its top run 0.01 past each other at (20, 0, 10), where a wide vertex covers that.
QORExport QORBody* BoxWithCrossingEdges(QORGeoFactory* iFactory);

}  // namespace Shapes
