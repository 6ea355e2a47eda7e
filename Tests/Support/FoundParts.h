#pragma once
#include "Support/Shapes.h"

/// Simple parts whose faces are told as the files of some systems tell them.
namespace Shapes {

/// A frustum on the plane z = 0, round the z axis. Its side lies beyond the apex of its cone, seen from where that is
/// told its radius.
QORExport QORBody* FrustumBeyondApex(QORGeoFactory* iFactory, double iRadius, double iTopRadius, double iHeight);

/// An upright bar whose section is an ellipse. Both halves of its side lie on one closed spline, one of them across the
/// joint of that.
QORExport QORBody* EllipticBarAcrossJoint(QORGeoFactory* iFactory, double iAlongX, double iAlongY, double iHeight);

/// 10 x 10 x 5. Across the middle of its top runs a strip 2 wide, which lies 0.005 higher without walls: the edges
/// beside it reach as far.
QORExport QORBody* BoxWithLiftedStrip(QORGeoFactory* iFactory);

/// A bar on an edge of 90 degrees. Square to both walls begins a vault, a spline that starts straight and goes over
/// into a round of this radius, as outlines of letters do.
QORExport QORBody* VaultedBar(QORGeoFactory* iFactory, double iRadius, double iLength);

/// An upright bar, 20 long and 10 wide with round ends: its side is one closed spline of lines and half circles.
QORExport QORBody* BarWithOneRoundSide(QORGeoFactory* iFactory, double iHeight);

/// One spline over 40 x 40, square to y, that folds back on itself: a plane across it meets it in a winding curve.
QORExport QORBody* FoldedSkin(QORGeoFactory* iFactory);

}  // namespace Shapes
