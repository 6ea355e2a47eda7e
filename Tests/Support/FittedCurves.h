#pragma once
#include "Base/Export.h"

class QORBody;
class QORGeoFactory;

/// What comes out of systems that fit curves and surfaces: all of it keeps to its tolerance.
namespace Shapes {

/// The same body, but over the last 0.05 before their ends its arcs run up to 0.0008 beside their way: there they turn
/// by 0.05.
QORExport QORBody* WithStrayingArcs(QORGeoFactory* iFactory, QORBody* iBody);

/// A box 10 x 10 x 10 whose top is one spline in two pieces. In their common line, at x = 5, it turns by 0.0003
/// upwards, as splines do that stand for a cylinder: there it is 0.00075 too low.
QORExport QORBody* BoxWithCreasedTop(QORGeoFactory* iFactory);

/// A post of radius 5, 8 high. Both seams in its side leave it by 0.00001 in one place each, which nobody sees who
/// looks at every 22nd part of them. Once the post ends at a height of 7, that is the seventh such place.
QORExport QORBody* PostWithHiddenBumps(QORGeoFactory* iFactory);

/// The same body, but each flat face is a straight spline drawn along a direction.
QORExport QORBody* WithDrawnPlanes(QORGeoFactory* iFactory, QORBody* iBody);

}  // namespace Shapes
