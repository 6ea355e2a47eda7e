#pragma once
#include <array>
#include <optional>
#include <vector>

#include "Support/Shapes.h"

/// The offset of a solid by the last way that is tried: each face where it moves to, and only those that cross there
/// are cut by each other. Null when that fails.
QORBody* MendedOffset(QORGeoFactory* iFactory, QORBody* iSolid, double iInwards);

/// The same by the first way: nothing is cut.
QORBody* MovedOffset(QORGeoFactory* iFactory, QORBody* iSolid, double iInwards);

/// The same with all faces trimmed where they cross.
QORBody* TrimmedOffset(QORGeoFactory* iFactory, QORBody* iSolid, double iInwards);

/// The same, and they reach a little beyond their borders before.
QORBody* ProlongedOffset(QORGeoFactory* iFactory, QORBody* iSolid, double iInwards);

/// Trimmed, and none left out before.
QORBody* FoldedOffset(QORGeoFactory* iFactory, QORBody* iSolid, double iInwards);

/// The same by half of the way, and then by the rest.
QORBody* StagedOffset(QORGeoFactory* iFactory, QORBody* iSolid, double iInwards);

/// The corner that is named where a solid with trimmed faces is refused.
std::optional<QORMathPoint> CornerAtFault(QORBody* iSolid, double iInwards);

/// The one that is known to stay open before the edges are made, for who has no time to wait for them.
std::optional<QORMathPoint> CornerToldEarly(QORBody* iSolid, double iInwards);

/// What lies between two solids of which one should lie in the other. Null when it does not.
QORBody* LayerBetween(QORGeoFactory* iFactory, QORBody* iLarger, QORBody* iSmaller);

/// How many faces of a skin miss something of the layer between it and so high above it, or have too much of it there.
int CountMisfilled(QORBody* iSkin, double iHeight, QORBody* iLayer);

/// Half an ellipse round (5, 5) with these half axes, laid on a flat spline whose parameters are a tenth of x and y, to
/// a hundredth of the resolution.
struct PrintOfEllipse {
  PrintOfEllipse(double iAlongX, double iAlongY);
  std::vector<std::array<double, 3>> places;  // angle, u, v: all along it
  size_t count;                               // of those that it was fitted to
};
