#pragma once
#include "Support/Shapes.h"

/// The offset of a solid by the last way that is tried: each face where it moves to, and only those that cross there
/// are cut by each other. Null when that fails.
QORBody* MendedOffset(QORGeoFactory* iFactory, QORBody* iSolid, double iInwards);

/// What lies between two solids of which one should lie in the other. Null when it does not.
QORBody* LayerBetween(QORGeoFactory* iFactory, QORBody* iLarger, QORBody* iSmaller);
