#pragma once
#include "Base/Export.h"

class QORBody;
class QORGeoFactory;

namespace Shapes {
/// A bulging sheet of 40 x 40 on one spline, 4 high in its middle. As in many files its edges lie beside it: this far
/// above.
QORExport QORBody* LooseSheet(QORGeoFactory* iFactory, double iGap);
/// A cube whose edges end so far before its corners, within their tolerance.
QORExport QORBody* BoxWithShortEdges(QORGeoFactory* iFactory, double iSize, double iGap);
/// A square of 10 whose edges run 0.003 past each other at (10, 0, 0), with their corner beyond: sound by its
/// tolerance, or by that of the edges.
QORExport QORBody* SquareWithCrossedEdges(QORGeoFactory* iFactory, double iOfCorner, double iOfEdges);
}  // namespace Shapes
