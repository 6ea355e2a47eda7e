#pragma once
#include "Topology/Objects.h"

namespace Shapes {

/// A piece of a tube round z, from the x axis on, or from another angle, cut out by OCCT: the seams of the tube have
/// become edges of the piece, and still have two curves each on its cylinders.
QORBody* TubePiece(QORGeoFactory* iFactory, double iRadius, double iInnerRadius, double iHeight, double iAngle,
                   double iFrom = 0, bool iIsOfSplines = false);

}  // namespace Shapes
